import Sqlite from "better-sqlite3";
import { busyTimeoutMs } from "./open.ts";

/** Copies a database whole, also one that is in use. */
export async function copyLiveDatabase(source: string, destination: string): Promise<void> {
  const database = new Sqlite(source, { timeout: busyTimeoutMs, fileMustExist: true });
  try {
    database.pragma("wal_checkpoint(TRUNCATE)");
    await database.backup(destination);
  } finally {
    database.close();
  }
}
