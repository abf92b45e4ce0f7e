import { z } from "zod";
import { defineContract } from "#bridge/shared/contract.ts";
import { appRefSchema } from "./common.ts";
import { workingTreeOf } from "./scopes.ts";

const uncommittedFileSchema = z.object({
  path: z.string(),
  status: z.enum(["added", "modified", "deleted", "renamed"]),
  oldPath: z.string().optional(),
  additions: z.int().nonnegative(),
  deletions: z.int().nonnegative(),
  /** Changes with the file; a discard spares one that has changed since. */
  state: z.string().optional(),
});
export type UncommittedFile = z.infer<typeof uncommittedFileSchema>;

export const gitContracts = {
  getUncommittedFiles: defineContract({
    channel: "git:get-uncommitted-files",
    input: appRefSchema,
    output: z.array(uncommittedFileSchema),
  }),
  getUncommittedFileDiff: defineContract({
    channel: "git:get-uncommitted-file-diff",
    input: z.object({ appId: z.number(), filePath: z.string() }),
    output: z.object({ path: z.string(), oldContent: z.string(), newContent: z.string() }),
  }),
  /** Returns the new commit's hash. */
  commitChanges: defineContract({
    channel: "git:commit-changes",
    input: z.object({
      appId: z.number(),
      message: z.string(),
      /** For work that is only to be kept, whatever the hooks of the project say to it. */
      isSafeguard: z.boolean().optional(),
      /** The files that the user was shown, with both names of a renamed one; without it, all. */
      filesToStage: z.array(z.string()).optional(),
    }),
    output: z.string(),
    invalidates: workingTreeOf,
  }),
  discardChanges: defineContract({
    channel: "git:discard-changes",
    /** The files that the user was shown. */
    input: z.object({
      appId: z.number(),
      files: z.array(uncommittedFileSchema.pick({ path: true, oldPath: true, state: true })),
    }),
    output: z.object({
      /** The folder in which their contents are kept. */
      keptIn: z.string().nullable(),
      /** The branch that has the commits of a rebase that was given up. */
      branch: z.string().nullable(),
      /** Files that have changed since the question, or belong to another user. */
      notDiscarded: z.array(z.string()),
      /** Files and folders that only the discarded rules ignored: they stay out of the versions. */
      stillIgnored: z.array(z.string()),
      /** What this means for the entries that the app's server has stored. */
      storeNote: z.string().nullable(),
    }),
    invalidates: (input) => [...workingTreeOf(input), { family: "problems", appId: input.appId }],
  }),
};
