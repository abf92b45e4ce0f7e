import { accessSync, closeSync, constants, existsSync, lstatSync, openSync } from "node:fs";
import { lstat } from "node:fs/promises";
import { dirname, isAbsolute, join, relative, resolve, sep, win32 } from "node:path";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";

/** Joins parts that come from outside to a folder; refuses what would land outside of it. */
export function safeJoin(base: string, ...parts: string[]): string {
  const joined = join(base, ...parts.map((part) => withSlashes(base, part)));
  if (parts.some(isRooted) || !isWithin(resolve(base), resolve(joined))) {
    throw new VelkrinStudioError(
      `Unsafe path: joining "${parts.join(", ")}" with base "${base}" would escape the base directory`,
      ErrorKind.Validation,
    );
  }
  return joined;
}

/**
 * Reads the backslashes of a path from Windows as separators. Elsewhere they can also be part of a name, as
 * some programs unpack archives, and a path means first what has exactly this name.
 */
export function withSlashes(folder: string, path: string): string {
  if (!path.includes("\\") || (sep === "/" && findEntrySync(join(folder, path)))) return path;
  return path.replaceAll("\\", "/");
}

/** By the rules of every platform: apps travel between them. */
function isRooted(part: string): boolean {
  return win32.isAbsolute(part) || /^~[\\/]/.test(part);
}

/** Whether an absolute path is the folder or is below it. */
export function isWithin(folder: string, path: string): boolean {
  const way = relative(folder, path);
  return way !== ".." && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

/** Also where a file has taken the place of the folder. */
export function isMissing(error: unknown): boolean {
  return (
    error instanceof Error &&
    /^(ENOENT|ENOTDIR)$/.test(String((error as NodeJS.ErrnoException).code))
  );
}

/** The entry itself, not what it links to; undefined when nothing is there. */
export function findEntry(fullPath: string) {
  return lstat(fullPath).catch((error: unknown) => {
    if (isMissing(error)) return undefined;
    throw error;
  });
}

/** As `findEntry`, for a step between which and the next one nothing may come. */
export function findEntrySync(fullPath: string) {
  try {
    return lstatSync(fullPath, { throwIfNoEntry: false });
  } catch (error) {
    if (isMissing(error)) return undefined;
    throw error;
  }
}

/** Returns an empty text for an attempt that succeeds. */
function failureOf(attempt: () => unknown): string {
  try {
    attempt();
    return "";
  } catch (error) {
    return (error as NodeJS.ErrnoException).code ?? "";
  }
}

/** Whether its folder, or the one in which that has to be made, is another user's, as one that a container has made. */
export function isOfOtherUser(file: string): boolean {
  let folder = dirname(file);
  while (!existsSync(folder)) folder = dirname(folder);
  return failureOf(() => accessSync(folder, constants.W_OK)) !== "";
}

/** Whether a file can be written anew, replaced or deleted: on Windows, another program may have it open. */
export function canReplace(file: string, platform: NodeJS.Platform = process.platform): boolean {
  if (isOfOtherUser(file)) return false;
  // One that is only protected from changes can be replaced.
  return platform === "win32"
    ? failureOf(() => closeSync(openSync(file, "r+"))) !== "EBUSY"
    : failureOf(() => accessSync(file, constants.W_OK)) !== "EPERM";
}
