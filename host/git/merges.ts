import { existsSync } from "node:fs";
import { readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { safeRef } from "./arguments.ts";
import { commitAuthorArgs } from "./commit-author.ts";
import {
  classifyGitError,
  GitErrorCode,
  mergeConflictError,
  preconditionGitError,
  noBranchError,
} from "./errors.ts";
import { gitFolderOf } from "./git-folder.ts";
import { despiteHiddenChanges } from "./hidden-changes.ts";
import { assertSparesIgnored } from "./ignored-files.ts";
import { couldNotSign, makeOwnCommit, unsigned, withoutHooks } from "./own-commits.ts";
import { gitCurrentBranch } from "./refs.ts";
import { ignoreInsideSubmodules, readGit, runGit, runGitChecked } from "./run.ts";
import { leavingFilesAlone } from "./untouched-files.ts";

interface Repository {
  path: string;
}
interface BranchOfRepository extends Repository {
  branch: string;
}

const hasEntry = (path: string, name: string) => existsSync(join(gitFolderOf(path), name));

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
  throw noBranchError(action);
}

/** A merge that stops in conflicts stays in progress. */
export async function gitMerge({
  path,
  branch,
  during = "merge",
}: BranchOfRepository & { during?: "merge" | "pull" }): Promise<void> {
  const conflict = mergeConflictError(
    `Merge conflict detected during ${during}. Please resolve conflicts before proceeding.`,
  );
  if (isMergeOrRebaseInProgress({ path })) throw conflict;
  await assertSparesIgnored(path, branch, "merge");
  // Git refuses to merge while anything is staged, and editors stage what they save.
  await runGitChecked(["reset", "--quiet"], path, "Failed to unstage files");
  const args = await commitAuthorArgs(["merge", "--ff", safeRef(branch)]);
  const failure =
    during === "pull" ? "Failed to pull from remote" : `Failed to merge branch ${branch}`;
  try {
    await despiteHiddenChanges(path, () => runGitChecked(args, path, failure));
  } catch (error) {
    if (!isMergeInProgress({ path }))
      throw classifyGitError(error, [GitErrorCode.UncommittedChanges]);
    // A hook, or a key that is not at hand, may have prevented nothing but the commit.
    await gitConcludeMerge({ path });
    if (isMergeInProgress({ path })) throw conflict;
  }
}

/** Commits a merge that is in progress and has no conflicts left. */
export async function gitConcludeMerge({ path }: Repository): Promise<void> {
  if (!isMergeInProgress({ path }) || (await gitConflictedFiles({ path })).length > 0) return;
  // Without an editor, git would keep its comment lines in the message.
  const args = ["commit", "--no-edit", "--cleanup=strip"];
  await makeOwnCommit(path, args, "Failed to conclude the merge");
}

/** Takes back a merge, and leaves what was changed in other files. */
export async function gitMergeAbort({ path }: Repository): Promise<void> {
  const files = await listOtherChanges(path, await listMergedFiles(path));
  // Not `merge --abort`, which fails once a merged file has been edited.
  await leavingFilesAlone({ path, files, ref: "HEAD" }, () =>
    runGitChecked(["reset", "--hard", "HEAD"], path, "Failed to abort merge"),
  );
}

/** What the others have changed, and the merge in progress takes over. */
export async function listMergedFiles(path: string): Promise<string[]> {
  const theirs = await listChanges(path, ["--name-only", "--no-renames", "HEAD...MERGE_HEAD"]);
  // Their change of a file that we have renamed is in the file of the new name.
  const args = ["--name-status", "--find-renames", "--diff-filter=R", "MERGE_HEAD...HEAD"];
  const renames = await listChanges(path, args);
  return [...theirs, ...renames.filter((_, index) => theirs.includes(renames[index - 1] ?? ""))];
}

async function listOtherChanges(path: string, ofOperation: readonly string[]): Promise<string[]> {
  const own = new Set([...ofOperation, ...(await gitConflictedFiles({ path }))]);
  const changed = await listChanges(path, ["--name-only", "--no-renames", "HEAD"]);
  return changed.filter((file) => !own.has(file));
}

async function listChanges(path: string, args: string[]): Promise<string[]> {
  const output = await readGit(
    ["diff", ignoreInsideSubmodules, "-z", ...args, "--"],
    path,
    "Failed to list changes",
  );
  return output.split("\0").filter(Boolean);
}

export async function gitRebaseOntoRemote({ path, branch }: BranchOfRepository): Promise<void> {
  const upstream = `origin/${safeRef(branch)}`;
  await assertSparesIgnored(path, upstream, "rebase");
  const message = `Failed to rebase onto ${upstream}. Make sure you have a clean working directory and the remote branch exists`;
  await despiteHiddenChanges(path, () => rebase(path, upstream, message));
}

export async function gitRebaseContinue({ path }: Repository): Promise<void> {
  const message =
    "Failed to continue rebase. Make sure conflicts are resolved and changes are staged";
  await rebase(path, "--continue", message);
}

async function rebase(path: string, step: string, message: string): Promise<void> {
  const args = await commitAuthorArgs([...withoutHooks, "rebase"]);
  try {
    await runGitChecked([...args, step], path, message);
  } catch (error) {
    if (!couldNotSign(error)) throw error;
    // There git keeps what the rebase was begun with.
    await rm(join(gitFolderOf(path), "rebase-merge", "gpg_sign_opt"), { force: true });
    await runGitChecked([...unsigned, ...args, "--continue"], path, message);
  }
}

/** Takes back a rebase, and leaves what was changed in other files than those of its conflict. */
export async function gitRebaseAbort({ path }: Repository): Promise<void> {
  const abort = () => runGitChecked(["rebase", "--abort"], path, "Failed to abort rebase");
  const file = ["rebase-merge", "rebase-apply"]
    .map((folder) => join(gitFolderOf(path), folder, "orig-head"))
    .find(existsSync);
  if (file === undefined) {
    await abort();
    return;
  }
  const stopped = await runGit(["diff-tree", "-r", "--name-only", "-z", "REBASE_HEAD"], path);
  const files = await listOtherChanges(path, stopped.stdout.split("\0"));
  await leavingFilesAlone({ path, files, ref: (await readFile(file, "utf8")).trim() }, abort);
}

export async function gitConflictedFiles({ path }: Repository): Promise<string[]> {
  const args = ["diff", "--name-only", "-z", "--diff-filter=U"];
  return (await readGit(args, path, "Failed to get merge conflicts")).split("\0").filter(Boolean);
}
