import { existsSync } from "node:fs";
import { readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { eq } from "drizzle-orm";
import { apps, closeDatabase, db, getDatabaseFilePaths } from "#host/core/database/index.ts";
import {
  getDefaultAppsFolder,
  getUserDataPath,
  resetAppsFolderCache,
  resolveAppPath,
} from "#host/core/folders.ts";
import { createLogger } from "#host/base/logging.ts";
import { deleteSettingsFiles } from "#host/core/settings/index.ts";
import { runEveryStep } from "#host/machines/disposal.ts";
import { applicationFolders, assertHoldsNone } from "./folders/remove-project.ts";
import { discardFolder } from "./folders/staging.ts";
import type { AppServers, AppServices } from "./services.ts";

const log = createLogger("app_handlers");

/**
 * Deletes all apps with their folders, all chats and the settings. Afterwards the host has no
 * database: the application has to start again.
 */
export async function resetAll(services: AppServices): Promise<void> {
  const { servers, turns, workers } = services;
  const runs = servers.fence("all");
  const releases: (() => unknown)[] = [];
  let isDeleted = false;
  try {
    const closed = workers.map((worker) => {
      const closedWorker = worker.close("all");
      releases.push(() => closedWorker.reopen(isDeleted));
      return closedWorker;
    });
    log.info("start: resetting all apps and settings.");
    // A test run needs the database to give up its temporary branch or user.
    for (const closedWorker of closed) await closedWorker.settle?.();
    await stopAllServers(servers);
    await runs.seal();
    const disposals = closed.map((closedWorker) => () => closedWorker.dispose?.());
    await runEveryStep(disposals, "Not everything that works on apps could be ended");

    // Now, as long as the settings tell where the apps are.
    const rows = db.select({ path: apps.path }).from(apps).where(eq(apps.type, "app")).all();
    const folders = rows.map(({ path }) => resolveAppPath(path));
    const needed = applicationFolders();

    await turns.settleAllChats();
    closeDatabase();
    runs.commit();
    isDeleted = true;
    for (const path of getDatabaseFilePaths()) await rm(path, { force: true });
    log.info("database deleted.");
    await deleteSettings();
    for (const folder of folders) await removeApp(folder, needed);
    await emptyFolder(getDefaultAppsFolder());
    log.info("reset all complete.");
    runs.release();
  } catch (error) {
    // Without a database no app may run until the next start.
    if (!isDeleted) runs.abort();
    throw error;
  } finally {
    await runEveryStep(releases.toReversed(), "Not everything was reopened").catch(log.warn);
  }
}

async function stopAllServers(servers: AppServers): Promise<void> {
  await servers.forget("all");
  for (const appId of servers.runningAppIds()) {
    await servers
      .stop(appId)
      .catch((error: unknown) => log.error(`Error stopping app ${appId} during reset:`, error));
  }
  log.info("all running apps stopped.");
}

async function deleteSettings(): Promise<void> {
  deleteSettingsFiles();
  for (const name of ["window-sessions.json", "window-sessions.json.tmp"])
    await rm(join(getUserDataPath(), name), { force: true });
  resetAppsFolderCache();
  log.info("settings deleted.");
}

async function removeApp(folder: string, needed: readonly string[]): Promise<void> {
  try {
    await assertHoldsNone(needed, folder);
  } catch (error) {
    log.warn("Not removed:", error);
    return;
  }
  await discardFolder(folder);
}

async function emptyFolder(folder: string): Promise<void> {
  if (!existsSync(folder)) return;
  for (const name of await readdir(folder)) await discardFolder(join(folder, name));
}
