import { readdir, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import { createLogger } from "#host/base/logging.ts";
import { mapConcurrently } from "#host/base/map-concurrently.ts";
import { changesFolder } from "../changes/contents.ts";
import { keptFilesFolder } from "../changes/kept-files.ts";

const logger = createLogger("changes");

const dayMs = 24 * 60 * 60 * 1000;
const maxAgeMs = 90 * dayMs;
const maxBytes = 5 * 1024 ** 3;

/** Clears away what undo and discard have kept for long, and the oldest of too much. Never fails. */
export async function clearOldChanges(): Promise<void> {
  try {
    const contents = await listByAge(changesFolder("contents"), { recursive: true });
    let room = maxBytes;
    const isOld = ({ age, size }: Aged) => ((room -= size) < 0 ? age > dayMs : age > maxAgeMs);
    const old = contents.filter(isOld);
    for (const folder of [changesFolder("records"), keptFilesFolder()])
      old.push(...(await listByAge(folder)).filter(({ age }) => age > maxAgeMs));
    await mapConcurrently(old, 8, ({ path }) => rm(path, { recursive: true, force: true }));
  } catch (error) {
    logger.warn("Failed to clear old changes away:", error);
  }
}

interface Aged {
  path: string;
  age: number;
  size: number;
}

/** What is in a folder, the newest first; with `recursive` only the files, wherever they are. */
async function listByAge(folder: string, { recursive = false } = {}): Promise<Aged[]> {
  const entries = await readdir(folder, { recursive, withFileTypes: true }).catch(() => []);
  const found = await mapConcurrently(
    entries.filter((entry) => !recursive || entry.isFile()),
    32,
    async ({ parentPath, name }) => {
      const path = join(parentPath, name);
      const { mtimeMs, size } = await stat(path);
      return { path, age: Date.now() - mtimeMs, size };
    },
  );
  return found.toSorted((a, b) => a.age - b.age);
}
