/*
 * Lists the known upgrades for an app, each with its texts, a link to the manual and whether the
 * project needs it.
 */
import { upgradeContracts } from "#bridge/contracts/upgrade.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { serviceAddress } from "#host/core/service-addresses.ts";
import { listAppUpgradeDefinitions } from "../../upgrades/definitions.ts";
import { locateApp } from "../../upgrades/locate-app.ts";
import type { AppToolchain } from "../../upgrades/toolchain.ts";

export function registerGetAppUpgrades(toolchain: AppToolchain): void {
  registerContractHandler(upgradeContracts.getAppUpgrades, (_event, { appId }) => {
    const { appPath } = locateApp(appId);
    const site = serviceAddress("documentation");
    // Each entry is a promise, as `isNeeded` is awaited. Without a documentation site the link is
    // left empty.
    const upgrades = listAppUpgradeDefinitions(toolchain).map(async (definition) => ({
      id: definition.id,
      title: definition.title,
      description: definition.description,
      manualUpgradeUrl: site ? site + definition.documentationPath : "",
      isNeeded: await definition.isNeeded(appPath),
    }));
    // Keeps the order of the definitions, and rejects as soon as one check does.
    return Promise.all(upgrades);
  });
}
