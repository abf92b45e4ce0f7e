// One folder for each source file, which holds the thumbnail of its current version.
import { createHash } from "node:crypto";
import { mkdir, readdir, readFile, rm, stat } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import { createLogger } from "#host/base/logging.ts";
import { isMissing } from "#host/base/safe-paths.ts";
import { writeWholeFile } from "#host/base/write-whole-file.ts";
import { getUserDataPath } from "#host/core/folders.ts";
import { hasPngSignature } from "./image-dimensions.ts";

const logger = createLogger("media_thumbnails");

/**
 * Holds both ways: the service refuses a larger thumbnail, and a larger file in the cache counts
 * as damaged.
 */
export const maxThumbnailBytes = 1024 * 1024;

const sha256 = (text: string) => createHash("sha256").update(text).digest("hex");

function getThumbnailCacheRoot(): string {
  return join(getUserDataPath(), "velkrin-studio-media-thumbnails", "v1");
}

/**
 * The path is made absolute first, so a relative and an absolute spelling of one path share a
 * folder.
 */
const cacheFolderOf = (source: string) => join(getThumbnailCacheRoot(), sha256(resolve(source)));

export function thumbnailCachePath(source: string, version: string): string {
  // A version such as "12.5:300" has a colon, which not every file system allows in a name; the
  // hash is 64 hex digits.
  return join(cacheFolderOf(source), `${sha256(version)}.png`);
}

/** Returns nothing when the file is missing; a damaged one is removed. */
export async function readCachedThumbnail(path: string): Promise<Buffer | undefined> {
  try {
    const status = await stat(path);
    // An oversized file is not even read. It leaves data false and is removed below, like one
    // without a PNG signature.
    const data = status.isFile() && status.size <= maxThumbnailBytes && (await readFile(path));
    if (data && hasPngSignature(data)) return data;
    // Recursive, because something other than a file, such as a folder, may be in the way.
    await rm(path, { recursive: true, force: true });
  } catch (error) {
    // A missing file is the usual miss; other errors, such as denied access, go to the caller.
    if (!isMissing(error)) throw error;
  }
  return undefined;
}

/** Also removes the thumbnails of older versions. */
export async function writeThumbnailAtomically(path: string, data: Buffer): Promise<void> {
  const folder = dirname(path);
  await mkdir(folder, { recursive: true });
  await writeWholeFile(path, data, { flushNew: false });
  // Old versions go only after the new one is written, so a failed write leaves them in place.
  const outdated = (await readdir(folder)).filter((name) => name !== basename(path));
  await Promise.all(outdated.map((name) => rm(join(folder, name), { force: true })));
}

/** Never fails. */
export async function invalidateMediaThumbnailCache(source: string): Promise<void> {
  await rm(cacheFolderOf(source), { recursive: true, force: true }).catch((error: unknown) =>
    logger.warn("Could not invalidate media thumbnail cache", error),
  );
}
