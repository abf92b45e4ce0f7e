import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { join, win32 } from "node:path";
import { createLogger } from "#host/base/logging.ts";
import { withSlashes } from "#host/base/safe-paths.ts";
import { apps, db } from "#host/core/database/index.ts";
import { resetAppsFolderCache } from "#host/core/folders.ts";
import { readSettings, writeSettings } from "#host/core/settings/index.ts";
import { updateApp } from "./app-records.ts";

const log = createLogger("app_folders");

/**
 * On a new machine the user may have another name. What he has copied from his former home is at the
 * same place in the present one, and the stored folders follow it there.
 */
export function followHome(): void {
  const { customAppsFolder } = readSettings();
  const appsFolder = findInPresentHome(customAppsFolder);
  if (appsFolder) {
    writeSettings({ customAppsFolder: appsFolder });
    resetAppsFolderCache();
  }
  for (const { id, name, ...stored } of db.select().from(apps).all()) {
    const path = findInPresentHome(stored.path) ?? stored.path;
    const directory = findInPresentHome(stored.directory) ?? stored.directory;
    if (path === stored.path && directory === stored.directory) continue;
    updateApp(id, { path, directory });
    log.info(`${name} is now in ${directory || path}`);
  }
}

/**
 * What comes after a home. That of a company's account may be anywhere, and the documents of chats are always in our
 * own folder there. Apps may be in one of this name on a disk that is only missing now.
 */
const placesInHome = [
  /[\\/](?:(?:home|Users)[\\/][^\\/]+|root)[\\/](.+)$/,
  /[\\/](Morvint Studio[\\/]Projects[\\/]Workspaces[\\/].+)$/,
];

/** Null for a folder that is where it was, or that is not in the present home either. */
function findInPresentHome(folder: string | null | undefined): string | null {
  // The former machine may have had another system: this knows the absolute paths of all.
  if (!folder || !win32.isAbsolute(folder) || existsSync(folder)) return null;
  const places = placesInHome.flatMap((place) => place.exec(folder)?.[1] ?? []);
  const present = places.map((place) => join(homedir(), withSlashes(homedir(), place)));
  return present.find((path) => existsSync(path)) ?? null;
}
