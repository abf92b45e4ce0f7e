import { dirname } from "node:path";
import { createLogger } from "#host/base/logging.ts";
import { apps, closeDatabase, db } from "#host/core/database/index.ts";
import {
  ensureDefaultWorkspace,
  getDefaultAppsFolder,
  getUserDataPath,
  isInsideAppsFolder,
  resetAppsFolderCache,
} from "#host/core/folders.ts";
import { resetUserData } from "#host/core/reset-user-data.ts";
import type { WindowEndpoint } from "#host/desktop/types.ts";
import { runEveryStep } from "#host/machines/disposal.ts";
import { applicationFolders, assertHoldsNone, isInChosenFolder } from "./folders/remove-project.ts";
import { discardFolder } from "./folders/staging.ts";
import { resolveAppDirectory } from "./names.ts";
import type { AppServers, AppServices } from "./services.ts";

const log = createLogger("app_handlers");

/**
 * Deletes all that the application has made or keeps for the user. Afterwards the host has no data
 * and does nothing: it has to start again, for which one window stays. Returns the folders that could not be deleted,
 * as on a disk that is read-only: by then there is no way back, and the others must not stay for it.
 */
export async function resetAll(services: AppServices, window: WindowEndpoint): Promise<string[]> {
  const { servers, turns, backgroundWork } = services;
  const runs = servers.fence("all");
  const releases: (() => unknown)[] = [];
  let isDeleted = false;
  try {
    const closed = backgroundWork.map((work) => {
      const closedWork = work.close("all");
      releases.push(() => closedWork.reopen(isDeleted));
      return closedWork;
    });
    log.info("start: resetting all apps and settings.");
    // A test run needs the database to give up its temporary branch or user.
    for (const closedWork of closed) await closedWork.settle?.();
    await stopAllServers(servers);
    await runs.seal();
    const disposals = closed.map((closedWork) => () => closedWork.dispose?.());
    await runEveryStep(disposals, "Not everything that works on apps could be ended");

    // Now, as long as the settings tell where the projects are.
    const folders = await listMadeFolders();
    const needed = applicationFolders();

    await turns.settleAllChats();
    runs.commit();
    isDeleted = true;
    await services.endEverything();
    for (const other of services.shell().windows()) if (other.page !== window) other.destroy();
    closeDatabase();
    resetUserData(getUserDataPath());
    resetAppsFolderCache();
    log.info("database and settings deleted.");
    const remaining: string[] = [];
    for (const folder of new Set(await listRemovable(folders, needed)))
      await discardFolder(folder).catch((error: unknown) => {
        log.error(`Could not delete ${folder}:`, error);
        remaining.push(folder);
      });
    log.info("reset all complete.");
    runs.release();
    return remaining;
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

/**
 * A folder that the user has only pointed to stays: it may have been there long before. So do the files
 * that he kept when he deleted their app.
 */
async function listMadeFolders(): Promise<string[]> {
  const made = [ensureDefaultWorkspace()];
  for (const app of db.select().from(apps).all()) {
    const folder = resolveAppDirectory(app);
    const isMade =
      app.type === "chat"
        ? !(await isInChosenFolder(app))
        : // The second are from before the user chose another folder for his apps.
          isInsideAppsFolder(folder) || dirname(folder) === getDefaultAppsFolder();
    if (isMade) made.push(folder);
  }
  return made;
}

async function listRemovable(folders: string[], needed: readonly string[]): Promise<string[]> {
  const removable: string[] = [];
  for (const folder of folders)
    await assertHoldsNone(needed, folder).then(
      () => removable.push(folder),
      (error: unknown) => log.warn("Not removed:", error),
    );
  return removable;
}
