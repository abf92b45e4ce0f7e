import { constants } from "node:fs";
import { copyFile, stat, statfs } from "node:fs/promises";
import { basename, dirname } from "node:path";
import { preconditionError } from "#bridge/shared/errors.ts";
import { Semaphore } from "./semaphore.ts";

const largeBytes = 100 * 1024 ** 2;
/** The next one must know how much room is left. */
const largeCopies = new Semaphore(1);

/** Where the disk can, the copy shares its space with the original until one of them changes. */
export async function copyFileWithRoom(from: string | Buffer, to: string | Buffer): Promise<void> {
  const { size } = await stat(from);
  if (size < largeBytes) await copyFile(from, to, constants.COPYFILE_FICLONE);
  else await largeCopies.run(() => copyLarge(from, to, size));
}

/** A file may claim a size that it does not take. Its copy does, and would fill the disk for all programs. */
async function copyLarge(from: string | Buffer, to: string | Buffer, size: number): Promise<void> {
  try {
    await copyFile(from, to, constants.COPYFILE_FICLONE_FORCE);
  } catch {
    const { bavail, blocks, bsize } = await statfs(dirname(to.toString()));
    const missing = size + largeBytes - bavail * bsize;
    // Some file systems do not tell.
    if (blocks > 0 && missing > 0)
      throw preconditionError(
        `The disk has no room for a copy of ${basename(from.toString())}. Free up ${Math.ceil(missing / 1024 ** 2)} MB and try again.`,
      );
    await copyFile(from, to);
  }
}
