import { realpath } from "node:fs/promises";
import { join } from "node:path";
import { resolveModifiablePath } from "#host/base/safe-paths.ts";

/**
 * Finds the place in a project that a path from a window stands for, whether something is there or
 * not. With `followFinalSymlink` false, a link at the end stands for itself.
 */
export async function locateEntry(
  folder: string,
  path: string,
  { followFinalSymlink = true } = {},
): Promise<{ relativePath: string; fullPath: string }> {
  const relativePath = await resolveModifiablePath({
    appPath: folder,
    relativePath: path,
    followFinalSymlink,
  });
  return { relativePath, fullPath: join(await realpath(folder), relativePath) };
}
