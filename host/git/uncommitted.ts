import type { UncommittedFile } from "#bridge/contracts/git.ts";
import { noLines, readNewFileLineStats, readTrackedLineStats } from "./line-stats.ts";
import {
  isUserVisiblePath,
  parseStatusEntry,
  parseStatusPaths,
  type StatusEntry,
} from "./status-lines.ts";
import { readStatus } from "./working-tree.ts";

/** The paths with changes that the user sees; a rename counts with both of its names. */
export async function listUncommittedPaths({ path }: { path: string }): Promise<string[]> {
  return (await statusLines(path)).flatMap(parseStatusPaths).filter(isUserVisiblePath);
}

export async function listUncommittedFiles({ path }: { path: string }): Promise<UncommittedFile[]> {
  const entries = await listEntries(path);
  if (entries.length === 0) return [];
  const tracked = await readTrackedLineStats(path);
  const files: UncommittedFile[] = [];
  for (const entry of entries) {
    const stats =
      tracked.get(entry.path) ??
      (entry.status === "added" ? await readNewFileLineStats(path, entry.path) : noLines);
    files.push({ ...entry, ...stats });
  }
  return files;
}

/** The path that a file had in the last commit, when it has been renamed since. */
export async function findRenamedFrom({ path, filePath }: { path: string; filePath: string }) {
  return (await listEntries(path)).find((entry) => entry.path === filePath)?.oldPath;
}

async function listEntries(path: string): Promise<StatusEntry[]> {
  return (await statusLines(path))
    .flatMap((line) => parseStatusEntry(line) ?? [])
    .filter((entry) => isUserVisiblePath(entry.path));
}

async function statusLines(path: string): Promise<string[]> {
  return (await readStatus(path, "Failed to get uncommitted files")).split("\n").filter(Boolean);
}
