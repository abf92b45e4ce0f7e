/*
 * Moves an app's folder under another parent, or only records the new place when the folder has
 * already gone from the old one. The checks and the move run as one coordinated operation that
 * claims the path, the repository and the runtime for writing. Both ways share `stop` and `store`,
 * which are passed on so that the move itself decides when to call them.
 */
import { existsSync } from "node:fs";
import { basename, isAbsolute, join, resolve } from "node:path";
import { errorMessage, externalError, isVelkrinStudioError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { findEntrySync } from "#host/base/safe-paths.ts";
import { assertHasCode, isFolderGone, loadApp, updateApp } from "./app-records.ts";
import { moveProject, repairWorktrees } from "./folders/move-project.ts";
import { assertAppsRunIn, isNoAddress, listOtherAppFolders, resolveAppDirectory } from "./names.ts";
import { type AppOperationRequest, appOperationCoordinator } from "./operation-coordinator.ts";
import type { AppServices } from "./services.ts";
import { stopServer } from "./stop-server.ts";

const log = createLogger("app_handlers");

/** Moves an app's folder into another one and returns where it is now. */
export async function moveApp(
  services: Pick<AppServices, "servers">,
  { appId, parentDirectory }: { appId: number; parentDirectory: string },
): Promise<string> {
  if (!parentDirectory) throw externalError("No destination folder provided.");
  if (!isAbsolute(parentDirectory))
    throw externalError("Please select an absolute destination folder.");
  const operation: AppOperationRequest = {
    appId,
    operation: "change-app-location",
    resources: ["app-path", "repository", "runtime"],
    refuseWhenRecording: "move this app",
  };
  // The app is loaded only once the claims are held, since an operation ahead in the queue may
  // have changed its path.
  return appOperationCoordinator.run(operation, async () => {
    const app = loadApp(appId);
    assertHasCode(app, "moved");
    const current = resolveAppDirectory(app);
    const isGone = isFolderGone(current);
    const chosen = resolve(parentDirectory);
    const inChosen = join(chosen, basename(current));
    // Who has moved the folder by himself may select it, and not the one around it.
    const isItself = isGone && !existsSync(inChosen) && existsSync(join(chosen, ".git"));
    // With `/old/shop` gone, choosing `/new` gives `/new/shop`. Choosing `/new/shop` itself gives
    // the same, not `/new/shop/shop`, if it holds a `.git` and no `shop`.
    const target = isItself ? chosen : inChosen;
    const stop = () => stopServer(services, appId, "moving");
    const store = () => updateApp(appId, { path: target });

    // Nothing has to move, but the stored path may be a bare folder name; storing puts the
    // absolute one in its place.
    if (target === current) {
      store();
      return target;
    }
    // Stands before the case of a missing source, so that merely recording a path can't give two
    // apps one folder either.
    if (listOtherAppFolders(appId).includes(target)) {
      throw new Error(
        `Another app already exists at '${target}'. Please choose a different folder.`,
      );
    }
    if (isGone) {
      log.warn(`Source path ${current} does not exist. Updating database path only.`);
      await stop();
      store();
      // The new path is stored by now, so a failed repair is logged and doesn't fail the call.
      await repairWorktrees(current, target).catch(log.warn);
      return target;
    }
    if (findEntrySync(target)) {
      throw new Error(
        `Destination path '${target}' already exists. Please choose an empty folder.`,
      );
    }
    // An app that already lives under a path with such characters may move to another one like it;
    // the others may not.
    if (!isNoAddress(current)) assertAppsRunIn(target);
    try {
      await moveProject({ appId, from: current, to: target, stop, store });
    } catch (error) {
      if (isVelkrinStudioError(error)) throw error;
      log.error(`Error moving app files from ${current} to ${target}:`, error);
      throw externalError(`Failed to move app files: ${errorMessage(error)}`);
    }
    return target;
  });
}
