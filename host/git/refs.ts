import { existsSync } from "node:fs";
import { basename, join } from "node:path";
import { conflictError, ErrorKind, errorMessage, externalError } from "#bridge/shared/errors.ts";
import { previewBranchPrefix } from "#bridge/shared/git-ref.ts";
import { nameSome } from "#bridge/shared/name-some.ts";
import { createLogger } from "#host/base/logging.ts";
import { queueErrorToast } from "#host/core/settings/error-toasts.ts";
import { safeRef } from "./arguments.ts";
import { gitCreateBranch } from "./branches.ts";
import { putBackBuildPolicy } from "./build-policy.ts";
import { withoutFormerLogs } from "./database-logs.ts";
import { assertRoomFor } from "./disk-room.ts";
import { keepingSaves } from "./late-saves.ts";
import { assertReplaceable } from "./replaceable.ts";
import { GitErrorCode, GitStateError } from "./errors.ts";
import { gitFolderOf } from "./git-folder.ts";
import { noteFilesBefore } from "./half-moves.ts";
import { readHead } from "./head.ts";
import { hasKeptRules, keepingIgnored } from "./keep-ignored.ts";
import { describeLock, isLocked } from "./locks.ts";
import { detailOf, readGit, runGit } from "./run.ts";
import { listMovedSubmodules, listOutdatedSubmodules } from "./submodules.ts";
import { whileNoted } from "./unfinished-move.ts";

const log = createLogger("git_utils");

/** The hash of the commit that a branch, a tag or "HEAD" names. */
export async function gitResolveRef({
  path,
  ref = "HEAD",
}: {
  path: string;
  ref?: string;
}): Promise<string> {
  const head = ref === "HEAD" ? await readHead(path) : null;
  if (head) return head.commit;
  const args = ["rev-parse", "--verify", "--end-of-options", safeRef(ref)];
  return (await readGit(args, path, `Failed to resolve ref '${ref}'`)).trim();
}

/** Null while no branch is checked out. */
export async function gitCurrentBranch({ path }: { path: string }): Promise<string | null> {
  const head = await readHead(path);
  if (head) return head.branch;
  const args = ["branch", "--show-current"];
  return (await readGit(args, path, "Failed to get current branch")).trim() || null;
}

export async function gitCommitExists({
  path,
  commitHash,
}: {
  path: string;
  commitHash: string;
}): Promise<boolean> {
  return (await runGit(["cat-file", "-e", `${safeRef(commitHash)}^{commit}`], path)).exitCode === 0;
}

/** The tree without files, to compare with where there is no commit. */
export async function findEmptyTree(path: string): Promise<string> {
  const args = ["hash-object", "-t", "tree", "--stdin"];
  const failure = "Failed to calculate the empty Git tree";
  return (await readGit(args, path, failure, { stdin: "" })).trim();
}

/** The first parent of a commit; null for the first commit of all. */
export async function gitParentCommit(of: { path: string; commitHash: string }) {
  return (await gitParentCommits(of))[0] ?? null;
}

/** A merge has several. */
export async function gitParentCommits({
  path,
  commitHash,
}: {
  path: string;
  commitHash: string;
}): Promise<string[]> {
  const args = ["rev-list", "--parents", "--max-count=1", safeRef(commitHash), "--"];
  return (await runGit(args, path)).stdout.trim().split(" ").slice(1);
}

/** What the user commits while no branch is checked out would be left behind by the next checkout. */
export async function findStrayCommit(path: string): Promise<string | null> {
  if ((await readHead(path))?.branch) return null;
  const known = ["--branches", "--tags", "--remotes", shownHead];
  const args = ["rev-list", "-n", "1", "--ignore-missing", "HEAD", "--not", ...known, "--"];
  return (await runGit(args, path)).stdout.trim() || null;
}

/** Gives such commits a branch, and returns that. */
export async function gitKeepStrayCommits(path: string): Promise<string | null> {
  const commit = await findStrayCommit(path);
  return commit && gitKeepCommit({ path, commit });
}

/** Gives a commit a branch that names it, and returns that. */
export async function gitKeepCommit({
  path,
  commit,
}: {
  path: string;
  commit: string;
}): Promise<string> {
  const branch = previewBranchPrefix + commit.slice(0, 7);
  if (!(await gitCommitExists({ path, commitHash: branch })))
    await gitCreateBranch({ path, branch, from: commit });
  return branch;
}

/** The last commit that was made to show an earlier version. */
export const shownHead = "MORVINT_HEAD";

/** Git also reports a failure when a hook of the project fails after the checkout. */
async function isCheckedOut(path: string, ref: string): Promise<boolean> {
  const read = async (...args: string[]) => (await runGit(args, path)).stdout.trim();
  const [branch, wanted, head, commit] = await Promise.all([
    read("symbolic-ref", "--quiet", "HEAD"),
    read("rev-parse", "--symbolic-full-name", safeRef(ref)),
    read("rev-parse", "HEAD"),
    read("rev-parse", `${safeRef(ref)}^{commit}`),
  ]);
  return head === commit && branch === (wanted.startsWith("refs/heads/") ? wanted : "");
}

/** Returns the files that git would have to overwrite, in which case it has changed nothing. */
export async function tryCheckout(path: string, ref: string): Promise<string[]> {
  // Without the dashes, the name of a file would throw away the changes in that file.
  // Else git would list what is still changed, and for that run the programs of a repository inside that
  // only the new version names.
  const args = ["checkout", "--quiet", "--no-overwrite-ignore", safeRef(ref), "--"];
  const isDone = () => isCheckedOut(path, ref);
  const failure = `Failed to checkout ref '${ref}'`;
  const move = () => tryMove({ path, version: ref }, args, failure, { isDone, withHooks: true });
  // To list what is ignored takes long in a large project, and most checkouts change no rule.
  const rules = ["diff-tree", "-r", "--quiet", "HEAD", safeRef(ref), "--", ":(glob)**/.gitignore"];
  const haveSameRules = (await runGit(rules, path)).exitCode === 0;
  if (haveSameRules && !(await hasKeptRules(path))) return move();
  let inTheWay: string[] = [];
  await keepingIgnored(path, async () => {
    inTheWay = await move();
  });
  return inTheWay;
}

export async function gitCheckout({ path, ref }: { path: string; ref: string }): Promise<void> {
  assertNothingInTheWay(await tryCheckout(path, ref));
}

/** Runs a command that replaces the files by those of a version, and returns the same. */
export async function tryMove(
  { path, version }: { path: string; version: string },
  args: readonly string[],
  failure: string,
  { isDone, withHooks }: { isDone?: () => Promise<boolean>; withHooks?: boolean } = {},
): Promise<string[]> {
  // Git looks for this lock only when it has replaced the files.
  if (await isLocked(join(gitFolderOf(path), "HEAD.lock")))
    throw conflictError(describeLock("HEAD.lock"));
  await assertRoomFor(path, version);
  const replaced = await assertReplaceable(path, version);
  const giveBack = await noteFilesBefore(path, version, replaced);
  await putBackBuildPolicy(path);
  const move = () => keepingSaves(path, replaced, () => runGit(args, path, { withHooks }));
  const result = await whileNoted(path, version, () => withSubmodules(path, move));
  if (result.exitCode === 0 || (await isDone?.())) return [];
  const named = /^\t(.+)$|^error: (?:Entry|Untracked working tree file) '(.+)' (?:not|would) /gm;
  const files = Array.from(result.stderr.matchAll(named), ([, one, other]) => one ?? other ?? "");
  if (files.length > 0) return [...new Set(files)];
  await giveBack();
  throw externalError(`${failure}. ${detailOf(result)}`);
}

/**
 * Runs a step that may replace the files by those of another version, and takes the submodules along. Git
 * leaves them at their commits, which the next version would hold. One that somebody has moved before stays.
 */
export async function withSubmodules<T>(path: string, step: () => Promise<T>): Promise<T> {
  const moved = await listMovedSubmodules(path);
  const outdated = await listOutdatedSubmodules(path, moved);
  try {
    return await withoutFormerLogs(path, step);
  } finally {
    for (const [folder, commit] of await listMovedSubmodules(path)) {
      if (moved.has(folder) && !outdated.has(folder)) continue;
      // The project itself has its files already.
      await moveSubmodule(join(path, folder), commit).catch((error: unknown) => {
        log.warn(`Submodule ${folder} stays at another commit:`, error);
        // Not again for each later step that leaves it where it is.
        if (moved.get(folder) === commit) return;
        const message = `The submodule ${folder} could not go to the commit that this version of the app needs. ${errorMessage(error)}`;
        queueErrorToast({ message });
      });
    }
  }
}

/** The branch that a submodule was on before it went to the commit of another version. */
const leftBranch = "MORVINT_BRANCH";

/** Back at the tip of its branch it is on that again, or the user's next commit there would be on none. */
export async function moveSubmodule(path: string, commit: string): Promise<void> {
  // A checkout would forget a merge that is resolved and not committed yet.
  const isOpen = (name: string) => existsSync(join(gitFolderOf(path), name));
  if (["MERGE_HEAD", "rebase-merge", "rebase-apply"].some(isOpen))
    throw conflictError(
      `A merge or rebase is in progress in ${basename(path)}. Complete or abort it first.`,
    );
  await gitKeepStrayCommits(path);
  const read = async (...args: string[]) => (await runGit(args, path)).stdout.trim();
  const branch = await gitCurrentBranch({ path });
  if (branch !== null) await read("symbolic-ref", leftBranch, `refs/heads/${branch}`);
  const isTip = (await read("rev-parse", "--verify", "--quiet", leftBranch)) === commit;
  await gitCheckout({
    path,
    ref: isTip ? await read("symbolic-ref", "--short", leftBranch) : commit,
  });
}

export function assertNothingInTheWay(files: readonly string[]): void {
  if (files.length === 0) return;
  throw new GitStateError(
    `Your uncommitted changes in ${nameSome(files)} would be overwritten. Commit or discard them, or move the files away, and try again.`,
    ErrorKind.Conflict,
    GitErrorCode.UncommittedChanges,
  );
}
