import { type Dirent, existsSync, mkdirSync, readdirSync } from "node:fs";
import { isAbsolute, join, resolve } from "node:path";
import { eq } from "drizzle-orm";
import { type AppView, appViewSchema } from "#bridge/contracts/app.ts";
import { authError, notFoundError, preconditionError } from "#bridge/shared/errors.ts";
import { isWithin } from "#host/base/safe-paths.ts";
import { type AppRecord, apps, chats, db } from "#host/core/database/index.ts";
import {
  ensureDefaultWorkspace,
  getDefaultAppsFolder,
  isInsideAppsFolder,
} from "#host/core/folders.ts";
import { readSettings } from "#host/core/settings/index.ts";
import { ownFolderOf, resolveAppDirectory } from "./names.ts";

/** Marks a Neon test branch that the app has left, and that only waits to be deleted. */
export const cleanupOnlyBranchPrefix = "velkrin-studio-cleanup-only:v1:";

/** True during a test, and after a failed clean-up of one: `.env.local` may name the test branch. */
export function isOnTestBranch({ neonTestBranchId }: AppRecord): boolean {
  return !!neonTestBranchId && !neonTestBranchId.startsWith(cleanupOnlyBranchPrefix);
}

export function findApp(appId: number): AppRecord | undefined {
  return db.select().from(apps).where(eq(apps.id, appId)).get();
}

export function loadApp(appId: number): AppRecord {
  const app = findApp(appId);
  if (!app) throw notFoundError("App not found");
  return app;
}

/** Denies an actor's key with kind `auth`; any other kind would fail the window's request instead. */
export function requireApp(appId: number): void {
  if (!findApp(appId)) throw authError("App not found");
}

/** The app that owns the chat, if there is such a chat. */
export function findChatAppId(chatId: number): number | undefined {
  return db.select({ appId: chats.appId }).from(chats).where(eq(chats.id, chatId)).get()?.appId;
}

/** Denies an actor's key with kind `auth`, as `requireApp` does. */
export function requireChatAppId(chatId: number): number {
  const appId = findChatAppId(chatId);
  if (appId === undefined) throw authError(`Chat not found: ${chatId}`);
  return appId;
}

/**
 * Whether tools that a project brings along, such as its compiler, may run on this machine: they may
 * where the user runs the app itself. A folder of documents and an app in a container get ours.
 */
export function mayRunToolsOf(appId: number): boolean {
  return findApp(appId)?.type === "app" && (readSettings().runtimeMode2 ?? "host") === "host";
}

/** A chat project has no versions. Its folder may be a repository of the user's, or of a stranger. */
export function hasVersions(appId: number, folder: string): boolean {
  return findApp(appId)?.type === "app" && existsSync(join(folder, ".git"));
}

export function folderOfApp(appId: number): string {
  return resolveAppDirectory(loadApp(appId));
}

/**
 * Whether an app's folder has left its place. If the user moves it while the app runs, the server makes a new
 * one there, for its caches.
 */
export function isFolderGone(folder: string): boolean {
  if (existsSync(join(folder, ".git"))) return false;
  if (!existsSync(folder)) return true;
  const entries = readdirSync(folder, { withFileTypes: true });
  // Plans and missions are in our own ones, and nobody writes them where the app is not.
  const isCache = (entry: Dirent) =>
    entry.isDirectory() && /^(?:\.(?!morvint$|velkrinStudio$)|node_modules$)/.test(entry.name);
  return entries.length > 0 && entries.every(isCache);
}

export function assertFolderExists(folder: string): void {
  if (!isFolderGone(folder)) return;
  throw preconditionError(
    `The app's folder is missing: ${folder}. Choose where it is now, with "Move folder" on the app's page, or for all apps at once with the apps folder in the settings.`,
  );
}

/**
 * Without its folder, which the user may have renamed, a chat project would seem to be empty, and nobody would
 * find again what is written in the meantime.
 */
function assertDocumentsExist(project: AppRecord, folder: string): void {
  const { directory, isDefaultChatProject } = project;
  if (!directory || isDefaultChatProject || resolve(directory) === folder) return;
  // An earlier version went on in another folder, and that holds documents by now.
  if (directory === ownFolderOf(project) && existsSync(folder)) return;
  throw preconditionError(
    `The project's folder is missing: ${directory}. Connect the drive that holds it, or put the folder back.`,
  );
}

/**
 * Returns the folder of a project for whoever writes there, who must not make it anew. It may be renamed, or on
 * a drive that is not connected, and the app would then seem to consist of what was written. Only the folder of
 * a chat project that never had one is made when something comes into it.
 */
export function folderForWrites(app: AppRecord): string {
  // Whoever needs it makes it anew. Documents that were written elsewhere meanwhile would be out of sight.
  if (app.isDefaultChatProject) ensureDefaultWorkspace();
  const folder = resolveAppDirectory(app);
  if (app.type === "chat") {
    assertDocumentsExist(app, folder);
    mkdirSync(folder, { recursive: true });
  } else {
    assertFolderExists(folder);
  }
  return folder;
}

/** The same for whoever may only read, and so does without the folder of an app. */
export const folderForWork = (app: AppRecord): string =>
  app.type === "chat" ? folderForWrites(app) : resolveAppDirectory(app);

export function updateApp(appId: number, columns: Partial<AppRecord>): void {
  db.update(apps).set(columns).where(eq(apps.id, appId)).run();
}

/** A blueprint that is approved from now on must not replace what is there. */
export function markAsBuilt(appId: number): void {
  // As it is now: an undo in another chat may have changed it while this one was at work.
  if (findApp(appId)?.needsAppBlueprint) updateApp(appId, { needsAppBlueprint: false });
}

/**
 * Refuses what only an app with code can do. A chat project has no path, and its folder may be one
 * that the user works in.
 */
export function assertHasCode(app: AppRecord, done: string): void {
  if (app.type === "chat") throw preconditionError(`A chat project can't be ${done}.`);
}

/** The app as windows may see it: secrets and inner notes of the row stay here. */
export function toAppView(app: AppRecord): AppView {
  const isInOwnFolder = app.type === "chat" && app.directory === ownFolderOf(app);
  return appViewSchema.parse({
    ...app,
    path: app.type === "chat" ? "" : app.path,
    directory: isInOwnFolder ? null : app.directory,
    isUsedInPlace: isUsedInPlace(app),
  });
}

/** Imported copies, too, and apps from before a change of the apps folder are stored with a whole path. */
function isUsedInPlace({ type, path }: AppRecord): boolean {
  if (type === "chat" || !isAbsolute(path)) return false;
  return !isInsideAppsFolder(path) && !isWithin(getDefaultAppsFolder(), path);
}

export function toLocatedAppView(app: AppRecord): AppView & { resolvedPath: string } {
  return { ...toAppView(app), resolvedPath: resolveAppDirectory(app) };
}

export function listChatIds(appId: number): number[] {
  const rows = db.select({ id: chats.id }).from(chats).where(eq(chats.appId, appId)).all();
  return rows.map(({ id }) => id);
}
