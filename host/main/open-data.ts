import { existsSync, readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { errorMessage } from "#bridge/shared/errors.ts";
import { isDiskFull } from "#host/base/disk-space.ts";
import { createLogger } from "#host/base/logging.ts";
import { isUnfinishedWrite } from "#host/base/write-whole-file.ts";
import { BackupManager } from "#host/core/backups.ts";
import { removeForeignLog } from "#host/core/database/foreign-log.ts";
import { getDatabasePath, initializeDatabase } from "#host/core/database/index.ts";
import { isTooShortForDatabase } from "#host/core/database/open.ts";
import { getUserDataPath } from "#host/core/folders.ts";
import { skipPreviewedNumbers } from "#host/core/preview-origins.ts";
import { applicationVersion } from "#host/core/project-files.ts";
import { getSettingsPath, readStoredRecord } from "#host/core/settings/index.ts";
import type { Dialogs } from "#host/desktop/types.ts";

const logger = createLogger("main");

/** After this time people look for a sign that the application starts. */
const patienceMs = 1_000;

/** Backs up after an upgrade and opens the database. Returns false after it has said why it can't. */
export async function openData(dialogs: Pick<Dialogs, "error" | "message">): Promise<boolean> {
  removeUnfinishedWrites();
  if (await findsNoRoom(dialogs)) return false;
  const dbFile = getDatabasePath();
  const foreignLog = findFailure(() => removeForeignLog(dbFile));
  const backups = new BackupManager({
    settingsFile: getSettingsPath(),
    dbFile,
    version: applicationVersion,
  });
  const loss = findLoss(dbFile, { isFirstStart: (await backups.getLastRunVersion()) === null });
  // The first start has nothing to copy.
  const endNotice = existsSync(dbFile) ? showNoticeSoon(dialogs) : () => {};
  // With the log still there, the copy would already apply it.
  if (foreignLog === null)
    await backups
      .initialize()
      .catch((error: unknown) => logger.error("Error initializing backup manager", error));
  const whereBackupsAre = existsSync(backups.backupBasePath)
    ? `Earlier copies are in ${backups.backupBasePath}`
    : "There is no earlier copy.";
  const open = () => {
    initializeDatabase();
    // Writes, so that a file which belongs to another user is no surprise later.
    skipPreviewedNumbers();
  };
  const failure = foreignLog ?? findFailure(open);
  endNotice();
  // An earlier copy would not help, and whoever puts it in place loses what he has done since.
  if (failure !== null && (await findsNoRoom(dialogs))) return false;
  if (failure !== null) {
    await dialogs.error(
      "Database Migration Failed",
      `Morvint Studio could not initialize its local database. ${failure}\n\nThe file is ${dbFile}\n${whereBackupsAre}`,
    );
    return false;
  }
  if (loss !== null)
    await dialogs.error(
      `The database was ${loss}`,
      `Morvint Studio starts with a new ${dbFile}\n${whereBackupsAre}\n\nThe folders of your apps are untouched. "Import Project" brings them back into the list.`,
    );
  return true;
}

/** Why there is no data where there was some before; null when there was none. */
function findLoss(
  dbFile: string,
  { isFirstStart }: { isFirstStart: boolean },
): "empty" | "missing" | null {
  if (existsSync(dbFile)) return isTooShortForDatabase(dbFile) ? "empty" : null;
  // There may be settings all the same: those of the older product, just imported.
  if (isFirstStart) return null;
  try {
    // The settings say so once a start has opened the database.
    return readStoredRecord(getSettingsPath()).hasRunBefore === true ? "missing" : null;
  } catch {
    return null;
  }
}

/** The copy of a large database takes its time, and no window is there yet. */
function showNoticeSoon(dialogs: Pick<Dialogs, "message">): () => void {
  const ended = new AbortController();
  const timer = setTimeout(() => {
    const notice = {
      message: "Morvint Studio is getting your data ready",
      detail: "After an update, it first saves a copy of your chats and settings.",
      buttons: [],
      signal: ended.signal,
    };
    dialogs
      .message(null, notice)
      .catch((error: unknown) => logger.warn("Could not show the progress:", error));
  }, patienceMs);
  return () => {
    clearTimeout(timer);
    ended.abort();
  };
}

/** SQLite itself tells a full disk from a broken one only now and then, and the browser never does. */
async function findsNoRoom(dialogs: Pick<Dialogs, "error">): Promise<boolean> {
  if (!isDiskFull(getUserDataPath())) return false;
  await dialogs.error(
    "The disk is full",
    `Morvint Studio can't open your data without free space. Delete something that you don't need, and start Morvint Studio again. Your chats are still in ${getDatabasePath()}`,
  );
  return true;
}

/** Returns what went wrong. */
function findFailure(step: () => unknown): string | null {
  try {
    step();
    return null;
  } catch (error) {
    logger.error("Failed to initialize database", error);
    return errorMessage(rootCause(error));
  }
}

/** The query layer wraps SQLite's error in one that only quotes the statement. */
function rootCause(error: unknown): unknown {
  return error instanceof Error && error.cause !== undefined ? rootCause(error.cause) : error;
}

function removeUnfinishedWrites(): void {
  const folder = getUserDataPath();
  for (const name of readdirSync(folder).filter(isUnfinishedWrite))
    rmSync(join(folder, name), { force: true });
}
