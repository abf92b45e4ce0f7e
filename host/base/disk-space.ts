import { randomBytes } from "node:crypto";
import { statfsSync, statSync, truncateSync, writeFileSync } from "node:fs";

/** For the first files of every program that starts, and for what other programs save meanwhile. */
const neededBytes = 20 * 1024 ** 2;

/** Some file systems do not tell: then there is room. */
function freeBytes(folder: string): number {
  const { bavail, blocks, bsize } = statfsSync(folder);
  return blocks > 0 ? bavail * bsize : Infinity;
}

/** True where a program may find no room for what it needs to open its data. */
export const isDiskFull = (folder: string): boolean => freeBytes(folder) < neededBytes;

/** For what the user goes on saving before he has deleted something: texts, mostly. */
const reservedBytes = 50 * 1024 ** 2;
/** No download fills so much between two looks at the disk, so there is still time to make a reserve. */
const plentyBytes = 20 * 1024 ** 3;
/** Given free at a time: a large download that is tried again takes all that there is. */
const stepBytes = reservedBytes / 5;

/**
 * Keeps room on the disk of a folder by a file there, once little is left, and gives it free step by step while the disk
 * is full. Returns whether the file is whole, or not needed.
 */
export function keepReserve(folder: string, file: string): boolean {
  const free = freeBytes(folder);
  if (free > plentyBytes) return true;
  const size = statSync(file, { throwIfNoEntry: false })?.size ?? 0;
  if (free < stepBytes && size > 0) truncateSync(file, Math.max(0, size - stepBytes));
  else if (size === reservedBytes) return true;
  if (free < 2 * reservedBytes) return false;
  // Some disks store zeros without taking room for them.
  writeFileSync(file, randomBytes(reservedBytes));
  return true;
}
