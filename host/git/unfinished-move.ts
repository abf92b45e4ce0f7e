import { existsSync, statSync } from "node:fs";
import { uptime } from "node:os";
import { join } from "node:path";
import {
  readProjectTextSync,
  removeProjectEntry,
  writeProjectFileSync,
} from "#host/base/project-folder.ts";
import { safeRef } from "./arguments.ts";
import { gitFolderOf } from "./git-folder.ts";
import { readHead } from "./head.ts";
import { runGit } from "./run.ts";

/** In the folder of git. */
const note = "MORVINT_MOVE";

/**
 * Runs a step of git that replaces the files by those of a version. It goes on when the host is killed, but a power
 * failure ends it between two files, and only this note then tells that nobody has made these changes.
 */
export async function whileNoted<T>(path: string, version: string, step: () => Promise<T>) {
  const from = (await readHead(path))?.commit;
  const to = (await runGit(["rev-parse", "--verify", safeRef(version)], path)).stdout.trim();
  const folder = gitFolderOf(path);
  if (from && to) writeProjectFileSync(folder, note, `${from} ${to}`);
  try {
    return await step();
  } finally {
    await removeProjectEntry(folder, note);
  }
}

export const hasMoveNote = (path: string): boolean => existsSync(join(gitFolderOf(path), note));

/** The files that a power failure has left between two versions. Those that are as in the last one are not among them. */
export async function takeHalfMoved(path: string): Promise<string[]> {
  const folder = gitFolderOf(path);
  const isOfThisRun = statSync(join(folder, note)).mtimeMs > Date.now() - uptime() * 1000;
  const [from = "", to = ""] = readProjectTextSync(folder, note)?.split(" ") ?? [];
  await removeProjectEntry(folder, note);
  if (isOfThisRun || (await readHead(path))?.commit !== from) return [];
  const list = async (...args: string[]) =>
    (await runGit([...args, "--no-renames", "--name-only", "-z"], path)).stdout.split("\0");
  const moved = await list("diff-tree", "-r", safeRef(from), safeRef(to));
  const added = await list("diff-tree", "-r", "--diff-filter=A", safeRef(from), safeRef(to));
  const changed = new Set(await list("diff", "HEAD"));
  for (const file of added) if (existsSync(join(path, file))) changed.add(file);
  return moved.filter((file) => file !== "" && changed.has(file));
}
