import { lstat, realpath } from "node:fs/promises";
import { basename, dirname, isAbsolute, join, relative, resolve, sep, win32 } from "node:path";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";

/** Joins parts that come from outside to a folder; refuses what would land outside of it. */
export function safeJoin(base: string, ...parts: string[]): string {
  const joined = join(base, ...parts.map((part) => part.replaceAll("\\", "/")));
  if (parts.some(isRooted) || !isWithin(resolve(base), resolve(joined))) {
    throw new VelkrinStudioError(
      `Unsafe path: joining "${parts.join(", ")}" with base "${base}" would escape the base directory`,
      ErrorKind.Validation,
    );
  }
  return joined;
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

/**
 * Where in the app a change to `relativePath` really lands, with forward slashes. Links are
 * followed; without `followFinalSymlink` a link at the end stands for itself.
 */
export async function resolveModifiablePath({
  appPath,
  relativePath,
  followFinalSymlink = true,
}: {
  appPath: string;
  relativePath: string;
  followFinalSymlink?: boolean;
}): Promise<string> {
  const refuse = (what: string) =>
    new VelkrinStudioError(`Cannot modify ${what}: ${relativePath}`, ErrorKind.Precondition);

  /** The real place of a path of which the last parts may not exist yet. */
  const realPlace = async (path: string): Promise<string> => {
    try {
      return await realpath(path);
    } catch (error) {
      const parent = dirname(path);
      if (!isMissing(error) || parent === path) throw error;
      if ((await findEntry(path))?.isSymbolicLink()) throw refuse("through symlink");
      return join(await realPlace(parent), basename(path));
    }
  };

  const root = await realpath(appPath);
  const path = resolve(safeJoin(appPath, relativePath));
  const place = followFinalSymlink
    ? await realPlace(path)
    : join(await realPlace(dirname(path)), basename(path));
  if (place === root) throw refuse("the app root");
  if (!isWithin(root, place)) throw refuse("files outside the app");
  return relative(root, place).replaceAll(sep, "/");
}

/** An entry that is to be deleted, moved or unlinked: itself, not what a link points to. */
export async function resolveExistingAppEntry(
  appPath: string,
  path: string,
): Promise<{ relativePath: string; fullPath: string }> {
  if (resolve(safeJoin(appPath, path)) === resolve(appPath)) {
    throw new VelkrinStudioError(
      `Refusing to delete project root for path: "${path}"`,
      ErrorKind.Validation,
    );
  }
  const relativePath = await resolveModifiablePath({
    appPath,
    relativePath: path,
    followFinalSymlink: false,
  });
  return { relativePath, fullPath: join(await realpath(appPath), relativePath) };
}

export function isMissing(error: unknown): boolean {
  return error instanceof Error && "code" in error && error.code === "ENOENT";
}

/** The entry itself, not what it links to; undefined when nothing is there. */
export function findEntry(fullPath: string) {
  return lstat(fullPath).catch((error: unknown) => {
    // A file may be where its folder was.
    if (isMissing(error) || (error as NodeJS.ErrnoException).code === "ENOTDIR") return undefined;
    throw error;
  });
}
