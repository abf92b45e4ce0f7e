// Git leaves a file alone whose entry in the index is the one that it is about to check out, and is
// marked "skip-worktree".
import { existsSync } from "node:fs";
import { lstat, readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { ErrorKind } from "#bridge/shared/errors.ts";
import { writeWholeFile } from "#host/base/write-whole-file.ts";
import { safeRef } from "./arguments.ts";
import { gitFolderOf } from "./git-folder.ts";
import { runGit, runGitChecked } from "./run.ts";
import { anyObject } from "./temporary-index.ts";

export interface IndexEntry {
  /** Mode and object, as `git update-index --index-info` reads them. */
  state: string;
  file: string;
}

/** The files of a commit; none for a name that only a remote knows. */
export async function listFilesOf(path: string, ref: string): Promise<IndexEntry[]> {
  return parseEntries((await runGit(["ls-tree", "-r", "-z", safeRef(ref)], path)).stdout);
}

/**
 * All files of the index, and those that git does not look at: the marked ones, and those with edits
 * that the user has told it to overlook (assume-unchanged).
 */
export async function listIndex(path: string) {
  const { stdout } = await runGit(["ls-files", "-v", "--stage", "-z"], path);
  const lines = stdout.split("\0");
  const parse = (some: string[]) => parseEntries(some.map((line) => line.slice(2)).join("\0"));
  // Those that are not there belong to a sparse checkout of the user's.
  const find = (mark: RegExp) => onlyOnDisk(path, parse(lines.filter((line) => mark.test(line))));
  const overlooked = await onlyEdited(path, await find(/^h /));
  const marked = [...(await find(/^s /i)), ...overlooked];
  return { all: parse(lines), marked, overlooked };
}

async function onlyEdited(path: string, entries: IndexEntry[]): Promise<IndexEntry[]> {
  if (entries.length === 0) return [];
  const stdin = entries.map(({ file }) => `${file}\n`).join("");
  const { stdout } = await runGit(["hash-object", "--stdin-paths"], path, { stdin });
  const blobs = stdout.split("\n");
  return entries.filter(({ state }, index) => state.split(" ")[1] !== blobs[index]);
}

export async function onlyOnDisk(path: string, entries: IndexEntry[]): Promise<IndexEntry[]> {
  const states = await Promise.all(
    entries.map(({ file }) => lstat(join(path, file)).catch(() => null)),
  );
  return entries.filter((_, index) => states[index]);
}

function parseEntries(output: string): IndexEntry[] {
  return output.split("\0").flatMap((line) => {
    const tab = line.indexOf("\t");
    return tab < 0 ? [] : { state: line.slice(0, tab), file: line.slice(tab + 1) };
  });
}

/** Takes the files out of the index, and puts the given entries in, marked. */
export async function markUntouched(
  path: string,
  files: readonly string[],
  entries: readonly IndexEntry[],
): Promise<void> {
  const object = files.length > 0 && (await anyObject(path));
  const removed = files.map((file) => `0 ${object}\t${file}`);
  const added = entries.map(({ state, file }) => `${state}\t${file}`);
  await updateIndex(path, ["--index-info"], [...removed, ...added]);
  await setMark(path, "--skip-worktree", entries);
}

/** Gives the files that the user has told git to overlook his mark again, in place of ours. */
export async function restoreUsersMarks(
  path: string,
  entries: readonly IndexEntry[],
  overlooked: readonly IndexEntry[],
): Promise<void> {
  const names = new Set(overlooked.map(({ file }) => file));
  const found = entries.filter(({ file }) => names.has(file));
  await setMark(path, "--no-skip-worktree", found);
  await setMark(path, "--assume-unchanged", found);
}

export const setMark = (path: string, option: string, entries: readonly IndexEntry[]) =>
  updateIndex(
    path,
    [option, "--stdin"],
    entries.map(({ file }) => file),
  );

async function updateIndex(path: string, args: string[], lines: string[]): Promise<void> {
  if (lines.length === 0) return;
  const stdin = `${lines.join("\0")}\0`;
  const command = ["update-index", "-z", ...args];
  await runGitChecked(command, path, "Failed to update the index", ErrorKind.External, { stdin });
}

/** Names the files that are marked for the time of a step. */
const noteOf = (path: string) => join(gitFolderOf(path), "morvint-left-alone");
const busy = new Set<string>();

/** Git does not show what is changed in a marked file, so the marks must not outlive a killed host. */
export async function dropMarksOfKilledHost(path: string): Promise<void> {
  if (busy.has(path) || !existsSync(noteOf(path))) return;
  const names = new Set((await readFile(noteOf(path), "utf8")).split("\0"));
  const { marked } = await listIndex(path);
  await unmark(
    path,
    marked.filter(({ file }) => names.has(file)),
  );
}

async function unmark(path: string, entries: readonly IndexEntry[]): Promise<void> {
  await setMark(path, "--no-skip-worktree", entries);
  await rm(noteOf(path), { force: true });
}

/**
 * Runs a step that puts the files of `ref` into the working tree, all but the given ones: these stay
 * as they are, as uncommitted changes.
 */
export async function leavingFilesAlone(
  { path, files, ref }: { path: string; files: readonly string[]; ref: string },
  replaceFiles: () => Promise<void>,
): Promise<void> {
  const names = new Set(files);
  const entries = (await listFilesOf(path, ref)).filter(({ file }) => names.has(file));
  busy.add(path);
  try {
    await writeWholeFile(noteOf(path), entries.map(({ file }) => file).join("\0"));
    await markUntouched(path, files, entries);
    try {
      await replaceFiles();
    } finally {
      await unmark(path, entries);
    }
  } finally {
    busy.delete(path);
  }
}
