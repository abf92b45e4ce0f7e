import { shouldWarnPnpmMinimumReleaseAge } from "#bridge/shared/settings-record.ts";
import { type AppFrameworkType, detectAppFramework } from "#host/apps/framework.ts";
import { createLogger } from "#host/base/logging.ts";
import { ignorePeersFlag } from "#host/base/npm-peers.ts";
import { readProjectText, removeProjectEntry } from "#host/base/project-folder.ts";
import { readSettings } from "#host/core/settings/index.ts";
import { workerFile } from "#host/core/worker-files.ts";
import { findNpmBuilds, npmRebuildArgs, readNpmPackages } from "../dependencies/npm-builds.ts";
import { hasOwnPackages } from "../dependencies/npm-install.ts";
import { fitsBunLock, fitsClassicYarnLock, fitsNpmLock } from "../dependencies/npm-lock.ts";
import { findBuildsToRun } from "../pnpm/build-policy.ts";
import { classicYarnInTurn, pnpmInstallAndBuildCommand, pnpmRunCommand } from "../pnpm/commands.ts";
import { installFlags } from "../pnpm/install-flags.ts";
import { hasFinishedInstall, lacksPackages } from "../pnpm/installed-packages.ts";
import { managedPnpmMajor } from "../pnpm/managed-major.ts";
import { waitForManagedPnpmInstall } from "../pnpm/managed-pnpm.ts";
import { needsPnpmMigration } from "../pnpm/migration.ts";
import {
  type BunId,
  choosePackageManager,
  isBun,
  isClassicYarn,
  isYarn,
  npxOptionsFor,
  type PackageManagerId,
  readPackageManagerSignals,
  type YarnId,
} from "../pnpm/package-manager.ts";
import { findPnpm } from "../pnpm/probes.ts";
import { loopbackAddress } from "./docker.ts";
import { getAppPort } from "./ports.ts";
import type { AppStart } from "./running-apps.ts";
import { findServer, readManifest, type Server } from "./serve-command.ts";
import { bypassLockOption, hasViteLock } from "./vite-lock.ts";

const log = createLogger("pnpm_migration");

/** What another try does differently, once a start has failed for the lack of it. */
export interface Remedies {
  /** The packages ask for other versions of each other. */
  ignoresPeers?: boolean;
  /** The app's script starts several programs, or one that knows no option of ours. */
  withoutOptions?: boolean;
  /** The user runs the project himself, beside the preview. */
  bypassesLock?: boolean;
  /** The port that the app would choose is taken. */
  port?: number;
  /** pnpm finds a package too young that the lock file names, so somebody has installed it before. */
  takesLockedPackages?: boolean;
  /** pnpm has refused builds on which the project had not decided. */
  decidesBuilds?: boolean;
  /** A package is missing, although the installation looked finished. */
  installs?: boolean;
}

export interface DevCommand {
  /** A line for the shell that installs the app's packages and starts its server. */
  lineFor(remedies: Remedies): string;
  /** None for the app's own commands. */
  packageManager: PackageManagerId | null;
  /** What the project's files named. None for the app's own commands. */
  server?: Server;
  /** For a server of ours, which runs nothing of the project. */
  isOurs?: boolean;
  /** Set where the server was told on which address to listen. */
  address?: string;
  /** Where that server would listen without our options. */
  usualPort?: number;
  /** The packages are there, so it installs none. */
  isInstalled?: boolean;
  /** What we add to the app's script, so that its server listens where we expect it. */
  options?: string;
}

/** Whatever else is installed later still has to be old enough. */
const onlyLockedPackages = ["--config.frozenLockfile=true", "--config.minimumReleaseAge=0"];

export const vitePort = 5173;
const nextPort = 3000;

/** Where the server would listen without our options, as the app's script or settings may tell. */
async function findUsualPort(appPath: string, script: string, isVite: boolean): Promise<number> {
  const names = isVite ? ["vite.config.ts", "vite.config.js"] : [];
  const read = (name: string) => readProjectText(appPath, name).catch(() => null);
  const settings = await Promise.all(names.map(read));
  const [, port = isVite ? vitePort : nextPort] =
    /\s(?:--port|-p)[\s=](\d+)/.exec(script) ??
    /\bserver:\s*\{[^}]*?\bport:\s*(\d+)/.exec(settings.join("\n")) ??
    [];
  return Number(port);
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

/** Npm takes "--port" for an option of its own, and passes on a bare number. */
const endsWithNpm = /(?:^|[&;|]|=\S*)\s*npm\s(?!.*\s--\s)[^&;|]*$/;

/** Each part of the workspace would get the options, and all would want the same port; or the shell's "wait" would. */
const startsParts =
  /\b(?:pnpm|yarn)\s(?:[^&;|]*\s)?(?:-r|--recursive|--parallel|workspaces)(?!\S)|\bnx run-many\b|(?:&|[&;]\s*wait)\s*$/;

const whenInstalled = (serve: string) => `echo ${installedLine} && ${serve}`;
const inOrder = (install: string, serve: string) => `${install} && ${whenInstalled(serve)}`;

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
    const line = inOrder(inShell(install, mode), inShell(serve, mode));
    return { lineFor: () => line, packageManager: null };
  }

  const server = await findServer(start.appPath);
  const port = getAppPort(start.appId);
  if ("files" in server) {
    const serveFiles = `"${process.execPath}" "${workerFile("static-server")}" ${port}`;
    const line = whenInstalled(serveFiles);
    return { lineFor: () => line, packageManager: "npm", server, isOurs: true };
  }
  const script = "script" in server ? server.script : "dev";
  const program = "program" in server ? server.program : null;
  // Inside its container it has to listen to the outside.
  const listen = await listenOption(start.appPath, mode === "host" ? loopbackAddress : "0.0.0.0");
  // Another script may start anything, which need not know these options.
  const isVite = listen.includes(" --host ");
  const hasLock = isVite && (await hasViteLock(start.appPath));
  const others = hasLock ? `${listen} ${bypassLockOption}` : listen;
  const text = String((await readManifest(start.appPath))?.scripts[script]);
  const takesOptions = program || !(endsWithNpm.test(text) || startsParts.test(text));
  const options =
    takesOptions && (listen || (script === "dev" && !program)) ? ` --port ${port}${others}` : "";
  const address = options &&
    listen && {
      address: loopbackAddress,
      usualPort: await findUsualPort(start.appPath, text, isVite),
    };
  const optionsFor = ({ withoutOptions, bypassesLock }: Remedies) =>
    withoutOptions ? "" : options + (bypassesLock ? ` ${bypassLockOption}` : "");

  const packageManager = mode === "host" ? await choosePackageManagerFor(start) : "pnpm";
  const ownVersion = npxOptionsFor(packageManager).join(" ");
  if (isYarn(packageManager) || isBun(packageManager)) {
    const name = isBun(packageManager) ? "bun" : "yarn";
    const run = ownVersion ? `npx ${ownVersion} ${name}` : name;
    const serveWithOwn = `${run} run ${program ?? script}`;
    const flags = await keepLockFlags(start.appPath, packageManager);
    const lineFor = (remedies: Remedies) =>
      inOrder([run, "install", ...flags].join(" "), serveWithOwn + optionsFor(remedies));
    return { lineFor, packageManager, server, options, ...address };
  }
  if (packageManager === "npm") {
    // npm rewrites a lock file also when nothing has changed, for instance in its newest format.
    const keepLock = (await fitsNpmLock(start.appPath)) ? ["--no-save"] : [];
    const ownFlags = await installFlags(start.appPath, "npm");
    const npmInstall = ["npm install", ...keepLock, ...ownFlags].join(" ");
    const installed = await readNpmPackages(start.appPath);
    const wanted = await readNpmPackages(start.appPath, "package-lock.json");
    const builds = await findNpmBuilds(start.appPath, installed, wanted);
    const rebuild = ["npm", ...npmRebuildArgs, ...builds].join(" ");
    const build = builds.length > 0 ? ` && (${rebuild} || echo npm rebuild skipped)` : "";
    // npm would take away the links that the user has made to try a package of his own. It lists to where they
    // lead. Parts of the project are linked, too, but npm builds them at each install.
    const hasOwnLinks = Object.keys(installed).some(
      (place) => /^(?:\.\.|\w:)\//.test(place) && !(place in wanted),
    );
    const isInstalled = hasOwnLinks && !(await lacksPackages(start.appPath));
    const lineFor = (remedies: Remedies) => {
      const flags = remedies.ignoresPeers ? ` ${ignorePeersFlag}` : "";
      const own = optionsFor(remedies);
      const serveWithNpm = program
        ? `npm exec -- ${program}${own}`
        : `npm run ${script}${own && ` --${own}`}`;
      return isInstalled && !remedies.installs
        ? whenInstalled(serveWithNpm)
        : `(${inOrder(npmInstall + flags + build, serveWithNpm)})`;
    };
    return { lineFor, packageManager, server, isInstalled, options, ...address };
  }
  const pnpm = ownVersion ? `npx ${ownVersion} pnpm` : "pnpm";
  const builds = await findBuildsToRun(start.appPath);
  // Vite would go on with what it has made of these packages before.
  if (builds.length > 0) await removeProjectEntry(start.appPath, "node_modules/.vite");
  const flags = await installFlags(start.appPath, packageManager);
  const installWith = ({ takesLockedPackages }: Remedies) =>
    pnpmInstallAndBuildCommand(builds, takesLockedPackages ? onlyLockedPackages : flags, pnpm);
  const serveWithPnpm = pnpmRunCommand(program ? `exec ${program}` : `run ${script}`, pnpm);
  const { appPath } = start;
  const isFinished = async () =>
    // pnpm would move them away.
    ((await hasOwnPackages(appPath)) && !(await lacksPackages(appPath))) ||
    (builds.length === 0 &&
      (await hasFinishedInstall(appPath, { writesLock: flags.length === 0 })));
  const isInstalled = mode === "host" && (await isFinished().catch(() => false));
  const lineFor = (remedies: Remedies) => {
    const serveApp = serveWithPnpm + optionsFor(remedies);
    return isInstalled && !remedies.installs
      ? whenInstalled(serveApp)
      : inOrder(installWith(remedies), serveApp);
  };
  return { lineFor, packageManager, server, isInstalled, options, ...address };
}

/** A start leaves the lock file as it is, unless package.json has changed since. */
async function keepLockFlags(appPath: string, manager: YarnId | BunId): Promise<string[]> {
  if (isBun(manager)) return (await fitsBunLock(appPath)) ? ["--no-save"] : [];
  if (!isClassicYarn(manager)) return [];
  const keepLock = (await fitsClassicYarnLock(appPath)) ? ["--pure-lockfile"] : [];
  return [...keepLock, "--ignore-engines", classicYarnInTurn];
}

/** Also warns the user when the app wants our pnpm and there is only an old one, or none. */
async function choosePackageManagerFor({ appPath, output }: AppStart): Promise<PackageManagerId> {
  const signal = await readPackageManagerSignals(appPath);
  const wanted = choosePackageManager({ signal, pnpmAvailable: true });
  if (wanted !== "pnpm") return wanted;
  await waitForManagedPnpmInstall();
  const { available, warningMessage: message } = await findPnpm();
  if (message && shouldWarnPnpmMinimumReleaseAge(readSettings()))
    output.send({ type: "package-manager-warning", warningKind: "release-age", message });
  return available ? "pnpm" : "npm";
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
      message: `This app runs with an older pnpm (pre-9 lockfile or pnpm <= 8 pin). To migrate it, open App Details -> App Upgrades and apply "Migrate to ${pnpm}".`,
    });
  }
  output.send({
    type: "package-manager-warning",
    warningKind: "pnpm-migration",
    message: `This app runs with the older pnpm that its files ask for. Migrate to ${pnpm} for safer installs.`,
  });
}
