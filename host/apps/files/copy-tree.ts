import {
  access,
  chmod,
  constants,
  lstat,
  mkdir,
  readdir,
  readlink,
  rm,
  symlink,
} from "node:fs/promises";
import { join } from "node:path";
import { preconditionError } from "#bridge/shared/errors.ts";
import { copyFileWithRoom } from "#host/base/copy-file.ts";
import { mapConcurrently } from "#host/base/map-concurrently.ts";
import { isWithin } from "#host/base/safe-paths.ts";

/** Copies a file, or a folder with everything in it, except what `filter` refuses by its path. */
export async function copyDirectory(
  source: string,
  target: string,
  filter: (path: string) => boolean = () => true,
): Promise<void> {
  // A folder would go on with its own copy until the disk is full.
  if (isWithin(source, target)) throw preconditionError(`${source} can't be copied into itself.`);
  // Names are copied as bytes: on Linux one need not be valid UTF-8, and a string would hold another one.
  async function copy(from: Buffer, to: Buffer): Promise<void> {
    if (!filter(from.toString())) return;
    const entry = await lstat(from);
    if (entry.isDirectory()) {
      const isNew = await mkdir(to, { recursive: true });
      const names = await readdir(from, { encoding: "buffer" });
      await mapConcurrently(names, 8, (name) => copy(inside(from, name), inside(to, name)));
      // Last: it may be a folder that nobody can write to.
      if (isNew) await chmod(to, entry.mode);
    } else if (entry.isFile() || entry.isSymbolicLink()) {
      // Else a file would be written through a link that stands in its place.
      await rm(to, { force: true });
      // As it is: else the links of the copy would lead into the original.
      if (entry.isSymbolicLink()) await symlink(await readlink(from, "buffer"), to);
      else await copyFileWithRoom(from, to);
    }
    // Reading a socket or pipe of a running program would never end.
  }
  await copy(Buffer.from(source), Buffer.from(target));
}

const inside = (folder: Buffer, name: Buffer) => Buffer.concat([folder, Buffer.from("/"), name]);

/** How many bytes a copy takes. Throws for what we may not read. */
export async function measureTree(path: string): Promise<number> {
  const status = await lstat(path);
  if (status.isFile()) await access(path, constants.R_OK);
  if (!status.isDirectory()) return status.size;
  const names = (await readdir(path)).filter((name) => name !== "node_modules");
  const sizes = await mapConcurrently(names, 16, (name) => measureTree(join(path, name)));
  return sizes.reduce((sum, size) => sum + size, 0);
}
