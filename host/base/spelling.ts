// Where case is ignored, as on most disks of macOS and Windows, a file that was renamed from "page" to "Page"
// is found by both names, and would seem to be there twice.
import { readdirSync } from "node:fs";
import { join, posix } from "node:path";
import { findEntrySync } from "./safe-paths.ts";

/** Whether an entry is found though the disk has another spelling for it. The path leads from the folder on. */
export const isMisspelled = (folder: string, path: string, list = listNames): boolean =>
  findEntrySync(join(folder, path)) !== undefined && isOtherwiseListed(folder, path, list);

function isOtherwiseListed(folder: string, path: string, list: typeof listNames): boolean {
  const [parent, name] = [posix.dirname(path), posix.basename(path)];
  const names = list(join(folder, parent));
  const isSame = (other: string) => other.toLowerCase() === name.toLowerCase();
  if (!names.includes(name) && names.some(isSame)) return true;
  return parent !== "." && isOtherwiseListed(folder, parent, list);
}

/** Those of the paths that may name the same entry as another one of them. */
export function listRespelled(paths: Iterable<string>): string[] {
  const spellings = Map.groupBy(new Set(paths), (path) => path.toLowerCase());
  return [...spellings.values()].filter((same) => same.length > 1).flat();
}

/** Which of the paths the disk spells otherwise, as far as another one of them may be that entry. */
export function findMisspelled(folder: string, paths: Iterable<string>): Set<string> {
  const known = new Map<string, string[]>();
  const listOnce = (place: string) => {
    const names = known.get(place) ?? listNames(place);
    known.set(place, names);
    return names;
  };
  return new Set(listRespelled(paths).filter((path) => isMisspelled(folder, path, listOnce)));
}

function listNames(place: string): string[] {
  try {
    return readdirSync(place);
  } catch {
    return [];
  }
}
