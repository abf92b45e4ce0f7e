import { statfsSync } from "node:fs";

/** For the first files of every program that starts, and for what other programs save meanwhile. */
const neededBytes = 20 * 1024 ** 2;

/** True where a program may find no room for what it needs to open its data. */
export function isDiskFull(folder: string): boolean {
  const { bavail, blocks, bsize } = statfsSync(folder);
  // Some file systems do not tell.
  return blocks > 0 && bavail * bsize < neededBytes;
}
