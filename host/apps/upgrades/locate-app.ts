/*
 * Turns an app's id into its name and folder, and throws a not-found error when no record matches.
 */
import { notFoundError } from "#bridge/shared/errors.ts";
import { findApp } from "../app-records.ts";
import { resolveAppDirectory } from "../names.ts";

export function locateApp(appId: number): { appName: string; appPath: string } {
  const app = findApp(appId);
  if (!app) throw notFoundError(`App with id ${appId} not found`);
  return { appName: app.name, appPath: resolveAppDirectory(app) };
}
