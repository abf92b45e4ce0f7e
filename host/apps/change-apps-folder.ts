import { existsSync } from "node:fs";
import { basename, isAbsolute, join, normalize } from "node:path";
import { eq } from "drizzle-orm";
import { validationError } from "#bridge/shared/errors.ts";
import { apps, db } from "#host/core/database/index.ts";
import {
  ensureDefaultAppsFolder,
  getAppsFolder,
  isProductAppsFolder,
  isWritableDirectory,
  resetAppsFolderCache,
  resolveAppPath,
} from "#host/core/folders.ts";
import { createLogger } from "#host/base/logging.ts";
import { writeSettings } from "#host/core/settings/index.ts";
import { gitAddSafeDirectory } from "#host/git/repo-config.ts";
import { isFolderGone, updateApp } from "./app-records.ts";
import { assertAppsRunIn, listProjectFolders } from "./names.ts";

const log = createLogger("custom_apps_folder_handlers");

/**
 * New apps go into this folder from now on, with null into the default one. Those that exist stay
 * where they are. Whoever has moved them all by himself chooses the folder in which they are now.
 */
export async function changeAppsFolder(chosen: string | null): Promise<void> {
  if (chosen !== null && !isAbsolute(chosen))
    throw validationError("Directory path is not absolute");
  if (chosen !== null && !isWritableDirectory(chosen))
    throw validationError("Path is not a directory");
  // Such a folder would be stored, and never used.
  if (chosen !== null && isProductAppsFolder(chosen))
    throw validationError(
      `${chosen} counts as a folder of an earlier version. Choose another one.`,
    );
  if (chosen !== null) assertAppsRunIn(chosen);
  resetAppsFolderCache();
  const custom = chosen === null ? null : normalize(chosen);
  const folder = custom ?? ensureDefaultAppsFolder();
  const isAnother = folder !== normalize(getAppsFolder());
  // Nothing waits between these: an app created in between would be looked for in the wrong folder.
  if (isAnother) pinApps();
  findMovedApps(folder);
  writeSettings({ customAppsFolder: custom });
  resetAppsFolderCache();
  if (isAnother) await gitAddSafeDirectory(join(folder, "*"));
}

/** Stores where each app is now, so that a change of the apps folder doesn't concern it. */
function pinApps(): void {
  db.transaction(() => {
    // A chat project has no path to pin.
    for (const app of db.select().from(apps).where(eq(apps.type, "app")).all()) {
      if (isAbsolute(app.path)) continue;
      const path = resolveAppPath(app.path);
      updateApp(app.id, { path });
      log.info(`${app.name} stays in its folder: ${app.path} is stored as ${path}`);
    }
  });
}

/** An app that is missing where it was is in the chosen folder if that has one of its name. */
function findMovedApps(chosen: string): void {
  const taken = new Set(listProjectFolders());
  const missing = db
    .select()
    .from(apps)
    .where(eq(apps.type, "app"))
    .all()
    .map(({ id, name, path }) => ({ id, name, folder: resolveAppPath(path) }))
    .filter(({ folder }) => isFolderGone(folder));
  for (const { id, name, folder } of missing) {
    const path = join(chosen, basename(folder));
    // Of two apps that had folders of the same name, nobody knows whose this one is.
    const isSole =
      missing.filter((other) => basename(other.folder) === basename(folder)).length === 1;
    if (!isSole || taken.has(path) || !existsSync(path)) continue;
    updateApp(id, { path });
    log.info(`${name} was moved from ${folder} to ${path}`);
  }
}
