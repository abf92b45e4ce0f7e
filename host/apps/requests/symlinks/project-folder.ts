import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { findApp } from "../../app-records.ts";
import { resolveAppDirectory } from "../../names.ts";

export function projectFolder(appId: number): string {
  const app = findApp(appId);
  if (!app) throw new VelkrinStudioError(`Project not found: ${appId}`, ErrorKind.NotFound);
  return resolveAppDirectory(app);
}
