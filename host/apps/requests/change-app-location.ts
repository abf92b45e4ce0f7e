/*
 * Registers the handler for moving an app. The request's input goes to moveApp unchanged, and the
 * path it yields becomes the answer.
 */
import { appContracts } from "#bridge/contracts/app.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { moveApp } from "../move-app.ts";
import type { AppServices } from "../services.ts";

export function registerChangeAppLocation(services: AppServices): void {
  registerContractHandler(appContracts.changeAppLocation, async (_event, input) => ({
    resolvedPath: await moveApp(services, input),
  }));
}
