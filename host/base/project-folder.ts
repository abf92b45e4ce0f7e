// The way to the files of a project: the folder of an app, of a chat project or of a mission. Whoever
// has made it decides what lies there: links to anywhere, devices, pipes, endless and enormous files.
import {
  closeSync,
  constants,
  existsSync,
  fstatSync,
  mkdirSync,
  openSync,
  readlinkSync,
  readSync,
  realpathSync,
  rmdirSync,
  type Stats,
  statSync,
} from "node:fs";
import {
  type FileHandle,
  lutimes,
  open,
  readlink,
  realpath,
  rm,
  writeFile,
} from "node:fs/promises";
import { basename, dirname, join, relative, resolve, sep } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import {
  ErrorKind,
  isVelkrinStudioError,
  validationError,
  VelkrinStudioError,
} from "#bridge/shared/errors.ts";
import { findEntrySync, isMissing, isWithin, safeJoin } from "./safe-paths.ts";
import { decodeText } from "./text-encoding.ts";
import {
  SavedMeanwhile,
  type WriteOptions,
  writeWholeFile,
  writeWholeFileSync,
} from "./write-whole-file.ts";

const megabyte = 1024 * 1024;
/** More than any file has that the application reads by itself. */
const usualLimit = 20 * megabyte;
/** For what the user wants to be copied or sent, such as a video. */
export const largeFileLimit = 1024 * megabyte;

/** With these, opening a pipe or a device does not wait. Windows has neither of them. */
const readOnly = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0) | (constants.O_NOCTTY ?? 0);

export interface ProjectEntry {
  /** With forward slashes. */
  relativePath: string;
  fullPath: string;
}

/**
 * Finds the place in a project that a path from outside stands for, whether something is there or not.
 * Links are followed. For what is to be deleted or moved, `followFinalSymlink` is false: a link at the
 * end then stands for itself.
 */
export async function locateEntry(
  folder: string,
  path: string,
  { followFinalSymlink = true } = {},
): Promise<ProjectEntry> {
  const refuse = (what: string) =>
    new VelkrinStudioError(`Cannot modify ${what}: ${path}`, ErrorKind.Precondition);

  // Not in the background, where it would take longer than all the rest: an answer may write thousands.
  const root = realpathSync.native(folder);
  /** The real place of a path of which the last parts may not exist yet. */
  const realPlace = (place: string): string => {
    if (!findEntrySync(place)) return join(realPlace(dirname(place)), basename(place));
    try {
      return realpathSync.native(place);
    } catch (error) {
      throw isMissing(error) ? refuse("through symlink") : error;
    }
  };

  const wanted = resolve(safeJoin(folder, path));
  if (wanted === resolve(folder) && !followFinalSymlink)
    throw validationError(`Refusing to delete project root for path: "${path}"`);
  const fullPath = followFinalSymlink
    ? realPlace(wanted)
    : join(realPlace(dirname(wanted)), basename(wanted));
  if (fullPath === root) throw refuse("the app root");
  if (!isWithin(root, fullPath)) throw refuse("files outside the app");
  return { relativePath: relative(root, fullPath).replaceAll(sep, "/"), fullPath };
}

export interface FileToRead {
  rootPath: string;
  filePath: string;
  /** How messages name the file. */
  displayPath: string;
}

export interface OpenedFile {
  handle: FileHandle;
  realPath: string;
  realRootPath: string;
  size: number;
}

/** Opens a regular file that really is inside of its root. The caller closes the handle. */
export async function openFileWithinRoot(file: FileToRead): Promise<OpenedFile> {
  const { rootPath, filePath, displayPath } = file;
  const refuse = (message: string, kind: ErrorKind) =>
    new VelkrinStudioError(`${message}: ${displayPath}`, kind);
  let handle: FileHandle | undefined;
  try {
    const realRootPath = await realpath(rootPath);
    handle = await open(filePath, readOnly);
    const realPath = await placeOf(handle, filePath);
    if (!isWithin(realRootPath, realPath))
      throw refuse("Cannot read files outside the app", ErrorKind.Precondition);
    const status = await handle.stat();
    if (!status.isFile()) throw refuse("Path is not a file", ErrorKind.Validation);
    return { handle, realPath, realRootPath, size: status.size };
  } catch (error) {
    await handle?.close();
    throw isMissing(error) ? refuse("File does not exist", ErrorKind.NotFound) : error;
  }
}

const heldPathOf = (descriptor: number) => `/proc/self/fd/${descriptor}`;

/** Asked of the open file: its path may lead elsewhere by now. Only Linux answers that. */
async function placeOf(handle: FileHandle, path: string): Promise<string> {
  if (process.platform !== "linux") return realpath(path);
  return withoutDeleted(await readlink(heldPathOf(handle.fd)));
}

/** The system names a file or folder so that was replaced since it was opened. */
const withoutDeleted = (place: string) => place.replace(/ \(deleted\)$/, "");

/** Reads `length` bytes, or what there is of them. */
export async function readBytes(
  handle: FileHandle,
  start: number,
  length: number,
): Promise<Buffer<ArrayBuffer>> {
  const buffer = Buffer.alloc(length);
  let filled = 0;
  while (filled < length) {
    const { bytesRead } = await handle.read(buffer, filled, length - filled, start + filled);
    if (bytesRead === 0) break;
    filled += bytesRead;
  }
  return buffer.subarray(0, filled);
}

/** Reads a file whole, unless it is too large or changes meanwhile. `purpose` is "read" or "open". */
export async function readOpenedFile(
  { handle, size }: OpenedFile,
  displayPath: string,
  { maxBytes, purpose = "read" }: { maxBytes: number; purpose?: string },
): Promise<Buffer<ArrayBuffer>> {
  if (size > maxBytes) {
    throw new VelkrinStudioError(
      `File is too large to ${purpose} safely: ${displayPath} (${size} bytes; ${maxBytes} byte limit)`,
      ErrorKind.Validation,
    );
  }
  const bytes = await readBytes(handle, 0, size);
  if ((await handle.stat()).size !== size) {
    throw new VelkrinStudioError(
      `File changed while it was being read: ${displayPath}. Please try again.`,
      ErrorKind.Conflict,
    );
  }
  return bytes;
}

/** Null when nothing is there. */
export async function readProjectFile(
  folder: string,
  path: string,
  { maxBytes = usualLimit } = {},
): Promise<Buffer<ArrayBuffer> | null> {
  const file = { rootPath: folder, filePath: resolve(folder, path), displayPath: path };
  const opened = await openFileWithinRoot(file).catch((error: unknown) => {
    if (isVelkrinStudioError(error) && error.kind === ErrorKind.NotFound) return null;
    throw error;
  });
  if (!opened) return null;
  try {
    return await readOpenedFile(opened, path, { maxBytes });
  } finally {
    await opened.handle.close();
  }
}

/** Null when nothing is there. Throws for what is no text. */
export async function readProjectText(folder: string, path: string): Promise<string | null> {
  const bytes = await readProjectFile(folder, path);
  return bytes && textOf(bytes, path);
}

function textOf(bytes: Uint8Array, path: string): string {
  const decoded = decodeText(bytes);
  if (decoded) return decoded.text;
  const message = `Cannot read binary file as UTF-8 text: ${path}`;
  throw new VelkrinStudioError(message, ErrorKind.Validation);
}

/**
 * Makes a file, or replaces it as `writeWholeFile` does, and makes the folders above it. Returns where
 * it really is: links are followed, but never out of the project. With `onlyNew` it fails where
 * something is already. Whoever edits a text passes `newEncoding` on to the person or model.
 */
export async function writeProjectFile(
  folder: string,
  path: string,
  content: string | Uint8Array,
  { onlyNew = false, ...options }: Omit<WriteOptions, "keepEncoding"> & { onlyNew?: boolean } = {},
): Promise<ProjectEntry & { newEncoding: string | undefined }> {
  const entry = await locateEntry(folder, path);
  const isFolderNew = mkdirSync(dirname(entry.fullPath), { recursive: true }) !== undefined;
  // What is left of a folder whose files have been deleted.
  if (!onlyNew && findEntrySync(entry.fullPath)?.isDirectory()) rmdirSync(entry.fullPath);
  const newEncoding = await withParent(entry, async (held) => {
    const note = await (onlyNew
      ? writeFile(held, content, { flag: "wx", flush: true })
      : writeWholeFile(held, content, { ...options, keepEncoding: true }));
    if (isFolderNew || recentWrites.has(entry.fullPath)) await announceAgain([held]);
    return note ?? undefined;
  });
  rememberWrite(entry.fullPath);
  return { ...entry, newEncoding };
}

export type ChangeOptions = Pick<WriteOptions, "onWritten"> & { found: Stats | null };

/**
 * Runs a change that reads a file and writes it anew with what it is given here. It begins again when another program
 * has saved the file in between, or that would be lost.
 */
export async function changeProjectFile<T>(
  folder: string,
  path: string,
  change: (options: ChangeOptions) => Promise<T>,
): Promise<T> {
  for (let attempt = 1; ; attempt++) {
    const found = statSync(resolve(folder, path), { throwIfNoEntry: false }) ?? null;
    try {
      return await change({ found });
    } catch (error) {
      if (!(error instanceof SavedMeanwhile) || attempt === 10) throw error;
    }
  }
}

/** By path. A busy development server may still be about to notice these writes. */
const recentWrites = new Map<string, NodeJS.Timeout>();

function rememberWrite(path: string): void {
  clearTimeout(recentWrites.get(path));
  recentWrites.set(path, setTimeout(() => recentWrites.delete(path), 500).unref());
}

/**
 * Vite ignores a change of a file within 50 ms after it has noticed another one. Without a further one
 * it would go on serving the text between two edits. It also lists a new folder before it watches it, and
 * would never serve a picture that came there in between. The caller waits for it: a new time after a
 * commit would make git take the file for changed.
 */
export async function announceAgain(files: readonly string[]): Promise<void> {
  await wait(100);
  const now = new Date();
  // Another program may have deleted it.
  for (const file of files) await lutimes(file, now, now).catch(() => {});
}

/** Removes a file, a link itself, or a folder with all that is in it; nothing may be there. */
export async function removeProjectEntry(folder: string, path: string): Promise<void> {
  const entry = await locateEntry(folder, path, { followFinalSymlink: false });
  const remove = (held: string) => rm(held, { recursive: true, force: true, maxRetries: 3 });
  await withParent(entry, remove).catch((error: unknown) => {
    if (!isMissing(error)) throw error;
  });
}

/**
 * Gives `work` a path for the entry that leads into its folder even if a program puts a link in that
 * folder's place meanwhile. Only Linux has such paths.
 */
async function withParent<T>(
  { fullPath }: ProjectEntry,
  work: (held: string) => Promise<T>,
): Promise<T> {
  if (process.platform !== "linux") return work(fullPath);
  const parent = dirname(fullPath);
  const descriptor = openSync(parent, constants.O_DIRECTORY);
  const heldParent = heldPathOf(descriptor);
  try {
    if (withoutDeleted(readlinkSync(heldParent)) !== parent)
      throw new VelkrinStudioError(
        `Cannot modify through symlink: ${parent}`,
        ErrorKind.Precondition,
      );
    return await work(join(heldParent, basename(fullPath)));
  } catch (error) {
    if (error instanceof Error) error.message = error.message.replaceAll(heldParent, parent);
    throw error;
  } finally {
    closeSync(descriptor);
  }
}

/** As `readProjectText`, for the application's own files in a project: no link leads to those. */
export function readProjectTextSync(folder: string, path: string): string | null {
  if (!assertNoLink(folder, path)) return null;
  const descriptor = openSync(join(folder, path), readOnly);
  try {
    const status = fstatSync(descriptor);
    if (!status.isFile() || status.size > usualLimit)
      throw new VelkrinStudioError(`Cannot read this as a text: ${path}`, ErrorKind.Validation);
    const bytes = Buffer.alloc(status.size);
    return textOf(bytes.subarray(0, readSync(descriptor, bytes)), path);
  } finally {
    closeSync(descriptor);
  }
}

/** As `writeProjectFile`, for the same files. */
export function writeProjectFileSync(
  folder: string,
  path: string,
  content: string,
  options?: { mode?: number },
): void {
  assertNoLink(folder, path);
  // As the other does: it makes folders in the project, but never the project's own.
  if (!existsSync(folder))
    throw new VelkrinStudioError(`This folder is missing: ${folder}`, ErrorKind.Precondition);
  mkdirSync(dirname(join(folder, path)), { recursive: true });
  writeWholeFileSync(join(folder, path), content, { ...options, keepEncoding: true });
}

/** Returns whether something is there. */
function assertNoLink(folder: string, path: string): boolean {
  let place = folder;
  for (const segment of path.split("/")) {
    place = join(place, segment);
    const status = findEntrySync(place);
    if (!status) return false;
    if (status.isSymbolicLink())
      throw new VelkrinStudioError(`Cannot follow the link ${place}`, ErrorKind.Precondition);
  }
  return true;
}
