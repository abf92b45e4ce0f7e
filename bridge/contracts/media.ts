/*
 * Defines the calls that list the media files of all apps and rename, delete, open or move one of
 * them. The list groups files by app, and the other calls then pick a file by app id and file
 * name. None of those calls returns the changed file, so a caller has to read the list again.
 */
import { z } from "zod";
import { defineContract } from "#bridge/shared/contract.ts";
import { refreshes } from "./scopes.ts";

/**
 * Carries no path, though the list gives one for each file.
 */
const fileRef = z.object({ appId: z.number(), fileName: z.string() });

const mediaFileSchema = z.object({
  /** Without the folder. */
  fileName: z.string(),
  /** Absolute. */
  filePath: z.string(),
  appId: z.number(),
  appName: z.string(),
  sizeBytes: z.number(),
  modifiedAtMs: z.number(),
  mimeType: z.string(),
});
export type MediaFile = z.infer<typeof mediaFileSchema>;

/** An app that holds at least one media file. */
const appMediaSchema = z.object({
  appId: z.number(),
  appName: z.string(),
  appPath: z.string(),
  files: z.array(mediaFileSchema),
});
export type AppMedia = z.infer<typeof appMediaSchema>;

/**
 * The calls that change files refresh "media"; opening one leaves the list as it was.
 */
export const mediaContracts = {
  listAllMedia: defineContract({
    channel: "list-all-media",
    input: z.void(),
    output: z.object({ apps: z.array(appMediaSchema) }),
  }),
  renameMediaFile: defineContract({
    channel: "rename-media-file",
    /** The new name comes without its ending, which stays. */
    input: z.object({ ...fileRef.shape, newBaseName: z.string().min(1) }),
    output: z.void(),
    ...refreshes("media"),
  }),
  deleteMediaFile: defineContract({
    channel: "delete-media-file",
    input: fileRef,
    output: z.void(),
    ...refreshes("media"),
  }),
  openMediaFile: defineContract({ channel: "open-media-file", input: fileRef, output: z.void() }),
  moveMediaFile: defineContract({
    channel: "move-media-file",
    input: z.object({ sourceAppId: z.number(), fileName: z.string(), targetAppId: z.number() }),
    output: z.void(),
    ...refreshes("media"),
  }),
};
