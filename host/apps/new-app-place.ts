/*
 * Finds out whether a name is taken and where a new app would go. `findAppPlace` picks a free
 * folder name but doesn't ask whether the app's name is free; that is up to `assertNameIsFree`.
 * Neither reserves anything, so an answer holds only until another app or folder takes the place.
 */
import { dirname } from "node:path";
import { eq } from "drizzle-orm";
import { slugifyAppName } from "#bridge/shared/app-names.ts";
import { conflictError } from "#bridge/shared/errors.ts";
import { apps, db } from "#host/core/database/index.ts";
import {
  ensureDefaultAppsFolder,
  getCustomAppsFolderInUse,
  isParentWritable,
  resolveAppPath,
} from "#host/core/folders.ts";
import { allocateAppFolderName } from "./names.ts";

export function isAppNameTaken(name: string): boolean {
  // Chat projects count here too, unlike in `allocateAppName`.
  return db.select({ id: apps.id }).from(apps).where(eq(apps.name, name)).get() !== undefined;
}

export function assertNameIsFree(name: string): void {
  if (isAppNameTaken(name)) throw conflictError(`An app named "${name}" already exists.`);
}

/** Where a new app with this name goes: the path to store, and the folder that it stands for. */
export function findAppPlace(name: string): { path: string; folder: string; parent: string } {
  // Must come before the check below that the parent can be written to.
  if (getCustomAppsFolderInUse() === undefined) ensureDefaultAppsFolder();
  const path = allocateAppFolderName(slugifyAppName(name));
  const folder = resolveAppPath(path);
  if (!isParentWritable(folder)) {
    throw new Error(
      `The path ${folder} is inaccessible. Please check your custom apps folder setting.`,
    );
  }
  return { path, folder, parent: dirname(folder) };
}
