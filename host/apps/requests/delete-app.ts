import { appContracts } from "#bridge/contracts/app.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { deleteApp } from "../delete-app.ts";
import type { AppServices } from "../services.ts";

export function registerDeleteApp(services: AppServices): void {
  registerContractHandler(appContracts.deleteApp, (_event, { appId, keepProjectFiles = false }) =>
    deleteApp(services, appId, { keepProjectFiles }),
  );
}
