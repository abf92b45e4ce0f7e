/*
 * Gives work on an app's specs its folder and runs it under the coordinator's claims, so that
 * deleting and migrating specs go through one place.
 */
import { loadApp } from "#host/apps/app-records.ts";
import { appOperationCoordinator, readResourceClaim } from "#host/apps/operation-coordinator.ts";
import { writeInFolder } from "#host/apps/work-in-folder.ts";
import { resolveAppPath } from "#host/core/folders.ts";

export const appPathOf = (appId: number) => resolveAppPath(loadApp(appId).path);

/** Runs work that changes an app's specs and its git index. */
export function changeTestFiles<T>(
  request: { appId: number; operation: string; refuseWhenRecording?: string },
  work: (appPath: string) => Promise<T>,
): Promise<T> {
  // The path is claimed just for reading: the work changes what the folder holds, not where it is.
  const resources = [readResourceClaim("app-path"), "repository" as const, "test-files" as const];
  return appOperationCoordinator.run({ ...request, resources }, () =>
    writeInFolder(request.appId, request.operation, work),
  );
}
