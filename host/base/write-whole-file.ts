import { randomUUID } from "node:crypto";
import { chmodSync, readFileSync, rmSync, type Stats, statSync, writeFileSync } from "node:fs";
import { chmod, readFile, rm, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { pauseWhenBusy } from "./event-loop-share.ts";
import { renamePath, renamePathSync, whenReleased } from "./rename.ts";
import { describeNewEncoding, encodeLike } from "./text-encoding.ts";

type Content = string | Uint8Array;

export interface WriteOptions {
  flushNew?: boolean;
  mode?: number;
  /** A text gets the encoding that it names, or that of the one that it replaces. Our own are always in UTF-8. */
  keepEncoding?: boolean;
  /**
   * The file as it was before it was read, null for none. What another program has saved since is not replaced: a
   * `SavedMeanwhile` is thrown. To wait for the disk takes long enough for that.
   */
  found?: Stats | null | undefined;
  /** Receives what is in the file now. The next moment, another program may have saved something else. */
  onWritten?: ((content: Content) => void) | undefined;
}

export class SavedMeanwhile extends VelkrinStudioError {
  constructor(path: string) {
    const message = `Another program is saving ${basename(path)}. Please try again.`;
    super(message, ErrorKind.Conflict);
  }
}

export type Times = Pick<Stats, "ino" | "size" | "mtimeMs" | "ctimeMs">;

/** Whether a file is still as it was when it was read. */
export const isUnchanged = (status: Times, read: Times): boolean =>
  status.ctimeMs === read.ctimeMs &&
  status.mtimeMs === read.mtimeMs &&
  status.size === read.size &&
  status.ino === read.ino;

/**
 * Up to this size a file is read and written at once where nothing waits for the disk: in the
 * background that would take many times as long, and an answer may write thousands of files.
 */
export const smallBytes = 128 * 1024;

const temporaryBeside = (path: string) => join(dirname(path), `.${randomUUID()}.tmp`);

/** Whether this is the name of a file that a killed write has left behind. */
export const isUnfinishedWrite = (name: string): boolean => /^\.[0-9a-f-]{36}\.tmp$/.test(name);

function assertAsFound(path: string, found: Stats | null): void {
  const present = statSync(path, { throwIfNoEntry: false });
  if (found && present ? !isUnchanged(present, found) : found || present)
    throw new SavedMeanwhile(path);
}

/**
 * Writes a file so that whatever happens, the old text or the new one is there, and never a part.
 * Without `flushNew` it does not wait for the disk where there is no old text to lose; without `mode`
 * the file keeps the one that it has. Returns what the writer should know of the file's new encoding.
 */
export async function writeWholeFile(
  path: string,
  content: Content,
  options: WriteOptions = {},
): Promise<string | undefined> {
  const { flushNew = true, mode, keepEncoding = false, found, onWritten } = options;
  const previous = statSync(path, { throwIfNoEntry: false });
  if (!previous && !flushNew && content.length <= smallBytes) {
    await pauseWhenBusy();
    writeWholeFileSync(path, content, options);
    return undefined;
  }
  const temporary = temporaryBeside(path);
  try {
    const isText = keepEncoding && typeof content === "string" && previous?.isFile() !== false;
    const replaced = isText ? (previous ? await readFile(path) : new Uint8Array()) : null;
    const encoded = replaced ? encodeLike(replaced, String(content)) : content;
    await writeFile(temporary, encoded, { flush: flushNew || previous !== undefined, mode });
    if (previous && mode === undefined) await chmod(temporary, previous.mode);
    if (found === undefined) await renamePath(temporary, path);
    else
      await whenReleased(() => {
        // Nothing may come between these steps.
        assertAsFound(path, found);
        renamePathSync(temporary, path, { patienceMs: 0 });
      });
    onWritten?.(encoded);
    return replaced && encoded instanceof Uint8Array
      ? describeNewEncoding(replaced, encoded)
      : undefined;
  } catch (error) {
    await rm(temporary, { force: true });
    throw error;
  }
}

/** As `writeWholeFile`. */
export function writeWholeFileSync(
  path: string,
  content: Content,
  { flushNew = true, mode, keepEncoding = false, found, onWritten }: WriteOptions = {},
): void {
  const temporary = temporaryBeside(path);
  try {
    const previous = statSync(path, { throwIfNoEntry: false });
    const isText = keepEncoding && typeof content === "string" && previous?.isFile() !== false;
    const replaced = isText && previous ? readFileSync(path) : new Uint8Array();
    const encoded = isText ? encodeLike(replaced, content) : content;
    writeFileSync(temporary, encoded, { flush: flushNew || previous !== undefined, mode });
    if (previous && mode === undefined) chmodSync(temporary, previous.mode);
    if (found !== undefined) assertAsFound(path, found);
    renamePathSync(temporary, path);
    onWritten?.(encoded);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}
