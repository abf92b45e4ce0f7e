import type { AppToolchain } from "../../upgrades/toolchain.ts";
import { registerExecuteAppUpgrade } from "./execute-app-upgrade.ts";
import { registerGetAppUpgrades } from "./get-app-upgrades.ts";

/** Handles the requests on what an app's project lacks. */
export function registerAppUpgradeHandlers(toolchain: AppToolchain): void {
  registerGetAppUpgrades(toolchain);
  registerExecuteAppUpgrade(toolchain);
}
