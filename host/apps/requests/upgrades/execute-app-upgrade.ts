/*
 * Finds an upgrade by its id, applies it to the app's project, and then marks the app's versions
 * as out of date. The id and the app are checked before the coordinator is asked to run anything,
 * so a bad request claims nothing.
 */
import { upgradeContracts } from "#bridge/contracts/upgrade.ts";
import { publishInvalidations } from "#bridge/host/invalidation-bus.ts";
import { createLoggedContractHandler } from "#bridge/host/registrar.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { folderOfApp } from "../../app-records.ts";
import { appOperationCoordinator, readResourceClaim } from "../../operation-coordinator.ts";
import { listAppUpgradeDefinitions } from "../../upgrades/definitions.ts";
import { locateApp } from "../../upgrades/locate-app.ts";
import type { AppToolchain } from "../../upgrades/toolchain.ts";

/** Upgrades an app, whether it needs that or not. */
export function registerExecuteAppUpgrade(toolchain: AppToolchain): void {
  const register = createLoggedContractHandler("app_upgrade_handlers");
  register(upgradeContracts.executeAppUpgrade, async ({ sender }, { appId, upgradeId }) => {
    if (!upgradeId) throw new VelkrinStudioError("upgradeId is required", ErrorKind.Validation);
    const { appName } = locateApp(appId);
    const upgrade = listAppUpgradeDefinitions(toolchain).find(({ id }) => id === upgradeId);
    if (!upgrade)
      throw new VelkrinStudioError(`Unknown upgrade id: ${upgradeId}`, ErrorKind.External);
    // The path has a read claim, since an upgrade uses it without changing it; the repository is
    // named directly.
    const resources = [readResourceClaim("app-path"), "repository" as const];
    // The folder is looked up inside the callback, when the operation runs, and not taken from
    // `locateApp` before it.
    await appOperationCoordinator.run({ appId, operation: "upgrade-app", resources }, () =>
      upgrade.apply({ appName, appPath: folderOfApp(appId) }),
    );
    // Awaiting the run first means that a failed upgrade publishes nothing.
    publishInvalidations([{ family: "versions", appId }], sender);
  });
}
