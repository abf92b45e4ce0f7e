import type { Dirent } from "node:fs";
import {
  chmod,
  copyFile,
  link,
  lstat,
  mkdir,
  readdir,
  readlink,
  realpath,
  stat,
  symlink,
} from "node:fs/promises";
import { basename, join, relative, sep } from "node:path";
import { copyDirectory } from "../files/copy-tree.ts";

/**
 * Copies a project without its installed packages. Where the project's folder is a link, the copy is
 * one of what the link leads to: otherwise both would be the same files.
 */
export async function copyProject(
  source: string,
  target: string,
  { withHistory }: { withHistory: boolean },
): Promise<void> {
  const root = await realpath(source);
  await copyDirectory(root, target, (path) => {
    const parts = relative(root, path).split(sep);
    // A branch may be called "node_modules" too.
    if (parts.includes(".git")) return withHistory;
    return basename(path) !== "node_modules";
  });
}

/**
 * Lets a project stand in a second place, without its installed packages, so that the first one can
 * go. Both share their files: that needs no room on the disk, and nothing is lost that is written
 * meanwhile. Only for another disk the files are copied. Of a link, just the link is repeated.
 */
export async function linkProject(source: string, target: string): Promise<void> {
  if ((await lstat(source)).isSymbolicLink()) await symlink(await realpath(source), target);
  else await linkFolder(source, target, false);
}

async function linkFolder(source: string, target: string, isHistory: boolean): Promise<void> {
  await mkdir(target);
  const entries = await readdir(source, { withFileTypes: true });
  for (const entry of entries) {
    if (entry.name === "node_modules" && !isHistory) continue;
    const [from, to] = [join(source, entry.name), join(target, entry.name)];
    // One after the other: there may be thousands.
    if (entry.isDirectory()) await linkFolder(from, to, isHistory || entry.name === ".git");
    else await linkFile(entry, from, to);
  }
  // Last: the folder may be one that nobody can write to.
  await chmod(target, (await stat(source)).mode);
}

async function linkFile(entry: Dirent, from: string, to: string): Promise<void> {
  if (entry.isSymbolicLink()) {
    await symlink(await readlink(from), to);
    return;
  }
  await link(from, to).catch(async () => {
    // Sockets and pipes of running programs have nothing to copy.
    if (entry.isFile()) await copyFile(from, to);
  });
}
