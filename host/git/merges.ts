import { existsSync } from "node:fs";
import { join } from "node:path";
import { safeRef } from "./arguments.ts";
import { commitAuthorArgs } from "./commit-author.ts";
import {
  classifyGitError,
  GitErrorCode,
  mergeConflictError,
  preconditionGitError,
  viewingVersionError,
} from "./errors.ts";
import { despiteHiddenChanges } from "./hidden-changes.ts";
import { gitCurrentBranch } from "./refs.ts";
import { readGit, runGitChecked } from "./run.ts";

interface Repository {
  path: string;
}
interface BranchOfRepository extends Repository {
  branch: string;
}

const hasEntry = (path: string, name: string) => existsSync(join(path, ".git", name));

export function isMergeInProgress({ path }: Repository): boolean {
  return hasEntry(path, "MERGE_HEAD");
}

/** REBASE_HEAD doesn't tell: git leaves it behind after a rebase whose last commit had a conflict. */
export function isRebaseInProgress({ path }: Repository): boolean {
  return hasEntry(path, "rebase-apply") || hasEntry(path, "rebase-merge");
}

export function isMergeOrRebaseInProgress(repository: Repository): boolean {
  return isMergeInProgress(repository) || isRebaseInProgress(repository);
}

/** `action` completes the sentence "Cannot ...". */
export function assertNoMergeOrRebase(repository: Repository, action: string): void {
  const refusal = (what: string, code: GitErrorCode) =>
    preconditionGitError(
      `Cannot ${action}: ${what} in progress. Please complete or abort the ${what} first.`,
      code,
    );
  if (isMergeInProgress(repository)) throw refusal("merge", GitErrorCode.MergeInProgress);
  if (isRebaseInProgress(repository)) throw refusal("rebase", GitErrorCode.RebaseInProgress);
}

/** Returns the branch that is checked out. `action` completes the sentence "Cannot ...". */
export async function requireCurrentBranch(
  repository: Repository,
  action: string,
): Promise<string> {
  const branch = await gitCurrentBranch(repository);
  if (branch !== null) return branch;
  // A rebase detaches HEAD too, and has other ways out than a preview.
  assertNoMergeOrRebase(repository, action);
  throw viewingVersionError(action);
}

/** A merge that stops in conflicts stays in progress. */
export async function gitMerge({ path, branch }: BranchOfRepository): Promise<void> {
  const args = await commitAuthorArgs(["merge", safeRef(branch)]);
  try {
    await despiteHiddenChanges(path, () =>
      runGitChecked(args, path, `Failed to merge branch ${branch}`),
    );
  } catch (error) {
    throw mergeFailure(path, "merge", classifyGitError(error, [GitErrorCode.UncommittedChanges]));
  }
}

/** Returns a conflict when the failed merge or pull waits to be resolved, else the error itself. */
export function mergeFailure(path: string, during: "merge" | "pull", error: Error): Error {
  if (!isMergeOrRebaseInProgress({ path })) return error;
  return mergeConflictError(
    `Merge conflict detected during ${during}. Please resolve conflicts before proceeding.`,
  );
}

export async function gitMergeAbort({ path }: Repository): Promise<void> {
  await runGitChecked(["merge", "--abort"], path, "Failed to abort merge");
}

export async function gitRebaseOntoRemote({ path, branch }: BranchOfRepository): Promise<void> {
  const upstream = `origin/${safeRef(branch)}`;
  const args = await commitAuthorArgs(["rebase", upstream]);
  const message = `Failed to rebase onto ${upstream}. Make sure you have a clean working directory and the remote branch exists`;
  await despiteHiddenChanges(path, () => runGitChecked(args, path, message));
}

export async function gitRebaseContinue({ path }: Repository): Promise<void> {
  await runGitChecked(
    await commitAuthorArgs(["rebase", "--continue"]),
    path,
    "Failed to continue rebase. Make sure conflicts are resolved and changes are staged",
  );
}

export async function gitRebaseAbort({ path }: Repository): Promise<void> {
  await runGitChecked(["rebase", "--abort"], path, "Failed to abort rebase");
}

export async function gitConflictedFiles({ path }: Repository): Promise<string[]> {
  const args = ["diff", "--name-only", "-z", "--diff-filter=U"];
  return (await readGit(args, path, "Failed to get merge conflicts")).split("\0").filter(Boolean);
}
