/*
 * Does the startup work that the first window need not wait for. Logging and the update feed start
 * at once, while everything that may run programs waits until the first page is idle. That later
 * part runs in the background and reports nothing to its caller.
 */
import { join } from "node:path";
import type { UserSettings } from "#bridge/shared/settings-record.ts";
import type { Shell } from "#host/desktop/types.ts";
import { gitAddSafeDirectory } from "#host/git/repo-config.ts";
import { getAppsFolder } from "#host/core/folders.ts";
import { createLogger } from "#host/base/logging.ts";
import { applicationVersion } from "#host/core/project-files.ts";
import { logStartupExecutablePaths, reportRuntimeSource } from "#host/core/runtime-report.ts";
import { UpdateCheck } from "#host/core/update-check.ts";
import { startUpdateFeed } from "#host/core/update-feed.ts";
import { upgradeManagedNodeInBackground } from "#host/runner/node/install.ts";
import { getManagedNodeVersion } from "#host/runner/node/installation.ts";
import { searchPathReady } from "#host/runner/node/search-path.ts";
import { findPnpm } from "#host/runner/pnpm/probes.ts";

const logger = createLogger("main");

/** What can wait until the first window is there. */
export function finishStartUp(
  shell: Pick<Shell, "crashDumps" | "on" | "session" | "windows">,
  settings: UserSettings,
): void {
  logger.info("Crash dumps directory:", shell.crashDumps);
  // The feed starts right here; what the call returns becomes the listener for the quit.
  shell.on("will-quit", startUpdateFeed(settings, new UpdateCheck(applicationVersion)));
  const page = shell.windows()[0]?.page;
  // Without a page there is no idle event to wait for, so the programs run straight away.
  if (!page) {
    void runFirstPrograms(shell, settings);
    return;
  }
  // Starting a program blocks the host, which the first screen needs.
  const stopWaiting = page.on("idle", () => {
    // Stops listening first, so a page that becomes idle again does not start the programs twice.
    stopWaiting();
    void runFirstPrograms(shell, settings);
  });
}

async function runFirstPrograms(
  { session }: Pick<Shell, "session">,
  settings: UserSettings,
): Promise<void> {
  void gitAddSafeDirectory(join(getAppsFolder(), "*"));
  reportRuntimeSource(settings, await getManagedNodeVersion());
  await searchPathReady();
  const { nodeRuntimePreference, customNodePath } = settings;
  // A custom path rules out the upgrade even when the managed runtime is preferred.
  if (nodeRuntimePreference === "managed" && !customNodePath)
    void upgradeManagedNodeInBackground(session);
  // pnpm too, so that the first app to be opened does not wait for it.
  await Promise.all([logStartupExecutablePaths(), findPnpm()]);
}
