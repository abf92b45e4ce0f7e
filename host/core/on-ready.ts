/*
 * Brings the application up once the desktop is there, in a fixed order. It first ties the secret
 * store, request handlers, windows and quit hooks to one `Shell`, then sets up backups and opens
 * the database, and only after that starts monitoring and opens the initial window. A database
 * that can't be opened ends the sequence early with a dialog and a quit. A failed backup set-up or
 * default project is logged, and the start goes on.
 */
import { rmSync } from "node:fs";
import { join } from "node:path";
import { channelLists } from "#bridge/bridge-script/channel-lists.ts";
import * as contracts from "#bridge/contracts/index.ts";
import { connectHandlers } from "#bridge/host/handlers.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import type { UserSettings } from "#bridge/shared/settings-record.ts";
import type { InstanceLock } from "#host/desktop/instance-lock.ts";
import { ensureDefaultChatProject } from "#host/apps/default-chat-project.ts";
import { recoverProjectFolders } from "#host/apps/folders/recover.ts";
import { pruneMediaManifest } from "#host/apps/files/media-manifest.ts";
import { resolveAppDirectory } from "#host/apps/names.ts";
import type { Shell } from "#host/desktop/types.ts";
import { mainActorHost } from "#host/machines/main-actor-host.ts";
import { finishStartUp } from "./after-start.ts";
import { installApplicationEvents } from "./application-events.ts";
import { BackupManager } from "./backups.ts";
import { buildMode } from "./build-mode.ts";
import { CrashDiagnostics } from "./crash/crash-diagnostics.ts";
import { clearCrashSentinel } from "./crash/session-files.ts";
import { getDatabasePath, initializeDatabase } from "./database/index.ts";
import { PerformanceMonitor } from "./diagnostics/performance-monitor.ts";
import { getUserDataPath } from "./folders.ts";
import { registerAllIpcHandlers } from "./handler-registration.ts";
import { offerLegacyImport } from "./legacy-import.ts";
import { createLogger } from "./logging.ts";
import { scrubGitRemoteTokens } from "./maintenance/git-remotes.ts";
import { cleanupOldMedia } from "./maintenance/old-media.ts";
import { applicationVersion } from "./project-files.ts";
import { installProtocolHandlers } from "./protocols/index.ts";
import {
  getSettingsPath,
  readSettingsWithRemoteDefaults,
  setFirstSessionFlag,
  setSecretStore,
  tryWriteSettings,
} from "./settings/index.ts";
import { SystemSpeech } from "./speech.ts";
import { registerLinuxProtocolHandler } from "./url-handler-registration.ts";
import { findDeepLinkArgument } from "./shutdown.ts";
import { connectTelemetry } from "./telemetry.ts";
import { createApplicationWindows } from "./windows/application-windows.ts";

const logger = createLogger("main");

/** What a window's page may ask, send and hear. */
export const channels = channelLists({
  ...contracts,
  requestTables: { ...contracts.requestTables, ...contracts.unkeyedRequestTables },
  eventTables: { ...contracts.eventTables, ...contracts.unkeyedEventTables },
});

/** Runs once, when the desktop is there: data first, then the first window. */
export async function onReady(
  shell: Shell,
  { launches, lock }: { launches: string[][]; lock: InstanceLock | undefined },
): Promise<void> {
  // One instance serves both the request handlers and `onWillQuit`, which disposes of it.
  const speech = new SystemSpeech();
  // Comes before the handlers are registered and before the settings are read below, so that both
  // find the secret store in place.
  setSecretStore(shell.secrets);
  registerAllIpcHandlers({ speech, shell: () => shell });
  const crash = new CrashDiagnostics({
    crashDumps: shell.crashDumps,
    // `windows` is declared only after this object, as it needs `crash` itself. The arrow puts off
    // the read; calling it before `windows` is assigned would throw a ReferenceError.
    mainWindow: () => windows.product.mainWindow,
  });
  const windows = createApplicationWindows(shell, crash);
  const monitor = new PerformanceMonitor({
    processes: () => shell.processes(),
    activity: () => ({
      activeStreams: 0,
      runningApps: 0,
      extractCodebase: false,
      tsUtilityProcess: null,
    }),
  });
  // A function rather than a list, because the initial window opens only further down.
  connectTelemetry(() => shell.windows());
  connectHandlers(shell.ipc);
  installApplicationEvents({
    shell,
    lock,
    windows,
    cleanupSteps: [{ name: "remote-machine-host", run: () => mainActorHost.dispose() }],
    clearCrashSentinel,
    onWillQuit: () => {
      monitor.stopPerformanceMonitor();
      speech.dispose();
    },
    isBackgroundHostActive: () => false,
  });

  void registerLinuxProtocolHandler(getUserDataPath());
  await offerLegacyImport(shell.dialogs);
  await new BackupManager({
    settingsFile: getSettingsPath(),
    dbFile: getDatabasePath(),
    version: applicationVersion,
  })
    .initialize()
    .catch((error: unknown) => logger.error("Error initializing backup manager", error));
  // The backup manager has finished or failed by now, since it is awaited before the database is
  // touched. On false the quit is already requested, so no clean-up starts and no window opens.
  if (!(await openData(shell))) return;
  try {
    ensureDefaultChatProject();
  } catch (error) {
    // The start goes on without the default project; only a database that fails to open stops it.
    logger.error("Failed to ensure default chat project", error);
  }
  // These take their time and fail quietly.
  void recoverProjectFolders();
  void cleanupOldMedia({ resolveAppDirectory, pruneMediaManifest });
  void scrubGitRemoteTokens({ resolveAppDirectory });

  // Read once, after the database is open; the same object decides on the first run and goes on to
  // `finishStartUp`.
  const settings = await readSettingsWithRemoteDefaults();
  crash.startRun();
  monitor.startPerformanceMonitor();
  // Installed before `openInitial`, so that the first page can already load through these
  // protocols.
  installProtocolHandlers(shell);
  await onFirstRunMaybe(settings);
  forgetLegacyWindowSessions();
  await windows.product.openInitial();
  // The launches were collected before a window existed, so their links are handled only once the
  // initial one is open. A launch without a deep link among its arguments is passed over.
  for (const launch of launches) {
    const link = findDeepLinkArgument(launch);
    if (link) windows.deepLinks.handle(link);
  }
  finishStartUp(shell, settings);
}

/**
 * Turns a failure into false instead of throwing, so that `onReady` can simply return. The dialog
 * is awaited before the quit, which gives the user the time to read the reason.
 */
async function openData(shell: Shell): Promise<boolean> {
  try {
    initializeDatabase();
    return true;
  } catch (error) {
    logger.error("Failed to initialize database", error);
    await shell.dialogs.error(
      "Database Migration Failed",
      `Morvint Studio could not initialize its local database. ${errorMessage(error)}`,
    );
    shell.quit();
    return false;
  }
}

/** The first run ever is remembered, so that the windows can welcome a new user. */
export async function onFirstRunMaybe(settings: UserSettings): Promise<void> {
  // Only an explicit false counts: with `hasRunBefore` undefined or true this is no first run, and
  // nothing is written for it.
  const isFirstRun = settings.hasRunBefore === false;
  // Set in both cases and before the windows open, so they find the flag decided.
  setFirstSessionFlag(isFirstRun);
  if (isFirstRun) tryWriteSettings({ hasRunBefore: true }, "marking first run complete");
  if (buildMode() === "test") tryWriteSettings({ isTestMode: true }, "marking test mode");
}

/**
 * Removes the session file and its temporary twin before the initial window opens. With `force`,
 * files that aren't there are no error; other failures are logged and don't stop the start.
 */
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
