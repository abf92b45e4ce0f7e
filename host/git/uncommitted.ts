import { readFile, stat } from "node:fs/promises";
import type { UncommittedFile } from "#bridge/contracts/git.ts";
import { safeJoin } from "#host/base/safe-paths.ts";
import { createLogger } from "#host/base/logging.ts";
import { readFileAtCommit } from "./history.ts";
import { countLines, lineDiffStats, type LineStats } from "./line-stats.ts";
import {
  isUserVisiblePath,
  parseStatusEntry,
  parseStatusPaths,
  type StatusEntry,
} from "./status-lines.ts";
import { readStatus } from "./working-tree.ts";

const log = createLogger("git_utils");

const maxComparedSize = 512 * 1024;
const filesAtOnce = 10;
const none: LineStats = { additions: 0, deletions: 0 };

/** The paths with changes that the user sees; a rename counts with both of its names. */
export async function listUncommittedPaths({ path }: { path: string }): Promise<string[]> {
  return (await statusLines(path)).flatMap(parseStatusPaths).filter(isUserVisiblePath);
}

export async function listUncommittedFiles({ path }: { path: string }): Promise<UncommittedFile[]> {
  const entries = await listEntries(path);
  const files: UncommittedFile[] = [];
  for (let start = 0; start < entries.length; start += filesAtOnce) {
    const group = entries.slice(start, start + filesAtOnce);
    const stats = await Promise.all(group.map((entry) => statsOf(path, entry)));
    files.push(...group.map((entry, i) => ({ ...entry, ...(stats[i] ?? none) })));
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

async function statsOf(path: string, entry: StatusEntry): Promise<LineStats> {
  try {
    return await computeStats(path, entry);
  } catch (error) {
    log.warn(`Failed to compute line stats for '${entry.path}'`, error);
    return none;
  }
}

async function computeStats(path: string, entry: StatusEntry): Promise<LineStats> {
  if (entry.status === "deleted") {
    const oldText = await readLastCommitted(path, entry.path);
    return oldText !== null && isComparable(oldText)
      ? { additions: 0, deletions: countLines(oldText) }
      : none;
  }
  const file = safeJoin(path, entry.path);
  const status = await stat(file).catch(() => null);
  // Git reports a new folder as one entry.
  if (status !== null && (!status.isFile() || status.size > maxComparedSize)) return none;
  const newText = await readFile(file, "utf8").catch(() => "");
  if (newText.includes("\0")) return none;
  const oldText = await readLastCommitted(path, entry.oldPath ?? entry.path);
  if (oldText === null) return { additions: countLines(newText), deletions: 0 };
  return isComparable(oldText) ? lineDiffStats(oldText, newText) : none;
}

function readLastCommitted(path: string, filePath: string): Promise<string | null> {
  // A character takes three bytes at most for each unit of its length.
  return readFileAtCommit({ path, filePath, commitHash: "HEAD", maxBytes: 3 * maxComparedSize });
}

function isComparable(text: string): boolean {
  return text.length <= maxComparedSize && !text.includes("\0");
}
