import type { AppRecord } from "#host/core/database/index.ts";
import { publishInvalidations } from "#bridge/host/invalidation-bus.ts";
import { findApp, folderForWork, folderForWrites, loadApp, updateApp } from "./app-records.ts";
import { writeBesideSteps } from "./changes/record.ts";
import {
  type AppOperationRequest,
  appOperationCoordinator,
  readResourceClaim,
} from "./operation-coordinator.ts";

/**
 * For whoever works in one project's folder again and again, as a turn does. A path that he kept
 * would lead into the folder that a renaming has left behind.
 */
export type InFolder = <T>(work: (folder: string) => Promise<T> | T) => Promise<T>;

type Work<T> = (folder: string, app: AppRecord) => Promise<T> | T;

/** `resources` are those that it claims beside the folder's place. */
export type FolderOperation = Omit<AppOperationRequest, "appId">;

/** Runs `work` in a project's folder, which keeps its place until the work has ended. */
export function workInFolder<T>(
  appId: number,
  operation: string | FolderOperation,
  work: Work<T>,
): Promise<T> {
  const { resources, ...request } =
    typeof operation === "string" ? { operation, resources: [] } : operation;
  const claims = [readResourceClaim("app-path"), ...resources];
  return appOperationCoordinator.run({ ...request, appId, resources: claims }, async () => {
    const app = loadApp(appId);
    return work(folderForWork(app), app);
  });
}

/**
 * `workInFolder` for work that writes files: nobody else changes any until it has ended. `findPlaces`
 * returns the files and folders that it may change, if that is known.
 */
export function writeInFolder<T>(
  appId: number,
  operation: string,
  work: Work<T>,
  findPlaces?: (folder: string) => Promise<readonly string[]>,
): Promise<T> {
  return workInFolder(appId, { operation, resources: ["files"] }, async (_, app) => {
    const folder = folderForWrites(app);
    const places = findPlaces && (() => findPlaces(folder));
    const result = await writeBesideSteps(folder, () => work(folder, app), places);
    noteUpdate(appId);
    return result;
  });
}

const minuteOf = (date: Date) => Math.floor(date.getTime() / 60_000);

/** Windows show the minute. They read the app again after each note, so there is one in a minute. */
function noteUpdate(appId: number): void {
  const now = new Date();
  const app = findApp(appId);
  if (!app || minuteOf(app.updatedAt) === minuteOf(now)) return;
  updateApp(appId, { updatedAt: now });
  publishInvalidations([{ family: "apps" }, { family: "app", appId }]);
}
