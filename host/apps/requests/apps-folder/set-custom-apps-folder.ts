/*
 * Passes the chosen folder for new apps on to changeAppsFolder, whose result or error becomes the
 * answer.
 */
import { systemContracts } from "#bridge/contracts/system.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { changeAppsFolder } from "../../change-apps-folder.ts";

export function registerSetCustomAppsFolder(): void {
  registerContractHandler(systemContracts.setCustomAppsFolder, (_event, folder) =>
    changeAppsFolder(folder),
  );
}
