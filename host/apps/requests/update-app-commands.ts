/*
 * Checks and stores an app's install command, start command and preview address.
 */
import { appContracts } from "#bridge/contracts/app.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { createLogger } from "#host/base/logging.ts";
import { loadApp, updateApp } from "../app-records.ts";

const log = createLogger("app_handlers");

/** Stores how an app is installed and started; without commands the usual ones apply. */
export function registerUpdateAppCommands(): void {
  registerContractHandler(appContracts.updateAppCommands, (_event, { appId, ...input }) => {
    loadApp(appId);
    // Blank input counts as none: `" npm ci "` is stored as `npm ci`, and `"  "` as null.
    const installCommand = input.installCommand?.trim() || null;
    const startCommand = input.startCommand?.trim() || null;
    const previewUrl = input.previewUrl?.trim() || null;
    // Both commands or neither: the test is true when just one of them is null.
    if ((installCommand === null) !== (startCommand === null))
      throw new Error("Both install and start commands are required when customizing");
    if (previewUrl !== null && !/^https?:\/\//.test(previewUrl))
      throw new Error("Preview URL must be an absolute http:// or https:// URL");
    // All three are written, so a value left out clears the stored one.
    updateApp(appId, { installCommand, startCommand, previewUrl });
    log.info(`Updated commands for app ${appId}`);
  });
}
