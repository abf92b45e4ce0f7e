// Commits of the working tree as it is, which belong to no branch: what a turn finds and what it
// leaves, so that it can be taken back.
import {
  access,
  constants,
  copyFile,
  lstat,
  readdir,
  readFile,
  rm,
  utimes,
} from "node:fs/promises";
import { basename, join, resolve } from "node:path";
import { ErrorKind } from "#bridge/shared/errors.ts";
import { withKeyedLock } from "#host/base/keyed-lock.ts";
import { mapConcurrently } from "#host/base/map-concurrently.ts";
import { isUnfinishedWrite } from "#host/base/write-whole-file.ts";
import { commitAuthorArgs } from "./commit-author.ts";
import { gitFolderOf, sharedGitFolderOf } from "./git-folder.ts";
import { gitFailure, readGit, runGit, runGitChecked } from "./run.ts";
import { openEmptyRepositories, withTemporaryIndex } from "./temporary-index.ts";

/** The revision of a snapshot. Not in a folder: `git push --mirror` would send all that is in one. */
export const gitSnapshotRef = (name: string) => `refs/morvint-${name.replaceAll("/", "-")}`;
/** Where they were before. */
const formerRefs = "refs/morvint/";
/** Of all names together. */
const maxSnapshots = 400;
/** A larger file that no commit has would be copied into the repository. */
const maxNewFileBytes = 100 * 1024 * 1024;

const failure = "Failed to save a snapshot of the files";

interface Repository {
  path: string;
}

/**
 * Saves all files but the ignored ones and those in repositories inside of this one, and returns the
 * commit, whose parent is HEAD. Files, HEAD and the user's index stay as they are. Snapshots have an
 * index of their own, which is kept, so that git reads only what has changed since the last one.
 * Of the other files it holds `files`, and those that the snapshots `like` it hold.
 */
export async function gitSaveSnapshot({
  path,
  name,
  files = [],
  like = [],
}: Repository & { name: string; files?: string[]; like?: string[] }): Promise<string> {
  return withKeyedLock(`git-snapshot:${resolve(path)}`, async () => {
    const [tree] = await Promise.all([writeTree(path), moveFormerSnapshots(path)]);
    const added = await Promise.all([
      findLacking(path, tree, files),
      ...like.map((other) => listAdded(path, tree, other)),
    ]);
    return store({ path, name }, await replaceFiles(path, tree, added.flat()), "HEAD");
  });
}

/** Lets the next snapshots know no ignored file but those that the user has committed. */
export async function gitForgetIgnoredFiles({ path }: Repository): Promise<void> {
  await withKeyedLock(`git-snapshot:${resolve(path)}`, async () => {
    const env = await unlockIndex(path);
    const list = async (options?: { env: { GIT_INDEX_FILE: string } }) => {
      const args = ["ls-files", "-z", "--cached", "--ignored", "--exclude-standard"];
      return (await runGit(args, path, options)).stdout.split("\0").filter(Boolean);
    };
    const known = await list({ env });
    if (known.length === 0) return;
    const committed = new Set(await list());
    const stdin = known.filter((file) => !committed.has(file)).join("\0");
    const args = ["update-index", "--force-remove", "-z", "--stdin"];
    await runGitChecked(args, path, failure, ErrorKind.External, { env, stdin });
  });
}

async function store(
  { path, name }: Repository & { name: string },
  tree: string,
  parent: string,
): Promise<string> {
  const commitTree = async (...parents: string[]) =>
    runGit(await commitAuthorArgs(["commit-tree", "-m", "Snapshot", ...parents, tree]), path);
  let result = await commitTree("-p", parent);
  // A repository without a commit has no HEAD.
  if (result.exitCode !== 0) result = await commitTree();
  if (result.exitCode !== 0) throw gitFailure(failure, result);
  const commit = result.stdout.trim();
  await gitNameSnapshot({ path, name, commit });
  return commit;
}

export async function gitNameSnapshot({
  path,
  name,
  commit,
}: Repository & { name: string; commit: string }): Promise<void> {
  await runGitChecked(["update-ref", gitSnapshotRef(name), commit], path, failure);
}

/** Gives those of an earlier version of the application their new names. */
async function moveFormerSnapshots(path: string): Promise<void> {
  if (!(await mayHaveFormerSnapshots(path))) return;
  const former = await listRefs(path, formerRefs);
  if (former.size === 0) return;
  const known = await listRefs(path, gitSnapshotRef("*"));
  const stdin = Array.from(former, ([ref, commit]) => {
    const name = gitSnapshotRef(ref.slice(formerRefs.length));
    return `${known.has(name) ? "" : `create ${name} ${commit}\n`}delete ${ref}\n`;
  });
  await runGit(["update-ref", "--stdin"], path, { stdin: stdin.join("") });
}

/** Looks where git keeps its refs: starting it before each snapshot would cost far more. */
async function mayHaveFormerSnapshots(path: string): Promise<boolean> {
  const folder = sharedGitFolderOf(path);
  const [single, packed, tables] = await Promise.all([
    readdir(join(folder, formerRefs)).catch(() => []),
    readFile(join(folder, "packed-refs"), "latin1").catch(() => ""),
    lstat(join(folder, "reftable")).catch(() => null),
  ]);
  return single.length > 0 || packed.includes(` ${formerRefs}`) || tables !== null;
}

/** The commits of the refs that have one of these names, or match one of these patterns. */
async function listRefs(path: string, ...patterns: string[]): Promise<Map<string, string>> {
  const args = ["for-each-ref", "--format=%(refname) %(objectname)", ...patterns];
  const { stdout } = await runGit(args, path);
  return new Map(
    Array.from(stdout.matchAll(/(\S+) (\w+)/g), ([, ref = "", commit = ""]) => [ref, commit]),
  );
}

/** Puts these files and folders into a snapshot as they are now, ignored files too. */
export async function gitAddToSnapshot({
  path,
  name,
  files,
}: Repository & { name: string; files: string[] }): Promise<void> {
  if (files.length === 0) return;
  await withKeyedLock(`git-snapshot:${resolve(path)}`, async () => {
    const [old] = await gitFindSnapshots({ path, names: [name] });
    if (!old) return;
    await store({ path, name }, await replaceFiles(path, old, files), `${old}^`);
  });
}

/** Those of the files that a snapshot does not hold. */
export async function gitFindMissing({
  path,
  name,
  files,
}: Repository & { name: string; files: string[] }): Promise<string[]> {
  return findLacking(path, gitSnapshotRef(name), files);
}

async function findLacking(path: string, tree: string, files: string[]): Promise<string[]> {
  if (files.length === 0) return [];
  // A command line can hold only so many.
  const wanted = files.length > 100 ? [] : files;
  const args = ["--literal-pathspecs", "ls-tree", "-r", "-z", "--name-only", tree, "--", ...wanted];
  const known = new Set((await readGit(args, path, failure)).split("\0"));
  return files.filter((file) => !known.has(file));
}

async function listAdded(path: string, from: string, to: string): Promise<string[]> {
  const options = ["-r", "-z", "--name-only", "--no-renames", "--diff-filter=A"];
  const added = (await readGit(["diff-tree", ...options, from, to], path, failure)).split("\0");
  const isThere = await mapConcurrently(added, 32, (file) => findStatus(path, file));
  return added.filter((file, index) => file && isThere[index]);
}

const findStatus = (path: string, file: string) => lstat(join(path, file)).catch(() => null);

/** Returns the tree with these files and folders as they are now. */
async function replaceFiles(path: string, tree: string, entries: string[]): Promise<string> {
  if (entries.length === 0) return tree;
  return withTemporaryIndex(path, tree, async (env) => {
    const files = await withFilesBelow(path, entries, env);
    const isBehindLink = await mapConcurrently(files, 32, (file) => hasLinkAbove(path, file));
    // Git would fail for all.
    const taken = files.filter((_, index) => !isBehindLink[index]);
    const stdin = await toIndexInput(path, taken);
    await runGitChecked(updateIndex, path, failure, ErrorKind.External, { env, stdin });
    return (await readGit(["write-tree"], path, failure, { env })).trim();
  });
}

async function hasLinkAbove(path: string, file: string): Promise<boolean> {
  for (const folder of foldersOf(file))
    if ((await findStatus(path, folder))?.isSymbolicLink()) return true;
  return false;
}

/** "a", "a/b" for "a/b/c". */
const foldersOf = (file: string) =>
  Array.from(file.matchAll(/\//g), ({ index }) => file.slice(0, index));

/** For the entries that are or were folders, the files in them. */
async function withFilesBelow(path: string, entries: string[], env: { GIT_INDEX_FILE: string }) {
  const states = await mapConcurrently(entries, 32, (entry) => findStatus(path, entry));
  const list = async (...args: string[]) =>
    (await readGit(["--literal-pathspecs", "ls-files", "-z", ...args], path, failure, { env }))
      .split("\0")
      .filter((file) => !/^$|\/$/.test(file));
  const folders = entries.filter((_, index) => states[index]?.isDirectory());
  const files = entries.filter((_, index) => !states[index]?.isDirectory());
  const replaced = new Set(entries.filter((_, index) => !states[index]?.isFile()));
  if (replaced.size === 0) return files;
  const former = await list("--cached");
  return [
    ...files,
    ...former.filter((file) => foldersOf(file).some((folder) => replaced.has(folder))),
    ...(folders.length > 0 ? await list("--others", "--exclude-standard", "--", ...folders) : []),
  ];
}

/** Of these files and what is in these folders, those that git ignores, but no installed packages. */
export async function gitListIgnoredFiles({
  path,
  entries,
}: Repository & { entries: string[] }): Promise<string[]> {
  const options = ["-z", "--others", "--ignored", "--exclude-standard"];
  const args = ["--literal-pathspecs", "ls-files", ...options, "--", ...entries];
  const files = (await readGit(args, path, "Failed to list ignored files")).split("\0");
  return files.filter((file) => !/^$|\/$|(^|\/)node_modules\//.test(file));
}

/** The commits that were saved under the names; null for each that is kept no more. */
export async function gitFindSnapshots({
  path,
  names,
}: Repository & { names: string[] }): Promise<(string | null)[]> {
  const refsOf = (name: string) => [gitSnapshotRef(name), formerRefs + name];
  const found = await listRefs(path, ...names.flatMap(refsOf));
  return names.map((name) => {
    const ref = refsOf(name).find((one) => found.has(one));
    return (ref && found.get(ref)) || null;
  });
}

export const snapshotIndex = (path: string) => ({
  GIT_INDEX_FILE: join(gitFolderOf(path), "morvint-index"),
});

async function unlockIndex(path: string): Promise<{ GIT_INDEX_FILE: string }> {
  const env = snapshotIndex(path);
  // Of a git that was killed: nobody else uses this index.
  await rm(`${env.GIT_INDEX_FILE}.lock`, { force: true });
  return env;
}

async function writeTree(path: string): Promise<string> {
  const env = await unlockIndex(path);
  const index = env.GIT_INDEX_FILE;
  if (!(await lstat(index).catch(() => null)))
    await copyIndex(join(index, "../index"), index).catch(() => {});
  try {
    return await updateTree(path, env);
  } catch {
    // The user's index may have held a merge with conflicts.
    await rm(index, { force: true });
    return updateTree(path, env);
  }
}

/** Git reads again what is not older than the index: it may have been changed at the same moment. */
async function copyIndex(from: string, to: string): Promise<void> {
  const time = Math.floor((await lstat(from)).mtimeMs) / 1000;
  await copyFile(from, to);
  await utimes(to, time, time);
}

const updateIndex = ["update-index", "--add", "--remove", "--replace", "-z", "--stdin"];

/** A line for each file that git can take in, or that is gone. */
async function toIndexInput(
  path: string,
  files: readonly string[],
  maxBytes = Infinity,
): Promise<string> {
  const lines = await mapConcurrently(files, 32, async (file) => {
    const line = `${file}\0`;
    const status = await findStatus(path, file);
    if (status?.isSocket() || status?.isFIFO()) return "";
    if (!status?.isFile()) return line;
    if (status.size > maxBytes) return "";
    // A container may have left some that only its user can read, and git would fail for all.
    return access(join(path, file), constants.R_OK).then(
      () => line,
      () => "",
    );
  });
  return lines.join("");
}

async function updateTree(path: string, env: { GIT_INDEX_FILE: string }): Promise<string> {
  const options = ["--modified", "--others", "--exclude-standard", "--deduplicate"];
  const listed = await runGit(["ls-files", "-z", ...options], path, { env });
  const entries = await openEmptyRepositories(path, listed.stdout.split("\0"));
  const files = [...new Set(entries)].filter(
    (file) => !/^$|\/$/.test(file) && !isUnfinishedWrite(basename(file)),
  );
  const stdin = await toIndexInput(path, files, maxNewFileBytes);
  if (stdin) await runGitChecked(updateIndex, path, failure, ErrorKind.External, { env, stdin });
  return (await readGit(["write-tree"], path, failure, { env })).trim();
}

/** Forgets the oldest ones; git's own clean-up removes what only they held. */
export async function gitPruneSnapshots({ path }: Repository): Promise<void> {
  const newestFirst = ["for-each-ref", "--sort=-committerdate", "--format=%(refname)"];
  const old = (await runGit([...newestFirst, gitSnapshotRef("*")], path)).stdout
    .split("\n")
    .filter(Boolean);
  const stdin = old.slice(maxSnapshots).map((ref) => `delete ${ref}\n`);
  if (stdin.length > 0) await runGit(["update-ref", "--stdin"], path, { stdin: stdin.join("") });
}
