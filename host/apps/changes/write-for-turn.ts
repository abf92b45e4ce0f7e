import { join, posix } from "node:path";
import { locateEntry } from "#host/base/project-folder.ts";
import { findEntrySync, withSlashes } from "#host/base/safe-paths.ts";
import { fromAppRoot } from "../files/from-app-root.ts";
import { writeInFolder } from "../work-in-folder.ts";
import { type EntryChange, recordChange } from "./record.ts";

export interface ProjectTurn {
  appId: number;
  requestId: string;
}

/**
 * `writeInFolder` for a turn, so that an undo can take back what it does. `places` are the files and
 * folders that it may change, as the model names them.
 */
export function writeForTurn<T>(
  { appId, requestId }: ProjectTurn,
  operation: string,
  places: readonly string[],
  write: (folder: string) => Promise<T>,
): Promise<{ result: T; changes: EntryChange[] }> {
  const findPlaces = (folder: string) => locateAll(folder, places);
  return writeInFolder(
    appId,
    operation,
    async (folder) => {
      const place = { folder, record: requestId, withCaches: true };
      return recordChange(place, await findPlaces(folder), () => write(folder));
    },
    findPlaces,
  );
}

/** The real places; of a link, its own and the one that it leads to. */
export async function locateAll(folder: string, places: readonly string[]): Promise<string[]> {
  const parents = new Map<string, Promise<string>>();
  const locateParent = async (path: string) =>
    path === "." ? "" : `${(await locateEntry(folder, path)).relativePath}/`;
  const located = places.map(async (place) => {
    const path = posix.normalize(withSlashes(folder, fromAppRoot(folder, place)));
    if (/^\.\.?(\/|$)/.test(path)) throw new Error(`${place} is not in the project`);
    const parent = posix.dirname(path);
    // An answer may write thousands of files.
    const above = parents.get(parent) ?? locateParent(parent);
    parents.set(parent, above);
    const own = (await above) + posix.basename(path);
    if (!findEntrySync(join(folder, own))?.isSymbolicLink()) return [own];
    // One that leads out of the project can still be deleted or renamed.
    const target = await locateEntry(folder, own).catch(() => null);
    return target ? [own, target.relativePath] : [own];
  });
  // The change itself refuses a path that leads elsewhere.
  const found = await Promise.allSettled(located);
  return [...new Set(found.flatMap((one) => ("value" in one ? one.value : [])))];
}
