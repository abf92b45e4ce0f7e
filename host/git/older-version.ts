// Going back to the files of an older version. Its commit is made first; then git moves there by the
// forms that refuse to replace what no version holds.
import { existsSync } from "node:fs";
import { join } from "node:path";
import { safeRef } from "./arguments.ts";
import {
  findIgnoredInTheWay,
  gitFindUncovered,
  haveSameRules,
  isIgnoreFile,
} from "./ignored-files.ts";
import { keepingIgnored } from "./keep-ignored.ts";
import { makeOwnCommit } from "./own-commits.ts";
import type { KeepFiles } from "./put-back.ts";
import {
  assertNothingInTheWay,
  gitCurrentBranch,
  gitResolveRef,
  shownHead,
  tryCheckout,
  tryMove,
} from "./refs.ts";
import { listOfOtherUsers } from "./replaceable.ts";
import { pathsFromStdin, runGit, runGitChecked } from "./run.ts";
import {
  commitTree,
  type Exceptions,
  listFilesOf,
  type TreeEntry,
  writeTree,
} from "./temporary-index.ts";

interface VersionOfRepository {
  path: string;
  version: string;
}

const failure = "Failed to prepare the earlier version";

/**
 * Checks out an older version. The present rules of what git ignores stay in force, and the ignored
 * files lie where they are, so the commit may be a child of that version which belongs to no branch.
 * Returns the files of other users, which stay as they are.
 */
export async function gitShowVersion({
  path,
  version,
  keepFiles,
}: VersionOfRepository & { keepFiles: KeepFiles }): Promise<string[]> {
  const { files, present, changes, ofOtherUsers } = await compareWithPresent(path, version);
  if (!haveSameRules(files, present)) {
    changes.removed.push(...namesOf(files).filter(isIgnoreFile));
    changes.added.push(...present.filter(({ file }) => isIgnoreFile(file)));
  }
  let ref = version;
  if (changes.removed.length + changes.added.length > 0) {
    const tree = await writeTree(path, version, changes);
    ref = await commitTree(path, version, tree, "An earlier version, without ignored files");
    await runGitChecked(["update-ref", shownHead, ref], path, failure);
  }
  await gitLeaveVersion({ path, ref, keepFiles });
  return ofOtherUsers;
}

/**
 * Gives the branch a new commit with the files of an older version, and returns it; null when they are
 * the present ones. Ignored files are in none, and stay as they are.
 */
export async function gitRestoreVersion({
  path,
  version,
  message,
  savedMessage,
}: VersionOfRepository & {
  message: string;
  /** The message of a version with what another program saves in the same moment. */
  savedMessage: string;
}): Promise<string | null> {
  const head = await gitResolveRef({ path });
  const { files, present, changes } = await compareWithPresent(path, version);
  const trees = { from: head, files: present, to: version, others: files };
  const uncovered = await gitFindUncovered({ path, ...trees });
  changes.added.push(...present.filter(({ file }) => uncovered.has(file)));
  const tree = await writeTree(path, version, changes);
  if (tree === (await gitResolveRef({ path, ref: "HEAD^{tree}" }))) return null;

  const options = ["--quiet", "--ff-only", "--no-overwrite-ignore", "--no-autostash"];
  const merge = ["merge", ...options, "--no-verify-signatures"];
  let commit = head;
  const move = async () => {
    commit = await commitTree(path, await gitResolveRef({ path }), tree, message);
    return tryMove({ path, version: commit }, [...merge, commit], "Failed to restore the version");
  };
  const save = (saved: string[]) => commitFiles(path, saved, savedMessage);
  const restore = () => moveDespiteSaves(move, save);
  await (haveSameRules(files, present) ? restore() : keepingIgnored(path, restore));
  return commit;
}

/**
 * Goes back to a branch, or on to another version. Files that somebody has changed in an older version,
 * as a development server does, must not keep the user there: those in the way are kept elsewhere.
 */
export async function gitLeaveVersion({
  path,
  ref,
  keepFiles,
}: {
  path: string;
  ref: string;
  keepFiles: KeepFiles;
}): Promise<void> {
  const keep = async (files: string[]) => {
    if ((await gitCurrentBranch({ path })) !== null) assertNothingInTheWay(files);
    await keepFiles(await listUnlike(path, ref, files));
    await commitFiles(path, files, "Changed while it was shown", "--force");
    await runGitChecked(["update-ref", shownHead, "HEAD"], path, failure);
  };
  if ((await gitCurrentBranch({ path })) !== null)
    assertNothingInTheWay(await listDeletedInTheWay(path, ref));
  await moveDespiteSaves(() => tryCheckout(path, ref), keep);
}

/**
 * Git would bring these files back without a word, now or on the way back, where it refuses to replace edited ones.
 * `filter` is an option of `git diff-tree`.
 */
export async function listDeletedInTheWay(
  path: string,
  ref: string,
  ...filter: string[]
): Promise<string[]> {
  const { stdout } = await runGit(["ls-files", "--deleted", "-z"], path);
  const deleted = new Set(stdout.split("\0").filter(Boolean));
  if (deleted.size === 0) return [];
  const compare = ["diff-tree", "-r", "-z", "--name-only", ...filter, "HEAD", safeRef(ref)];
  const replaced = (await runGit([...compare, "--"], path)).stdout.split("\0");
  return replaced.filter((file) => deleted.has(file));
}

/** Some programs save a file every moment. What a commit holds, git replaces. */
async function moveDespiteSaves(
  move: () => Promise<string[]>,
  save: (files: string[]) => Promise<void>,
): Promise<void> {
  for (let attempt = 1; attempt < 10; attempt++) {
    const files = await move();
    if (files.length === 0) return;
    await save(files);
  }
  assertNothingInTheWay(await move());
}

async function commitFiles(path: string, files: string[], message: string, ...options: string[]) {
  const add = ["--literal-pathspecs", "add", "--all", ...options, ...pathsFromStdin];
  const stdin = files.join("\0");
  // Git refuses to add ignored files.
  if ((await runGit(add, path, { stdin })).exitCode !== 0) assertNothingInTheWay(files);
  // The program may have taken its change back meanwhile.
  await makeOwnCommit(path, ["commit", "--allow-empty", "-m", message], failure);
}

/**
 * `changes` keep it from replacing ignored files, those of other users, and edits that the user has told git to
 * overlook.
 */
async function compareWithPresent(path: string, version: string) {
  const [files, present, overlooked] = await Promise.all([
    listFilesOf(path, version),
    listFilesOf(path, "HEAD"),
    findOverlookedEdits(path),
  ]);
  const known = new Set(namesOf(present));
  const others = namesOf(files).filter((file) => !known.has(file));
  const states = new Map(files.map(({ file, state }) => [file, state]));
  const replaced = present.filter(({ file, state }) => states.get(file) !== state);
  const ofOtherUsers = await listOfOtherUsers(path, [...others, ...namesOf(replaced)]);
  const fixed = new Set(ofOtherUsers);
  const changes: Exceptions = {
    removed: [
      ...(await findIgnoredInTheWay(path, others)),
      ...others.filter((file) => fixed.has(file)),
    ],
    added: present.filter(({ file }) => overlooked.has(file) || fixed.has(file)),
  };
  return { files, present, changes, ofOtherUsers };
}

/** Finds edits of files that are marked as unchanged (assume-unchanged, skip-worktree). */
async function findOverlookedEdits(path: string): Promise<Set<string>> {
  const { stdout } = await runGit(["ls-files", "-v", "-z"], path);
  const marked = stdout.split("\0").flatMap((line) => (/^[a-zS] /.test(line) ? line.slice(2) : []));
  if (marked.length === 0) return new Set();
  // Marked files that are not there belong to a sparse checkout.
  const isThere = marked.filter((file) => existsSync(join(path, file)));
  return new Set(await listUnlike(path, "HEAD", isThere));
}

/** Returns those files that hold something else than in the version. */
async function listUnlike(path: string, version: string, files: string[]): Promise<string[]> {
  const stdin = files.map((file) => `${file}\n`).join("");
  // Git stops at a folder. What follows counts as other.
  const { stdout } = await runGit(["hash-object", "--stdin-paths"], path, { stdin });
  const blobs = stdout.split("\n");
  const held = new Map((await listFilesOf(path, version)).map(({ file, state }) => [file, state]));
  return files.filter((file, index) => !held.get(file)?.endsWith(` ${blobs[index]}`));
}

const namesOf = (entries: readonly TreeEntry[]) => entries.map(({ file }) => file);
