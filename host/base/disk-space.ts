import { randomBytes } from "node:crypto";
import { existsSync, rmSync, statfsSync, writeFileSync } from "node:fs";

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

/**
 * Keeps room on the disk of a folder by a file there, and gives it free once the disk is full. Returns false as long
 * as there is no room for the file.
 */
export function keepReserve(folder: string, file: string): boolean {
  const free = freeBytes(folder);
  if (free < neededBytes) rmSync(file, { force: true });
  if (existsSync(file)) return true;
  if (free < 2 * reservedBytes) return false;
  // Some disks store zeros without taking room for them.
  writeFileSync(file, randomBytes(reservedBytes));
  return true;
}
