/*
 * Prepares an app for Playwright tests in a fixed order: the package, the configuration, the
 * browser, then the small edits to project files. Each step first looks at what is there, so a
 * second call has little to do. Both downloads go through one helper, which turns a cancelled or
 * failed command into a thrown error and so ends the preparation there. The printed output travels
 * in that error's `cause`, where the retries around the package manager read it.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { installation } from "#host/apps/changes/record.ts";
import { runNpmWithPeers } from "#host/base/npm-peers.ts";
import { runOnOwnStore } from "#host/base/pnpm-store.ts";
import { readProjectText } from "#host/base/project-folder.ts";
import { buildAddPackagesCommand, pnpmSafeFlags } from "#host/runner/pnpm/commands.ts";
import { installFlags } from "#host/runner/pnpm/install-flags.ts";
import {
  choosePackageManager,
  readPackageManagerSignals,
} from "#host/runner/pnpm/package-manager.ts";
import { inProject } from "#host/runner/processes/in-project.ts";
import { managedPnpmEnv } from "#host/runner/processes/managed-tools.ts";
import type { CommandLine } from "#host/runner/processes/spawn-command.ts";
import { findPlaywright, isBrowserDownloaded, writeBrowserMarker } from "./browser-marker.ts";
import { ensurePlaywrightConfig, type KnownServer, standardConfigFiles } from "./config-file.ts";
import { buildConfigs, keepTestsFromBuild } from "./own-build.ts";
import {
  configFileName,
  ensurePlaywrightGitignore,
  ensurePlaywrightTestScript,
} from "./project-files.ts";
import { runStreamingCommand } from "./streaming-command.ts";
import { detectSystemBrowserChannel } from "./system-browser.ts";

/**
 * In milliseconds, so the package gets 300,000 and the browser 600,000.
 */
const minute = 60_000;

interface Bootstrap {
  appPath: string;
  server?: KnownServer;
  signal?: AbortSignal;
  onOutput(chunk: string): void;
}

/** The `command` of a change that prepares an app. */
export const preparation = {
  writes: [
    ...installation.writes,
    ".gitignore",
    configFileName,
    ...Object.values(standardConfigFiles),
    ...buildConfigs,
  ],
};

/**
 * Gives an app Playwright, our configuration and a browser. In a prepared app it only reads a few
 * files. `installed` tells whether it had to fetch anything.
 */
export async function ensurePlaywrightReady(bootstrap: Bootstrap): Promise<{ installed: boolean }> {
  const { appPath, server, onOutput } = bootstrap;
  // Checked before anything is written or fetched, so an app that is refused stays as it was.
  if (has(appPath, ".pnp.cjs") || has(appPath, ".pnp.js")) {
    throw new VelkrinStudioError(
      "This app uses Yarn Plug'n'Play, which isn't supported for tests yet. Set `nodeLinker: node-modules` in .yarnrc.yml, reinstall dependencies, and try again.",
      ErrorKind.Precondition,
    );
  }

  // After an undo the package is still there, and the project no longer asks for it.
  const manifest = await readProjectText(appPath, "package.json");
  // This searches the text, so any section may name the package. Without a package.json there is
  // nothing to ask, and only the search for the installed package decides.
  const isWanted = manifest === null || manifest.includes('"@playwright/test"');
  const needsPackage = !isWanted || !(await findPlaywright(appPath));
  if (needsPackage) {
    onOutput("Installing @playwright/test...\n");
    const signal = await readPackageManagerSignals(appPath);
    const manager = choosePackageManager({ signal, pnpmAvailable: true });
    const { command, args } = buildAddPackagesCommand(["@playwright/test"], manager, { dev: true });
    const ownFlags = await installFlags(appPath, manager);
    // The app's own flags come last in every command, in the plain `install` as well as in the
    // `add`.
    const run = (words: string[]) =>
      fetchWith(
        bootstrap,
        { command, args: [...words, ...ownFlags] },
        5 * minute,
        "install @playwright/test",
      );
    // The outer helper supplies flags for the `add`, and the inner one has a plain `install` at
    // hand for when pnpm refuses the store of the present packages. The run is then `add`,
    // `install`, `add`. Both look for the reason in the text that `outputOf` takes from the error.
    await runNpmWithPeers(
      (flags) =>
        runOnOwnStore(
          () => run([...args, ...flags]),
          () => run([...pnpmSafeFlags, "install"]),
          outputOf,
        ),
      outputOf,
    );
  }

  const channel = detectSystemBrowserChannel();
  const config = await ensurePlaywrightConfig(appPath, channel, onOutput, server);
  // Has to follow the configuration, which tells whether the tests use an installed browser. If
  // they do, Chromium isn't fetched, whether or not there is a marker.
  const needsBrowser = !config.usesChannel && !(await isBrowserDownloaded(appPath));
  if (needsBrowser) {
    onOutput("\nDownloading the Chromium test browser...\n");
    const command = playwrightCommand(["install", "chromium"]);
    await fetchWith(bootstrap, command, 10 * minute, "download the test browser");
    // A download that fails or is cancelled throws before this, so it leaves no marker behind.
    await writeBrowserMarker(appPath);
  }

  // These run even when nothing was fetched, since an undo or a checkout can take the lines away
  // while the packages stay.
  await ensurePlaywrightGitignore(appPath);
  await ensurePlaywrightTestScript(appPath);
  await keepTestsFromBuild(appPath);
  // Edits to the configuration or the project files alone don't count.
  return { installed: needsPackage || needsBrowser };
}

/** npm's own notices are turned off: it warns of each of pnpm's settings in the environment. */
export function playwrightCommand(args: string[]): CommandLine {
  const quiet = ["--loglevel=error", "--update-notifier=false"];
  return { command: "npx", args: [...quiet, "playwright", ...args] };
}

const has = (appPath: string, file: string) => existsSync(join(appPath, file));

const outputOf = (error: unknown) => (error instanceof Error ? String(error.cause) : "");

/** Throws what the command has printed as the `cause`. */
async function fetchWith(
  { appPath, signal, onOutput }: Bootstrap,
  command: CommandLine,
  timeoutMs: number,
  task: string,
): Promise<void> {
  // The managed environment is passed here for npx as well as for the package manager.
  const { aborted, code, stdout, stderr } = await runStreamingCommand({
    ...inProject({ ...command, cwd: appPath }),
    env: managedPnpmEnv(),
    signal,
    onOutput,
    timeoutMs,
  });
  // Comes before the exit code, because a command that was stopped may also have a code other than
  // 0 and would then be blamed on the connection.
  if (aborted) throw new VelkrinStudioError("Test setup cancelled.", ErrorKind.Precondition);
  // A command ended by a signal has the code null and counts as failed. One that ran out of time
  // arrives with 124 in place of null or 0, so it ends here too.
  if (code !== 0) {
    const message = `Couldn't ${task}. Check your connection and try again.`;
    throw new VelkrinStudioError(message, ErrorKind.External, { cause: stdout + stderr });
  }
}
