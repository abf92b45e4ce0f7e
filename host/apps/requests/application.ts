import { systemContracts } from "#bridge/contracts/system.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { resetAll } from "../reset-all.ts";
import type { AppServices } from "../services.ts";

/** Handles the requests for the version, for a restart and for a reset. */
export function registerApplicationRequests(services: AppServices): void {
  const { applicationVersion, restart } = services;
  registerContractHandler(systemContracts.getAppVersion, () => ({ version: applicationVersion() }));
  registerContractHandler(systemContracts.restartVelkrinStudio, restart);
  registerContractHandler(systemContracts.resetAll, ({ sender }) => resetAll(services, sender));
}
