import { existsSync, readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { errorMessage } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { isUnfinishedWrite } from "#host/base/write-whole-file.ts";
import { BackupManager } from "#host/core/backups.ts";
import { getDatabasePath, initializeDatabase } from "#host/core/database/index.ts";
import { isTooShortForDatabase } from "#host/core/database/open.ts";
import { getUserDataPath } from "#host/core/folders.ts";
import { applicationVersion } from "#host/core/project-files.ts";
import { getSettingsPath } from "#host/core/settings/index.ts";
import type { Dialogs } from "#host/desktop/types.ts";

const logger = createLogger("main");

/** Backs up after an upgrade and opens the database. Returns false after it has said why it can't. */
export async function openData(dialogs: Pick<Dialogs, "error">): Promise<boolean> {
  removeUnfinishedWrites();
  const dbFile = getDatabasePath();
  const wasEmptied = isTooShortForDatabase(dbFile);
  const backups = new BackupManager({
    settingsFile: getSettingsPath(),
    dbFile,
    version: applicationVersion,
  });
  await backups
    .initialize()
    .catch((error: unknown) => logger.error("Error initializing backup manager", error));
  const hasBackups = existsSync(backups.backupBasePath);
  const whereBackupsAre = hasBackups
    ? `Earlier copies are in ${backups.backupBasePath}`
    : "There is no earlier copy.";
  try {
    initializeDatabase();
  } catch (error) {
    logger.error("Failed to initialize database", error);
    await dialogs.error(
      "Database Migration Failed",
      `Morvint Studio could not initialize its local database. ${errorMessage(rootCause(error))}\n\nThe file is ${dbFile}\n${whereBackupsAre}`,
    );
    return false;
  }
  if (wasEmptied && hasBackups)
    await dialogs.error(
      "The database was empty",
      `Morvint Studio starts with a new ${dbFile}\n${whereBackupsAre}`,
    );
  return true;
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
