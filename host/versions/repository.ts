import { existsSync } from "node:fs";
import { join } from "node:path";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { loadApp } from "#host/apps/app-records.ts";
import { resolveAppDirectory } from "#host/apps/names.ts";

export function appFolder(appId: number): string {
  return resolveAppDirectory(loadApp(appId));
}

export function hasRepository(folder: string): boolean {
  return existsSync(join(folder, ".git"));
}

/** Returns the app's folder. */
export function requireRepository(appId: number): string {
  const folder = appFolder(appId);
  if (hasRepository(folder)) return folder;
  throw new VelkrinStudioError("Not a git repository", ErrorKind.External);
}
