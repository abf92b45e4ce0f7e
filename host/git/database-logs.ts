// SQLite may have the newest entries of an app only in a log beside the database. Mostly a project ignores that, so git
// knows nothing of them, and what is in a log belongs to no other state of the database.
import { lstatSync, realpathSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import Sqlite from "better-sqlite3";
import { errorMessage } from "#bridge/shared/errors.ts";
import { listWriters } from "#host/base/describe-processes.ts";
import { createLogger } from "#host/base/logging.ts";
import { listOwnProcesses } from "#host/base/processes.ts";
import { removeProjectEntry } from "#host/base/project-folder.ts";
import { readSettings } from "#host/core/settings/index.ts";
import { mayTrack } from "./local-excludes.ts";
import { runGit } from "./run.ts";

const log = createLogger("git_utils");

const endings = [".db", ".sqlite", ".sqlite3"];
const isDatabase = (file: string) => endings.some((ending) => file.endsWith(ending));
const logOf = (database: string) => `${database}-wal`;
const indexOf = (database: string) => `${database}-shm`;

const attempts = 3;
const betweenAttemptsMs = 50;

function stateOf(path: string) {
  try {
    const state = lstatSync(path, { throwIfNoEntry: false });
    return state?.isFile() ? state : undefined;
  } catch {
    return undefined;
  }
}

/** Without those whose log is among the files, too: both go together. */
const listDatabases = (files: readonly string[]): string[] => {
  const logs = new Set(files.filter((file) => file.endsWith("-wal")));
  return files.filter((file) => isDatabase(file) && !logs.has(logOf(file)));
};

/** The databases of a project that git tracks, and with `withNew` those that it is about to. */
async function listTracked(path: string, { withNew = false } = {}): Promise<string[]> {
  if (!withNew && !(await mayTrack(path, endings))) return [];
  const list = async (...args: string[]) =>
    (await runGit(["ls-files", "-z", ...args], path)).stdout.split("\0").filter(Boolean);
  const patterns = endings.map((ending) => `*${ending}`);
  const tracked = await list("--", ...patterns, ...patterns.map(logOf));
  const others = withNew ? await list("--others", "--exclude-standard", "--", ...patterns) : [];
  return listDatabases([...tracked, ...others]);
}

/**
 * To be called before git looks at the files of an app, or takes them into a version: has SQLite write the logs into
 * their databases, also while the app's server runs.
 */
export async function writeTrackedLogs(
  path: string,
  options?: { withNew: boolean },
): Promise<void> {
  await writeLogs(path, await listTracked(path, options));
}

/** To be called before these files are replaced. Returns the databases that another program keeps from being whole. */
export async function writeLogs(path: string, files: readonly string[]): Promise<string[]> {
  let left = listDatabases(files).filter((file) => !writeLog(join(path, file)));
  for (let attempt = 1; left.length > 0 && attempt < attempts; attempt++) {
    await wait(betweenAttemptsMs);
    left = left.filter((file) => !writeLog(join(path, file)));
  }
  return left;
}

/**
 * Returns the databases that a program has open which was not started here, such as a server in the user's terminal. It
 * would go on with the former one after git has replaced that, and all that is entered there would be gone when it ends.
 * The app's own server is started again, and whoever only reads, such as a backup, loses nothing.
 */
export async function listOpenElsewhere(path: string, files: readonly string[]): Promise<string[]> {
  const databases = files.filter((file) => isDatabase(file) && stateOf(join(path, file)));
  if (databases.length === 0) return [];
  const folder = realpathSync(path);
  const writers = await listWriters(databases.map((file) => join(folder, file)));
  if (writers.length === 0) return [];
  const own = await listOwnProcesses();
  const held = new Set(writers.flatMap((writer) => (own.has(writer.pid) ? [] : writer.path)));
  return databases.filter((file) => held.has(join(folder, file)));
}

/** For a file that is copied alone. Returns false while another program writes or reads in it. */
export function writeLog(path: string): boolean {
  if (!isDatabase(path) || !stateOf(logOf(path))?.size || !stateOf(path)) return true;
  // A container that runs in a virtual machine shares the files, but not the locks on them.
  if (process.platform !== "linux" && readSettings().runtimeMode2 === "docker") return true;
  try {
    const database = new Sqlite(path, { fileMustExist: true, timeout: 0 });
    try {
      // The other ways lock out the app's server, which may fail at once with "database is locked".
      const [result] = database.pragma("wal_checkpoint(PASSIVE)") as [
        { busy: number; log: number; checkpointed: number },
      ];
      return !result.busy && result.log === result.checkpointed;
    } finally {
      database.close();
    }
  } catch (error) {
    if (error instanceof Sqlite.SqliteError && error.code.startsWith("SQLITE_BUSY")) return false;
    log.warn(`The log of ${path} stays as it is:`, errorMessage(error));
    return true;
  }
}

/** For whoever keeps the files of a folder, by their names: leaves out the logs, once their databases are whole. */
export function withoutLogs(folder: string, names: readonly string[]): string[] {
  const all = new Set(names);
  const known = new Set<string>();
  for (const name of names)
    if (all.has(logOf(name)) && isDatabase(name) && writeLog(join(folder, name)))
      known.add(logOf(name)).add(indexOf(name));
  return names.filter((name) => !known.has(name));
}

/**
 * Runs a step that may put other databases in the place of an app's own: of those that git tracks, or of these files. The
 * logs go with the former ones, since SQLite would write them into whichever lies there.
 */
export async function withoutFormerLogs<T>(
  path: string,
  step: () => Promise<T>,
  files?: readonly string[],
): Promise<T> {
  const databases = files ? listDatabases(files) : await listTracked(path);
  const before = databases.map((file) => ({
    file,
    id: stateOf(join(path, file))?.ino,
    logId: stateOf(join(path, logOf(file)))?.ino,
  }));
  try {
    return await step();
  } finally {
    for (const { file, id, logId } of before) {
      const isSameLog = logId && stateOf(join(path, logOf(file)))?.ino === logId;
      if (!isSameLog || stateOf(join(path, file))?.ino === id) continue;
      await removeProjectEntry(path, logOf(file));
      await removeProjectEntry(path, indexOf(file));
    }
  }
}
