import { lstat } from "node:fs/promises";
import { join } from "node:path";
import { readProjectText } from "#host/base/project-folder.ts";
import { runGit } from "./run.ts";

interface LineStats {
  additions: number;
  deletions: number;
}

const maxComparedSize = 512 * 1024;
export const noLines: LineStats = { additions: 0, deletions: 0 };

/**
 * The lines that each tracked file has gained and lost since the last commit, by its present path;
 * none for a binary or a large file. Git counts them, since it knows which line ends it converts.
 */
export async function readTrackedLineStats(path: string): Promise<Map<string, LineStats>> {
  // Not `git diff`, which takes the lock on the index and runs the repository's converters.
  const args = ["diff-index", "--numstat", "-z", "--find-renames", "HEAD", "--"];
  const { stdout } = await runGit(
    ["-c", `core.bigFileThreshold=${maxComparedSize}`, ...args],
    path,
  );
  // The record of a rename has an empty path, and then the old and the new one.
  const records = stdout.matchAll(/([\d-]+)\t([\d-]+)\t(?:\0[^\0]+\0)?([^\0]+)\0/g);
  return new Map(
    Array.from(records, ([, added, deleted, file = ""]) => [
      file,
      { additions: Number(added) || 0, deletions: Number(deleted) || 0 },
    ]),
  );
}

/** Counts the lines of a file that no commit has. A folder has none. */
export async function readNewFileLineStats(path: string, filePath: string): Promise<LineStats> {
  const status = await lstat(join(path, filePath)).catch(() => null);
  if (!status?.isFile() || status.size > maxComparedSize) return noLines;
  // Throws for a binary file.
  const text = await readProjectText(path, filePath).catch(() => null);
  if (!text) return noLines;
  return { additions: text.replace(/\n$/, "").split("\n").length, deletions: 0 };
}
