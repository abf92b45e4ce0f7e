import { rmSync } from "node:fs";
import { join } from "node:path";
import { channelLists } from "#bridge/bridge-script/channel-lists.ts";
import * as contracts from "#bridge/contracts/index.ts";
import { connectHandlers } from "#bridge/host/handlers.ts";
import { queryInvalidationBus } from "#bridge/host/invalidation-bus.ts";
import type { UserSettings } from "#bridge/shared/settings-record.ts";
import type { InstanceLock } from "#host/desktop/instance-lock.ts";
import type { Shell } from "#host/desktop/types.ts";
import { finishStartUp } from "./after-start.ts";
import { installApplicationEvents } from "./application-events.ts";
import { buildMode } from "#host/base/build-mode.ts";
import { CrashDiagnostics } from "#host/core/crash/crash-diagnostics.ts";
import { clearCrashSentinel } from "#host/core/crash/session-files.ts";
import { flushDatabaseSoon } from "#host/core/database/flush.ts";
import { closeDatabase } from "#host/core/database/index.ts";
import { PerformanceMonitor } from "#host/core/diagnostics/performance-monitor.ts";
import { getUserDataPath } from "#host/core/folders.ts";
import { createSubsystems } from "./subsystems.ts";
import { offerLegacyImport } from "#host/core/legacy-import.ts";
import { createLogger } from "#host/base/logging.ts";
import { openData } from "./open-data.ts";
import { installProtocolHandlers } from "./protocols.ts";
import {
  readSettingsWithRemoteDefaults,
  setFirstSessionFlag,
  setSecretStore,
  tryWriteSettings,
} from "#host/core/settings/index.ts";
import { queueErrorToast } from "#host/core/settings/error-toasts.ts";
import { registerUrlHandler } from "#host/core/url-handler/index.ts";
import { findDeepLinkArgument } from "#host/core/shutdown.ts";
import { connectTelemetry } from "#bridge/host/telemetry.ts";
import { createApplicationWindows } from "./application-windows.ts";
import { watchDisk } from "./watch-disk.ts";

const logger = createLogger("main");

/** What a window's page may ask, send and receive. */
export const channels = channelLists({
  ...contracts,
  requestTables: { ...contracts.requestTables, ...contracts.unkeyedRequestTables },
  eventTables: { ...contracts.eventTables, ...contracts.unkeyedEventTables },
});

/** Runs once, while the browser still starts: data first, then the first window. */
export async function onReady(
  shell: Shell,
  { launches, lock }: { launches: string[][]; lock: InstanceLock | undefined },
): Promise<void> {
  setSecretStore(shell.secrets);
  const subsystems = createSubsystems(() => shell);
  subsystems.registerHandlers();
  const crash = new CrashDiagnostics({
    crashDumps: shell.crashDumps,
    mainWindow: () => windows.product.mainWindow,
  });
  const windows = createApplicationWindows(shell, crash, subsystems.accountLinks);
  const monitor = new PerformanceMonitor({
    processes: () => shell.processes(),
    activity: subsystems.activity,
  });
  connectTelemetry(() => shell.windows());
  connectHandlers(shell.ipc);
  installApplicationEvents({
    shell,
    lock,
    windows,
    cleanupSteps: subsystems.cleanupSteps,
    clearCrashSentinel,
    onWillQuit: () => {
      monitor.stopPerformanceMonitor();
      subsystems.dispose();
    },
    isBackgroundHostActive: subsystems.background.isActive,
  });

  void registerUrlHandler(getUserDataPath());
  const isQuitting = () => windows.product.isAppQuitting;
  await offerLegacyImport(shell.dialogs, { isQuitting });
  if (isQuitting()) return;
  if (!(await openData(shell.dialogs))) {
    shell.quit();
    return;
  }
  // Closing writes the write-ahead log back, so that the one file holds everything.
  shell.on("quit", closeDatabase);
  queryInvalidationBus.onChange = flushDatabaseSoon;

  const settings = await readSettingsWithRemoteDefaults();
  await shell.started();
  // A second launch, made while this one started, asks for a window.
  const isHidden = launches.every(subsystems.background.isHiddenLaunch);
  // The subsystems start while the window's process does. Its page loads after them.
  if (!isHidden && !isQuitting()) await shell.prepareWindow();
  // What starts after the quit's clean-up is never stopped, and a session lock reads as a crash.
  if (isQuitting()) return;
  reportLostSecrets(shell);
  // Ahead of the subsystems: a mission that goes on at once writes its chat into the session lock.
  crash.startRun();
  await subsystems.start(settings);
  if (isQuitting()) return;
  monitor.startPerformanceMonitor();
  watchDisk(shell);
  installProtocolHandlers(shell);
  await onFirstRunMaybe(settings);
  forgetLegacyWindowSessions();
  if (isHidden) await windows.product.skipInitial();
  else await windows.product.openInitial();
  if (isQuitting()) return;
  subsystems.resumeWork();
  subsystems.background.start(() => {
    windows.product
      .openOrFocus()
      .catch((error: unknown) => logger.error("Failed to open a window:", error));
  });
  for (const launch of launches) {
    const link = findDeepLinkArgument(launch);
    if (link) windows.deepLinks.handle(link);
  }
  finishStartUp(shell, settings);
}

/** Reading the settings has used the keys, if any secret depends on them. */
function reportLostSecrets({ secrets }: Shell): void {
  const message = secrets.problem();
  if (message !== null) queueErrorToast({ message });
}

/** The first run ever is remembered, so that the windows can welcome a new user. */
export async function onFirstRunMaybe(settings: UserSettings): Promise<void> {
  const isFirstRun = settings.hasRunBefore === false;
  setFirstSessionFlag(isFirstRun);
  if (isFirstRun) tryWriteSettings({ hasRunBefore: true }, "marking first run complete");
  if (buildMode() === "test") tryWriteSettings({ isTestMode: true }, "marking test mode");
}

function forgetLegacyWindowSessions(): void {
  try {
    for (const name of ["window-sessions.json", "window-sessions.json.tmp"])
      rmSync(join(getUserDataPath(), name), { force: true });
  } catch (error) {
    logger.error(
      "Failed to clear legacy window sessions; continuing with one fresh window:",
      error,
    );
  }
}
