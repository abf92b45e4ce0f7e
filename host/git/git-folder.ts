import { readFileSync } from "node:fs";
import { join, resolve } from "node:path";

/**
 * Where git keeps what concerns this working tree. In a submodule or a linked working tree, `.git` is
 * a file that names it.
 */
export function gitFolderOf(path: string): string {
  const place = join(path, ".git");
  try {
    const [, folder] = /^gitdir: ([^\r\n]+)/.exec(readFileSync(place, "utf8")) ?? [];
    return folder === undefined ? place : resolve(path, folder);
  } catch {
    return place;
  }
}
