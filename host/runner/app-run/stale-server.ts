import { existsSync, realpathSync, statSync } from "node:fs";
import { join, relative } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { errorMessage } from "#bridge/shared/errors.ts";
import { getAppLogs } from "../servers/app-logs.ts";
import { readServerVariables } from "#host/apps/env-file.ts";
import { keptFilesFolder } from "#host/apps/changes/kept-files.ts";
import { appOperationCoordinator } from "#host/apps/operation-coordinator.ts";
import { workInFolder } from "#host/apps/work-in-folder.ts";
import { createLogger } from "#host/base/logging.ts";
import { describeProcesses, listOpenFiles } from "#host/base/describe-processes.ts";
import { listProcessTree } from "#host/base/processes.ts";
import { removeProjectEntry } from "#host/base/project-folder.ts";
import { isWithin } from "#host/base/safe-paths.ts";
import { readInstalledVersions } from "../pnpm/installed-packages.ts";
import { describeContainer } from "../servers/docker.ts";
import { type LocalRun, type RunningApp, runningApps } from "../servers/running-apps.ts";
import { findServer } from "../servers/serve-command.ts";
import { appRunController } from "./controller.ts";
import { listLoadedFiles } from "./loaded-files.ts";
import { hasReplacedStore, listFormerLogs } from "./replaced-store.ts";
import type { AppRunProcessState } from "./state.ts";

const log = createLogger("app_run");

/** A program that follows its files has started the server again by then. */
const patienceMs = 1_500;

const checks = new Map<number, NodeJS.Timeout>();

/** Which files git has replaced since a server has started, and since its last check. */
const replacedFiles = new WeakMap<RunningApp, string[]>();

const vite = /[\\/](?:\.bin[\\/]vite|vite[\\/]bin[\\/]vite\.js)$/;
const pageCode = /\.(?:[cm]?[jt]sx?|vue|svelte|css|s[ac]ss|less|json)$/;

/**
 * To be called before `restartIfStale`. Vite follows the folder in which it runs. In a workspace it follows each
 * file of the other packages only until git has replaced it, and then hands out the old text for good.
 */
export function noteReplacedFiles(appId: number, files: readonly string[]): void {
  const run = runningApps.get(appId);
  const code = files.filter((file) => pageCode.test(file));
  if (run) replacedFiles.set(run, [...(replacedFiles.get(run) ?? []), ...code]);
}

/** The user has not stopped it. What made it fail may have been mended. */
const hasFailed = (run: AppRunProcessState) =>
  run.type === "errored" || (run.type === "stopped" && run.exitCode !== null);

/**
 * For whoever has changed files of an app: starts it again if it has failed, or if its server runs older
 * code than they hold. `node server.js` follows no file. On Linux, `node --watch` of Node.js 20 and 22
 * follows each only until it has been replaced once, as saves and git do: the server would ignore every
 * later edit, while the user is told that it is done.
 */
export function restartIfStale(appId: number): void {
  clearTimeout(checks.get(appId));
  const check = async () => {
    checks.delete(appId);
    // A restart would wait, for minutes where a command of the agent runs, and hide the app meanwhile.
    if (appOperationCoordinator.isBusy(appId, ["runtime"])) {
      restartIfStale(appId);
      return;
    }
    const run = runningApps.get(appId);
    const replaced = (run && replacedFiles.get(run)) ?? [];
    if (run) replacedFiles.delete(run);
    const isStale = run
      ? run.mode !== "cloud" &&
        !run.isStopping &&
        (await workInFolder(
          appId,
          "find-stale-server",
          async (path) =>
            // Next and Vite read theirs again by themselves, but what a server has made of them lives on, such as
            // its connections to the former database. What is gone from the files stays with it, too.
            !isDeepStrictEqual(run.variables, await readServerVariables(path)) ||
            // A folder of files has got a server since, or has lost it by an undo.
            (run.server && !isDeepStrictEqual(run.server, await findServer(path))) ||
            (await runsOldPackages(run, path)) ||
            (await usesReplacedStore(run, realpathSync(path))) ||
            runsOldCode(run, realpathSync(path), replaced),
        ))
      : hasFailed(appRunController.getRunState(appId));
    if (isStale) await appRunController.executeExternalLifecycle({ appId, operation: "restart" });
  };
  const report = (error: unknown) =>
    log.warn(`App ${appId} was not started again:`, errorMessage(error));
  checks.set(appId, setTimeout(() => void check().catch(report), patienceMs).unref());
}

/**
 * Vite, say, keeps what it has made of a package for the page until it starts again. Packages that were added
 * are found without that.
 */
async function runsOldPackages(run: LocalRun, folder: string): Promise<boolean> {
  const former = await run.packages;
  if (!former) return false;
  const installed = await readInstalledVersions(folder);
  return [...former].some(([name, version]) => (installed.get(name) ?? version) !== version);
}

async function usesReplacedStore(run: LocalRun, folder: string): Promise<boolean> {
  if (run.mode === "docker") return false;
  const files = await listOpenFiles(await listProcessTree(run.process));
  const kept = keptFilesFolder();
  const keptPlace = existsSync(kept) ? realpathSync(kept) : kept;
  if (!hasReplacedStore(files, { folder, kept: keptPlace })) return false;
  for (const file of listFormerLogs(files))
    if (isWithin(folder, file)) await removeProjectEntry(folder, relative(folder, file));
  return true;
}

async function runsOldCode(
  run: LocalRun,
  folder: string,
  replaced: readonly string[],
): Promise<boolean> {
  const processes =
    run.mode === "docker"
      ? await describeContainer(run.appId, folder)
      : await describeProcesses(await listProcessTree(run.process));
  const ofParts = processes.flatMap(({ args, folder: start }) =>
    start && start !== folder && isWithin(folder, start) ? [{ args, start }] : [],
  );
  // Another program that runs in a folder of its own follows that itself.
  const isLost = (file: string) =>
    !ofParts.some(({ start }) => isWithin(start, join(folder, file)));
  if (ofParts.some(({ args }) => args.some((arg) => vite.test(arg))) && replaced.some(isLost))
    return true;
  const servers = processes.flatMap(({ args, startedAt, folder: start }) => {
    const files = listLoadedFiles({ args, folder: start ?? folder }, folder);
    const isWatcher = args.some((arg) => /^--(?:reload|watch)/.test(arg));
    return files.length > 0 ? [{ files, isWatcher, startedAt }] : [];
  });
  return servers.some(({ files: [script, ...others], isWatcher, startedAt }) => {
    // Another process runs the code of a watcher. Where it has failed, it has printed why.
    const runs = servers.filter((other) => !other.isWatcher && other.files[0] === script);
    if (isWatcher && runs.length > 0) return false;
    // A program of Python that follows its files is a process of the same script as the one that it starts.
    const since = isWatcher
      ? lastPrintedAt(run.appId)
      : Math.max(startedAt, ...runs.map((other) => other.startedAt));
    return [script, ...others].some((file = "") => changedAt(file) > since);
  });
}

/** Also when it has taken the place of another, as by a move. */
const changedAt = (file: string) => statSync(file, { throwIfNoEntry: false })?.ctimeMs ?? 0;

const lastPrintedAt = (appId: number) =>
  getAppLogs(appId).findLast(({ type }) => type === "server")?.timestamp ?? 0;
