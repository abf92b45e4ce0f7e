/*
 * Answers three requests: which folder new apps go into, which one the user picks, and the change
 * itself. Picking only returns a path and stores nothing, so a change takes a second request that
 * goes to changeAppsFolder.
 */
import { isAbsolute } from "node:path";
import { systemContracts } from "#bridge/contracts/system.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import {
  getAppsFolder,
  getCustomAppsFolderInUse,
  isWritableDirectory,
  resetAppsFolderCache,
} from "#host/core/folders.ts";
import { changeAppsFolder } from "../change-apps-folder.ts";
import { type FolderPicker, pickFolder } from "../pick-folder.ts";

/** Handles the requests on the folder that new apps go into. */
export function registerCustomAppsFolderHandlers(shell: FolderPicker): void {
  registerContractHandler(systemContracts.getCustomAppsFolder, () => {
    // Has to come before getAppsFolder, so that the path is worked out anew and not taken from the
    // cache.
    resetAppsFolderCache();
    const path = getAppsFolder();
    return {
      path,
      isPathAvailable: isWritableDirectory(path),
      isPathDefault: getCustomAppsFolderInUse() === undefined,
    };
  });

  // A folder that can't hold apps is answered as none, though the user did not cancel.
  registerContractHandler(systemContracts.selectCustomAppsFolder, async (event) => {
    const path = await pickFolder(shell, event, {
      title: "Select Custom Apps Folder",
      message: "Select the folder where Morvint Studio apps should be stored",
    });
    if (path === null) return { path, canceled: true };
    // A relative path is turned down before the disk is looked at, as it would depend on the
    // working directory.
    const isUsable = isAbsolute(path) && isWritableDirectory(path);
    return { path: isUsable ? path : null, canceled: false };
  });

  // Null is a valid input here and brings back the default folder.
  registerContractHandler(systemContracts.setCustomAppsFolder, (_event, folder) =>
    changeAppsFolder(folder),
  );
}
