import { join } from "node:path";
import { loadApp } from "#host/apps/app-records.ts";
import { appOperationCoordinator, readResourceClaim } from "#host/apps/operation-coordinator.ts";
import { writeInFolder } from "#host/apps/work-in-folder.ts";
import { resolveModifiablePath } from "#host/base/safe-paths.ts";
import { resolveAppPath } from "#host/core/folders.ts";

export const appPathOf = (appId: number) => resolveAppPath(loadApp(appId).path);

/** Runs work that changes an app's specs and its git index. */
export function changeTestFiles<T>(
  request: { appId: number; operation: string; refuseWhenRecording?: string },
  work: (appPath: string) => Promise<T>,
): Promise<T> {
  const resources = [readResourceClaim("app-path"), "repository" as const, "test-files" as const];
  return appOperationCoordinator.run({ ...request, resources }, () =>
    writeInFolder(request.appId, request.operation, work),
  );
}

/** The absolute place of a file that is to be changed. Throws when links lead out of the app. */
export async function locateTestFile(
  appPath: string,
  relativePath: string,
  { followFinalSymlink = false } = {},
): Promise<string> {
  return join(appPath, await resolveModifiablePath({ appPath, relativePath, followFinalSymlink }));
}
