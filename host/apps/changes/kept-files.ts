import { randomUUID } from "node:crypto";
import { mkdir, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { renamePath } from "#host/base/rename.ts";
import { findEntry } from "#host/base/safe-paths.ts";
import { getUserDataPath } from "#host/core/user-data.ts";
import { gitIsPathClean, type KeepFiles } from "#host/git/index.ts";
import { hasVersions } from "../app-records.ts";
import { copyDirectory } from "../files/copy-tree.ts";

export const keptFilesFolder = () => join(getUserDataPath(), "kept-files");

/**
 * Keeps files and folders of a project that one operation replaces for good, under their own names, in a
 * folder that the user can open, and tells him where. With `move` they are gone from the project: exactly
 * what lay there, whoever has saved it a moment ago.
 */
export function keepFilesOf(folder: string) {
  const names = new Set<string>();
  const places: string[] = [];
  let hasMoved = false;
  const addPlace = () => {
    const time = new Date().toLocaleString("sv").replaceAll(":", ".");
    const name = `${basename(folder)} ${time} ${randomUUID().slice(0, 4)}`;
    places.unshift(join(keptFilesFolder(), name));
  };
  const keepFiles: KeepFiles = async (files, { move } = { move: false }) => {
    for (const file of files) {
      const source = join(folder, file);
      if (!(await findEntry(source))) continue;
      // Some programs save a file every moment, and it is kept again.
      if (!places[0] || (await findEntry(join(places[0], file)))) addPlace();
      const target = join(places[0]!, file);
      await mkdir(dirname(target), { recursive: true });
      hasMoved ||= move;
      await (move ? moveAway(source, target) : copyDirectory(source, target));
      names.add(file);
    }
  };
  /** Keeps these files, unless the last version holds all that is at a path. */
  const keepUnversioned = async (appId: number, filepath: string, files = [filepath]) => {
    const isHeld =
      hasVersions(appId, folder) &&
      (await gitIsPathClean({ path: folder, filepath }).catch(() => false));
    if (!isHeld) await keepFiles(files);
  };
  const note = () => {
    if (names.size === 0) return null;
    const some = [...names].slice(0, 5).join(", ") + (names.size > 5 ? ", ..." : "");
    return `Changes in ${some} were replaced. They are kept in the folder ${places.join(" and ")}`;
  };
  /** For an operation that has failed before it replaced anything. */
  const dropCopies = async () => {
    for (const place of hasMoved ? [] : places) await rm(place, { recursive: true, force: true });
  };
  return { keepFiles, keepUnversioned, note, dropCopies, place: () => places[0] ?? null };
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
