import { statSync } from "node:fs";
import { constants, copyFile } from "node:fs/promises";
import Sqlite from "better-sqlite3";
import { declareWithoutLog } from "./foreign-log.ts";
import { busyTimeoutMs } from "./open.ts";

/**
 * Copies a database whole, also one that another program uses. Reading the file ends the locks that
 * this process holds on it, so nothing else here may be at work on it.
 */
export async function copyLiveDatabase(source: string, destination: string): Promise<void> {
  await copyWhole(source, destination);
  declareWithoutLog(destination);
}

async function copyWhole(source: string, destination: string): Promise<void> {
  const database = new Sqlite(source, { timeout: busyTimeoutMs, fileMustExist: true });
  try {
    database.pragma("wal_checkpoint(TRUNCATE)");
    // Nobody can write from here on, so that with an empty log the file itself is all there is.
    // Copying it is many times faster than SQLite's own backup, and at once where disks can clone.
    database.exec("BEGIN IMMEDIATE");
    if (isEmpty(`${source}-wal`)) {
      await copyFile(source, destination, constants.COPYFILE_FICLONE);
      return;
    }
    database.exec("ROLLBACK");
    await database.backup(destination);
  } finally {
    database.close();
  }
}

function isEmpty(file: string): boolean {
  return !statSync(file, { throwIfNoEntry: false })?.size;
}
