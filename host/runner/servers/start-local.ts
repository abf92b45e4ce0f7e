import type { ChildProcessWithoutNullStreams } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { startingAgain } from "#bridge/shared/machines/app-run.ts";
import { maxHeaderSize } from "#bridge/shared/preview-proxy.ts";
import { readServerVariables } from "#host/apps/env-file.ts";
import { createLogger } from "#host/base/logging.ts";
import { isPeerConflict } from "#host/base/npm-peers.ts";
import { killProcessTree, startProcess } from "#host/base/processes.ts";
import { removeProjectEntry } from "#host/base/project-folder.ts";
import { userEnvironment } from "#host/base/user-environment.ts";
import { previewOriginsFile } from "#host/core/preview-origins.ts";
import { applicationFolder } from "#host/core/project-files.ts";
import { noteNpmEnd, prepareNpmInstall, removeNodeModules } from "../dependencies/npm-install.ts";
import { readInstalledVersions } from "../pnpm/installed-packages.ts";
import { selfHealIgnoredBuilds } from "../pnpm/self-heal.ts";
import { inProject } from "../processes/in-project.ts";
import { managedPnpmEnv } from "../processes/managed-tools.ts";
import { type DevCommand, type Remedies, resolveDevCommand } from "./dev-command.ts";
import { dockerRunArgs, prepareContainer } from "./docker.ts";
import { followListeners } from "./follow-listeners.ts";
import { followRestarts } from "./follow-restarts.ts";
import { isInUse } from "./free-port.ts";
import {
  endLeftServer,
  forgetPortConflict,
  noteHolderOfPreview,
  notePortConflict,
} from "./port-conflicts.ts";
import { getAppPort } from "./ports.ts";
import { closePreviewProxy, ensurePreviewProxy } from "./preview-proxy.ts";
import { attachAppProcessOutput } from "./process-output.ts";
import { type AppStart, isCurrentRun, type LocalRun, runningApps } from "./running-apps.ts";
import { endRun } from "./stop.ts";

const log = createLogger("app_runtime_service");

/** Starts an app's server on this machine or in a container. Resolves once its process runs. */
export async function startLocalApp(
  start: AppStart,
  wantedMode: LocalRun["mode"],
  signal?: AbortSignal,
): Promise<void> {
  const command = await resolveDevCommand(start, wantedMode);
  const mode = command.isOurs ? "host" : wantedMode;
  let installs = false;
  if (mode === "docker") await prepareContainer(start.appId, start.appPath, signal);
  else if (command.packageManager === "npm" && !command.isOurs) {
    const message = "The last installation was cut short. Installing all packages again...";
    installs = await prepareNpmInstall(start.appPath);
    if (installs) start.output.send({ type: "stdout", message });
  }
  // A part of the app may have missed its port.
  await endLeftServer(start.appId);
  signal?.throwIfAborted();
  const previewUrl = (mode === "host" && start.previewUrl?.trim()) || null;
  const variables = await readServerVariables(start.appPath);
  await launch({ ...start, previewUrl, variables }, mode, command, { installs });
}

async function launch(
  start: AppStart,
  mode: LocalRun["mode"],
  dev: DevCommand,
  remedies: Remedies,
): Promise<void> {
  const { appId, output, previewUrl } = start;
  forgetPortConflict(appId);
  const lacksOwnPort = await isInUse(getAppPort(appId));
  const startedAt = Date.now();
  const child = spawnServer(start, mode, dev, remedies);
  if (child.pid === undefined) throw await spawnFailure(child, start, mode);

  const closed = Promise.withResolvers<void>();
  const lastViewedAt = Date.now();
  const run: LocalRun = {
    appId,
    mode,
    address: dev.address,
    usualPort: dev.usualPort,
    server: dev.server,
    tellsChanges: dev.isOurs,
    variables: start.variables,
    process: child,
    startedAt,
    hasOtherPort: remedies.port !== undefined,
    lacksOwnPort,
    closed: closed.promise,
    output,
    lastViewedAt,
  };
  runningApps.set(appId, run);
  const noteInstallEnd = async (exitCode: number | null) => {
    if (dev.packageManager === "npm" && !dev.isOurs) await noteNpmEnd(start.appPath, exitCode);
  };
  const readPrinted = attachAppProcessOutput(run, start, () => {
    run.packages = readInstalledVersions(start.appPath);
    void noteInstallEnd(0);
  });

  const hasMissedPort = () => portIsTaken.test(readPrinted());
  const isWanted = () => isCurrentRun(run) && !run.isStopping;
  const healAndLaunchAgain = async (exitCode: number | null) => {
    if (!isWanted()) return;
    const end = { exitCode, output: readPrinted(), hadPage: run.proxy !== undefined };
    const next = await findRemedy(start, mode, dev, remedies, end);
    if (!next) return;
    await closePreviewProxy(run);
    // As at the user's own restart: what is installed by now need not be installed again.
    const again = await resolveDevCommand(start, mode);
    if (!isWanted()) return;
    const { message, ...remedy } = next;
    for (const line of [startingAgain, message]) run.output.send({ type: "stdout", message: line });
    await launch({ ...start, output: run.output }, mode, again, { ...remedies, ...remedy });
  };
  const onClose = async (exitCode: number | null, signal: string | null) => {
    log.info(
      `App ${appId} (PID: ${child.pid}) process closed with code ${exitCode}, signal ${signal}.`,
    );
    run.output.flush();
    await healAndLaunchAgain(exitCode).catch((error: unknown) =>
      log.warn(`Failed to self-heal the start of app ${appId}:`, error),
    );
    if (!run.isInstalled && isWanted()) await noteInstallEnd(exitCode);
    await endRun(run, { exitCode, signal });
  };
  child.on("error", ({ message }) =>
    log.error(`Error in app ${appId} (PID: ${child.pid}) process: ${message}`),
  );
  // What a crashed server has started would have nobody to stop it, and may keep its output open.
  child.on("exit", (exitCode) => {
    if (exitCode !== 0 && !run.isStopping) void killProcessTree(child);
  });
  child.on("close", (exitCode, signal) => void onClose(exitCode, signal).finally(closed.resolve));

  if (mode === "host") void followRestarts(run);
  if (previewUrl) {
    await noteHolderOfPreview(appId, previewUrl);
    await ensurePreviewProxy(run, previewUrl);
  } else if (mode === "host")
    followListeners(run, hasMissedPort).catch((error: unknown) =>
      log.error(`Failed to look for the port of app ${appId}:`, error),
    );
}

/** They run first in each Node program of an app. */
const preloads = ["report-taken-port.cjs", "admit-preview.cjs"].map((file) =>
  join(applicationFolder, "assets", file),
);

const portIsTaken = /EADDRINUSE|\balready (?:in use|running on port)\b/;

/**
 * Such as "unexpected argument '--port' found" of a program that starts the parts of a workspace.
 * Vite 2 hands Node.js both ports where the script names its own.
 */
const refusesOption =
  /\b(?:invalid|unexpected|unknown|unrecogni[sz]ed|unsupported)\b.{1,40}(?:--|arguments?: )(?:bypass-?lock|host(?:name)?|port)\b|"port" or "path"\. Received \[/i;

const lacksModule =
  /\bCannot find (?:module|package)\b|\bMODULE_NOT_FOUND\b|: (?:command )?not found\b|\bnot recognized as an internal\b/;

/** Packages that came with the project may have been installed on another system. */
const isOfOtherSystem =
  /\bERR_DLOPEN_FAILED\b|\binstalled esbuild for another platform\b|\bcould not be found, and is needed by\b|: Permission denied\b/;

/** A package itself misses one. So the project names all that it needs, and the installation is damaged. */
const isDamaged =
  /\bCannot find (?:module|package) .*(?: imported from |\s+Require stack:\s+- ).*[\\/]node_modules[\\/]/;

const locksYoungPackage = /MINIMUM_RELEASE_AGE_VIOLATION\W+\d+ lockfile entries/;

/** What another try of a failed start should do differently; null where none makes sense. */
async function findRemedy(
  { appId, appPath }: AppStart,
  mode: LocalRun["mode"],
  dev: DevCommand,
  tried: Remedies,
  { exitCode, output, hadPage }: { exitCode: number | null; output: string; hadPage: boolean },
): Promise<(Remedies & { message: string }) | null> {
  // Most servers begin with 3000. They may not be given a port at once: several may start together.
  if (mode === "host" && !hadPage && portIsTaken.test(output)) {
    if (!tried.port)
      return { port: getAppPort(appId), message: "The app's port is taken. Trying another one..." };
    notePortConflict(appId, output);
    const message = "A command has left a server on the app's port. Starting in its place...";
    return (await endLeftServer(appId)) ? { message } : null;
  }
  if (exitCode === 0) return null;
  // One of several programs may have shown its page by then.
  if (dev.options && !tried.withoutOptions && refusesOption.test(output)) {
    const message = `The app's script does not take the options${dev.options}. Starting it without them...`;
    return { withoutOptions: true, message };
  }
  if (dev.options && !tried.bypassesLock && output.includes("Pass --bypass-lock")) {
    const message = "The project runs elsewhere, too. Starting it beside that...";
    return { bypassesLock: true, message };
  }
  if (dev.packageManager === "npm" && !tried.ignoresPeers && isPeerConflict(output)) {
    const message =
      "Some packages ask for other versions of each other. Installing them nevertheless...";
    return { ignoresPeers: true, message };
  }
  if (!tried.takesLockedPackages && locksYoungPackage.test(output)) {
    const message =
      "The lock file names packages that are younger than a day. Installing exactly these...";
    return { takesLockedPackages: true, message };
  }
  const isUnfit = lacksModule.test(output) || isOfOtherSystem.test(output);
  const isPnpmDamaged = mode === "host" && dev.packageManager === "pnpm" && isDamaged.test(output);
  if (!tried.installs && (isPnpmDamaged || (dev.isInstalled && isUnfit))) {
    // Many ways to copy a folder to another machine lose its links. By this record, pnpm would find
    // nothing to do all the same.
    if (isPnpmDamaged) await removeProjectEntry(appPath, "node_modules/.pnpm/lock.yaml");
    return { installs: true, message: "A package is missing. Installing all of them..." };
  }
  // Our own pnpm command does not fail on undecided builds.
  if (dev.packageManager !== null || tried.decidesBuilds) return null;
  if (!(await selfHealIgnoredBuilds({ appPath, error: output }))) return null;
  if (mode === "host") await removeNodeModules(appPath);
  const message =
    "pnpm blocked dependency build scripts. Morvint Studio recorded the decision in pnpm-workspace.yaml and is reinstalling...";
  return { decidesBuilds: true, message };
}

function spawnServer(
  { appId, appPath, variables: ofApp }: AppStart,
  mode: LocalRun["mode"],
  dev: DevCommand,
  remedies: Remedies,
) {
  const shellLine = dev.lineFor(remedies);
  const variables = ofApp?.given ?? {};
  if (mode === "docker") {
    const names = Object.keys(variables);
    const args = dockerRunArgs(appId, appPath, getAppPort(appId), shellLine, names);
    return startProcess("docker", args, { env: { ...userEnvironment(), ...variables } });
  }
  const given = {
    ...(dev.packageManager === "pnpm" ? managedPnpmEnv() : userEnvironment()),
    ...variables,
  };
  const nodeOptions = [
    `--max-http-header-size=${maxHeaderSize}`,
    // Old versions of Next take the options apart at each blank.
    ...preloads.map((file) => !/\s/.test(file) && `--require=${file}`),
    given.NODE_OPTIONS,
  ];
  const env = {
    ...given,
    NODE_OPTIONS: nodeOptions.filter(Boolean).join(" "),
    VELKRIN_STUDIO_PREVIEW_FILE: previewOriginsFile(appId),
    ...(remedies.port && { PORT: String(remedies.port) }),
    // The preview shows the page. Many servers would open it in the user's browser, too.
    BROWSER: "none",
  };
  const line = { command: shellLine, args: [], cwd: appPath };
  const { command, cwd } = dev.isOurs ? line : inProject(line);
  return startProcess(command, [], { shell: true, cwd, env });
}

async function spawnFailure(
  child: ChildProcessWithoutNullStreams,
  { appId, appPath }: AppStart,
  mode: LocalRun["mode"],
): Promise<Error> {
  const [cause] = (await once(child, "error")) as [Record<string, unknown>];
  const details = ["message", "code", "errno", "syscall", "path", "spawnargs"]
    .filter((field) => cause[field] !== undefined)
    .map((field) => `${field}=${JSON.stringify(cause[field])}`)
    .join(", ");
  const failure = `Failed to spawn ${mode === "host" ? "process" : "Docker container"} for app ${appId}.`;
  log.error(`${failure} CWD="${appPath}", ${details}`);
  return new Error(`${failure}\nDetails: ${details}`, { cause });
}
