import { existsSync } from "node:fs";
import { copyFile, mkdir, rm, writeFile } from "node:fs/promises";
import { join, resolve } from "node:path";
import { renamePath } from "#host/base/rename.ts";
import type { Dialogs } from "../desktop/types.ts";
import { copyLiveDatabase } from "./database/copy.ts";
import { openDatabase } from "./database/open.ts";
import { createLogger } from "#host/base/logging.ts";
import { getUserDataPath, platformAppDataFolder } from "./user-data.ts";

const logger = createLogger("legacy_import");

/** An installation of the older product, with what it left behind. */
interface LegacyInstall {
  legacyUserDataPath: string;
  hasSettings: boolean;
  hasDatabase: boolean;
}

export interface ImportFolders {
  userData: string;
  legacy: string;
}

const settingsName = "user-settings.json";
const databaseName = "morvint.db";
const legacyDatabaseName = "sqlite.db";
const markerName = ".legacy-velkrin-studio-import-checked";

const question = {
  title: "Import from VelkrinStudio?",
  message: "We found an existing VelkrinStudio installation on this computer.",
  detail: `Morvint Studio can import your settings, chats, and app history from it so you don't have to set up again.

Note: because of how your operating system secures saved credentials, provider API keys and connected-service logins (GitHub, Supabase, Neon, etc.) will need to be re-entered after importing.`,
  buttons: ["Import My Data", "Start Fresh"],
  defaultId: 0,
};
const success = {
  title: "Import complete",
  message: "Your VelkrinStudio data has been imported.",
  detail:
    "Chats, apps, and settings should now be available. If any provider API keys or connected services stopped working, re-enter them in Settings.",
  buttons: ["OK"],
};
const failure = {
  title: "Import failed",
  message: "We couldn't import your existing VelkrinStudio data.",
  detail: "Starting fresh instead. Check the app logs for details.",
  buttons: ["OK"],
};

function defaultFolders(): ImportFolders {
  return { userData: getUserDataPath(), legacy: join(platformAppDataFolder(), "velkrin-studio") };
}

/**
 * Offers, once, to take over the data of the older product. Start-up calls it before anything reads
 * the settings or the database.
 */
export async function offerLegacyImport(
  dialogs: Pick<Dialogs, "message">,
  { folders = defaultFolders(), isQuitting }: { folders?: ImportFolders; isQuitting(): boolean },
): Promise<void> {
  try {
    const install = shouldOfferLegacyImport(folders) ? detectLegacyInstall(folders) : null;
    if (!install) return;
    const answer = await dialogs.message(null, question);
    // A quit closes the box, which is no decision.
    if (isQuitting()) return;
    await rememberOffer(folders.userData);
    if (answer !== 0) {
      logger.info("User declined legacy VelkrinStudio data import");
      return;
    }
    const imported = await importLegacyData(install, folders.userData);
    logger.info("Legacy VelkrinStudio data import finished", imported);
    // Chats and apps are in the database: the settings alone are no success where there is one.
    const isImported = install.hasDatabase ? imported.importedDatabase : imported.importedSettings;
    await dialogs.message(null, isImported ? success : failure);
  } catch (error) {
    logger.error("Legacy VelkrinStudio import check failed", error);
  }
}

function shouldOfferLegacyImport(folders = defaultFolders()): boolean {
  const ownData = [markerName, databaseName, legacyDatabaseName];
  return (
    !ownData.some((name) => existsSync(join(folders.userData, name))) &&
    detectLegacyInstall(folders) !== null
  );
}

function detectLegacyInstall({ userData, legacy } = defaultFolders()): LegacyInstall | null {
  if (resolve(legacy) === resolve(userData)) return null;
  const hasSettings = existsSync(join(legacy, settingsName));
  const hasDatabase = existsSync(join(legacy, legacyDatabaseName));
  if (!hasSettings && !hasDatabase) return null;
  return { legacyUserDataPath: legacy, hasSettings, hasDatabase };
}

async function rememberOffer(userData: string): Promise<void> {
  try {
    await mkdir(userData, { recursive: true });
    await writeFile(join(userData, markerName), new Date().toISOString());
  } catch (error) {
    logger.warn("Failed to write legacy import marker", error);
  }
}

/** Each half may fail without the other. */
async function importLegacyData(
  { legacyUserDataPath, hasSettings, hasDatabase }: LegacyInstall,
  userData = getUserDataPath(),
): Promise<{ importedSettings: boolean; importedDatabase: boolean }> {
  await mkdir(userData, { recursive: true });
  const attempt = async (what: string, work: () => Promise<void>) => {
    try {
      await work();
      return true;
    } catch (error) {
      logger.error(`Failed to import legacy ${what}`, error);
      return false;
    }
  };
  const importedSettings =
    hasSettings &&
    (await attempt("settings", () =>
      copyFile(join(legacyUserDataPath, settingsName), join(userData, settingsName)),
    ));
  const importedDatabase =
    hasDatabase &&
    (await attempt("database", () =>
      importDatabase(join(legacyUserDataPath, legacyDatabaseName), join(userData, databaseName)),
    ));
  return { importedSettings, importedDatabase };
}

/**
 * Brings the copy up to date before it gets its name: a database that can't be migrated would stop
 * this start and every later one.
 */
async function importDatabase(from: string, to: string): Promise<void> {
  const copy = `${to}.importing`;
  const remove = () =>
    Promise.all(["", "-wal", "-shm"].map((suffix) => rm(copy + suffix, { force: true })));
  await remove();
  try {
    await copyLiveDatabase(from, copy);
    openDatabase(copy).$client.close();
    await renamePath(copy, to);
  } finally {
    await remove();
  }
}
