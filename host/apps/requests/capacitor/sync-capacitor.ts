import { capacitorContracts } from "#bridge/contracts/capacitor.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import type { AppToolchain } from "../../upgrades/toolchain.ts";
import { workInFolder } from "../../work-in-folder.ts";
import { mobileProjectPath } from "./mobile-project.ts";

/** Builds the app and takes the result into its mobile projects. */
export function registerSyncCapacitor(toolchain: AppToolchain): void {
  registerContractHandler(capacitorContracts.syncCapacitor, async (_event, { appId }) => {
    // Refuses an app without mobile projects.
    mobileProjectPath(appId);
    await workInFolder(appId, "sync-capacitor", async (cwd) => {
      await toolchain.runLoggedCommand({
        command: "npm",
        args: ["run", "build"],
        cwd,
        successMessage: "App built successfully",
        errorPrefix: "Failed to build app",
      });
      await toolchain.runLoggedCommand({
        command: "npx",
        args: ["cap", "sync"],
        cwd,
        // The tools of iOS fail with any other encoding.
        env: { ...toolchain.managedPnpmEnv(), LANG: "en_US.UTF-8" },
        successMessage: "Capacitor synced successfully",
        errorPrefix: "Failed to sync Capacitor",
      });
    });
  });
}
