import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { findApp } from "../app-records.ts";
import { resolveAppDirectory } from "../names.ts";

export function locateApp(appId: number): { appName: string; appPath: string } {
  const app = findApp(appId);
  if (!app) throw new VelkrinStudioError(`App with id ${appId} not found`, ErrorKind.NotFound);
  return { appName: app.name, appPath: resolveAppDirectory(app) };
}
