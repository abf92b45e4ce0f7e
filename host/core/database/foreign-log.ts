import {
  closeSync,
  constants,
  copyFileSync,
  existsSync,
  openSync,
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

function isDeclaredWithoutLog(file: string): boolean {
  const found = Buffer.alloc(withoutLog.length);
  const handle = openSync(file, "r");
  try {
    readSync(handle, found, 0, found.length, offset);
  } finally {
    closeSync(handle);
  }
  return found.equals(withoutLog);
}

/** A copy that an earlier version has left, or that was made while the application ran, declares nothing. */
function isDamagedByLog(file: string): boolean {
  if (!isDamaged(file)) return false;
  const alone = `${file}-alone`;
  try {
    copyFileSync(file, alone, constants.COPYFILE_FICLONE);
    declareWithoutLog(alone);
    return !isDamaged(alone);
  } finally {
    rmSync(alone, { force: true });
  }
}

/** Changes neither the database nor its log. False, too, for one that can't be read just now. */
function isDamaged(file: string): boolean {
  const database = new Sqlite(file, { readonly: true });
  const read = (pragma: string) => database.pragma(pragma, { simple: true });
  try {
    // We never shrink it: the log of a smaller one, as of a new installation, would replace it.
    if (Number(read("page_count")) * Number(read("page_size")) < statSync(file).size) return true;
    return read("quick_check(1)") !== "ok";
  } catch (error) {
    return isDamage(error);
  } finally {
    database.close();
  }
}
