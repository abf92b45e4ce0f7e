import { realpathSync, statSync } from "node:fs";
import { createRequire } from "node:module";
import { basename, join, relative, resolve } from "node:path";
import { errorMessage } from "#bridge/shared/errors.ts";
import { getAppLogs } from "../servers/app-logs.ts";
import { workInFolder } from "#host/apps/work-in-folder.ts";
import { createLogger } from "#host/base/logging.ts";
import { describeProcess, listProcessTree } from "#host/base/processes.ts";
import { readProjectTextSync } from "#host/base/project-folder.ts";
import { isWithin } from "#host/base/safe-paths.ts";
import { type LocalRun, runningApps } from "../servers/running-apps.ts";
import { appRunController } from "./controller.ts";
import type { AppRunProcessState } from "./state.ts";

const log = createLogger("app_run");

/** A program that follows its files has started the server again by then. */
const patienceMs = 1_500;
const importedFile = /\b(?:from|import|require)\s*\(?\s*["'](\.[^"']*)["']/g;

const checks = new Map<number, NodeJS.Timeout>();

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
    const run = runningApps.get(appId);
    const isStale = run
      ? run.mode === "host" &&
        !run.isStopping &&
        (await workInFolder(appId, "find-stale-server", (path) =>
          runsOldCode(run, realpathSync(path)),
        ))
      : hasFailed(appRunController.getRunState(appId));
    if (isStale) await appRunController.executeExternalLifecycle({ appId, operation: "restart" });
  };
  const report = (error: unknown) =>
    log.warn(`App ${appId} was not started again:`, errorMessage(error));
  checks.set(appId, setTimeout(() => void check().catch(report), patienceMs).unref());
}

async function runsOldCode(run: LocalRun, folder: string): Promise<boolean> {
  const processes = (await listProcessTree(run.process)).map(describeProcess);
  const servers = processes.flatMap((process) => {
    const files = process ? listLoadedFiles(process, folder) : [];
    const isWatcher = process?.args.some((arg) => arg.startsWith("--watch"));
    return process && files.length > 0 ? [{ files, isWatcher, startedAt: process.startedAt }] : [];
  });
  return servers.some(({ files, isWatcher, startedAt }) => {
    // Another process runs the code of a watcher. Where it has failed, it has printed why.
    const runs = servers.some((other) => !other.isWatcher && other.files[0] === files[0]);
    if (isWatcher && runs) return false;
    const since = isWatcher ? lastPrintedAt(run.appId) : startedAt;
    return files.some((file) => (statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? 0) > since);
  });
}

const lastPrintedAt = (appId: number) =>
  getAppLogs(appId).findLast(({ type }) => type === "server")?.timestamp ?? 0;

/** The script of the project that Node.js runs in a process, and what it imports; none for a program. */
function listLoadedFiles(
  { args: [program = "", ...args], folder: start }: { args: string[]; folder: string },
  folder: string,
): string[] {
  const isInstalled = (path: string) => path.includes("/node_modules/");
  if (basename(program) !== "node" || args.some(isInstalled)) return [];
  const files = new Set<string>();
  const add = (from: string, name: string) => {
    try {
      const path = createRequire(from).resolve(name);
      if (isWithin(folder, path) && !isInstalled(path)) files.add(path);
    } catch {
      // An option, or a file that is gone.
    }
  };
  for (const arg of args) add(join(start, "/"), resolve(start, arg));
  for (const file of files) {
    const text = readProjectTextSync(folder, relative(folder, file)) ?? "";
    for (const [, name = ""] of text.matchAll(importedFile)) add(file, name);
  }
  return [...files];
}
