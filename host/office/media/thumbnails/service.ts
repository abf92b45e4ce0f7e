import { createReadStream, type Stats } from "node:fs";
import { stat } from "node:fs/promises";
import { buffer } from "node:stream/consumers";
import type { ThumbnailSource } from "#host/apps/protocols/media.ts";
import { Semaphore } from "#host/base/semaphore.ts";
import {
  maxThumbnailBytes,
  readCachedThumbnail,
  thumbnailCachePath,
  writeThumbnailAtomically,
} from "./cache.ts";
import { MediaThumbnailError } from "./error.ts";
import { maxJpegArea, readPng, sniffImageDimensions } from "./image-dimensions.ts";

const thumbnailSide = 240;
const maxSourceBytes = 32 * 1024 * 1024;
const maxWaiting = 64;

/** Windows write the same text into the address of a thumbnail, so nothing may be rounded. */
const versionOf = ({ mtimeMs, size }: Stats) => `${mtimeMs}:${size}`;

/** Makes thumbnails of untrusted images, one at a time, and keeps them on the disk. */
export function createThumbnailService(scale = scaleToThumbnail): ThumbnailSource {
  const limiter = new Semaphore(1);
  /** By cache path: the one that is being made, and those that wait. */
  const inProgress = new Map<string, Promise<Buffer>>();

  async function create(sourcePath: string, version: string, cachePath: string): Promise<Buffer> {
    // Header and pixels come from one copy: the file may change between two reads.
    const image = await buffer(createReadStream(sourcePath, { end: maxSourceBytes }));
    assertSourceSize(image.length);
    sniffImageDimensions(image);
    const data = await scale(image).catch(() => {
      throw new MediaThumbnailError(415, "Could not create image thumbnail");
    });
    assertThumbnail(data);
    if (versionOf(await stat(sourcePath)) !== version)
      throw new MediaThumbnailError(409, "Image changed while creating thumbnail");
    await writeThumbnailAtomically(cachePath, data);
    return data;
  }

  function createOnce(sourcePath: string, version: string, cachePath: string): Promise<Buffer> {
    const known = inProgress.get(cachePath);
    if (known) return known;
    if (inProgress.size > maxWaiting)
      throw new MediaThumbnailError(429, "Thumbnail service is busy");
    const work = limiter
      .run(() => create(sourcePath, version, cachePath))
      .finally(() => inProgress.delete(cachePath));
    inProgress.set(cachePath, work);
    return work;
  }

  return {
    async getOrCreate(sourcePath, cacheKeyPath) {
      const status = await stat(sourcePath);
      if (!status.isFile()) throw new MediaThumbnailError(404, "Image not found");
      assertSourceSize(status.size);
      const sourceVersion = versionOf(status);
      const cachePath = thumbnailCachePath(cacheKeyPath, sourceVersion);
      const cached = await readCachedThumbnail(cachePath);
      const data = cached ?? (await createOnce(sourcePath, sourceVersion, cachePath));
      return { data, sourceVersion, cacheHit: cached !== undefined };
    },
  };
}

function assertSourceSize(bytes: number): void {
  if (bytes === 0) throw new MediaThumbnailError(400, "Image file is empty");
  if (bytes > maxSourceBytes) throw new MediaThumbnailError(413, "Image file is too large");
}

/** The decoder has read an untrusted file, and what it returns is cached and shown. */
function assertThumbnail(data: Buffer): void {
  const size = readPng(data);
  if (!size) throw new MediaThumbnailError(415, "Invalid thumbnail output format");
  if ([size.width, size.height].some((side) => side === 0 || side > thumbnailSide))
    throw new MediaThumbnailError(415, "Invalid thumbnail output");
  if (data.length > maxThumbnailBytes)
    throw new MediaThumbnailError(413, "Thumbnail output is too large");
}

async function scaleToThumbnail(image: Buffer): Promise<Buffer> {
  const { default: sharp } = await import("sharp");
  // The frames of a GIF can be larger than its header says.
  return sharp(image, { autoOrient: true, limitInputPixels: maxJpegArea, failOn: "error" })
    .resize(thumbnailSide, thumbnailSide, { fit: "inside", withoutEnlargement: true })
    .png()
    .toBuffer();
}
