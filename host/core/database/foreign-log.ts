import { closeSync, existsSync, openSync, readSync, rmSync, writeSync } from "node:fs";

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
  const found = Buffer.alloc(withoutLog.length);
  const handle = openSync(file, "r");
  try {
    readSync(handle, found, 0, found.length, offset);
  } finally {
    closeSync(handle);
  }
  if (!found.equals(withoutLog)) return;
  for (const suffix of ["-wal", "-shm"]) rmSync(file + suffix, { force: true });
}
