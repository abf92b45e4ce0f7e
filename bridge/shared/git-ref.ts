import { z } from "zod";

/** Names a commit or branch; git can't take it for an option. */
export const gitRefSchema = z
  .string()
  .min(1)
  .refine((ref) => !ref.startsWith("-"), "git ref must not start with '-'");

/** The current branch of an app without a repository, or with a detached HEAD. */
export const noBranch = "<no-branch>";

/** Begins the message of each commit that restores former files. */
export const restoreMessagePrefix = "Reverted all changes back to ";

/** Followed by the version's hash, this is the message of the commit that restores a version. */
export const revertMessagePrefix = `${restoreMessagePrefix}version `;

/** How many versions of an app are listed at most. */
export const maxListedVersions = 100_000;

/** Begins the names of the branches that keep what was committed upon an old version. */
export const previewBranchPrefix = "preview-";
