// What files held before they were changed, as exact bytes: each content once, named as git names it.
// So what a repository has under that name needs no copy.
import { createHash, randomUUID } from "node:crypto";
import {
  closeSync,
  constants,
  createReadStream,
  mkdirSync,
  openSync,
  readFileSync,
  statSync,
  utimesSync,
} from "node:fs";
import { copyFile, mkdir, readFile, rm, stat } from "node:fs/promises";
import { dirname, join } from "node:path";
import { pipeline } from "node:stream/promises";
import { copyFileWithRoom } from "#host/base/copy-file.ts";
import { pauseWhenBusy } from "#host/base/event-loop-share.ts";
import { mapConcurrently } from "#host/base/map-concurrently.ts";
import { renamePath } from "#host/base/rename.ts";
import { smallBytes, writeWholeFile } from "#host/base/write-whole-file.ts";
import { getUserDataPath } from "#host/core/user-data.ts";
import { gitReadBlobSizes, gitReadSizedBlobs } from "#host/git/blobs.ts";

/** A larger file is copied without being held in memory. */
const maxReadBytes = 16 * 1024 * 1024;

const dayMs = 24 * 3600 * 1000;

/** Outside of every project, and closed to other users of the machine. */
export const changesFolder = (name: string) => join(getUserDataPath(), "changes", name);

/** The file that holds a content. */
export const locateContent = (id: string) =>
  join(changesFolder("contents"), id.slice(0, 2), id.slice(2));

const startHash = (size: number) => createHash("sha1").update(`blob ${size}\0`);

export const nameOf = (bytes: Uint8Array) => startHash(bytes.length).update(bytes).digest("hex");

/** Returns the name under which `readContent` finds the bytes. */
export async function keepBytes(bytes: Uint8Array, { flush = true } = {}): Promise<string> {
  const id = nameOf(bytes);
  if (isKept(id, bytes.length)) return id;
  const place = locateContent(id);
  mkdirSync(dirname(place), { recursive: true });
  await writeWholeFile(place, bytes, { flushNew: flush });
  return id;
}

/** Keeps what a file holds, as `keepBytes` does. */
export async function keepFile(
  path: string | Buffer,
  { size, flush }: { size: number; flush: boolean },
): Promise<string> {
  if (size <= smallBytes) return keepBytes(readSmallFile(path), { flush });
  if (size <= maxReadBytes) return keepBytes(await readFile(path), { flush });
  const copy = join(changesFolder("contents"), `${randomUUID()}.tmp`);
  await mkdir(dirname(copy), { recursive: true });
  try {
    await copyFileWithRoom(path, copy);
    const hash = startHash((await stat(copy)).size);
    await pipeline(createReadStream(copy), hash);
    const id = hash.digest("hex");
    await mkdir(dirname(locateContent(id)), { recursive: true });
    await renamePath(copy, locateContent(id));
    return id;
  } finally {
    await rm(copy, { force: true });
  }
}

function readSmallFile(path: string | Buffer): Buffer {
  // What is there by now may be a pipe, for which nothing may wait.
  const descriptor = openSync(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0));
  try {
    return readFileSync(descriptor);
  } finally {
    closeSync(descriptor);
  }
}

/** Whether a content is there, and whole after a power cut. It is then not cleared away for a while. */
export function isKept(id: string, size?: number): boolean {
  const kept = statSync(locateContent(id), { throwIfNoEntry: false });
  if (!kept || (size !== undefined && kept.size !== size)) return false;
  if (Date.now() - kept.mtimeMs > dayMs) utimesSync(locateContent(id), new Date(), new Date());
  return true;
}

/** Returns the names whose contents are not kept. */
export async function listMissing(ids: readonly string[]): Promise<Set<string>> {
  const missing = new Set<string>();
  for (const id of ids) {
    await pauseWhenBusy();
    if (!isKept(id)) missing.add(id);
  }
  return missing;
}

/** What is read from git at once: neither a thousand runs for small files, nor a gigabyte of photos. */
const maxBytesAtOnce = 64 * 1024 * 1024;

/** Copies the contents that only git has, if the folder is a repository at all. */
export async function keepFromRepository(folder: string, ids: readonly string[]): Promise<void> {
  const missing = [...(await listMissing(ids))].filter((id) => /^\w+$/.test(id));
  if (missing.length === 0) return;
  const sizes = await gitReadBlobSizes(folder, missing).catch(() => new Map<string, number>());
  for (const some of inParts(sizes)) {
    const contents = await gitReadSizedBlobs(folder, some).catch(() => new Map<string, Buffer>());
    // The disk is waited for, which takes many of them as long as one.
    await mapConcurrently([...contents.values()], 100, (bytes) => keepBytes(bytes));
  }
}

function inParts(sizes: ReadonlyMap<string, number>): Map<string, number>[] {
  const parts: Map<string, number>[] = [];
  let room = -1;
  for (const [blob, size] of sizes) {
    if (size > room) {
      parts.push(new Map());
      room = maxBytesAtOnce;
    }
    parts.at(-1)!.set(blob, size);
    room -= size;
  }
  return parts;
}

/** Returns null for a content that was cleared away. */
export const readContent = (id: string): Promise<Buffer | null> =>
  readFile(locateContent(id)).catch(() => null);

/** Writes a content to a file that does not exist yet. */
export const copyContent = (id: string, target: string | Buffer) =>
  copyFile(locateContent(id), target, constants.COPYFILE_FICLONE | constants.COPYFILE_EXCL);
