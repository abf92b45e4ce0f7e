import { closeSync, constants, fstatSync, openSync, readFileSync, type Stats } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { pauseWhenBusy } from "./event-loop-share.ts";
import { findEntrySync } from "./safe-paths.ts";

interface HeldFile {
  path: string;
  descriptor: number;
  found: Stats;
  /** Somebody has put it in the place of the former one. */
  isLater: boolean;
}

export interface LostFile {
  path: string;
  content: Uint8Array;
}

/** Left for all other work, where the system lets a process open few files. */
const spareDescriptors = 200;
const lookEveryMs = 50;

/** A pipe or device that somebody has put there is not waited for. */
const flags = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0) | (constants.O_NOFOLLOW ?? 0);

/**
 * Opens files that another program, as git, is about to remove or replace. What somebody saves there until then goes
 * with them, but for those who have it open. Most programs write into the file that is there, and some put a new one in
 * its place, which is opened too.
 */
export async function holdFiles(folder: string, paths: readonly string[]) {
  const held: HeldFile[] = [];
  /** By path: the files that were there last. */
  const inodes = new Map<string, number>();
  const release = (files: readonly HeldFile[]) =>
    files.forEach(({ descriptor }) => closeSync(descriptor));
  let isOver = false;

  const holdAll = async (isLater: boolean) => {
    for (const path of paths) {
      await pauseWhenBusy();
      if (isOver) return;
      try {
        const entry = findEntrySync(join(folder, path));
        if (!entry?.isFile() || entry.ino === inodes.get(path)) continue;
        const descriptor = openSync(join(folder, path), flags);
        const found = fstatSync(descriptor);
        inodes.set(path, found.ino);
        held.push({ path, descriptor, found, isLater });
      } catch (error) {
        if (!["EMFILE", "ENFILE"].includes((error as NodeJS.ErrnoException).code ?? "")) continue;
        release(held.splice(-spareDescriptors));
        isOver = true;
      }
    }
  };
  const look = async () => {
    for (;;) {
      await wait(lookEveryMs);
      if (isOver) return;
      await holdAll(true);
    }
  };
  // Windows removes no file that is open.
  if (process.platform === "win32") isOver = true;
  await holdAll(false);
  void look();

  return {
    /** Ends the look, and returns what was saved and is gone from the disk. */
    takeLost(): LostFile[] {
      isOver = true;
      const lost = held.filter(({ descriptor, found, isLater }) => {
        const { mtimeMs, size, nlink } = fstatSync(descriptor);
        return nlink === 0 && (isLater || mtimeMs !== found.mtimeMs || size !== found.size);
      });
      const last = new Map(lost.map((file) => [file.path, file.descriptor]));
      return Array.from(last, ([path, descriptor]) => ({
        path,
        content: readFileSync(descriptor),
      }));
    },
    release: () => release(held.splice(0)),
  };
}
