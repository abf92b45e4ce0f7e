import { lstat, realpath } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, dirname, join, resolve } from "node:path";
import { and, eq, ne } from "drizzle-orm";
import { type AppRecord, apps, db } from "#host/core/database/index.ts";
import {
  getAppsFolder,
  getDefaultAppsFolder,
  getUserDataPath,
  getWorkspacesFolder,
  legacyAppsFolders,
} from "#host/core/folders.ts";
import { isWithin } from "#host/base/safe-paths.ts";
import { gitFolderOf } from "#host/git/git-folder.ts";
import { ownFolderOf, resolveAppDirectory } from "../names.ts";
import { discardFolder } from "./staging.ts";

/** Removes the folder of a project that is gone, unless something else is in it. */
export async function removeProjectFolder(folder: string, appId: number): Promise<void> {
  await assertHoldsOneProject(folder, appId);
  // Another project may be a further working tree of its repository, and would lose its versions.
  await assertHoldsNone(placesOfOthers(appId).map(gitFolderOf), folder);
  await discardFolder(folder);
}

function placesOfOthers(appId: number): string[] {
  return db.select().from(apps).where(ne(apps.id, appId)).all().map(resolveAppDirectory);
}

/** Refuses a folder that is or holds that of another project, or one of the application itself. */
export async function assertHoldsOneProject(folder: string, appId: number): Promise<void> {
  await assertHoldsNone([...applicationFolders(), ...placesOfOthers(appId)], folder);
  const owner = await findAppAround(
    join(await realPlace(dirname(folder)), basename(folder)),
    appId,
  );
  if (owner) throw new Error(`The folder ${folder} is part of "${owner.name}", and still needed.`);
}

/** The app whose folder is or holds this real path. */
export async function findAppAround(
  path: string,
  exceptAppId = 0,
): Promise<{ name: string; isSameFolder: boolean } | null> {
  const isOtherApp = and(eq(apps.type, "app"), ne(apps.id, exceptAppId), ne(apps.path, ""));
  const others = db.select().from(apps).where(isOtherApp).all();
  const places = await Promise.all(
    others.map(async (app) => ({
      name: app.name,
      folder: await realPlace(resolveAppDirectory(app)),
    })),
  );
  const around = places.find(({ folder }) => isWithin(folder, path));
  return around ? { name: around.name, isSameFolder: around.folder === path } : null;
}

/** Whether a chat project is in a folder of the user's, and not in one that was made for it. */
export async function isInChosenFolder(project: AppRecord): Promise<boolean> {
  if (project.directory !== ownFolderOf(project)) return true;
  const parent = await realPlace(dirname(resolveAppDirectory(project)));
  const made = [getWorkspacesFolder(), join(getUserDataPath(), "chat-projects")];
  return !(await Promise.all(made.map(realPlace))).includes(parent);
}

function realPlace(path: string): Promise<string> {
  return realpath(path).catch(() => resolve(path));
}

/** What must survive, whatever a stored path says. */
export function applicationFolders(): string[] {
  return [
    homedir(),
    getUserDataPath(),
    getAppsFolder(),
    getDefaultAppsFolder(),
    getWorkspacesFolder(),
    ...legacyAppsFolders(),
  ];
}

export async function assertHoldsNone(paths: readonly string[], folder: string): Promise<void> {
  const entry = await lstat(folder).catch(() => null);
  if (entry === null) return;
  const places = [resolve(folder)];
  // What a link leads to stays when the link goes.
  if (!entry.isSymbolicLink()) places.push(await realpath(folder));
  // At once: one after the other, those of a thousand apps take a tenth of a second.
  const needed = await Promise.all(
    paths.map(async (path) => ({ path, neededPlaces: [resolve(path), await realPlace(path)] })),
  );
  for (const { path, neededPlaces } of needed) {
    if (places.some((place) => neededPlaces.some((one) => isWithin(place, one))))
      throw new Error(`The folder ${folder} holds ${path}, which is still needed.`);
  }
}
