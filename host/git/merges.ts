import { existsSync } from "node:fs";
import { join } from "node:path";
import { preconditionError } from "#bridge/shared/errors.ts";
import { nameSome } from "#bridge/shared/name-some.ts";
import { readProjectText, removeProjectEntry } from "#host/base/project-folder.ts";
import { type Repository, safeRef } from "./arguments.ts";
import { putBackBuildPolicy } from "./build-policy.ts";
import { commitAuthorArgs } from "./commit-author.ts";
import {
  classifyGitError,
  GitErrorCode,
  mergeConflictError,
  preconditionGitError,
  noBranchError,
} from "./errors.ts";
import { gitFolderOf } from "./git-folder.ts";
import { noteFilesBefore } from "./half-moves.ts";
import { assertSparesIgnored } from "./ignored-files.ts";
import { keepingIgnored } from "./keep-ignored.ts";
import { couldNotSign, makeOwnCommit, tellUnsigned, unsigned } from "./own-commits.ts";
import { gitLeaveVersion, listDeletedInTheWay } from "./older-version.ts";
import type { KeepFiles } from "./put-back.ts";
import {
  assertNothingInTheWay,
  findEmptyTree,
  gitCommitExists,
  gitCurrentBranch,
  gitKeepStrayCommits,
  tryMove,
  withSubmodules,
} from "./refs.ts";
import { ignoreInsideSubmodules, readGit, runGit, runGitChecked } from "./run.ts";
import { listStaged, listStagedInPart, unstagePaths, whileUnstaged } from "./staged.ts";
import { gitListSubmodules } from "./submodules.ts";
import type { TreeEntry } from "./temporary-index.ts";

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

/** Whether a cherry-pick or revert has stopped: git gives its author and date to whatever is committed next. */
export function isPickInProgress({ path }: Repository): boolean {
  const isOpen = hasEntry(path, "CHERRY_PICK_HEAD") || hasEntry(path, "REVERT_HEAD");
  // A rebase picks commits, too.
  return isOpen && !isRebaseInProgress({ path });
}

export function isMergeOrRebaseInProgress(repository: Repository): boolean {
  return isMergeInProgress(repository) || isRebaseInProgress(repository);
}

/**
 * Whether a rebase waits because its user wanted to change something there, and not for a conflict. What
 * looks like one may also be `git am`, which only he can continue.
 */
export async function isRebasePausedByUser({ path }: Repository): Promise<boolean> {
  if (!isRebaseInProgress({ path })) return false;
  if (hasEntry(path, "rebase-apply/applying")) return true;
  const steps = await readProjectText(gitFolderOf(path), "rebase-merge/done").catch(() => null);
  const [last = ""] = steps?.trim().split("\n").slice(-1) ?? [];
  return hasEntry(path, "rebase-merge/amend") || /^(b|break|x|exec)\b/.test(last);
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

/** Whether a branch, or what is checked out, has all commits of another one. */
export async function gitIsMerged({
  path,
  branch,
  into = "HEAD",
}: BranchOfRepository & { into?: string }): Promise<boolean> {
  const args = ["merge-base", "--is-ancestor", safeRef(branch), safeRef(into)];
  return (await runGit(args, path)).exitCode === 0;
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
  if (!(await gitCommitExists({ path, commitHash: "HEAD" }))) {
    await gitBeginBranch({ path, branch });
    return;
  }
  if (await gitIsMerged({ path, branch })) return;
  await assertSparesIgnored(path, `HEAD...${safeRef(branch)}`);
  await putBackBuildPolicy(path);
  const staged = await listStaged(path);
  const giveBack = await noteFilesBefore(path, await planMerge(path, branch, staged));
  const args = await commitAuthorArgs(["merge", "--ff", "--no-autostash", safeRef(branch)]);
  const failure =
    during === "pull" ? "Failed to pull from remote" : `Failed to merge branch ${branch}`;
  const merge = async () => {
    try {
      await runGitChecked(args, path, failure, { withHooks: true });
    } catch (error) {
      if (!isMergeInProgress({ path })) {
        await giveBack();
        throw classifyGitError(error, [GitErrorCode.UncommittedChanges]);
      }
      // A hook, or a key that is not at hand, may have prevented nothing but the commit.
      await gitConcludeMerge({ path });
      if (isMergeInProgress({ path })) throw conflict;
    }
  };
  // What is staged during a merge would go into its commit.
  const step = () => keepingIgnored(path, () => withSubmodules(path, merge));
  await whileUnstaged(path, staged, step, () => isMergeInProgress({ path }));
}

/**
 * Gives the current branch its first version, that of another one, beside the files that lie there. Git's own
 * merge goes on when one of them is in the way: the next version would then lack all that the other one holds.
 */
export async function gitBeginBranch({ path, branch }: BranchOfRepository): Promise<void> {
  const failure = `Failed to take the files of ${branch}`;
  const ref = safeRef(branch);
  const nothing = await findEmptyTree(path);
  await assertSparesIgnored(path, nothing, ref);
  const args = ["read-tree", "-m", "-u", nothing, ref];
  assertNothingInTheWay(await tryMove({ path, version: ref }, args, failure));
  await runGitChecked(["update-ref", "HEAD", ref], path, failure);
}

/**
 * Refuses a merge into files with uncommitted changes. Git itself would refuse only after a reset of all
 * files, which loses what is saved in that moment. Older versions of it don't: they lack `merge-tree`. Returns what
 * the files will be like.
 */
async function planMerge(
  path: string,
  branch: string,
  staged: readonly TreeEntry[],
): Promise<string> {
  const merged = await runGit(["merge-tree", "--write-tree", "HEAD", safeRef(branch)], path);
  if (merged.exitCode !== 0) {
    // The merge will stop in conflicts, and then nothing can stay staged.
    const files = await listStagedInPart(path, staged);
    if (files.length > 0)
      throw preconditionGitError(
        `You have staged only a part of your changes in ${nameSome(files)}, which a merge with conflicts would lose. Commit them and try again.`,
        GitErrorCode.UncommittedChanges,
      );
  }
  const [tree] = /^\w+/.exec(merged.stdout) ?? [];
  if (!tree) return branch;
  const move = ["read-tree", "-m", "-u", "--dry-run", "HEAD", tree];
  assertNothingInTheWay(
    await tryMove({ path, version: tree }, move, "Failed to prepare the merge"),
  );
  // What the other side has deleted as well stays away.
  assertNothingInTheWay(await listDeletedInTheWay(path, tree, "--diff-filter=d"));
  return tree;
}

/** Commits a merge, or a cherry-pick or revert, that is in progress and has no conflicts left. */
export async function gitConcludeMerge({ path }: Repository): Promise<void> {
  await gitForgetEmptyPick({ path });
  const isOpen = isMergeInProgress({ path }) || isPickInProgress({ path });
  if (!isOpen || (await gitConflictedFiles({ path })).length > 0) return;
  // Without an editor, git would keep its comment lines in the message.
  const args = ["commit", "--no-edit", "--cleanup=strip"];
  await makeOwnCommit(path, args, "Failed to conclude the merge");
}

/** To be called before a commit: of a cherry-pick that was undone, git would take the author for that. */
export async function gitForgetEmptyPick({ path }: Repository): Promise<void> {
  if (!isPickInProgress({ path }) || (await gitConflictedFiles({ path })).length > 0) return;
  if ((await runGit(["diff", "--cached", "--quiet"], path)).exitCode !== 0) return;
  // Changes neither the files nor what is staged.
  await runGitChecked(["reset", "--soft"], path, "Failed to end the cherry-pick");
}

/**
 * Takes back a merge, or the cherry-pick or stash that has left conflicts, and leaves what was changed in
 * other files. What somebody has done to resolve the conflicts is kept elsewhere.
 */
export async function gitMergeAbort({ path, keepFiles }: Abort): Promise<void> {
  await keepResolutions(path, keepFiles);
  const step = isMergeInProgress({ path }) ? ["merge", "--abort"] : ["reset", "--merge"];
  await withSubmodules(path, () => runGitChecked(step, path, "Failed to abort merge"));
}

interface Abort extends Repository {
  keepFiles: KeepFiles;
}

/** Separates what the merge has changed in its files from what somebody has changed since. */
async function keepResolutions(path: string, keepFiles: KeepFiles): Promise<void> {
  const conflicted = await gitConflictedFiles({ path });
  const ofMerge = new Set([...(await listMergedFiles(path)), ...conflicted]);
  const changed = await listChanges(path, hasEntry(path, "AUTO_MERGE") ? "AUTO_MERGE" : "HEAD");
  // A submodule keeps its own changes, and goes along with the files.
  const submodules = new Set(await gitListSubmodules(path));
  const resolved = changed.filter((file) => ofMerge.has(file) && !submodules.has(file));
  if (resolved.length > 0) await keepFiles(resolved, { move: true });
  // Git would remove these itself, but gives up where HEAD has a file in place of their folder.
  const ours = new Set(await listUnmerged(path, "2"));
  for (const file of conflicted)
    if (!ours.has(file) && !submodules.has(file)) await removeProjectEntry(path, file);
  // Git takes all that is staged for a part of the merge.
  const staged = await listChanges(path, "--cached", "HEAD");
  const others = staged.filter((file) => !ofMerge.has(file));
  await unstagePaths(path, others);
}

/** What the step in progress has changed. Git notes in AUTO_MERGE how it has left the files, markers included. */
export const listMergedFiles = (path: string): Promise<string[]> =>
  listChanges(
    path,
    ...(hasEntry(path, "AUTO_MERGE") ? ["HEAD", "AUTO_MERGE"] : ["--cached", "HEAD"]),
  );

async function listChanges(path: string, ...compared: string[]): Promise<string[]> {
  const options = [ignoreInsideSubmodules, "--name-only", "--no-renames", "-z"];
  const args = ["diff", ...options, ...compared, "--"];
  return (await readGit(args, path, "Failed to list changes")).split("\0").filter(Boolean);
}

/** `upstream` is a branch of the remote, as of the last fetch. */
export async function gitRebaseOntoRemote({
  path,
  upstream,
}: Repository & { upstream: string }): Promise<void> {
  await assertSparesIgnored(path, `HEAD..${safeRef(upstream)}`);
  await putBackBuildPolicy(path);
  const message = `Failed to rebase onto ${upstream}. Make sure you have a clean working directory and the remote branch exists`;
  const giveBack = await noteFilesBefore(path, upstream);
  const step = () =>
    rebase(path, upstream, message).catch(async (error: unknown) => {
      await giveBack();
      // One that has begun is on no branch.
      const isOnBranch = (await gitCurrentBranch({ path })) !== null;
      if (isOnBranch && isRebaseInProgress({ path })) await runGit(["rebase", "--quit"], path);
      throw error;
    });
  await keepingIgnored(path, () => withSubmodules(path, step));
}

/** Of the commit at which a rebase has stopped, as options of the commit that takes its place. */
export async function readRebasedAuthor({ path }: Repository): Promise<string[]> {
  const format = "--format=--author=%an <%ae>%n--date=%ad";
  const args = ["log", "-1", "--date=raw", format, "REBASE_HEAD", "--"];
  const options = await readGit(args, path, "Failed to read whose commit this is");
  return options.trim().split("\n");
}

export async function gitRebaseContinue({ path }: Repository): Promise<void> {
  const message =
    "Failed to continue rebase. Make sure conflicts are resolved and changes are staged";
  await withSubmodules(path, () => rebase(path, "--continue", message));
}

async function rebase(path: string, step: string, message: string): Promise<void> {
  const args = await commitAuthorArgs(["-c", "rebase.autoStash=false", "rebase"]);
  try {
    await runGitChecked([...args, step], path, message);
  } catch (error) {
    if (!couldNotSign(error)) throw error;
    // There git keeps what the rebase was begun with.
    await removeProjectEntry(gitFolderOf(path), "rebase-merge/gpg_sign_opt");
    // New versions pick this commit again, and refuse to while its changes are staged.
    if (hasEntry(path, "CHERRY_PICK_HEAD")) {
      const commit = await commitAuthorArgs(["commit", "--reuse-message=REBASE_HEAD"]);
      await runGitChecked([...unsigned, ...commit], path, message);
    }
    await runGitChecked([...unsigned, ...args, "--continue"], path, message);
    tellUnsigned(path);
  }
}

/**
 * Gives a rebase up, and keeps the conflicts that were resolved. Returns the branch with the commits that
 * were rebased already.
 */
export async function gitRebaseAbort({ path, keepFiles }: Abort): Promise<string | null> {
  // What lies there now was changed since, and is no part of it.
  if (!isRebaseInProgress({ path })) throw preconditionError("The rebase is over already.");
  const failure = "Failed to abort rebase";
  await keepResolutions(path, keepFiles);
  // Not `rebase --abort`, which would also take back what was changed in other files.
  await withSubmodules(path, () => runGitChecked(["reset", "--merge"], path, failure));
  const state = join(
    gitFolderOf(path),
    hasEntry(path, "rebase-merge") ? "rebase-merge" : "rebase-apply",
  );
  const read = async (name: string) => (await readProjectText(state, name))?.trim() ?? "";
  const [, branch] = /^refs\/heads\/(.+)/.exec(await read("head-name")) ?? [];
  const ref = branch ?? (await read("orig-head"));
  const resolved = await gitKeepStrayCommits(path);
  await gitLeaveVersion({ path, ref, keepFiles });
  const setAside = await readSetAside({ path });
  await runGitChecked(["rebase", "--quit"], path, failure);
  await gitPutBackSetAside({ path, setAside });
  return resolved;
}

/** The commit with the edits of the user that git has set aside for the merge or rebase in progress. */
export async function readSetAside({ path }: Repository): Promise<string | undefined> {
  const places = ["MERGE_AUTOSTASH", "rebase-merge/autostash", "rebase-apply/autostash"];
  const texts = places.map((place) => readProjectText(gitFolderOf(path), place));
  return (await Promise.all(texts)).find(Boolean)?.trim();
}

/** Once the merge or rebase is over. Where other edits are in their place, git keeps them as its newest stash. */
export async function gitPutBackSetAside({
  path,
  setAside,
}: Repository & { setAside: string | undefined }): Promise<void> {
  if (!setAside) return;
  const { stdout } = await runGit(["rev-parse", "--verify", "--quiet", "refs/stash"], path);
  if (stdout.trim() === setAside) await runGit(["stash", "pop"], path);
}

export async function gitConflictedFiles({ path }: Repository): Promise<string[]> {
  return [...new Set(await listUnmerged(path))];
}

/** Stage 2 is our side of a conflict, and 3 the other one. */
async function listUnmerged(path: string, stage = ""): Promise<string[]> {
  const args = ["ls-files", "--unmerged", "-z"];
  const entries = (await readGit(args, path, "Failed to get merge conflicts")).split("\0");
  // An entry for each side: mode, object and stage, then the name.
  return entries.flatMap((entry) => {
    const [side = "", ...name] = entry.split("\t");
    return side.endsWith(stage) ? name.join("\t") || [] : [];
  });
}
