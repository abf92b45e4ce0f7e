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
  const rows = db.select().from(apps).all();
  // The documents of chats are always in the home. That of a company's account may be anywhere.
  const homes = rows.flatMap(({ directory }) => chatDocuments.exec(directory ?? "")?.[1] ?? []);
  const find = (folder: string | null | undefined) => findInPresentHome(folder, homes);

  const appsFolder = find(readSettings().customAppsFolder);
  if (appsFolder) {
    writeSettings({ customAppsFolder: appsFolder });
    resetAppsFolderCache();
  }
  for (const { id, name, ...stored } of rows) {
    const path = find(stored.path) ?? stored.path;
    const directory = find(stored.directory) ?? stored.directory;
    if (path === stored.path && directory === stored.directory) continue;
    updateApp(id, { path, directory });
    log.info(`${name} is now in ${directory || path}`);
  }
}

const chatDocuments = /^(.+)[\\/]Morvint Studio[\\/]Projects[\\/]Workspaces[\\/]/;
const usualHome = /^.*?[\\/](?:(?:home|Users)[\\/][^\\/]+|root)(?=[\\/])/;

/** Null for a folder that is where it was, or that is not in the present home either. */
function findInPresentHome(folder: string | null | undefined, homes: string[]): string | null {
  // The former machine may have had another system: this knows the absolute paths of all.
  if (!folder || !win32.isAbsolute(folder) || existsSync(folder)) return null;
  const present = [...homes, ...(usualHome.exec(folder) ?? [])]
    .filter((home) => folder.startsWith(home) && /^[\\/]/.test(folder.slice(home.length)))
    .map((home) => join(homedir(), withSlashes(homedir(), folder.slice(home.length))));
  return present.find((path) => existsSync(path)) ?? null;
}
