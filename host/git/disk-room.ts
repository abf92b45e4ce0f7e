import { statfs } from "node:fs/promises";
import { preconditionError } from "#bridge/shared/errors.ts";
import { safeRef } from "./arguments.ts";
import { gitReadBlobSizes } from "./blobs.ts";
import { runGit } from "./run.ts";

/** On a disk with so much room, nobody need ask what a version takes. */
const plentyBytes = 4 * 1024 ** 3;
/** For the index, and for what other programs save meanwhile. */
const spareBytes = 10 * 1024 ** 2;

/** Most disks give a file whole blocks. */
const roomOf = (size: number) => Math.ceil(size / 4096) * 4096;

/**
 * Refuses a version whose files may find no room. Git would go on without it: files that the app has now would
 * be empty, and git can even report a success.
 */
export async function assertRoomFor(path: string, version: string): Promise<void> {
  const { bavail, blocks, bsize } = await statfs(path);
  const room = bavail * bsize;
  // Some file systems do not tell.
  if (blocks === 0 || room > plentyBytes) return;
  const { stdout } = await runGit(["diff-tree", "-r", "HEAD", safeRef(version), "--"], path);
  const blobs = Array.from(stdout.matchAll(/^:\S+ \S+ \S+ (\w+)/gm), ([, blob]) => blob!);
  const sizes = await gitReadBlobSizes(path, [...new Set(blobs)]);
  // Equal files share a blob, and each takes its room.
  const needed = blobs.reduce((sum, blob) => sum + roomOf(sizes.get(blob) ?? 0), spareBytes);
  if (needed <= room) return;
  const missing = Math.ceil((needed - room) / 1024 ** 2);
  throw preconditionError(
    `Nothing was changed, since the disk is nearly full. Free up ${missing} MB and try again.`,
  );
}
