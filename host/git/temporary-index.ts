import { join } from "node:path";
import { isWithin } from "#host/base/safe-paths.ts";
import { mapConcurrently } from "#host/base/map-concurrently.ts";
import { withTemporaryFolder } from "#host/base/temporary-folder.ts";
import { safeRef } from "./arguments.ts";
import { commitAuthorArgs } from "./commit-author.ts";
import { gitFolderOf, sharedGitFolderOf } from "./git-folder.ts";
import { gitResolveRef } from "./refs.ts";
import { readGit, runGit, runGitChecked } from "./run.ts";

const failure = "Failed to read or write the files of a version";

/**
 * The name of an empty file. It stands where the input of `update-index` must have a name that does
 * not matter: how long one is depends on the repository.
 */
async function anyObject(path: string): Promise<string> {
  return (await readGit(["hash-object", "--stdin"], path, failure)).trim();
}

export interface TreeEntry {
  /** Mode, type and object, as `git update-index --index-info` reads them. */
  state: string;
  file: string;
}

/** The files of a commit; none for a name that only a remote knows. */
export async function listFilesOf(path: string, ref: string): Promise<TreeEntry[]> {
  const { stdout } = await runGit(["ls-tree", "-r", "-z", safeRef(ref)], path);
  return stdout.split("\0").flatMap((line) => {
    const tab = line.indexOf("\t");
    return tab < 0 ? [] : { state: line.slice(0, tab), file: line.slice(tab + 1) };
  });
}

/** Runs `work` with an index that holds the files of a commit, or none, and forgets it. */
export function withTemporaryIndex<T>(
  path: string,
  commit: string | null,
  work: (env: { GIT_INDEX_FILE: string }) => Promise<T>,
): Promise<T> {
  return withTemporaryFolder("git-index", async (folder) => {
    const env = { GIT_INDEX_FILE: join(folder, "index") };
    await runGitChecked(["read-tree", commit ?? "--empty"], path, failure, { env });
    return work(env);
  });
}

/** Writes files of a commit into another folder, as a checkout does: it may hold them in another form. */
export async function checkOutInto(
  folder: string,
  { path, commit, files }: { path: string; commit: string; files: readonly string[] },
): Promise<void> {
  // Two names may be one on this disk.
  const write = ["checkout-index", "--force", "-z", "--stdin", `--prefix=${folder}/`];
  const stdin = files.join("\0");
  await withTemporaryIndex(path, commit, (env) =>
    runGitChecked(write, path, failure, { env, stdin }),
  );
}

/** Where git keeps the repositories of all submodules that the project has ever had here. */
export const submodulesFolderOf = (path: string): string => join(gitFolderOf(path), "modules");

/** Where it keeps what may lie in the project and is no part of it: former submodules, and other worktrees. */
export const foldersOfOthers = (path: string): string[] => [
  submodulesFolderOf(path),
  join(sharedGitFolderOf(path), "worktrees"),
];

/** The folders of the submodules whose addresses the files of the project hold. */
async function listAddressed(path: string): Promise<string[]> {
  const query = [
    "config",
    "--file",
    ".gitmodules",
    "-z",
    "--get-regexp",
    "^submodule\\..*\\.path$",
  ];
  const { stdout } = await runGit(query, path);
  return Array.from(stdout.matchAll(/\n([^\0]+)\0/g), ([, folder]) => `${folder}/`);
}

/**
 * Git lists a repository inside of another as one entry, and would record no more than where that stands: no
 * version would hold its files, and nobody else could fetch them. This puts them in place of such entries, as
 * files like all others, but for submodules, whose addresses the project has. Left out are a submodule of
 * another version, which git leaves there, and another worktree: it would hold all files twice.
 */
export async function openRepositories(path: string, listed: string[]): Promise<string[]> {
  const isFolder = (entry: string) => entry.endsWith("/");
  if (!listed.some(isFolder)) return listed;
  const addressed = await listAddressed(path);
  const isLeftBehind = (entry: string) =>
    isFolder(entry) &&
    !addressed.includes(entry) &&
    foldersOfOthers(path).some((folder) => isWithin(folder, gitFolderOf(join(path, entry))));
  const untracked = listed.filter((entry) => !isLeftBehind(entry));
  // Git refuses to stage one without a commit.
  const hasCommit = async (folder: string) =>
    (await runGit(["rev-parse", "--verify", "--quiet", "HEAD"], join(path, folder))).exitCode === 0;
  const submodules = untracked.filter((entry) => addressed.includes(entry));
  const areWhole = await mapConcurrently(submodules, 8, hasCommit);
  const kept = submodules.filter((_, index) => areWhole[index]);
  const opened = untracked.filter((entry) => isFolder(entry) && !kept.includes(entry));
  const others = untracked.filter((entry) => !opened.includes(entry));
  if (opened.length === 0) return others;
  const object = await anyObject(path);
  const files = await withTemporaryIndex(path, null, async (env) => {
    // Git looks into a folder in which the index has a file.
    const stdin = opened.map((folder) => `100644 ${object}\t${folder}.git-keep\0`).join("");
    const update = ["update-index", "-z", "--index-info"];
    await runGitChecked(update, path, failure, { env, stdin });
    const list = ["ls-files", "-z", "--others", "--exclude-standard", "--", ...opened];
    return (await readGit(["--literal-pathspecs", ...list], path, failure, { env })).split("\0");
  });
  return [...others, ...(await openRepositories(path, files.filter(Boolean)))];
}

/** How the files of a version are to differ from it. */
export interface Exceptions {
  removed: string[];
  added: TreeEntry[];
}

/** Returns the tree of a version with these differences. */
export async function writeTree(
  path: string,
  version: string,
  { removed, added }: Exceptions,
): Promise<string> {
  if (removed.length + added.length === 0) return gitResolveRef({ path, ref: `${version}^{tree}` });
  return withTemporaryIndex(path, version, async (env) => {
    const update = async (args: string[], lines: string[]) => {
      const stdin = lines.map((line) => `${line}\0`).join("");
      if (stdin) await runGitChecked(["update-index", ...args], path, failure, { env, stdin });
    };
    await update(["--force-remove", "-z", "--stdin"], removed);
    const lines = added.map(({ state, file }) => `${state}\t${file}`);
    await update(["--add", "--replace", "-z", "--index-info"], lines);
    return (await readGit(["write-tree"], path, failure, { env })).trim();
  });
}

/** Returns a new commit, which belongs to no branch yet. */
export async function commitTree(
  path: string,
  parent: string,
  tree: string,
  message: string,
): Promise<string> {
  const args = await commitAuthorArgs(["commit-tree", "-p", parent, "-m", message, tree]);
  return (await readGit(args, path, failure)).trim();
}
