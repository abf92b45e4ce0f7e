/*
 * Passes the rename request on to renameApp together with the app services, and its outcome
 * becomes the answer.
 */
import { appContracts } from "#bridge/contracts/app.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { renameApp } from "../rename-app.ts";
import type { AppServices } from "../services.ts";

export function registerRenameApp(services: AppServices): void {
  registerContractHandler(appContracts.renameApp, (_event, input) => renameApp(services, input));
}
