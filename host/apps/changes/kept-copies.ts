import { randomUUID } from "node:crypto";
import { mkdir, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { renamePath } from "#host/base/rename.ts";
import { findEntry } from "#host/base/safe-paths.ts";
import { getUserDataPath } from "#host/core/user-data.ts";
import { copyDirectory } from "../files/copy-tree.ts";

export const keptCopiesFolder = () => join(getUserDataPath(), "kept-files");

/**
 * Keeps files and folders of a project that are about to be replaced for good, under their own names,
 * in a folder that the user can open. Returns that folder, or null when none of them is there. With
 * `move` they are gone from the project: exactly what lay there, whoever has saved it a moment ago.
 */
export async function keepCopies(
  folder: string,
  paths: readonly string[],
  { move = false } = {},
): Promise<string | null> {
  const time = new Date().toLocaleString("sv").replaceAll(":", ".");
  const place = join(keptCopiesFolder(), `${basename(folder)} ${time} ${randomUUID().slice(0, 4)}`);
  let isEmpty = true;
  for (const path of paths) {
    const [source, target] = [join(folder, path), join(place, path)];
    if (!(await findEntry(source))) continue;
    isEmpty = false;
    await mkdir(dirname(target), { recursive: true });
    await (move ? moveAway(source, target) : copyDirectory(source, target));
  }
  return isEmpty ? null : place;
}

async function moveAway(source: string, target: string): Promise<void> {
  try {
    await renamePath(source, target);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EXDEV") throw error;
    const aside = join(dirname(source), `.${randomUUID()}.tmp`);
    await renamePath(source, aside);
    await copyDirectory(aside, target);
    await rm(aside, { recursive: true });
  }
}
