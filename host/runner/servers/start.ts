import { assertFolderExists } from "#host/apps/app-records.ts";
import type { AppRecord } from "#host/core/database/index.ts";
import { resolveAppPath } from "#host/core/folders.ts";
import type { AppRunOutputSink } from "../app-run/output-sink.ts";
import { startCloudApp } from "../cloud/run.ts";
import { searchPathReady } from "../node/search-path.ts";
import { warnIfPnpmMigrationNeeded } from "./dev-command.ts";
import { type AppStart, readRuntimeMode } from "./running-apps.ts";
import { startLocalApp } from "./start-local.ts";

export function appStartOf(app: AppRecord, output: AppRunOutputSink): AppStart {
  const { id: appId, installCommand, startCommand, previewUrl } = app;
  const [appPath, isNeon] = [resolveAppPath(app.path), Boolean(app.neonProjectId)];
  return { appId, appPath, output, isNeon, installCommand, startCommand, previewUrl };
}

/**
 * Starts an app's server in the user's runtime mode. The caller holds the app's runtime lock and
 * has freed its port. Resolves once the server runs, which is before it is ready.
 */
export async function startAppProcess(start: AppStart, signal?: AbortSignal): Promise<void> {
  assertFolderExists(start.appPath);
  const mode = readRuntimeMode();
  if (mode === "cloud") {
    await startCloudApp(start);
    return;
  }
  await searchPathReady();
  if (mode === "host") await warnIfPnpmMigrationNeeded(start);
  await startLocalApp(start, mode, signal);
}
