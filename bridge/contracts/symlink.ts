import { z } from "zod";
import { defineContract } from "#bridge/shared/contract.ts";

const path = z.string().min(1);
const entryOfApp = z.object({ appId: z.number(), path });

const symlinkEntryInfoSchema = z.object({
  isSymlink: z.boolean(),
  /** The real path; null when the link leads nowhere. */
  linkTarget: z.string().nullable(),
});

/** Links that show a file or folder of one project in another; paths are relative to theirs. */
export const symlinkContracts = {
  create: defineContract({
    channel: "symlink-create",
    input: z.object({
      sourceAppId: z.number(),
      sourcePath: path,
      targetAppId: z.number(),
      targetPath: path,
    }),
    output: z.object({ targetPath: z.string() }),
    invalidates: ({ targetAppId }) => [{ family: "app", appId: targetAppId }],
  }),
  remove: defineContract({
    channel: "symlink-remove",
    input: entryOfApp,
    output: z.void(),
    invalidates: ({ appId }) => [{ family: "app", appId }],
  }),
  getEntryInfo: defineContract({
    channel: "symlink-get-entry-info",
    input: entryOfApp,
    output: symlinkEntryInfoSchema,
  }),
};
