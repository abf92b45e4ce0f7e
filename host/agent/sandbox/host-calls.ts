/*
 * Gives a sandboxed script three async functions that look into the app's folder: one for file
 * contents, one for folder listings and one for facts about a file. Each call first checks that
 * its path is a string and reports itself through the callback, and only then looks anything up.
 * Calls on a single file go through one helper, which resolves the path, opens the file within the
 * root and closes it afterwards. Contents are cut to the requested range, with secrets masked, and
 * come back as base64 or decoded text.
 */
import { readdir } from "node:fs/promises";
import { posix } from "node:path";
import { z } from "zod";
import { validationError } from "#bridge/shared/errors.ts";
import { findMaskedBytes } from "#host/apps/files/bounded-reader.ts";
import { listStoredAttachments, toAttachmentRef } from "#host/apps/files/media-manifest.ts";
import {
  type FileToRead,
  type OpenedFile,
  openFileWithinRoot,
  readBytes,
} from "#host/base/project-folder.ts";
import { isSecretPath } from "#host/base/secret-files.ts";
import { Semaphore } from "#host/base/semaphore.ts";
import { decodeText, possibleEncodings, StrictDecoder } from "#host/base/text-encoding.ts";
import { isSandboxProtectedPath, resolveGuestFile, resolveGuestFolder } from "./guest-paths.ts";
import type { SandboxHostCallNotice } from "./protocol.ts";

const maxReadBytes = 20 * 1024 * 1024;
/**
 * Goes by the end of the name alone, in any case: a.MJS and a.yml match, a name without an
 * extension doesn't.
 */
const textFile = /\.(css|csv|html|[mc]?js|json|jsx|log|md|sql|svg|text|tsx?|txt|xml|ya?ml)$/i;

/**
 * Both checks carry the same message, so -1 and 1.5 fail alike. Leaving the value out is allowed.
 */
const byteCount = (name: string) => {
  const error = `read_file ${name} must be a non-negative integer.`;
  return z.int({ error }).nonnegative({ error }).optional();
};
const readOptionsSchema = z.object(
  {
    encoding: z
      .enum(["utf8", "base64"], { error: "read_file encoding must be 'utf8' or 'base64'." })
      .default("utf8"),
    start: byteCount("start"),
    length: byteCount("length"),
  },
  { error: "read_file options must be an object." },
);

export type HostCalls = Record<string, (...args: unknown[]) => Promise<unknown>>;

/** The only ways out of the interpreter: reading the app's files and the chat's attachments. */
export function createSandboxHostCalls(
  appPath: string,
  onHostCall: (notice: SandboxHostCallNotice) => void,
): HostCalls {
  // Each may hold a long file twice, outside of the interpreter's limit.
  const reads = new Semaphore(2);
  return {
    async read_file(path, options) {
      if (typeof path !== "string") throw validationError("read_file path must be a string.");
      // Reported before the wait for a slot, so the host also hears of reads that are still queued
      // or fail later.
      onHostCall({ name: "read_file", path });
      return reads.run(() => readGuestFile(appPath, path, options));
    },
    async list_files(path) {
      if (path !== undefined && typeof path !== "string")
        throw validationError("list_files directory must be a string.");
      onHostCall({ name: "list_files", path });
      return listGuestFolder(appPath, path ?? ".");
    },
    async file_stats(path) {
      if (typeof path !== "string") throw validationError("file_stats path must be a string.");
      onHostCall({ name: "file_stats", path });
      // A secret file counts as text whatever its extension. Both paths are tested, since a link
      // with a harmless name may lead to one.
      return withGuestFile(appPath, path, async ({ handle, realPath, size }) => ({
        size,
        isText: isSecretPath(path) || isSecretPath(realPath) || textFile.test(realPath),
        mtime: (await handle.stat()).mtime.toISOString(),
      }));
    },
  };
}

/**
 * Owns the handle: it is closed once the promise of `read` settles, also on failure, so `read`
 * must not let the handle outlive it. `read` has to be async, as a synchronous throw would bypass
 * `finally`.
 */
async function withGuestFile<T>(
  rootPath: string,
  path: string,
  read: (file: OpenedFile & FileToRead) => Promise<T>,
): Promise<T> {
  const filePath = await resolveGuestFile(rootPath, path);
  const file = { rootPath, filePath, displayPath: path };
  const opened = await openFileWithinRoot(file);
  return read({ ...file, ...opened }).finally(() => opened.handle.close());
}

async function readGuestFile(appPath: string, path: string, options: unknown): Promise<string> {
  // Null counts as no options, like undefined.
  const { data, error } = readOptionsSchema.safeParse(options ?? {});
  if (error) throw validationError(error.issues[0]?.message ?? error.message);
  const { encoding, start = 0, length } = data;
  return withGuestFile(appPath, path, async (file) => {
    // Refuses the request itself, however small the file is.
    if (length !== undefined && length > maxReadBytes) {
      throw validationError(
        `read_file length ${length} exceeds the ${maxReadBytes} byte limit. Read the file in chunks with start and length instead.`,
      );
    }
    const masked = await findMaskedBytes(file, file);
    // With 10 bytes, start 8 and length 5 give min(5, 2) = 2 bytes; start 11 gives -1, raised to
    // 0, and so an empty text.
    const count = Math.max(0, Math.min(length ?? Infinity, (masked?.length ?? file.size) - start));
    // Catches a missing length, which means everything up to the end of the file.
    if (count > maxReadBytes)
      throw validationError(
        `read_file would read ${count} bytes from ${path}, exceeding the ${maxReadBytes} byte limit. Use file_stats to get the size, then read bounded chunks with start and length.`,
      );
    // Offsets count in the masked bytes when there are any, so no range can reach the original
    // ones.
    const bytes =
      masked?.subarray(start, start + count) ?? (await readBytes(file.handle, start, count));
    if (encoding === "base64") return bytes.toString("base64");
    // Only a read of the entire file is decoded as a whole; a part is judged by how the file
    // begins.
    if (bytes.length === (masked?.length ?? file.size)) {
      const whole = decodeText(bytes);
      if (whole) return whole.text;
    }
    return decodePart(bytes, masked ?? (await readBytes(file.handle, 0, 8 * 1024)));
  });
}

/** A part may begin or end within a character, which tells nothing about the encoding. */
function decodePart(bytes: Uint8Array, beginningOfFile: Uint8Array): string {
  // Bytes of the form 10xxxxxx continue a UTF-8 character, which has at most three of them. If
  // none of the first four bytes begins a character, or there are no bytes, the index is -1 and
  // decoding starts at 0.
  const firstWhole = bytes.subarray(0, 4).findIndex((byte) => (byte & 0xc0) !== 0x80);
  for (const encoding of possibleEncodings(beginningOfFile))
    try {
      const decoder = new StrictDecoder(encoding);
      if (encoding !== "utf-8") return decoder.decode(bytes);
      decoder.decode(bytes.subarray(Math.max(0, firstWhole)));
      break;
    } catch {
      // The next one may fit.
    }
  // Reached when UTF-8 fits and when nothing does. Halves of characters at either end become
  // U+FFFD instead of failing the read.
  return new TextDecoder().decode(bytes);
}

async function listGuestFolder(appPath: string, path: string): Promise<string[]> {
  if (/^attachments:?$/.test(path)) {
    const attachments = await listStoredAttachments(appPath);
    return attachments.map(({ logicalName }) => toAttachmentRef(logicalName));
  }
  // Read by the real path but named by the path in the app, so a script can pass an entry on to
  // read_file. A link to a folder gets no slash, since the entry describes the link itself.
  const { realPath, inApp } = await resolveGuestFolder(appPath, path);
  const entries = await readdir(realPath, { withFileTypes: true });
  return entries
    .filter(({ name }) => !isSandboxProtectedPath(name))
    .map((entry) => posix.join(inApp, entry.name) + (entry.isDirectory() ? "/" : ""))
    .toSorted();
}
