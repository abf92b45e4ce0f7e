/*
 * Turns an app id into its project's folder, and throws a not-found error for an unknown id.
 */
import { notFoundError } from "#bridge/shared/errors.ts";
import { findApp } from "../../app-records.ts";
import { resolveAppDirectory } from "../../names.ts";

export function projectFolder(appId: number): string {
  const app = findApp(appId);
  if (!app) throw notFoundError(`Project not found: ${appId}`);
  return resolveAppDirectory(app);
}
