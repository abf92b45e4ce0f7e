/*
 * Lists the upgrades that exist for an app's project, each with whether it is needed, and applies
 * one by its id. Both handlers build on the same definitions, which get the toolchain passed in
 * here. Applying goes in a fixed order: check the request, return to the branch, change the
 * project under a claim, then tell the running app and the windows.
 */
import { upgradeContracts } from "#bridge/contracts/upgrade.ts";
import { publishInvalidations } from "#bridge/host/invalidation-bus.ts";
import { createLoggedContractHandler, registerContractHandler } from "#bridge/host/registrar.ts";
import { externalError, validationError } from "#bridge/shared/errors.ts";
import { serviceAddress } from "#host/core/service-addresses.ts";
import type { AppServices } from "../services.ts";
import { listAppUpgradeDefinitions } from "../upgrades/definitions.ts";
import { locateApp } from "../upgrades/locate-app.ts";
import type { AppToolchain } from "../upgrades/toolchain.ts";
import { workInFolder } from "../work-in-folder.ts";

/** Handles the requests on what an app's project lacks. */
export function registerAppUpgradeHandlers({
  toolchain,
  returnToBranch,
  tellRunningApp,
}: Pick<AppServices, "returnToBranch" | "tellRunningApp"> & { toolchain: AppToolchain }): void {
  registerContractHandler(upgradeContracts.getAppUpgrades, (_event, { appId }) => {
    const { appPath } = locateApp(appId);
    const site = serviceAddress("documentation");
    // The checks of all definitions are started together, and `Promise.all` keeps the order of the
    // definitions. If one check rejects, the whole request fails.
    const upgrades = listAppUpgradeDefinitions(toolchain).map(async (definition) => ({
      id: definition.id,
      title: definition.title,
      description: definition.description,
      manualUpgradeUrl: site ? site + definition.documentationPath : "",
      isNeeded: await definition.isNeeded(appPath),
    }));
    return Promise.all(upgrades);
  });

  // Upgrades an app, whether it needs that or not.
  const register = createLoggedContractHandler("app_upgrade_handlers");
  register(upgradeContracts.executeAppUpgrade, async ({ sender }, { appId, upgradeId }) => {
    if (!upgradeId) throw validationError("upgradeId is required");
    const { appName } = locateApp(appId);
    // The id is looked up before `returnToBranch`, so an unknown one is refused while the project
    // is still untouched.
    const upgrade = listAppUpgradeDefinitions(toolchain).find(({ id }) => id === upgradeId);
    if (!upgrade) throw externalError(`Unknown upgrade id: ${upgradeId}`);
    await returnToBranch(appId);
    // The work uses the `appPath` handed to it here, rather than the one `locateApp` could have
    // given earlier.
    await workInFolder(appId, { operation: "upgrade-app", resources: ["repository"] }, (appPath) =>
      upgrade.apply({ appName, appPath }),
    );
    // Reached only when the upgrade succeeded; a failed one throws above and announces nothing.
    tellRunningApp({ appId, fullSync: true });
    publishInvalidations([{ family: "versions", appId }], sender);
  });
}
