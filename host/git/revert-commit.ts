import { join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { revertMessagePrefix } from "#bridge/shared/git-ref.ts";
import { findEntrySync } from "#host/base/safe-paths.ts";
import { findMisspelled } from "#host/base/spelling.ts";
import type { Repository } from "./arguments.ts";
import { selectIgnored } from "./keep-ignored.ts";
import { gitConflictedFiles, isMergeInProgress, listMergedFiles } from "./merges.ts";
import { gitUntrackPaths } from "./stage-paths.ts";
import { unstagePaths } from "./staged.ts";
import { gitParentCommits, gitResolveRef } from "./refs.ts";
import { readGit, runGitChecked } from "./run.ts";
import { commitTree, withTemporaryIndex, writeTree } from "./temporary-index.ts";

/** A file in a commit; undefined where there is none. */
type Entry = { mode: string; blob: string } | undefined;
type Change = [file: string, change: { before: Entry; after: Entry }];

const failure = "Failed to change the files back";

/**
 * Returns a commit upon another one, in which these files are as another folder holds them, or gone. Ignored
 * ones are left out: it may be pushed.
 */
export async function gitCommitUpon({
  path,
  commit,
  folder,
  files,
  message,
}: Repository & {
  commit: string;
  folder: string;
  files: string[];
  message: string;
}): Promise<string> {
  const ignored = await selectIgnored(path, files);
  const others = files.filter((file) => !ignored.has(file));
  return commitTree(path, commit, await takeFiles(path, commit, others, folder), message);
}

/**
 * Returns the tree of a commit in which these files are as a folder holds them, or gone. Git itself has to take
 * them in: it may hold one in another form, as with other line ends or encrypted.
 */
function takeFiles(path: string, commit: string, files: string[], folder = path): Promise<string> {
  const misspelled = findMisspelled(folder, files);
  return withTemporaryIndex(path, commit, async (env) => {
    const update = (some: Iterable<string>, ...options: string[]) => {
      const args = [`--work-tree=${folder}`, "update-index", ...options, "-z", "--stdin"];
      const stdin = Array.from(some, (file) => `${file}\0`).join("");
      return runGitChecked(args, path, failure, { env, stdin });
    };
    const others = files.filter((file) => !misspelled.has(file));
    await update(others, "--add", "--replace", "--remove");
    if (misspelled.size > 0) await update(misspelled, "--force-remove");
    return (await readGit(["write-tree"], path, failure, { env })).trim();
  });
}

/**
 * Commits the opposite of a commit, for each file that is still as that commit left it, and leaves
 * the files on the disk alone. Of those that were committed again since, it commits what is on the disk for
 * `takenBack`. Returns null when there is none, and for a merge: its opposite would also take back what
 * others have done. With `own`, other files take part only where the disk already holds what is committed.
 * What the index has of these files is of the former version then.
 */
export async function gitRevertCommit({
  path,
  commit,
  takenBack,
  own,
}: Repository & {
  commit: string;
  takenBack: string[];
  own?: ReadonlySet<string> | undefined;
}): Promise<{ commit: string; files: string[] } | null> {
  const head = await gitResolveRef({ path });
  const [parent, merged] = await gitParentCommits({ path, commitHash: commit });
  if (!parent || merged) return null;
  const later = await gitCompare({ path, from: commit, to: head });
  const changes = await gitCompare({ path, from: commit, to: parent });
  const ceased = await selectCeased(path, changes, new Set(takenBack));
  const opposite = [...changes].filter(([file]) => !later.has(file) && !ceased.has(file));
  const isOwn = ([file]: Change) => own?.has(file) ?? true;
  const others = opposite.filter((change) => !isOwn(change));
  const files = [...opposite.filter(isOwn), ...(await selectPresent(path, head, others))];
  // One that the last version lacks may be the user's own.
  const changedSince = takenBack.filter((file) => later.get(file)?.after);
  files.push(...(await compareWithDisk(path, head, changedSince)));
  if (files.length === 0) return null;

  const reverted = await commitUpon(path, head, files, async (tree) => {
    const isWhole = tree === (await gitResolveRef({ path, ref: `${parent}^{tree}` }));
    if (isWhole) return revertMessagePrefix + parent;
    return `Undo: ${await readGit(["log", "-1", "--format=%s", commit], path, failure)}`;
  });
  await runGitChecked(["update-ref", "-m", "undo", "HEAD", reverted, head], path, failure);
  return { commit: reverted, files: files.map(([file]) => file) };
}

/** The changes that the disk already holds. What git ignores by now may be secret. */
async function selectPresent(path: string, commit: string, changes: Change[]): Promise<Change[]> {
  const reachable = changes.flatMap(([file]) => (isPlaceTaken(path, file) ? [] : file));
  const ignored = await selectIgnored(path, reachable);
  const files = reachable.filter((file) => !ignored.has(file));
  const onDisk = await compareWithDisk(path, commit, files);
  return changes.filter(([file, { after }]) => {
    const present = onDisk.get(file);
    return present && isDeepStrictEqual(present.after, after);
  });
}

/** Files that the user has ceased to track, which was committed with the answer: no version may hold them again. */
function selectCeased(
  path: string,
  changes: ReadonlyMap<string, Change[1]>,
  takenBack: ReadonlySet<string>,
): Promise<Set<string>> {
  const removed = [...changes].flatMap(([file, { before }]) =>
    before || takenBack.has(file) || isPlaceTaken(path, file) ? [] : file,
  );
  return selectIgnored(path, removed);
}

/** Whether a folder has the name of this file, or a file or link that of one of its folders. */
function isPlaceTaken(path: string, file: string): boolean {
  const names = file.split("/");
  return names.some((_, index) => {
    const place = join(path, ...names.slice(0, index + 1));
    const entry = findEntrySync(place);
    return entry !== undefined && entry.isDirectory() === (index === names.length - 1);
  });
}

/** Those of the files that the disk holds otherwise than a commit. */
export async function compareWithDisk(path: string, commit: string, files: string[]) {
  if (files.length === 0) return new Map<string, never>();
  return gitCompare({ path, from: commit, to: await takeFiles(path, commit, files) });
}

/** Returns a commit that gives each file its later state, and changes nothing else. */
async function commitUpon(
  path: string,
  head: string,
  files: [string, { after: Entry }][],
  describe: (tree: string) => string | Promise<string>,
): Promise<string> {
  const removed = files.flatMap(([file, { after }]) => (after ? [] : file));
  const added = files.flatMap(([file, { after }]) =>
    after ? { file, state: `${after.mode} blob ${after.blob}` } : [],
  );
  const tree = await writeTree(path, head, { removed, added });
  return commitTree(path, head, tree, await describe(tree));
}

/**
 * Forgets what is staged of the files, but for what a merge in progress is going to commit, and for conflicts:
 * without them, whoever continues a cherry-pick would commit git's markers. One that holds what is committed
 * has none any more.
 */
export async function gitUnstagePaths({
  path,
  files,
}: Repository & { files: string[] }): Promise<void> {
  if (files.length === 0) return;
  const merged = isMergeInProgress({ path }) ? await listMergedFiles(path) : [];
  const conflicted = (await gitConflictedFiles({ path })).filter((file) => files.includes(file));
  const kept = new Set([...merged, ...(await compareWithDisk(path, "HEAD", conflicted)).keys()]);
  const others = files.filter((file) => !kept.has(file));
  await unstagePaths(path, others);
  // Git would find a renamed file by its former spelling, and go on with that.
  await gitUntrackPaths({ path, filepaths: [...findMisspelled(path, others)] });
}

/**
 * Forgets those of the files that are new in the index and gone from the disk. Git would go on to count them,
 * though no version has them either.
 */
export async function gitUnstageMissing({
  path,
  files,
}: Repository & { files: string[] }): Promise<void> {
  const missing = new Set(files.filter((file) => !findEntrySync(join(path, file))));
  if (missing.size === 0) return;
  const args = ["diff", "--cached", "--name-only", "--no-renames", "--diff-filter=A", "-z"];
  const added = (await readGit(args, path, failure)).split("\0");
  await gitUnstagePaths({ path, files: added.filter((file) => missing.has(file)) });
}

/** The files that differ between two commits. */
export async function gitCompare({
  path,
  from,
  to,
}: Repository & { from: string; to: string }): Promise<
  Map<string, { before: Entry; after: Entry }>
> {
  if (from === to) return new Map();
  const args = ["diff-tree", "-r", "-z", "--raw", "--no-renames", "--full-index", from, to];
  const fields = (await readGit(args, path, failure)).split("\0");
  const differences = new Map<string, { before: Entry; after: Entry }>();
  for (let i = 0; i + 1 < fields.length; i += 2) {
    const [oldMode = "", newMode = "", oldBlob = "", newBlob = ""] = fields[i]!.slice(1).split(" ");
    // The commit of a repository inside this one.
    if (oldMode === "160000" || newMode === "160000") continue;
    const before = entryOf(oldMode, oldBlob);
    differences.set(fields[i + 1]!, { before, after: entryOf(newMode, newBlob) });
  }
  return differences;
}

const entryOf = (mode: string, blob: string): Entry =>
  mode === "000000" ? undefined : { mode, blob };
