import { testVariable } from "#host/base/build-mode.ts";
import { userEnvironment } from "#host/base/user-environment.ts";
import { getUserDataPath } from "#host/core/user-data.ts";
import { managedPnpmDir, managedPnpmEnv } from "../processes/managed-tools.ts";
import { type CommandRunner, runCommandForOutput } from "../processes/run-command-for-output.ts";
import { askForVersion } from "./ask-for-version.ts";
import { firewallPackage } from "./commands.ts";
import { isVersionAtLeast } from "#bridge/shared/version.ts";

/** The first pnpm that understands `minimumReleaseAge`. */
export const minimumPnpmVersion = "10.16.0";

const timeoutMs = 30_000;

export interface PnpmProbe {
  available: boolean;
  minimumReleaseAgeSupported: boolean;
  version?: string;
  warningMessage?: string;
}

/** Finds out which pnpm would run. Never throws. */
export async function probePnpm(run: CommandRunner = runCommandForOutput): Promise<PnpmProbe> {
  const warningMessage = `Install pnpm ${minimumPnpmVersion} or newer for the strongest protection`;
  try {
    const version =
      testVariable("VELKRIN_STUDIO_TEST_PNPM_VERSION") ??
      (await askForVersion(managedPnpmDir(), { env: managedPnpmEnv(), timeoutMs }, run));
    return isVersionAtLeast(version, minimumPnpmVersion)
      ? { available: true, minimumReleaseAgeSupported: true, version }
      : { available: true, minimumReleaseAgeSupported: false, version, warningMessage };
  } catch {
    return { available: false, minimumReleaseAgeSupported: false, warningMessage };
  }
}

/** A probe that still runs, or one that has found a good pnpm. */
let knownPnpm: Promise<PnpmProbe> | null = null;

/** Like `probePnpm`, but a good one is remembered: asking it costs a start half a second. */
export async function findPnpm(): Promise<PnpmProbe> {
  const pending = (knownPnpm ??= probePnpm());
  const probe = await pending;
  if (!probe.minimumReleaseAgeSupported && knownPnpm === pending) knownPnpm = null;
  return probe;
}

/** For when another Node.js or pnpm may be on the search path. */
export function forgetFoundPnpm(): void {
  knownPnpm = null;
}

/** Empty where npm does not answer. */
export async function findNpmVersion(run: CommandRunner = runCommandForOutput): Promise<string> {
  const options = { cwd: getUserDataPath(), env: userEnvironment(), timeoutMs };
  const answer = await run("npm", ["--version"], options).catch(() => null);
  return /^\d+\.\d+\.\d+/m.exec(answer?.stdout ?? "")?.[0] ?? "";
}

/** Fetches the npm firewall if need be. With a warning, the caller installs without it. */
export async function probeSocketFirewall(
  run: CommandRunner = runCommandForOutput,
): Promise<{ available: boolean; warningMessage?: string }> {
  try {
    const options = { cwd: getUserDataPath(), env: managedPnpmEnv(), timeoutMs };
    await run("npx", ["--prefer-offline", "--yes", firewallPackage, "--help"], options);
    return { available: true };
  } catch {
    return {
      available: false,
      warningMessage:
        "the npm firewall could not be installed. Warning: can not check if npm packages are safe",
    };
  }
}
