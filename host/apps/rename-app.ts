/*
 * Changes an app's name and folder as one coordinated operation. The names are settled first, by
 * refusing conflicts or by finding free ones; then the folder is moved if its path changes, and
 * the record is updated. The update is handed to the move as a callback, so that it takes place as
 * part of it. When the folder stays, only the record is written and the server is left running.
 */
import { isAbsolute } from "node:path";
import { and, eq, ne } from "drizzle-orm";
import { normalizeAppName, slugifyAppName } from "#bridge/shared/app-names.ts";
import {
  conflictError,
  errorMessage,
  externalError,
  validationError,
  VelkrinStudioError,
} from "#bridge/shared/errors.ts";
import { type AppRecord, apps, db } from "#host/core/database/index.ts";
import { createLogger } from "#host/base/logging.ts";
import { findEntrySync } from "#host/base/safe-paths.ts";
import { assertFolderExists, assertHasCode, loadApp, updateApp } from "./app-records.ts";
import { isOtherSpelling } from "./files/transfer.ts";
import { moveProject } from "./folders/move-project.ts";
import { placeFolder } from "./folders/staging.ts";
import {
  allocateAppFolderName,
  allocateAppName,
  listOtherAppFolders,
  resolveAppDirectory,
  resolveFolderName,
  validateFolderName,
} from "./names.ts";
import { type AppOperationRequest, appOperationCoordinator } from "./operation-coordinator.ts";
import type { AppServices } from "./services.ts";
import { stopServer } from "./stop-server.ts";

const log = createLogger("app_handlers");

export interface RenameRequest {
  appId: number;
  appName: string;
  /** The name of the wanted folder, or the stored path to keep the one that it has. */
  appPath: string;
  /** Takes the next free name and folder where the wanted ones are taken. */
  autoResolveConflicts?: boolean;
}

/** Gives an app another name, another folder beside the old one, or both. */
export async function renameApp(
  services: Pick<AppServices, "servers">,
  request: RenameRequest,
): Promise<{ name: string; path: string }> {
  const { appId } = request;
  const operation: AppOperationRequest = {
    appId,
    operation: "rename-app",
    resources: ["app-path", "repository", "runtime"],
    refuseWhenRecording: "rename this app",
  };
  return appOperationCoordinator.run(operation, async () => {
    // Loaded inside the operation, so the names are chosen from the record as it is once the work
    // may begin.
    const app = loadApp(appId);
    const { name, folderName } = chooseNames(app, request);
    const current = resolveAppDirectory(app);
    // The stored path can be absolute, so an unchanged one is resolved as the app's own directory
    // and not as a new folder name.
    const target = folderName === app.path ? current : resolveFolderName(app, folderName);
    // An app that was moved out of the apps folder stays where it is.
    const path = folderName === app.path || !isAbsolute(app.path) ? folderName : target;
    const store = () => storeNames(appId, { name, path });

    if (target === current) {
      store();
    } else {
      // This and the check of the target come before `moveFolder`, so a rename that can't succeed
      // fails without stopping the server.
      assertFolderExists(current);
      // On a disk that ignores case, the folder itself is found by its new name.
      const isRespelled = isOtherSpelling(current, target);
      if (!isRespelled && findEntrySync(target))
        throw conflictError(`Destination path '${target}' already exists`);
      const stop = () => stopServer(services, appId, "renaming");
      await moveFolder({ appId, from: current, to: target, stop, store }, isRespelled);
    }
    return { name, path };
  });
}

/**
 * Returns `appPath` unchanged as `folderName` when the folder is to stay; `renameApp` compares it
 * with `app.path` to tell. Without `autoResolveConflicts`, a taken name or folder throws.
 */
function chooseNames(
  app: AppRecord,
  { appName, appPath, autoResolveConflicts = false }: RenameRequest,
): { name: string; folderName: string } {
  const name = normalizeAppName(appName);
  const keepsFolder = appPath === app.path;
  // A kept folder skips this check, which would refuse the stored path of an app that was moved to
  // an absolute location.
  if (!keepsFolder) assertFolderName(app, appPath);
  if (!autoResolveConflicts) {
    assertNoOtherAppIs(app, name);
    if (!keepsFolder) assertNoOtherAppIsIn(app, resolveFolderName(app, appPath));
    return { name, folderName: appPath };
  }
  const freeName = allocateAppName(name, { excludeAppId: app.id });
  if (app.type === "chat" || (keepsFolder && freeName === name))
    return { name: freeName, folderName: appPath };
  // The folder follows the name: if the wanted name was free, the search starts from the wanted
  // folder, otherwise from the slug of the name that was found. So a taken name gives the app a
  // new folder even when `appPath` asked to keep the old one.
  const folderName = allocateAppFolderName(freeName === name ? appPath : slugifyAppName(freeName), {
    excludeAppId: app.id,
    // Resolves candidates the same way as `renameApp` resolves its target, so the folder that is
    // tested is the one that will be used.
    resolveCandidate: (candidate) => resolveFolderName(app, candidate),
  });
  return { name: freeName, folderName };
}

function assertFolderName(app: AppRecord, folderName: string): void {
  assertHasCode(app, "given another folder");
  if (isAbsolute(folderName)) {
    throw new Error(
      "Absolute paths are not allowed when renaming an app folder. Please use a relative folder name only. To change the storage location, use the 'Change location' button.",
    );
  }
  const fault = validateFolderName(folderName);
  if (fault !== null) throw validationError(fault);
}

/**
 * Leaves out the app's own row, so that changing only the folder does not clash with its own name.
 */
function assertNoOtherAppIs(app: AppRecord, name: string): void {
  const other = db
    .select({ id: apps.id })
    .from(apps)
    .where(and(eq(apps.name, name), ne(apps.id, app.id)))
    .get();
  if (other) throw conflictError(`An app with the name '${name}' already exists`);
}

function assertNoOtherAppIsIn(app: AppRecord, folder: string): void {
  const others = listOtherAppFolders(app.id);
  // Ignores case on every disk: `Shop` and `shop` count as the same folder.
  if (others.some((other) => other.toLowerCase() === folder.toLowerCase()))
    throw conflictError(`An app with the path '${folder}' already exists`);
}

function storeNames(appId: number, names: { name: string; path: string }): void {
  try {
    updateApp(appId, names);
  } catch (error) {
    log.error(`Error updating app ${appId} in database:`, error);
    throw externalError(`Failed to update app in database: ${errorMessage(error)}`, error);
  }
}

/**
 * A folder that only changes its spelling, such as `Shop` to `shop`, is stopped and placed here;
 * for other moves `moveProject` receives `stop` and `store` itself.
 */
async function moveFolder(move: Parameters<typeof moveProject>[0], isRespelled: boolean) {
  const { from, to, stop, store } = move;
  try {
    if (isRespelled) {
      await stop();
      await placeFolder(from, () => ({ place: to, store }));
    } else await moveProject(move);
  } catch (error) {
    log.error(`Error moving app files from ${from} to ${to}:`, error);
    // Keeps the kind and message of an error that is already meant for the caller; only others are
    // wrapped as a failed move.
    if (error instanceof VelkrinStudioError) throw error;
    throw externalError(`Failed to move app files: ${errorMessage(error)}`, error);
  }
}
