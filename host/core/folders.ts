import { accessSync, constants, existsSync, mkdirSync, statSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, isAbsolute, join, relative, resolve } from "node:path";
import { buildMode } from "#host/base/build-mode.ts";
import { isWithin } from "#host/base/safe-paths.ts";
import { readSettings } from "./settings/index.ts";
import { getUserDataPath } from "./user-data.ts";

export { getUserDataPath, platformAppDataFolder, setShellUserData } from "./user-data.ts";

const appsPath = join("Morvint Studio", "Projects", "Apps");
const workspacesPath = join("Morvint Studio", "Projects", "Workspaces");

let appsFolder: { path: string; isCustom: boolean } | null = null;

/** The folder that holds the user's apps: the one the user chose, else the default one. */
export function getAppsFolder(): string {
  return appsFolderInUse().path;
}

export function getCustomAppsFolderInUse(): string | undefined {
  const { path, isCustom } = appsFolderInUse();
  return isCustom ? path : undefined;
}

function appsFolderInUse() {
  if (appsFolder) return appsFolder;
  const custom = readSettings().customAppsFolder;
  appsFolder =
    custom && isAbsolute(custom) && !isProductAppsFolder(custom)
      ? { path: custom, isCustom: true }
      : { path: ensureDefaultAppsFolder(), isCustom: false };
  return appsFolder;
}

/** To be called when the user's choice has changed. */
export function resetAppsFolderCache(): void {
  appsFolder = null;
}

export function getDefaultAppsFolder(mode = buildMode()): string {
  return join(productRoot(mode), appsPath);
}

export function ensureDefaultAppsFolder(): string {
  return ensureFolder(getDefaultAppsFolder());
}

export function getWorkspacesFolder(mode = buildMode()): string {
  return ensureFolder(join(productRoot(mode), workspacesPath));
}

/** The folder of work that belongs to no project. */
export function ensureDefaultWorkspace(): string {
  return ensureFolder(join(getWorkspacesFolder(), "default-workspace"));
}

/** Test builds keep out of the user's home. */
function productRoot(mode: ReturnType<typeof buildMode>): string {
  return mode === "test" ? getUserDataPath() : homedir();
}

/** Each time: the user may delete the folder while the application runs. */
function ensureFolder(path: string): string {
  try {
    mkdirSync(path, { recursive: true });
  } catch {
    // Whoever needs the folder reports it.
  }
  return path;
}

/** True for folders of the product itself, which don't count as the user's own choice. */
export function isProductAppsFolder(path: string): boolean {
  const folder = resolve(path).toLowerCase();
  return (
    folder === resolve(homedir(), "documents", appsPath).toLowerCase() ||
    folder.includes("velkrinstudio") ||
    folder.includes("velkrin-studio")
  );
}

/** Where earlier versions kept apps, in the order in which they are searched. */
export function legacyAppsFolders(): string[] {
  return [
    join(homedir(), "Documents", appsPath),
    join(homedir(), "velkrinstudio-projects", "apps"),
    join(homedir(), "velkrin-studio-projects", "apps"),
  ];
}

/** The absolute folder of an app, from the path that the database keeps. */
export function resolveAppPath(storedPath: string): string {
  if (isAbsolute(storedPath)) return storedPath;
  const current = join(getAppsFolder(), storedPath);
  if (existsSync(current)) return current;
  const older = legacyAppsFolders().map((folder) => join(folder, storedPath));
  return older.find((path) => existsSync(path)) ?? current;
}

/** True for what is below a folder of apps, and not for that folder itself. */
export function isInsideAppsFolder(path: string): boolean {
  return [getAppsFolder(), ...legacyAppsFolders()].some(
    (folder) => isWithin(folder, resolve(path)) && relative(folder, path) !== "",
  );
}

/** The folder of a chat that has no app; it may not exist yet. */
export function resolveChatProjectDir(
  storedDirectory: string | null | undefined,
  id: number | string,
): string {
  if (storedDirectory && isDirectory(storedDirectory)) return resolve(storedDirectory);
  const workspace = `workspace-${id}`;
  const current = join(getWorkspacesFolder(), workspace);
  const candidates = [
    join(getUserDataPath(), "chat-projects", String(id)),
    current,
    join(homedir(), "Documents", workspacesPath, workspace),
    join(homedir(), "velkrinstudio-projects", "general", workspace),
    join(homedir(), "velkrinstudio-projects", "general", String(id)),
  ];
  return candidates.find((path) => existsSync(path)) ?? current;
}

function isDirectory(path: string): boolean {
  try {
    return statSync(path).isDirectory();
  } catch {
    return false;
  }
}

export function isWritableDirectory(path: string): boolean {
  try {
    accessSync(path, constants.W_OK);
    return isDirectory(path);
  } catch {
    return false;
  }
}

export function isParentWritable(path: string): boolean {
  return isWritableDirectory(dirname(path));
}

/** What type checks keep between runs; clearing the preview's data removes it. */
export function getTypeScriptCachePath(): string {
  return join(getUserDataPath(), "typescript-cache");
}
