/*
 * Tells whether an app's folder holds a git repository.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { externalError } from "#bridge/shared/errors.ts";
import { folderOfApp } from "#host/apps/app-records.ts";

export function hasRepository(folder: string): boolean {
  // In a linked worktree .git is a file and not a folder, which passes as well.
  return existsSync(join(folder, ".git"));
}

/** Returns the app's folder. */
export function requireRepository(appId: number): string {
  const folder = folderOfApp(appId);
  if (hasRepository(folder)) return folder;
  throw externalError("Not a git repository");
}
