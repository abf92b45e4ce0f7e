import { shouldWarnPnpmMinimumReleaseAge } from "#bridge/shared/settings-record.ts";
import { type AppFrameworkType, detectAppFramework } from "#host/apps/framework.ts";
import { createLogger } from "#host/base/logging.ts";
import { ignorePeersFlag } from "#host/base/npm-peers.ts";
import { readSettings } from "#host/core/settings/index.ts";
import { workerFile } from "#host/core/worker-files.ts";
import { fitsNpmLock } from "../dependencies/npm-lock.ts";
import { findBuildsToRun } from "../pnpm/build-policy.ts";
import { classicYarnInTurn, pnpmInstallAndBuildCommand, pnpmRunCommand } from "../pnpm/commands.ts";
import { lockFlags } from "../pnpm/lock-flags.ts";
import { managedPnpmMajor, waitForManagedPnpmInstall } from "../pnpm/managed-pnpm.ts";
import { needsPnpmMigration } from "../pnpm/migration.ts";
import {
  appUsesPnpm,
  isClassicYarn,
  type PackageManagerId,
  packageOfYarn,
  readPackageManagerSignals,
} from "../pnpm/package-manager.ts";
import { findPnpm } from "../pnpm/probes.ts";
import { loopbackAddress } from "./docker.ts";
import { getAppPort } from "./ports.ts";
import type { AppStart } from "./running-apps.ts";
import { findServer } from "./serve-command.ts";

const log = createLogger("pnpm_migration");

export interface DevCommand {
  /** A line for the shell that installs the app's packages and starts its server. */
  command: string;
  /** None for the app's own commands. */
  packageManager: PackageManagerId | null;
  /** For a server of ours, which runs nothing of the project. */
  isOurs?: boolean;
  /** Set where the server was told on which address to listen. */
  address?: string;
  /** Overrides the port that the app would choose. */
  port?: number;
  /** The line for another try when the packages ask for other versions of each other. */
  commandForPeerConflict?: string;
}

const hostOptions: Partial<Record<AppFrameworkType, string>> = {
  nextjs: "--hostname",
  vite: "--host",
  "vite-nitro": "--host",
};

/** The option that makes the app's server listen on this address alone; empty if there is none. */
export async function listenOption(appPath: string, address: string): Promise<string> {
  const option = hostOptions[(await detectAppFramework(appPath)) ?? "other"];
  return option ? ` ${option} ${address}` : "";
}

/** Printed between the two, since the install needs more of the app for itself than the server. */
export const installedLine = "Packages are installed";

const inOrder = (install: string, serve: string) =>
  `${install} && echo ${installedLine} && ${serve}`;

/** A shell of its own: where it changes to another folder, the next line does not follow. */
const inShell = (line: string, mode: "host" | "docker") =>
  mode === "host" && process.platform === "win32"
    ? `cmd /d /s /c "${line}"`
    : `sh -c '${line.replaceAll("'", String.raw`'\''`)}'`;

export async function resolveDevCommand(
  start: AppStart,
  mode: "host" | "docker",
): Promise<DevCommand> {
  const [install, serve] = [start.installCommand?.trim(), start.startCommand?.trim()];
  if (install && serve) {
    const command = inOrder(inShell(install, mode), inShell(serve, mode));
    return { command, packageManager: null };
  }

  const server = await findServer(start.appPath);
  const port = getAppPort(start.appId);
  if ("files" in server) {
    const serveFiles = `"${process.execPath}" "${workerFile("static-server")}" ${port}`;
    const command = `echo ${installedLine} && ${serveFiles}`;
    return { command, packageManager: "npm", isOurs: true };
  }
  const script = "script" in server ? server.script : "dev";
  const program = "program" in server ? server.program : null;
  // Inside its container it has to listen to the outside.
  const listen = await listenOption(start.appPath, mode === "host" ? loopbackAddress : "0.0.0.0");
  // Another script may start anything, which need not know these options.
  const options = listen || (script === "dev" && !program) ? ` --port ${port}${listen}` : "";
  const address = listen && { address: loopbackAddress };

  const { yarn } = await readPackageManagerSignals(start.appPath);
  if (yarn && mode === "host") {
    const run = `npx --yes --package=${packageOfYarn(yarn)} yarn`;
    const flags = isClassicYarn(yarn)
      ? ` --pure-lockfile --ignore-engines ${classicYarnInTurn}`
      : "";
    const command = inOrder(`${run} install${flags}`, `${run} run ${program ?? script}${options}`);
    return { command, packageManager: yarn, ...address };
  }
  if (mode === "host" && !(await canRunWithPnpm(start))) {
    // npm rewrites a lock file also when nothing has changed, for instance in its newest format.
    const keepLock = (await fitsNpmLock(start.appPath))
      ? ["--no-save"]
      : await lockFlags(start.appPath, "npm");
    const npmInstall = ["npm install", ...keepLock].join(" ");
    const serveWithNpm = program
      ? `npm exec -- ${program}${options}`
      : `npm run ${script}${options && ` --${options}`}`;
    const withFlags = (flags: string) => `(${inOrder(npmInstall + flags, serveWithNpm)})`;
    return {
      command: withFlags(""),
      commandForPeerConflict: withFlags(` ${ignorePeersFlag}`),
      packageManager: "npm",
      ...address,
    };
  }
  const pnpmInstall = pnpmInstallAndBuildCommand(
    await findBuildsToRun(start.appPath),
    await lockFlags(start.appPath, "pnpm"),
  );
  const serveWithPnpm = pnpmRunCommand(program ? `exec ${program}` : `run ${script}`);
  return {
    command: inOrder(pnpmInstall, serveWithPnpm + options),
    packageManager: "pnpm",
    ...address,
  };
}

/** Also warns the user when the app wants pnpm and there is only an old one, or none. */
async function canRunWithPnpm({ appPath, output }: AppStart): Promise<boolean> {
  if (!appUsesPnpm(await readPackageManagerSignals(appPath))) return false;
  await waitForManagedPnpmInstall();
  const { available, warningMessage: message } = await findPnpm();
  if (message && shouldWarnPnpmMinimumReleaseAge(readSettings()))
    output.send({ type: "package-manager-warning", warningKind: "release-age", message });
  return available;
}

const appsToldOfMigration = new Set<number>();

export async function warnIfPnpmMigrationNeeded({ appId, appPath, output }: AppStart) {
  const isNeeded = await needsPnpmMigration(appPath).catch((error: unknown) =>
    log.warn("Failed to check pnpm version migration status:", error),
  );
  if (!isNeeded) return;
  const pnpm = `pnpm ${managedPnpmMajor()}`;
  if (!appsToldOfMigration.has(appId)) {
    appsToldOfMigration.add(appId);
    output.send({
      type: "stdout",
      message: `This pnpm app needs a ${pnpm} migration (pre-9 lockfile or pnpm <= 8 pin). VelkrinStudio already runs ${pnpm}, so deploys, CI, and teammates' installs can drift without the matching project pin. Open App Details -> App Upgrades and apply "Migrate to ${pnpm}".`,
    });
  }
  output.send({
    type: "package-manager-warning",
    warningKind: "pnpm-migration",
    message: `This app pins an older pnpm that can't read the lockfile VelkrinStudio writes. Migrate to ${pnpm} so CI, deploys, and teammates can install it reliably.`,
  });
}
