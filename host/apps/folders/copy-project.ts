import { constants, type Dirent } from "node:fs";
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
import { join } from "node:path";

/** Puts one ordinary file into a second place. */
type PlaceFile = (from: string, to: string) => Promise<void>;

/**
 * Copies a project without its installed packages. Where the project's folder is a link, the copy is
 * one of what the link leads to: otherwise both would be the same files.
 */
export async function copyProject(
  source: string,
  target: string,
  { withHistory }: { withHistory: boolean },
): Promise<void> {
  const leftOut = withHistory ? ["node_modules"] : ["node_modules", ".git"];
  await repeatFolder(await realpath(source), target, copy, leftOut);
}

/**
 * Lets a project stand in a second place, without its installed packages, so that the first one can
 * go. Both share their files: that needs no space on the disk, and nothing is lost that is written
 * meanwhile. Only for another disk the files are copied. Of a link, just the link is repeated.
 */
export async function linkProject(source: string, target: string): Promise<void> {
  if ((await lstat(source)).isSymbolicLink()) await symlink(await realpath(source), target);
  else await repeatFolder(source, target, linkOrCopy, ["node_modules"]);
}

/** Where the disk can, the copy shares its space with the original until one of them changes. */
const copy: PlaceFile = (from, to) => copyFile(from, to, constants.COPYFILE_FICLONE);

const linkOrCopy: PlaceFile = (from, to) => link(from, to).catch(() => copy(from, to));

async function repeatFolder(
  source: string,
  target: string,
  placeFile: PlaceFile,
  leftOut: readonly string[],
): Promise<void> {
  await mkdir(target);
  const entries = (await readdir(source, { withFileTypes: true })).filter(
    ({ name }) => !leftOut.includes(name),
  );
  const files = entries.filter((entry) => !entry.isDirectory());
  const placed = await Promise.allSettled(
    files.map((entry) => placeEntry(entry, join(target, entry.name), placeFile)),
  );
  // Only now: after a failure, nothing may still be writing into the target.
  for (const result of placed) if (result.status === "rejected") throw result.reason;

  for (const { name } of entries.filter((entry) => entry.isDirectory())) {
    // A branch may be called "node_modules", too.
    const leftOutInside = name === ".git" ? [] : leftOut;
    await repeatFolder(join(source, name), join(target, name), placeFile, leftOutInside);
  }
  // Last: it may be a folder that nobody can write to.
  await chmod(target, (await stat(source)).mode);
}

/** Sockets and pipes of running programs are left out. */
async function placeEntry(entry: Dirent, to: string, placeFile: PlaceFile): Promise<void> {
  const from = join(entry.parentPath, entry.name);
  if (entry.isSymbolicLink()) await symlink(await readlink(from), to);
  else if (entry.isFile()) await placeFile(from, to);
}
