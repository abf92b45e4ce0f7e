// Commits of the working tree as it is, which belong to no branch: what a turn finds and what it
// leaves, so that it can be taken back.
import { access, constants, copyFile, lstat, mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, join, resolve } from "node:path";
import { ErrorKind } from "#bridge/shared/errors.ts";
import { withKeyedLock } from "#host/base/keyed-lock.ts";
import { mapConcurrently } from "#host/base/map-concurrently.ts";
import { isUnfinishedWrite } from "#host/base/write-whole-file.ts";
import { commitAuthorArgs } from "./commit-author.ts";
import { gitFailure, readGit, runGit, runGitChecked } from "./run.ts";

const refs = "refs/morvint/";
/** Of all names together. */
const maxSnapshots = 400;
/** A larger file that no commit has would be copied into the repository. */
const maxNewFileBytes = 100 * 1024 * 1024;

const failure = "Failed to save a snapshot of the files";

interface Repository {
  path: string;
}

/**
 * Saves all files but the ignored ones, and returns the commit, whose parent is HEAD. Files, HEAD and
 * the user's index stay as they are. Snapshots have an index of their own, which is kept, so that
 * git reads only what has changed since the last one. Of the ignored files it holds `files`, and
 * those of the snapshots before it.
 */
export async function gitSaveSnapshot({
  path,
  name,
  files = [],
}: Repository & { name: string; files?: readonly string[] }): Promise<string> {
  return withKeyedLock(`git-snapshot:${resolve(path)}`, async () => {
    return store({ path, name }, await writeTree(path, files), "HEAD");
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
  await runGitChecked(["update-ref", refs + name, commit], path, failure);
  return commit;
}

/**
 * Puts these files into a snapshot as they are now, ignored ones too. Later snapshots know them
 * as well.
 */
export async function gitAddToSnapshot({
  path,
  name,
  files,
}: Repository & { name: string; files: string[] }): Promise<void> {
  await withKeyedLock(`git-snapshot:${resolve(path)}`, async () => {
    const old = await gitFindSnapshot({ path, name });
    if (old === null || files.length === 0) return;
    const stdin = await toIndexInput(path, files);
    const update = (env: { GIT_INDEX_FILE: string }) =>
      runGitChecked(updateIndex, path, failure, ErrorKind.External, { env, stdin });
    await update(await snapshotIndex(path));
    const tree = await withTemporaryIndex(path, old, async (env) => {
      await update(env);
      return (await readGit(["write-tree"], path, failure, { env })).trim();
    });
    await store({ path, name }, tree, `${old}^`);
  });
}

interface Entries extends Repository {
  entries: string[];
}

/** Of these files and what is in these folders, those that git ignores, but no installed packages. */
export const gitListIgnoredFiles = (request: Entries): Promise<string[]> =>
  listUntracked(request, "--ignored", "--exclude-standard");

/** The same with those that git does not ignore, and that no commit has. */
export const gitListUntrackedFiles = (request: Entries): Promise<string[]> =>
  listUntracked(request);

async function listUntracked({ path, entries }: Entries, ...options: string[]): Promise<string[]> {
  const args = ["--literal-pathspecs", "ls-files", "-z", "--others", ...options, "--", ...entries];
  const files = (await readGit(args, path, "Failed to list untracked files")).split("\0");
  return files.filter((file) => !/^$|\/$|(^|\/)node_modules\//.test(file));
}

/** Runs `work` with an index that holds the files of a commit, and forgets it. */
export async function withTemporaryIndex<T>(
  path: string,
  commit: string,
  work: (env: { GIT_INDEX_FILE: string }) => Promise<T>,
): Promise<T> {
  const folder = await mkdtemp(join(tmpdir(), "git-index-"));
  try {
    const env = { GIT_INDEX_FILE: join(folder, "index") };
    await runGitChecked(["read-tree", commit], path, failure, ErrorKind.External, { env });
    return await work(env);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/** The commit that was saved under the name, if it is still kept. */
export async function gitFindSnapshot({
  path,
  name,
}: Repository & { name: string }): Promise<string | null> {
  const args = ["rev-parse", "--verify", "--quiet", `${refs}${name}^{commit}`];
  return (await runGit(args, path)).stdout.trim() || null;
}

export async function snapshotIndex(path: string): Promise<{ GIT_INDEX_FILE: string }> {
  const name = "morvint-index";
  const folder = join(path, ".git");
  // That of a worktree or a submodule is elsewhere.
  if ((await lstat(folder)).isDirectory()) return { GIT_INDEX_FILE: join(folder, name) };
  const file = await readGit(["rev-parse", "--git-path", name], path, failure);
  return { GIT_INDEX_FILE: resolve(path, file.trim()) };
}

async function unlockIndex(path: string): Promise<{ GIT_INDEX_FILE: string }> {
  const env = await snapshotIndex(path);
  // Of a git that was killed: nobody else uses this index.
  await rm(`${env.GIT_INDEX_FILE}.lock`, { force: true });
  return env;
}

async function writeTree(path: string, ignored: readonly string[]): Promise<string> {
  const env = await unlockIndex(path);
  const index = env.GIT_INDEX_FILE;
  if (!(await lstat(index).catch(() => null)))
    await copyFile(join(index, "../index"), index).catch(() => {});
  try {
    return await updateTree(path, env, ignored);
  } catch {
    // The user's index may have held a merge with conflicts.
    await rm(index, { force: true });
    return updateTree(path, env, ignored);
  }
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
    const status = await lstat(join(path, file)).catch(() => null);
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

async function updateTree(
  path: string,
  env: { GIT_INDEX_FILE: string },
  ignored: readonly string[],
): Promise<string> {
  const options = ["--modified", "--others", "--exclude-standard", "--deduplicate"];
  const listed = await runGit(["ls-files", "-z", ...options], path, { env });
  const others = await mapConcurrently(ignored, 32, async (file) => {
    const status = await lstat(join(path, file)).catch(() => null);
    return status?.isDirectory() ? "" : file;
  });
  const files = [...new Set([...listed.stdout.split("\0"), ...others])].filter(
    (file) => !/^$|\/$/.test(file) && !isUnfinishedWrite(basename(file)),
  );
  const stdin = await toIndexInput(path, files, maxNewFileBytes);
  if (stdin) await runGitChecked(updateIndex, path, failure, ErrorKind.External, { env, stdin });
  return (await readGit(["write-tree"], path, failure, { env })).trim();
}

/** Forgets the oldest ones; git's own clean-up removes what only they held. */
export async function gitPruneSnapshots({ path }: Repository): Promise<void> {
  const newestFirst = ["for-each-ref", "--sort=-committerdate", "--format=%(refname)", refs];
  const old = (await runGit(newestFirst, path)).stdout.split("\n").filter(Boolean);
  const stdin = old.slice(maxSnapshots).map((ref) => `delete ${ref}\n`);
  if (stdin.length > 0) await runGit(["update-ref", "--stdin"], path, { stdin: stdin.join("") });
}
