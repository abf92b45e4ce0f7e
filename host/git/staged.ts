import { join } from "node:path";
import { findEntrySync } from "#host/base/safe-paths.ts";
import { isMisspelled } from "#host/base/spelling.ts";
import { findEmptyTree } from "./refs.ts";
import { ignoreInsideSubmodules, pathsFromStdin, readGit, runGit, runGitChecked } from "./run.ts";
import type { TreeEntry } from "./temporary-index.ts";

/** Of a new file that the user has only announced, by `git add --intent-to-add`. */
const announced = "announced";

/** What the user has staged. Conflicts are not: they are in the index only until they are resolved. */
export async function listStaged(path: string): Promise<TreeEntry[]> {
  const all = await listIndex(path);
  if (all.length === 0) return all;
  // Git takes an announced file for an empty one, unless it is told to leave them out.
  const staged = new Set(namesOf(await listIndex(path, "--ita-invisible-in-index")));
  return all.map(({ state, file }) => ({ state: staged.has(file) ? state : announced, file }));
}

async function listIndex(path: string, ...options: string[]): Promise<TreeEntry[]> {
  const args = ["diff-index", "--cached", "--raw", "--no-renames", "-z", ...options];
  const compare = (tree: string) => runGit([...args, tree, "--"], path);
  const compared = await compare("HEAD");
  // Before the first version, all that the index holds is staged.
  const { stdout } = compared.exitCode === 0 ? compared : await compare(await findEmptyTree(path));
  const entries = stdout.matchAll(/:\d+ (\d+) \w+ (\w+) [^U\0]\d*\0([^\0]+)/g);
  return Array.from(entries, ([, mode, oid, file = ""]) => ({ state: `${mode} ${oid}`, file }));
}

/** The files of which the user has staged another state than they have now: nobody could stage it again. */
export async function listStagedInPart(path: string, staged: readonly TreeEntry[]) {
  if (staged.length === 0) return [];
  const args = ["diff-files", "--name-only", "-z", ignoreInsideSubmodules];
  const changed = (await readGit(args, path, "Failed to list changes")).split("\0");
  // What `git rm --cached` has left on the disk is in no index, so git does not compare it.
  const isLeft = ({ state, file }: TreeEntry) =>
    state.startsWith("000000") &&
    findEntrySync(join(path, file))?.isDirectory() === false &&
    !isMisspelled(path, file);
  const isInPart = (entry: TreeEntry) => changed.includes(entry.file) || isLeft(entry);
  return namesOf(staged.filter((entry) => isStaged(entry) && isInPart(entry)));
}

/** With `except`, without those of which the index holds one of these states, or what is on the disk. */
export async function gitListStaged({
  path,
  except,
}: {
  path: string;
  except?: readonly { path: string; blob: string | undefined }[] | undefined;
}): Promise<Set<string>> {
  const staged = await listStaged(path);
  if (!except) return new Set(namesOf(staged));
  const excluded = new Set(except.map(({ path: file, blob }) => `${blob} ${file}`));
  const others = staged.filter(
    ({ state, file }) => !excluded.has(`${state.split(" ")[1]} ${file}`),
  );
  const announcements = namesOf(others.filter((entry) => !isStaged(entry)));
  return new Set([...announcements, ...(await listStagedInPart(path, others))]);
}

export async function unstagePaths(path: string, files: readonly string[]): Promise<void> {
  if (files.length === 0) return;
  const args = ["--literal-pathspecs", "reset", "--quiet", ...pathsFromStdin];
  await runGitChecked(args, path, "Failed to unstage files", { stdin: files.join("\0") });
}

async function stageAgain(path: string, staged: readonly TreeEntry[]): Promise<void> {
  const entries = staged.filter(isStaged);
  if (entries.length > 0) {
    const stdin = entries.map(({ state, file }) => `${state}\t${file}\0`).join("");
    const args = ["update-index", "--add", "--replace", "-z", "--index-info"];
    await runGitChecked(args, path, "Failed to stage your files again", { stdin });
  }
  const others = namesOf(staged.filter((entry) => !isStaged(entry)));
  if (others.length === 0) return;
  const announce = ["--literal-pathspecs", "add", "--intent-to-add", "--force", ...pathsFromStdin];
  // This fails for a file that is gone, which need not be announced any more.
  await runGit(announce, path, { stdin: others.join("\0") });
}

/** Runs a step without what is staged. Unless the step stops halfway, all is staged again. */
export async function whileUnstaged<T>(
  path: string,
  staged: readonly TreeEntry[],
  step: () => Promise<T>,
  hasStopped = () => false,
): Promise<T> {
  await unstagePaths(path, namesOf(staged));
  try {
    return await step();
  } finally {
    if (!hasStopped()) await stageAgain(path, staged);
  }
}

const isStaged = ({ state }: TreeEntry) => state !== announced;

const namesOf = (entries: readonly TreeEntry[]) => entries.map(({ file }) => file);
