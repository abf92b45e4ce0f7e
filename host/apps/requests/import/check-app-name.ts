import { importContracts } from "#bridge/contracts/import.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { normalizeAppName } from "#bridge/shared/app-names.ts";
import { isAppNameTaken } from "../../new-app-place.ts";

/** Serves the contract of this name in the table of apps, too. */
export function registerCheckAppName(): void {
  registerContractHandler(importContracts.checkAppName, (_event, { appName }) => ({
    exists: isAppNameTaken(normalizeAppName(appName)),
  }));
}
