import { capacitorContracts } from "#bridge/contracts/capacitor.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { preconditionError } from "#bridge/shared/errors.ts";
import { buildMode } from "#host/base/build-mode.ts";
import { createLogger } from "#host/base/logging.ts";
import { runProgram } from "#host/base/run-program.ts";
import { hasCapacitorConfig } from "../upgrades/capacitor.ts";
import { locateApp } from "../upgrades/locate-app.ts";
import type { AppToolchain } from "../upgrades/toolchain.ts";
import { workInFolder } from "../work-in-folder.ts";

const log = createLogger("capacitor_handlers");

const lowestNodeMajor = 20;

const platforms = [
  { contract: capacitorContracts.openIos, id: "ios", name: "iOS", program: "Xcode" },
  {
    contract: capacitorContracts.openAndroid,
    id: "android",
    name: "Android",
    program: "Android Studio",
  },
];

/** Handles the requests on apps for phones. */
export function registerCapacitorHandlers(toolchain: AppToolchain): void {
  registerContractHandler(capacitorContracts.isCapacitor, async (_event, { appId }) => {
    const { appPath } = locateApp(appId);
    // The Node that runs the commands of apps, not the one that runs this host.
    const version = (await runProgram("node", ["--version"])).output.trim();
    if (Number.parseInt(version.replace(/^v/, "")) < lowestNodeMajor) {
      throw new Error(
        `Capacitor requires Node.js v${lowestNodeMajor} or higher, but you are using ${version}. Please upgrade your Node.js and try again.`,
      );
    }
    return hasCapacitorConfig(appPath);
  });

  // Builds the app and takes the result into its mobile projects.
  registerContractHandler(capacitorContracts.syncCapacitor, async (_event, { appId, platform }) => {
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
        args: platform ? ["cap", "sync", platform] : ["cap", "sync"],
        cwd,
        // The tools of iOS fail with any other encoding.
        env: { ...toolchain.managedPnpmEnv(), LANG: "en_US.UTF-8" },
        successMessage: "Capacitor synced successfully",
        errorPrefix: "Failed to sync Capacitor",
      });
    });
  });

  // Opens the project of a platform in the program that builds it.
  for (const { contract, id, name, program } of platforms) {
    registerContractHandler(contract, async (_event, { appId }) => {
      const cwd = mobileProjectPath(appId);
      if (buildMode() === "test") {
        log.info(`Test mode: Simulating opening ${name} project in ${program}`);
        return;
      }
      // There the command opens the folder in whatever program, and calls that a success.
      if (id === "ios" && process.platform !== "darwin")
        throw preconditionError(
          "Xcode runs only on macOS. Its project is in the folder ios/App of this app.",
        );
      await toolchain.runLoggedCommand({
        command: "npx",
        args: ["cap", "open", id],
        cwd,
        successMessage: `${name} project opened successfully`,
        errorPrefix: `Failed to open ${name} project`,
        failureOutput: /Unable to launch/,
      });
    });
  }
}

/** The folder of an app that has mobile projects. */
function mobileProjectPath(appId: number): string {
  const { appPath } = locateApp(appId);
  if (!hasCapacitorConfig(appPath))
    throw preconditionError("Capacitor is not installed in this app");
  return appPath;
}
