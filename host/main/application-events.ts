import type { InstanceLock } from "#host/desktop/instance-lock.ts";
import type { Shell } from "#host/desktop/types.ts";
import { createLogger } from "#host/base/logging.ts";
import {
  type CleanupStep,
  createQuitCleanupHandler,
  findDeepLinkArgument,
  quitRelaunchRequest,
  runCleanupSteps,
} from "#host/core/shutdown.ts";
import { sendTelemetryEvent } from "#bridge/host/telemetry.ts";
import type { ApplicationWindows } from "./application-windows.ts";

const logger = createLogger("main");

export interface ApplicationEventsOptions {
  shell: Shell;
  lock: InstanceLock | undefined;
  windows: ApplicationWindows;
  /** End at the same time while the quit is held. */
  cleanupSteps: readonly CleanupStep[];
  clearCrashSentinel(): void;
  /** Runs when nothing can stop the quit any more. */
  onWillQuit(): void;
  /** True while the tray keeps the application running without a window. */
  isBackgroundHostActive(): boolean;
}

/** Handles what the operating system and the user do with the application as a whole. */
export function installApplicationEvents(options: ApplicationEventsOptions): void {
  const { shell, lock, cleanupSteps } = options;
  const { product, deepLinks, log } = options.windows;

  const requestRelaunch = (deepLinkUrl?: string) => {
    if (!quitRelaunchRequest.request({ ...(deepLinkUrl && { deepLinkUrl }) })) return;
    logger.info("Reopen requested during shutdown; relaunching after cleanup");
    log("relaunch:requested", { hasDeepLink: deepLinkUrl !== undefined });
  };
  const reopen = (link?: string) => {
    if (product.isAppQuitting) {
      requestRelaunch(link);
      return;
    }
    product
      .openOrFocus()
      .catch((error: unknown) => logger.error("Failed to open a window:", error));
    if (link) deepLinks.handle(link);
  };

  lock?.on("second-instance", (args) => reopen(findDeepLinkArgument(args)));
  shell.on("child-process-gone", ({ type, reason, exitCode }) => {
    if (product.isAppQuitting || reason === "killed") return;
    logger.error("Utility process gone:", type, reason, `exitCode=${exitCode}`);
    sendTelemetryEvent("utility_process:crash_detected", {
      error: true,
      reason,
      exit_code: exitCode,
      service_name: type,
      process_name: type,
    });
  });
  shell.on("window-all-closed", () => {
    // On macOS too: the browser owns the icon in the Dock, and tells nobody when it is clicked.
    const shouldQuit = product.isAppQuitting || !options.isBackgroundHostActive();
    log("app:window-all-closed", { shouldQuit });
    if (shouldQuit) shell.quit();
  });

  const holdForCleanup = createQuitCleanupHandler({
    cleanup: () => runCleanupSteps(cleanupSteps, log),
    quit: () => {
      log("app:quit-resume");
      log("app:quit-reentered");
      shell.quit();
    },
  });
  shell.on("before-quit", (event) => {
    log("app:before-quit", { defaultPreventedBeforeHandler: event.defaultPrevented });
    product.isAppQuitting = true;
    options.clearCrashSentinel();
    holdForCleanup(event);
    log("app:before-quit-handler-complete", {
      defaultPreventedAfterHandler: event.defaultPrevented,
    });
  });
  shell.on("will-quit", () => {
    log("app:will-quit");
    logger.info("App is quitting");
    options.onWillQuit();
  });
  shell.on("quit", (exitCode) => {
    log("app:quit", { exitCode });
    // Decided last of all: until the exit, a second launch is still handed to this process.
    const args = quitRelaunchRequest.takeArguments(process.argv.slice(2));
    if (!args) return;
    log("app:relaunch", { argumentCount: args.length });
    shell.relaunch(args);
  });
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const)
    process.on(signal, () => shell.quit());
}
