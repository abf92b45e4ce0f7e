import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import { parseEnv } from "node:util";
import type { ChannelLists } from "#bridge/bridge-script/channel-lists.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { showErrorWithoutBrowser } from "#host/desktop/dialogs.ts";
import { type InstanceLock, lockInstance } from "#host/desktop/instance-lock.ts";
import { relaunchAfterExit } from "#host/desktop/relaunch.ts";
import { startShell } from "#host/desktop/shell.ts";
import type { Shell } from "#host/desktop/types.ts";
import { buildMode } from "#host/base/build-mode.ts";
import { closeLogFile, createLogger, openLogFile } from "#host/base/logging.ts";
import { leavesConsole } from "#host/base/own-command.ts";
import { dropPlacesInProjects } from "#host/base/search-path.ts";
import { decodeText } from "#host/base/text-encoding.ts";
import { addHostVariable } from "#host/base/user-environment.ts";
import { applicationFolder, applicationIcon } from "#host/core/project-files.ts";
import { finishReset, isResetUnfinished } from "#host/core/reset-user-data.ts";
import { createUserData, platformAppDataFolder, setShellUserData } from "#host/core/user-data.ts";

// The browser takes longest to start. So this file imports what that needs and nothing else; the
// rest of the application is loaded, and the data opened, meanwhile.

const logger = createLogger("main");

/**
 * Runs the application until it quits. A second start hands its link to the first one and ends.
 */
export async function startHost(args: string[]): Promise<void> {
  if (args.includes(leavesConsole)) {
    relaunchAfterExit(args.filter((argument) => argument !== leavesConsole));
    process.exit();
  }
  let lock: InstanceLock | null | undefined;
  try {
    const userData = openUserData();
    recordUncaughtErrors();
    loadEnvFile();
    dropPlacesInProjects(process.env);
    if (buildMode() !== "test") lock = await lockInstance(userData, args);
    if (lock === null) return;
    if (isResetUnfinished(userData)) {
      // Some systems remove no file that is open.
      closeLogFile();
      finishReset(userData);
      openLogFile(logFileIn(userData));
    }
    // Whoever starts the application again before it is ready may bring a link, too.
    const launches = [args];
    const stopWaiting = lock?.on("second-instance", (later) => launches.push(later));
    const application = loadApplication();
    const channels = application.then((loaded) => loaded.channels);
    const [shell, { onReady }] = await Promise.all([startDesktop(userData, channels), application]);
    stopWaiting?.();
    await onReady(shell, { launches, lock });
  } catch (error) {
    logger.error("Morvint Studio could not start:", error);
    // Whoever tries again while the message is open should not be handed over to this process.
    lock?.release();
    await showErrorWithoutBrowser("Morvint Studio could not start", errorMessage(error));
    process.exit(1);
  }
}

async function loadApplication() {
  // Loading keeps this process busy, so the browser's is started first.
  await setImmediate();
  return await import("./on-ready.ts");
}

function openUserData(): string {
  // A test build keeps secrets readable, so it never opens the real data.
  const name = buildMode() === "test" ? "morvint-studio-test" : "morvint-studio";
  setShellUserData(join(platformAppDataFolder(), name));
  const userData = createUserData();
  openLogFile(logFileIn(userData));
  return userData;
}

const logFileIn = (userData: string) => join(userData, "logs", "main.log");

/** A file holds addresses and keys. The mode, and programs to run, are chosen in the shell alone. */
const notFromEnvFile =
  /^((NODE|LD|DYLD|GIT)_\w+|PATH|SHELL|E2E_TEST_BUILD|VITEST|LOCAL_GIT_DIRECTORY|MORVINT_(BROWSER|PAGE_SERVER|COMPONENT_TAGGER)|VELKRIN_STUDIO_AGENT_RUNTIME\w*)$/i;

/** Reads the application's own `.env`, never one in the folder where somebody starts it. */
function loadEnvFile(): void {
  const path = join(applicationFolder, ".env");
  if (!existsSync(path)) return;
  const text = decodeText(readFileSync(path))?.text ?? "";
  for (const [name, value] of Object.entries(parseEnv(text)))
    if (!notFromEnvFile.test(name)) addHostVariable(name, value);
}

function recordUncaughtErrors(): void {
  process.on("uncaughtException", (error) => logger.error("Uncaught error:", error));
  process.on("unhandledRejection", (error) => logger.error("Unhandled rejection:", error));
}

function startDesktop(userData: string, channels: Promise<ChannelLists>): Promise<Shell> {
  const scripts = join(applicationFolder, "dist", "bridge");
  const readScript = (name: string) => readFileSync(join(scripts, `${name}.js`), "utf8");
  const { MORVINT_PAGE_SERVER: pageServer, MORVINT_BROWSER: browserPath } = process.env;
  return startShell({
    name: "Morvint Studio",
    userData,
    crashDumps: join(userData, "Crashpad"),
    pageDir: join(applicationFolder, "dist", "ui"),
    entry: "index.html",
    icon: applicationIcon,
    openToTests: buildMode() === "test",
    bridge: {
      scripts: { isolated: readScript("isolated"), main: readScript("main") },
      channels,
    },
    readViewScripts: () => ({
      viewPage: readScript("viewPage"),
      viewActions: readScript("viewActions"),
      viewWindow: readScript("viewWindow"),
    }),
    async readAppDataMove() {
      const { previewOrigins } = await import("./preview-origins.ts");
      return { script: readScript("moveAppData"), origins: previewOrigins() };
    },
    ...(pageServer && { pageServer: new URL(pageServer) }),
    ...(browserPath && { browserPath }),
  });
}
