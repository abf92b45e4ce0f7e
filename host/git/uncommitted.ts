import { lstat } from "node:fs/promises";
import { join } from "node:path";
import type { UncommittedFile } from "#bridge/contracts/git.ts";
import { noLines, readNewFileLineStats, readTrackedLineStats } from "./line-stats.ts";
import { untilChanged } from "./repository-stamp.ts";
import { readGit } from "./run.ts";
import { isUserVisiblePath, statusOf } from "./status-entries.ts";
import { openRepositories } from "./temporary-index.ts";
import { readStatus } from "./working-tree.ts";

type ChangedFile = Pick<UncommittedFile, "path" | "oldPath" | "status">;

const listFailure = "Failed to get uncommitted files";
/** Each poll reads all of them, and the window renders a row for each. */
const maxFilesOfNewFolders = 500;

/** The paths with changes that the user sees; a rename counts with both of its names. */
export async function listUncommittedPaths({ path }: { path: string }): Promise<string[]> {
  const entries = await readStatus(path, listFailure);
  return entries
    .flatMap((entry) => [entry.oldPath ?? [], entry.path].flat())
    .filter(isUserVisiblePath);
}

export const listUncommittedFiles = ({ path }: { path: string }) => filesOf(path);

const filesOf = untilChanged(readUncommittedFiles);

async function readUncommittedFiles(path: string): Promise<UncommittedFile[]> {
  const entries = await expandNewFolders(path, await listEntries(path));
  if (entries.length === 0) return [];
  const tracked = await readTrackedLineStats(path);
  const files: UncommittedFile[] = [];
  for (const entry of entries) {
    const stats =
      tracked.get(entry.path) ??
      (entry.status === "added" ? await readNewFileLineStats(path, entry.path) : noLines);
    files.push({ ...entry, ...stats, state: await readFileState(path, entry.path) });
  }
  return files;
}

/** Another one after each change of the file. */
export async function readFileState(path: string, file: string): Promise<string> {
  const status = await lstat(join(path, file)).catch(() => null);
  return status ? `${status.ino} ${status.size} ${status.mtimeMs}` : "";
}

/** The path that a file had in the last commit, when it has been renamed since. */
export async function findRenamedFrom({ path, filePath }: { path: string; filePath: string }) {
  return (await listEntries(path)).find((entry) => entry.path === filePath)?.oldPath;
}

/**
 * Git reports a new folder as one entry that ends with "/". Replaces it with its files, smallest
 * folder first: one beyond the limit, such as packages that nothing ignores, stays one entry.
 */
async function expandNewFolders(path: string, entries: ChangedFile[]): Promise<ChangedFile[]> {
  const folders = entries.map((entry) => entry.path).filter((name) => name.endsWith("/"));
  if (folders.length === 0) return entries;
  const args = ["ls-files", "-z", "--others", "--exclude-standard"];
  const listed = (await readGit(args, path, listFailure)).split("\0");
  const untracked = await openRepositories(path, listed);
  const filesByFolder = new Map(folders.map((folder) => [folder, [] as string[]]));
  for (const file of untracked)
    for (let end = file.indexOf("/"); end !== -1; end = file.indexOf("/", end + 1))
      filesByFolder.get(file.slice(0, end + 1))?.push(file);

  let total = 0;
  for (const [folder, files] of [...filesByFolder].toSorted(
    ([, a], [, b]) => a.length - b.length,
  )) {
    total += files.length;
    if (total > maxFilesOfNewFolders) filesByFolder.delete(folder);
  }
  return entries.flatMap(
    (entry) => filesByFolder.get(entry.path)?.map((file) => ({ ...entry, path: file })) ?? entry,
  );
}

async function listEntries(path: string): Promise<ChangedFile[]> {
  const entries = await readStatus(path, listFailure);
  return entries
    .filter((entry) => isUserVisiblePath(entry.path))
    .map(({ code, ...names }) => ({ ...names, status: statusOf(code) }));
}
