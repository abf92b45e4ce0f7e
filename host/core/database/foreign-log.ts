import {
  closeSync,
  constants,
  copyFileSync,
  existsSync,
  openSync,
  readFileSync,
  readSync,
  rmSync,
  statSync,
  writeSync,
} from "node:fs";
import Sqlite from "better-sqlite3";
import { isDamage } from "./is-damage.ts";

/** Where a database's header says whether a log with its latest changes may lie beside it. */
const offset = 18;
const withoutLog = Buffer.from([1, 1]);

/** In bytes, before the frames of a log, and before the page that each of them holds. */
const [logHeader, frameHeader] = [32, 24];

/** For a backup, so that `removeForeignLog` knows it again. */
export function declareWithoutLog(file: string): void {
  const handle = openSync(file, "r+");
  try {
    writeSync(handle, withoutLog, 0, withoutLog.length, offset);
  } finally {
    closeSync(handle);
  }
}

/**
 * A user may put a backup, or the database of his former machine, in place of one whose log is still
 * there, because the application was killed. SQLite would apply that log to it, and so destroy it.
 */
export function removeForeignLog(file: string): void {
  if (!existsSync(file) || !existsSync(`${file}-wal`)) return;
  if (!isDeclaredWithoutLog(file) && !isDamagedByLog(file)) return;
  for (const suffix of ["-wal", "-shm"]) rmSync(file + suffix, { force: true });
}

const isDeclaredWithoutLog = (file: string): boolean =>
  readBytes(file, offset, withoutLog.length).equals(withoutLog);

function readBytes(file: string, start: number, length: number): Buffer {
  const found = Buffer.alloc(length);
  const handle = openSync(file, "r");
  try {
    readSync(handle, found, 0, length, start);
  } finally {
    closeSync(handle);
  }
  return found;
}

/** A copy that an earlier version has left, or that was made while the application ran, declares nothing. */
function isDamagedByLog(file: string): boolean {
  if (!isDamaged(file) && !isReplacedByLog(file)) return false;
  const alone = `${file}-alone`;
  try {
    copyFileSync(file, alone, constants.COPYFILE_FICLONE);
    declareWithoutLog(alone);
    return !isDamaged(alone);
  } finally {
    rmSync(alone, { force: true });
  }
}

/**
 * A log that begins with a new database holds all of it, as that of a new installation does: no damage would show that
 * it takes the place of another. Its own file is still as empty, or has got its first page from the log.
 */
function isReplacedByLog(file: string): boolean {
  const log = readFileSync(`${file}-wal`);
  const pageSize = log.length > logHeader ? log.readUInt32BE(8) : 0;
  const frames = (log.length - logHeader) / (frameHeader + pageSize);
  for (let frame = 1; frame <= frames; frame++) {
    // How many pages there are after a transaction, in its last frame.
    const pages = log.readUInt32BE(logHeader + (frame - 1) * (frameHeader + pageSize) + 4);
    if (pages === 0) continue;
    const isNew = pages === frame && statSync(file).size > pages * pageSize;
    return isNew && !log.includes(readBytes(file, 0, pageSize));
  }
  return false;
}

/** Changes neither the database nor its log. False, too, for one that can't be read just now. */
function isDamaged(file: string): boolean {
  const database = new Sqlite(file, { readonly: true });
  try {
    return database.pragma("quick_check(1)", { simple: true }) !== "ok";
  } catch (error) {
    return isDamage(error);
  } finally {
    database.close();
  }
}
