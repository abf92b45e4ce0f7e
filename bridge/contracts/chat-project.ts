/*
 * Contracts for browsing and editing the files of a chat project and for choosing the folder they
 * live in. A project is addressed by its numeric id, and a file by that id plus a path. Reading
 * and writing answer with the same content shape, to which a write may add a warning.
 */
import { z } from "zod";
import { defineContract } from "#bridge/shared/contract.ts";
import { keptNote } from "./common.ts";
import { projectLists } from "./scopes.ts";

/**
 * A bare shape rather than a schema, so that `readFile` can wrap it as it is and `writeFile` can
 * spread it beside `content`.
 */
const fileRef = { projectId: z.number(), path: z.string().min(1) };

/** A project may hold more. */
export const maxListedEntries = 4_000;

const chatProjectEntrySchema = z.object({
  name: z.string(),
  /** Relative to the project's folder. */
  path: z.string(),
  type: z.enum(["file", "dir"]),
  size: z.int().nonnegative().optional(),
  isMarkdown: z.boolean().optional(),
});
export type ChatProjectEntry = z.infer<typeof chatProjectEntrySchema>;

const chatProjectFileContentSchema = z.object({
  content: z.string(),
  isMarkdown: z.boolean(),
});
export type ChatProjectFileContent = z.infer<typeof chatProjectFileContentSchema>;

/**
 * The output of `listFiles` sets no maximum itself; `maxListedEntries` has to be applied where the
 * list is built.
 */
export const chatProjectContracts = {
  listFiles: defineContract({
    channel: "chat-project:list-files",
    input: z.number(),
    output: z.array(chatProjectEntrySchema),
  }),
  pickDirectory: defineContract({
    channel: "chat-project:pick-directory",
    input: z.void(),
    output: z.object({ path: z.string().nullable(), canceled: z.boolean() }),
  }),
  setDirectory: defineContract({
    channel: "chat-project:set-directory",
    /** Null returns to the project's own folder. */
    input: z.object({ projectId: z.number(), directory: z.string().nullable() }),
    output: z.void(),
    // A project's id doubles as an app id: for project 7 this yields the project lists and the
    // scope of app 7.
    invalidates: ({ projectId }) => [...projectLists, { family: "app", appId: projectId }],
    originHandles: () => [{ family: "apps" }],
  }),
  readFile: defineContract({
    channel: "chat-project:read-file",
    input: z.object(fileRef),
    output: chatProjectFileContentSchema,
  }),
  writeFile: defineContract({
    channel: "chat-project:write-file",
    input: z.object({ ...fileRef, content: z.string() }),
    output: chatProjectFileContentSchema.extend({ warning: keptNote }),
  }),
};
