import { systemContracts } from "#bridge/contracts/system.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import type { AppServices } from "../services.ts";

/** Handles the requests for the version and for a restart. */
export function registerApplicationRequests({ applicationVersion, restart }: AppServices): void {
  registerContractHandler(systemContracts.getAppVersion, () => ({ version: applicationVersion() }));
  registerContractHandler(systemContracts.restartVelkrinStudio, restart);
}
