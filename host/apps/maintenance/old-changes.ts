import { readdir, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import { createLogger } from "#host/base/logging.ts";
import { mapConcurrently } from "#host/base/map-concurrently.ts";
import { changesFolder } from "../changes/contents.ts";
import { keptFilesFolder } from "../changes/kept-files.ts";
import { measureTree } from "../files/copy-tree.ts";

const logger = createLogger("changes");

const dayMs = 24 * 60 * 60 * 1000;
const maxAgeMs = 90 * dayMs;
const maxBytes = 5 * 1024 ** 3;

/** Clears away what undo and discard have kept for long, and the oldest of too much. Never fails. */
export async function clearOldChanges(): Promise<void> {
  try {
    const contents = await listByAge(changesFolder("contents"), { recursive: true });
    const records = await listByAge(changesFolder("records"));
    const kept = await mapConcurrently(await listByAge(keptFilesFolder()), 4, async (one) => ({
      ...one,
      size: await measureTree(one.path).catch(() => 0),
    }));
    const old = [...selectOld(contents), ...selectOld(records), ...selectOld(kept)];
    // One may hold folders as they were, perhaps such that nobody may write to.
    await mapConcurrently(old, 8, ({ path }) =>
      rm(path, { recursive: true, force: true }).catch(logger.warn),
    );
  } catch (error) {
    logger.warn("Failed to clear old changes away:", error);
  }
}

/** A large one takes no small one with it. */
function selectOld(entries: Aged[]): Aged[] {
  let room = maxBytes;
  return entries.filter(({ age, size }) => {
    const hasRoom = size <= room;
    if (hasRoom) room -= size;
    return age > (hasRoom ? maxAgeMs : dayMs);
  });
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
