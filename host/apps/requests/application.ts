import { systemContracts } from "#bridge/contracts/system.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import type { AppServices } from "../services.ts";

/** Answers which version of the application runs, and starts it again. */
export function registerApplicationRequests({ applicationVersion, restart }: AppServices): void {
  registerContractHandler(systemContracts.getAppVersion, () => ({ version: applicationVersion() }));
  registerContractHandler(systemContracts.restartVelkrinStudio, restart);
}
