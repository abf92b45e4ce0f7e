import { realpathSync } from "node:fs";
import { dirname, isAbsolute, join } from "node:path";
import { eq } from "drizzle-orm";
import {
  isReservedDeviceName,
  maxFolderNameLength,
  truncateCodePoints,
} from "#bridge/shared/app-names.ts";
import { conflictError, validationError, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { findEntrySync } from "#host/base/safe-paths.ts";
import { type AppRecord, apps, db } from "#host/core/database/index.ts";
import { getWorkspacesFolder, resolveAppPath, resolveChatProjectDir } from "#host/core/folders.ts";

const maxAttempts = 1000;
const maxWorkspaceAttempts = 100;

/**
 * The absolute folder of an app or a chat project. Never take it from the path alone: that of a chat
 * project is empty, which would mean the folder of all apps.
 */
export function resolveAppDirectory(app: AppRecord): string {
  return app.type === "chat"
    ? resolveChatProjectDir(app.directory, app.id)
    : resolveAppPath(app.path);
}

const isWorkspace = (folder: string) => dirname(folder) === getWorkspacesFolder();

/** The folder that was made for a chat project, if any. */
export function ownFolderOf({ path, directory }: AppRecord): string | null {
  if (path) return path === directory ? null : path;
  return directory && isWorkspace(directory) ? directory : null;
}

/**
 * Where a chat project is. While the user has chosen the folder, the path remembers the project's own one. Without
 * that, it marks a chosen folder that lies beside those that are made here, as after a move from another computer.
 */
export function placeOfChatProject(own: string | null, chosen: string | null) {
  if (!chosen || chosen === own) return { directory: own, path: "" };
  return { directory: chosen, path: own ?? (isWorkspace(chosen) ? chosen : "") };
}

/** Those of all apps and chat projects. */
export const listProjectFolders = (): string[] =>
  db.select().from(apps).all().map(resolveAppDirectory);

/** Whether it is the folder of an app, and not one of documents. */
export function isFolderOfApp(folder: string): boolean {
  const place = realPathOf(folder);
  const all = db.select().from(apps).where(eq(apps.type, "app")).all();
  return all.map(resolveAppDirectory).some((one) => one === folder || realPathOf(one) === place);
}

function realPathOf(folder: string): string | null {
  try {
    return realpathSync(folder);
  } catch {
    return null;
  }
}

/** Vite and others take the paths of files for parts of addresses, and find nothing by such a one. */
export const isNoAddress = (path: string): boolean => /[#?%]/.test(path);

export function assertAppsRunIn(folder: string): void {
  if (isNoAddress(folder))
    throw validationError(
      `Apps do not run in a folder with "#", "?" or "%" in its path. Choose another one.`,
    );
}

const folderNameRules: { isBroken(name: string): boolean; message(name: string): string }[] = [
  { isBroken: (name) => name.trim() === "", message: () => "Folder name cannot be empty." },
  {
    isBroken: (name) => name === "." || name === "..",
    message: (name) => `"${name}" is not a valid folder name.`,
  },
  {
    // oxlint-disable-next-line no-control-regex -- these are among what is refused
    isBroken: (name) => /[<>:"|?*/\\\u0000-\u001f]/.test(name),
    message: (name) =>
      `Folder name "${name}" contains characters that are not allowed in folder names: < > : " | ? * / \\ or control characters.`,
  },
  {
    isBroken: (name) => name !== name.trim(),
    message: () => "Folder name cannot start or end with whitespace.",
  },
  {
    isBroken: (name) => name.endsWith("."),
    message: () => "Folder name cannot end with a period.",
  },
  {
    isBroken: isReservedDeviceName,
    message: (name) =>
      `"${name}" is a reserved name on Windows and cannot be used as a folder name.`,
  },
  {
    isBroken: (name) => Array.from(name).length > maxFolderNameLength,
    message: () => `Folder name is too long (maximum ${maxFolderNameLength} characters).`,
  },
  {
    isBroken: isNoAddress,
    message: () => "Folder name cannot contain # or %: the app would no longer run.",
  },
];

/** What is wrong with a folder name on any platform, for people to read; null when nothing is. */
export function validateFolderName(name: string): string | null {
  return folderNameRules.find((rule) => rule.isBroken(name))?.message(name) ?? null;
}

/** The first name like this one that no other app has. */
export function allocateAppName(name: string, { excludeAppId }: { excludeAppId?: number } = {}) {
  const used = new Set(listApps().flatMap((app) => (app.id === excludeAppId ? [] : app.name)));
  for (let attempt = 1; attempt <= maxAttempts; attempt++) {
    const candidate = attempt === 1 ? name : `${name} ${attempt}`;
    if (!used.has(candidate)) return candidate;
  }
  throw noneAvailable("name", name);
}

/**
 * The first folder name like `slug` that is free, on disk and for every other app.
 * `resolveCandidate` tells which folder a name would stand for.
 */
export function allocateAppFolderName(
  slug: string,
  {
    excludeAppId,
    resolveCandidate = resolveAppPath,
  }: { excludeAppId?: number; resolveCandidate?: (name: string) => string } = {},
): string {
  const all = listApps();
  // Some disks ignore case, and an app may move from one to the other.
  const used = new Set(
    all.flatMap((app) => (app.id === excludeAppId ? [] : resolveAppPath(app.path).toLowerCase())),
  );
  const excluded = all.find((app) => app.id === excludeAppId);
  const ownFolder = excluded && findEntrySync(resolveAppPath(excluded.path));

  for (let attempt = 1; attempt <= maxAttempts; attempt++) {
    const candidate = attempt === 1 ? slug : withNumber(slug, attempt);
    const path = resolveCandidate(candidate);
    if (used.has(path.toLowerCase())) continue;
    const found = findEntrySync(path);
    if (!found || (found.ino === ownFolder?.ino && found.dev === ownFolder.dev)) return candidate;
  }
  throw noneAvailable("folder", slug);
}

/** Where a folder name leads when an app gets it: an app that was moved elsewhere stays there. */
export function resolveFolderName(app: AppRecord, folderName: string): string {
  return isAbsolute(app.path) ? join(dirname(app.path), folderName) : resolveAppPath(folderName);
}

export function listOtherAppFolders(appId: number): string[] {
  return listApps().flatMap((app) => (app.id === appId ? [] : resolveAppPath(app.path)));
}

function listApps() {
  const { id, name, path } = apps;
  return db.select({ id, name, path }).from(apps).where(eq(apps.type, "app")).all();
}

function withNumber(slug: string, number: number): string {
  const suffix = `-${number}`;
  const start = truncateCodePoints(slug, maxFolderNameLength - suffix.length);
  return start.replace(/-+$/, "") + suffix;
}

function noneAvailable(what: string, wanted: string): VelkrinStudioError {
  return conflictError(
    `Could not find an available app ${what} for "${wanted}" after ${maxAttempts} attempts.`,
  );
}

/**
 * A free name for the folder of a chat project in the folder of all of them. The place of one that the user has
 * renamed is not free: both projects would show the same documents.
 */
export function uniqueWorkspaceFolderName(baseFolder: string, name: string): string {
  const used = new Set(
    db
      .select()
      .from(apps)
      .all()
      .flatMap(({ path, directory }) => [path, directory]),
  );
  for (let attempt = 1; attempt <= maxWorkspaceAttempts; attempt++) {
    const candidate = attempt === 1 ? name : `${name}-${attempt}`;
    const folder = join(baseFolder, candidate);
    if (!used.has(folder) && !findEntrySync(folder)) return candidate;
  }
  return `${name}-${Date.now()}`;
}
