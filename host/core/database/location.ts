import { closeSync, copyFileSync, existsSync, fsyncSync, openSync, rmSync } from "node:fs";
import { join } from "node:path";
import { createLogger } from "#host/base/logging.ts";
import { renamePathSync } from "#host/base/rename.ts";
import { getUserDataPath } from "../user-data.ts";

const logger = createLogger("database");

/** The write-ahead log and its index are beside the database under its name. */
const companions = ["-wal", "-shm"];
const olderNames = ["sqlite.db", "database.sqlite"];

/** Where the database is. Takes over one that an earlier version kept under another name. */
export function getDatabasePath(folder = getUserDataPath()): string {
  const path = join(folder, "morvint.db");
  if (existsSync(path)) return path;
  const older = olderNames.map((name) => join(folder, name)).find((file) => existsSync(file));
  if (older === undefined) return path;

  logger.info(`Migrating legacy database from ${older} to ${path}`);
  try {
    copyDatabase(older, path);
    return path;
  } catch (error) {
    logger.warn("Failed to copy legacy database file, falling back to legacy path:", error);
    return older;
  }
}

/** The copy gets its name last: whatever stops the work, no half of it passes for a database. */
function copyDatabase(from: string, to: string): void {
  const unfinished = `${to}.copying`;
  const remove = () => {
    for (const file of [unfinished, ...companions.map((suffix) => to + suffix)]) {
      rmSync(file, { force: true });
    }
  };
  remove();
  try {
    copyFileSync(from, unfinished);
    writeThrough(unfinished);
    for (const suffix of companions) {
      if (existsSync(from + suffix)) copyFileSync(from + suffix, to + suffix);
    }
    renamePathSync(unfinished, to);
  } catch (error) {
    remove();
    throw error;
  }
}

/** After a power failure a renamed file may otherwise be found empty. */
function writeThrough(file: string): void {
  const handle = openSync(file, "r+");
  try {
    fsyncSync(handle);
  } finally {
    closeSync(handle);
  }
}
