/*
 * Assembles the runner: createRunnerSubsystem hands the given services to the test environment and
 * the request handlers, and returns lifecycle hooks together with the server and toolchain
 * operations. The server operations share the runningApps map, from which an app disappears once
 * its run has ended. At quit, pending starts are cancelled before the running apps are stopped in
 * parallel.
 */
import type { AppServers } from "#host/apps/services.ts";
import type { AppToolchain } from "#host/apps/upgrades/toolchain.ts";
import { createLogger } from "#host/base/logging.ts";
import type { Subsystem } from "#host/core/subsystem.ts";
import { appRunController, appRunMachine } from "./app-run/controller.ts";
import { reconcileCloudSandboxes } from "./cloud/client.ts";
import { refreshNodeSearchPath } from "./node/search-path.ts";
import { managedPnpmMajor } from "./pnpm/managed-major.ts";
import { installFlags } from "./pnpm/install-flags.ts";
import { choosePackageManager, readPackageManagerSignals } from "./pnpm/package-manager.ts";
import { migrateAppToPnpmMajor, needsPnpmMigration } from "./pnpm/migration.ts";
import { runCommandWithBuildSelfHeal } from "./pnpm/self-heal.ts";
import { inProject } from "./processes/in-project.ts";
import { managedPnpmEnv } from "./processes/managed-tools.ts";
import { runLoggedCommand } from "./processes/run-logged-command.ts";
import { registerRunnerHandlers } from "./requests/index.ts";
import { clearAppLogs } from "./servers/app-logs.ts";
import { startAppGarbageCollection, stopAppGarbageCollection } from "./servers/idle-collection.ts";
import { runningApps } from "./servers/running-apps.ts";
import { appRuntimeService } from "./servers/runtime-service.ts";
import { stopRunningApp } from "./servers/stop.ts";
import { tellRunningApp } from "./servers/tell-running-app.ts";
import { connectTestEnvironment } from "./servers/test-environment.ts";
import type { RunnerServices } from "./services.ts";
import { ptySessionManager } from "./terminal/session-manager.ts";

const log = createLogger("process_manager");

const servers: AppServers = {
  // A copy of the keys, so that a stop, which deletes its app from the map, can't disturb a
  // caller's loop.
  runningAppIds: () => [...runningApps.keys()],
  stop: stopRunningApp,
  endTerminal: (appId) => ptySessionManager.killForApp(appId),
  fence: (appId) => appRunController.beginFence(appId),
  async forget(appId) {
    clearAppLogs(appId);
    // Terminals have separate calls for one app and for "all"; the logs and the controller take
    // either value.
    if (appId === "all") ptySessionManager.killAll();
    else ptySessionManager.killForApp(appId);
    await appRunController.dispose(appId);
  },
};

const toolchain: AppToolchain = {
  runLoggedCommand: (command) => runLoggedCommand(inProject(command)),
  runCommandWithBuildSelfHeal: (command) => runCommandWithBuildSelfHeal(inProject(command)),
  // Counts pnpm as available without a check, so the choice rests on the project's own signals.
  packageManagerOf: async (appPath) =>
    choosePackageManager({
      signal: await readPackageManagerSignals(appPath),
      pnpmAvailable: true,
    }),
  installFlags,
  managedPnpmEnv,
  managedPnpmMajor,
  needsPnpmMigration,
  migrateAppToPnpmMajor,
};

/** Development servers of apps, their package managers and terminals. */
export function createRunnerSubsystem(services: RunnerServices) {
  // Until this has run, ensureTestBranchRestored has nothing to restore with and refuses an app
  // still on its test branch.
  connectTestEnvironment(services);
  const subsystem: Subsystem = {
    machines: [appRunMachine],
    registerHandlers: () => registerRunnerHandlers(services),
    start() {
      // Not awaited, so start returns at once and a failure is only logged. A local app start
      // waits for searchPathReady itself.
      refreshNodeSearchPath().catch((error: unknown) =>
        log.error("Failed to read the user's search path:", error),
      );
      reconcileCloudSandboxes().catch((error: unknown) =>
        log.warn("Failed to reconcile cloud sandboxes on startup:", error),
      );
      startAppGarbageCollection();
    },
    cleanupSteps: [
      { name: "terminals", run: () => ptySessionManager.killAll() },
      { name: "running-apps", run: stopAllAppsOnQuit },
    ],
  };
  return { ...subsystem, servers, tellRunningApp, toolchain };
}

/** Takes no locks. What has not ended when the quit's time is up is killed as the host exits. */
async function stopAllAppsOnQuit(): Promise<void> {
  stopAppGarbageCollection();
  // The ids are read just once below, so an app that came up afterwards would be missed.
  appRuntimeService.cancelStarts("all");
  // Failures are caught per app: otherwise one sandbox that can't be destroyed would end the wait
  // while other apps are still stopping.
  await Promise.all(
    servers
      .runningAppIds()
      .map((appId) =>
        stopRunningApp(appId).catch((error: unknown) =>
          log.warn(`Failed to stop app ${appId} during quit:`, error),
        ),
      ),
  );
}
