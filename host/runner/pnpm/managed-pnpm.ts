/*
 * Installs a pnpm of the host's own with npm, in a folder apart from the user's tools. Two
 * variables of the module carry the state: the promise of the running install, which later callers
 * join, and whether a background install has failed. The background path looks at both before it
 * begins, while a direct call of `installManagedPnpmOnce` goes ahead after a failure too. Once npm
 * is done, a remembered pnpm is forgotten before the new one is asked for its version.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { testVariable } from "#host/base/build-mode.ts";
import { createLogger } from "#host/base/logging.ts";
import {
  applyManagedPnpmPath,
  managedPnpmDir,
  managedPnpmEntryScript,
  managedPnpmEnv,
} from "../processes/managed-tools.ts";
import { runCommandForOutput } from "../processes/run-command-for-output.ts";
import { clearPathSanitizeCache } from "../processes/sanitize-path.ts";
import { newestMajor } from "./managed-major.ts";
import { forgetFoundPnpm, minimumPnpmVersion } from "./probes.ts";
import { isVersionAtLeast } from "#bridge/shared/version.ts";

const log = createLogger("node_handlers");

let runningInstall: Promise<string> | null = null;
let hasInstallFailed = false;

/** pnpm 11 crashes on an older Node.js. */
export function pnpmPackageFor(nodeVersion: string): string {
  // Node.js 22.12.0 gets pnpm@10, and 22.13.0 already gets `newestMajor`.
  return `pnpm@${isVersionAtLeast(nodeVersion, "22.13.0") ? newestMajor : 10}`;
}

/** Starts the install or joins the running one, and resolves the installed version. */
export function installManagedPnpmOnce(): Promise<string> {
  // Nothing is awaited between the test and the assignment, so two calls can't both start npm in
  // the same folder. A failed install is cleared as well, and the next call tries again.
  runningInstall ??= installManagedPnpm().finally(() => (runningInstall = null));
  return runningInstall;
}

/** Without this wait, the first app would be installed with npm and stay with it for good. */
export async function waitForManagedPnpmInstall(): Promise<void> {
  await runningInstall?.catch(() => {});
}

async function installManagedPnpm(): Promise<string> {
  const cwd = managedPnpmDir();
  await mkdir(cwd, { recursive: true });
  // Anew each time: a full disk may have left half of it, with which npm installs nothing.
  const manifest = { name: "velkrin-studio-managed-pnpm", private: true };
  await writeFile(join(cwd, "package.json"), `${JSON.stringify(manifest, null, 2)}\n`);
  const run = async (command: string, ...args: string[]) =>
    (await runCommandForOutput(command, args, { cwd, env: managedPnpmEnv() })).stdout.trim();

  const pnpm = pnpmPackageFor(await run("node", "--version"));
  // Given on the command line, `--bin-links` wins over an npm setting of the user's that would
  // leave out `node_modules/.bin`.
  await run("npm", "install", "--force", "--bin-links=true", pnpm);
  clearPathSanitizeCache();
  applyManagedPnpmPath();
  // A good pnpm found earlier would otherwise go on being reported in place of this one.
  forgetFoundPnpm();
  // Run by its script, so that this pnpm answers and not another on the search path.
  const version = await run("node", managedPnpmEntryScript(), "--version");
  if (!version) throw new Error("pnpm installed, but its version could not be verified");
  hasInstallFailed = false;
  return version;
}

export function ensureManagedPnpmInBackground(existingVersion: string | undefined): void {
  const reasonToSkip = reasonToSkipInstall();
  if (reasonToSkip) {
    log.info(reasonToSkip);
    return;
  }
  const lack = existingVersion
    ? `Existing pnpm ${existingVersion} is older than ${minimumPnpmVersion}`
    : "pnpm not found";
  log.info(`${lack}; installing the managed pnpm in the background.`);
  // The caller does not wait, so a failure has to end here; otherwise it would be an unhandled
  // rejection.
  installManagedPnpmOnce().then(
    (version) => log.info(`Installed the managed pnpm ${version}.`),
    (error: unknown) => {
      hasInstallFailed = true;
      log.warn("Failed to implicitly install managed pnpm:", error);
    },
  );
}

function reasonToSkipInstall(): string | null {
  const skipping = "Skipping implicit managed pnpm install";
  if (testVariable("VELKRIN_STUDIO_SKIP_MANAGED_PNPM_INSTALL") === "true")
    return `${skipping} (VELKRIN_STUDIO_SKIP_MANAGED_PNPM_INSTALL).`;
  if (runningInstall) return "An install of the managed pnpm is already in progress.";
  return hasInstallFailed ? `${skipping} because it already failed this session.` : null;
}

/** With another Node.js, the install that has failed may work. */
export function forgetManagedPnpmFailure(): void {
  hasInstallFailed = false;
}
