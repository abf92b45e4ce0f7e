import { join, resolve } from "node:path";
import { readProjectTextSync } from "#host/base/project-folder.ts";

/**
 * Where git keeps what concerns this working tree. In a submodule or a linked working tree, `.git` is
 * a file that names it.
 */
export function gitFolderOf(path: string): string {
  const place = join(path, ".git");
  try {
    const [, folder] = /^gitdir: ([^\r\n]+)/.exec(readProjectTextSync(path, ".git") ?? "") ?? [];
    return folder === undefined ? place : resolve(path, folder);
  } catch {
    return place;
  }
}

/** Where git keeps what all working trees of the repository share. */
export function sharedGitFolderOf(path: string): string {
  const folder = gitFolderOf(path);
  try {
    return resolve(folder, readProjectTextSync(folder, "commondir")?.trim() ?? "");
  } catch {
    return folder;
  }
}
