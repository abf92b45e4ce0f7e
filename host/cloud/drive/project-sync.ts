import { existsSync } from "node:fs";
import type { DriveSyncResult } from "#bridge/contracts/google-drive.ts";
import { notFoundError, preconditionError } from "#bridge/shared/errors.ts";
import { findApp, updateApp } from "#host/apps/app-records.ts";
import { listEveryFile } from "#host/apps/files/list-files.ts";
import type { AppServices } from "#host/apps/services.ts";
import { workInFolder } from "#host/apps/work-in-folder.ts";
import { withKeyedLock } from "#host/base/keyed-lock.ts";
import { createLogger } from "#host/base/logging.ts";
import type { AppRecord } from "#host/core/database/index.ts";
import { tellRunningApp } from "#host/runner/servers/tell-running-app.ts";
import {
  createDriveFolder,
  deleteDriveFile,
  findDriveFile,
  findTopLevelDriveFolder,
  listDriveFolderFiles,
} from "./client.ts";
import { isDriveSyncablePath } from "./sync-decision.ts";
import { syncFile } from "./sync-file.ts";
import { readDriveSyncIndex, type SyncEntry, writeDriveSyncIndex } from "./sync-index.ts";

const logger = createLogger("google_drive_sync");

const projectsFolderName = "VelkrinStudio Projects";

export function requireDriveSyncProject(appId: number): AppRecord {
  const project = findApp(appId);
  if (!project) throw notFoundError(`Project not found: ${appId}`);
  return project;
}

export function setProjectSyncEnabled(appId: number, enabled: boolean): void {
  updateApp(requireDriveSyncProject(appId).id, { googleDriveSyncEnabled: enabled });
}

/** Reconciles the project's folder with its flat folder on Drive, in both directions. */
export function syncProjectWithDrive(
  appId: number,
  { returnToBranch }: Pick<AppServices, "returnToBranch">,
): Promise<DriveSyncResult> {
  return withProject(appId, async (project) => {
    if (!project.googleDriveSyncEnabled)
      throw preconditionError("Drive sync is not enabled for this project.");
    // What an earlier version lacks would count as deleted.
    await returnToBranch(appId);
    const result = await syncFolder(appId, await ensureProjectDriveFolder(project));
    if (result.downloaded + result.deletedLocal > 0) tellRunningApp({ appId, fullSync: true });
    updateApp(appId, { googleDriveLastSyncedAt: new Date() });
    logger.info(
      `Synced project ${appId}: +${result.uploaded} -${result.downloaded} (up/down), ${result.deletedLocal} local deletes, ${result.deletedRemote} remote deletes, ${result.conflicts} conflicts`,
    );
    return result;
  });
}

export function deleteProjectDriveFolder(appId: number): Promise<void> {
  return withProject(appId, async ({ googleDriveFolderId }) => {
    if (!googleDriveFolderId) return;
    await deleteDriveFile(googleDriveFolderId);
    updateApp(appId, { googleDriveFolderId: null, googleDriveFolderName: null });
  });
}

/** One at a time: two syncs of a project would upload its new files twice. */
function withProject<T>(appId: number, work: (project: AppRecord) => Promise<T>): Promise<T> {
  return withKeyedLock(`drive-sync:${appId}`, () => work(requireDriveSyncProject(appId)));
}

/** A folder in the bin lists as empty, as if the user had deleted every file. It is replaced. */
async function ensureProjectDriveFolder({
  id,
  name,
  googleDriveFolderId,
}: AppRecord): Promise<string> {
  if (googleDriveFolderId && (await findDriveFile(googleDriveFolderId))) return googleDriveFolderId;
  const parentId = await withKeyedLock(
    "drive-projects-folder",
    async () =>
      (await findTopLevelDriveFolder(projectsFolderName)) ?? createDriveFolder(projectsFolderName),
  );
  const folderId = await createDriveFolder(name, parentId);
  updateApp(id, { googleDriveFolderId: folderId, googleDriveFolderName: name });
  return folderId;
}

/**
 * In a folder that has gone, every file would count as deleted. The folder is held for one step at a
 * time, so that the user can rename or delete the app during a long sync.
 */
function inFolder<T>(appId: number, step: (root: string) => Promise<T>): Promise<T> {
  return workInFolder(appId, "drive-sync", (root) => {
    if (!existsSync(root)) throw notFoundError(`The project's folder is missing: ${root}`);
    return step(root);
  });
}

async function syncFolder(appId: number, folderId: string): Promise<DriveSyncResult> {
  const remoteFiles = await listDriveFolderFiles(folderId);
  const { index, paths } = await inFolder(appId, async (root) => ({
    index: await readDriveSyncIndex(root, folderId),
    paths: new Set([...(await listEveryFile(root)), ...remoteFiles.keys()]),
  }));

  const result = {
    uploaded: 0,
    downloaded: 0,
    deletedLocal: 0,
    deletedRemote: 0,
    conflicts: 0,
    failed: 0,
  };
  const entries = new Map<string, SyncEntry>();
  const syncPath = async (root: string, path: string) => {
    const known = index.get(path);
    try {
      const sides = { remote: remoteFiles.get(path), entry: known };
      const { entry, counts } = await syncFile({ appId, root, folderId, path, ...sides });
      if (entry) entries.set(path, entry);
      for (const count of counts) result[count]++;
    } catch (error) {
      // So that the next sync still knows which side has changed.
      if (known) entries.set(path, known);
      logger.error(`Failed to sync "${path}" for project ${appId}`, error);
      result.failed++;
    }
  };
  for (const path of [...paths].filter(isDriveSyncablePath))
    await inFolder(appId, (root) => syncPath(root, path));
  await inFolder(appId, (root) => writeDriveSyncIndex(root, folderId, entries));
  return result;
}
