import { posix } from "node:path";
import { countOf } from "#bridge/shared/count-of.ts";

interface Folder {
  names: string[];
  /** Of all files that these names stand for. */
  count: number;
  length: number;
}

/** In a list that names the files of a folder in one line. */
export const nameLengthOf = (path: string) => posix.basename(path).length + 2;

/**
 * Names files in so many characters: of the folders with the longest lists it only says how many files
 * they hold, as in "public/tiles (6400 files)".
 */
export function fitNames(paths: readonly string[], room: number): string[] {
  const folders = new Map<string, Folder>();
  /** How many of them are below a folder: what they hold has to be counted before it is. */
  const below = new Map<string, number>();
  const countAbove = (folder: string, change: number) => {
    for (let above = posix.dirname(folder); above !== "."; above = posix.dirname(above))
      below.set(above, (below.get(above) ?? 0) + change);
  };
  let length = 0;
  const add = (path: string, count: number) => {
    const place = posix.dirname(path);
    let folder = folders.get(place);
    if (!folder) {
      folder = { names: [], count: 0, length: place.length + 3 };
      folders.set(place, folder);
      length += folder.length;
      countAbove(place, 1);
    }
    folder.names.push(posix.basename(path));
    folder.count += count;
    folder.length += nameLengthOf(path);
    length += nameLengthOf(path);
  };
  for (const path of paths) add(path, 1);
  while (length > room) {
    let longest: [string, Folder] | undefined;
    for (const entry of folders)
      if (entry[0] !== "." && !below.get(entry[0]) && entry[1].length > (longest?.[1].length ?? 0))
        longest = entry;
    if (!longest) break;
    const [place, folder] = longest;
    folders.delete(place);
    length -= folder.length;
    countAbove(place, -1);
    add(`${place} (${countOf(folder.count, "file")})`, folder.count);
  }
  return Array.from(folders, ([place, { names }]) =>
    names.map((name) => posix.join(place, name)),
  ).flat();
}
