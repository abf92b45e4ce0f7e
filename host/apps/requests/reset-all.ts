/*
 * Answers the reset request through resetAll, which gets the event's sender as well as the app
 * services.
 */
import { systemContracts } from "#bridge/contracts/system.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { resetAll } from "../reset-all.ts";
import type { AppServices } from "../services.ts";

export function registerResetAll(services: AppServices): void {
  registerContractHandler(systemContracts.resetAll, ({ sender }) => resetAll(services, sender));
}
