import { mkdtemp, rm, rmdir, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { ErrorKind } from "#bridge/shared/errors.ts";
import { revertMessagePrefix } from "#bridge/shared/git-ref.ts";
import { writeWholeFile } from "#host/base/write-whole-file.ts";
import { commitAuthorArgs } from "./commit-author.ts";
import { gitFindUncovered, isIgnoreFile } from "./ignored-files.ts";
import { isMergeInProgress, listMergedFiles } from "./merges.ts";
import { withoutHooks } from "./own-commits.ts";
import { gitParentCommit, gitResolveRef } from "./refs.ts";
import { readGit, runGit, runGitChecked } from "./run.ts";
import { gitListIgnoredFiles, snapshotIndex } from "./snapshots.ts";
import { listFilesOf, withTemporaryIndex } from "./temporary-index.ts";

interface Repository {
  path: string;
}

/** A file in a commit; undefined where there is none. */
type Entry = { mode: string; blob: string } | undefined;

type Differences = Map<string, { before: Entry; after: Entry }>;

interface Transfer extends Repository {
  /** The commits whose difference is carried over. */
  from: string;
  to: string;
  /** A snapshot of the files as they are. */
  current: string;
}

export interface TransferPlan {
  /** Files that `to` does not have. */
  deleted: string[];
  /** Files to take from `to`. */
  restored: string[];
  /** Text files that were changed since, in other places. */
  merged: Map<string, Buffer>;
  /** Those of the first two lists whose later changes would be lost. */
  overlapping: string[];
}

const failure = "Failed to change the files back";

export async function gitPlanTransfer({
  path,
  from,
  to,
  current,
}: Transfer): Promise<TransferPlan> {
  const plan: TransferPlan = { deleted: [], restored: [], merged: new Map(), overlapping: [] };
  const differences = await compare(path, from, to);
  if (differences.size === 0) return plan;
  const later = await compare(path, from, current);
  const hasOtherRules = [...differences.keys()].some(isIgnoreFile);
  const uncovered = hasOtherRules && (await gitFindUncovered({ path, from, to }));
  for (const [file, { before, after: target }] of differences) {
    if (uncovered && uncovered.has(file)) continue;
    const since = later.get(file);
    if (since && isSame(since.after, target)) continue;
    const text = since && (await merge(path, { mine: since.after, base: before, other: target }));
    if (text) plan.merged.set(file, text);
    else {
      plan[target ? "restored" : "deleted"].push(file);
      if (since) plan.overlapping.push(file);
    }
  }
  return plan;
}

/** The files that differ between two commits. */
export async function gitChangedPaths({
  path,
  from,
  to,
}: Repository & { from: string; to: string }): Promise<string[]> {
  return [...(await compare(path, from, to)).keys()];
}

/** Returns the files that it has changed; the overlapping ones are among them. */
export async function gitCarryOutTransfer(
  { path, to }: Pick<Transfer, "path" | "to">,
  { deleted, restored, merged }: TransferPlan,
): Promise<string[]> {
  for (const file of deleted) await removeFile(path, file);
  if (restored.length > 0) {
    // Git would report a hook that fails afterwards as its own failure.
    const args = [...withoutHooks, "restore", "--worktree", `--source=${to}`, ...fromStdin];
    const env = snapshotIndex(path);
    const stdin = restored.join("\0");
    await runGitChecked(literally(args), path, failure, ErrorKind.External, { env, stdin });
  }
  for (const [file, text] of merged) await writeWholeFile(join(path, file), text);
  return [...deleted, ...restored, ...merged.keys()];
}

/** Git knows no empty folders, so those that the file leaves go with it. */
async function removeFile(path: string, file: string): Promise<void> {
  await rm(join(path, file), { force: true });
  try {
    for (let folder = dirname(file); folder !== "."; folder = dirname(folder))
      await rmdir(join(path, folder));
  } catch {
    // It still holds something.
  }
}

/**
 * Returns a commit upon HEAD with the files as a snapshot has them; null if they are no others.
 * Ignored ones are left out: it may be pushed.
 */
export async function gitCommitFilesOf({
  path,
  snapshot,
  files,
  message,
}: Repository & { snapshot: string; files: string[]; message: string }): Promise<string | null> {
  const head = await gitResolveRef({ path });
  const wanted = new Set(files);
  for (const file of await gitListIgnoredFiles({ path, entries: files })) wanted.delete(file);
  const changes = [...(await compare(path, head, snapshot))].filter(([file]) => wanted.has(file));
  return changes.length > 0 ? commitUpon(path, head, changes, () => message) : null;
}

/** Returns a commit upon another one, in which these files have other texts. */
export async function gitReplaceTexts({
  path,
  commit,
  texts,
}: Repository & { commit: string; texts: Map<string, string> }): Promise<string> {
  const entries = new Map(
    (await listFilesOf(path, commit)).map(({ file, state }) => [file, state]),
  );
  const files: [string, { after: Entry }][] = [];
  for (const [file, stdin] of texts) {
    const args = ["hash-object", "-w", "--stdin", "--path", file];
    const blob = (await readGit(args, path, failure, { stdin })).trim();
    const mode = entries.get(file)?.split(" ")[0] ?? "100644";
    files.push([file, { after: { mode, blob } }]);
  }
  return commitUpon(path, commit, files, () => "Snapshot");
}

/**
 * Commits the opposite of a commit, for each file that is still as that commit left it, and leaves
 * the files on the disk alone. Returns null when there is none.
 */
export async function gitRevertCommit({
  path,
  commit,
}: Repository & { commit: string }): Promise<string | null> {
  const head = await gitResolveRef({ path });
  const parent = await gitParentCommit({ path, commitHash: commit });
  if (parent === null) return null;
  const later = await compare(path, commit, head);
  const files = [...(await compare(path, commit, parent))].filter(([file]) => !later.has(file));
  if (files.length === 0) return null;

  const reverted = await commitUpon(path, head, files, async (tree) => {
    const isWhole = tree === (await gitResolveRef({ path, ref: `${parent}^{tree}` }));
    if (isWhole) return revertMessagePrefix + parent;
    return `Undo: ${await readGit(["log", "-1", "--format=%s", commit], path, failure)}`;
  });
  await runGitChecked(["update-ref", "-m", "undo", "HEAD", reverted, head], path, failure);
  await gitUnstagePaths({ path, files: files.map(([file]) => file) });
  return reverted;
}

/** Returns a commit that gives each file its later state, and changes nothing else. */
async function commitUpon(
  path: string,
  head: string,
  files: [string, { after: Entry }][],
  describe: (tree: string) => string | Promise<string>,
): Promise<string> {
  // A folder can only take the place of a file that is gone.
  const lines = files
    .toSorted(([, a], [, b]) => Number(a.after !== undefined) - Number(b.after !== undefined))
    .map(([file, { after }]) =>
      after ? `${after.mode} ${after.blob}\t${file}\0` : `0 ${"0".repeat(head.length)}\t${file}\0`,
    );
  const tree = await withTemporaryIndex(path, head, async (env) => {
    const options = { env, stdin: lines.join("") };
    const update = ["update-index", "-z", "--index-info"];
    await runGitChecked(update, path, failure, ErrorKind.External, options);
    return (await readGit(["write-tree"], path, failure, { env })).trim();
  });

  const args = ["commit-tree", "-p", head, "-m", await describe(tree), tree];
  return (await readGit(await commitAuthorArgs(args), path, failure)).trim();
}

/** Forgets what is staged of the files, but for what a merge in progress is going to commit. */
export async function gitUnstagePaths({
  path,
  files,
}: Repository & { files: string[] }): Promise<void> {
  const merged = isMergeInProgress({ path }) ? await listMergedFiles(path) : [];
  const others = files.filter((file) => !merged.includes(file));
  if (others.length === 0) return;
  const args = literally(["reset", "--quiet", ...fromStdin]);
  const options = { stdin: others.join("\0") };
  await runGitChecked(args, path, "Failed to unstage files", ErrorKind.External, options);
}

const fromStdin = ["--pathspec-from-file=-", "--pathspec-file-nul"];
const literally = (args: string[]) => ["--literal-pathspecs", ...args];

async function compare(path: string, from: string, to: string): Promise<Differences> {
  if (from === to) return new Map();
  const args = ["diff-tree", "-r", "-z", "--raw", "--no-renames", "--full-index", from, to];
  const fields = (await readGit(args, path, failure)).split("\0");
  const differences: Differences = new Map();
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

const isSame = (a: Entry, b: Entry) => a?.blob === b?.blob && a?.mode === b?.mode;

/** Null when both sides have changed the same lines, or when there are no lines. */
async function merge(
  path: string,
  versions: Record<"mine" | "base" | "other", Entry>,
): Promise<Buffer | null> {
  const { mine, base, other } = versions;
  if (![mine, base, other].every((entry) => entry?.mode.startsWith("100"))) return null;
  const folder = await mkdtemp(join(tmpdir(), "git-merge-"));
  try {
    const files: string[] = [];
    for (const entry of [mine, base, other]) {
      const { stdout } = await runGit(["cat-file", "blob", entry!.blob], path, bytes);
      files.push(join(folder, String(files.length)));
      await writeFile(files.at(-1)!, stdout, "latin1");
    }
    const { exitCode, stdout } = await runGit(["merge-file", "-p", "-q", ...files], path, bytes);
    return exitCode === 0 ? Buffer.from(stdout, "latin1") : null;
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

const bytes = { encoding: "latin1" } as const;
