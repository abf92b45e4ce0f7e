/*
 * Answers where new apps go, whether that folder can be written to now, and whether it is the
 * default. The cache is dropped first, so the path is fresh.
 */
import { systemContracts } from "#bridge/contracts/system.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import {
  getAppsFolder,
  getCustomAppsFolderInUse,
  isWritableDirectory,
  resetAppsFolderCache,
} from "#host/core/folders.ts";

export function registerGetCustomAppsFolder(): void {
  registerContractHandler(systemContracts.getCustomAppsFolder, () => {
    resetAppsFolderCache();
    const path = getAppsFolder();
    return {
      path,
      isPathAvailable: isWritableDirectory(path),
      isPathDefault: getCustomAppsFolderInUse() === undefined,
    };
  });
}
