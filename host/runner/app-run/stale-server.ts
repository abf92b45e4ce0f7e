import { existsSync, statSync } from "node:fs";
import { basename, dirname, join, relative, resolve } from "node:path";
import { errorMessage } from "#bridge/shared/errors.ts";
import { getAppLogs } from "#host/apps/app-logs.ts";
import { listAppFiles } from "#host/apps/files/list-files.ts";
import { workInFolder } from "#host/apps/work-in-folder.ts";
import { createLogger } from "#host/base/logging.ts";
import { describeProcess, listProcessTree } from "#host/base/processes.ts";
import { isWithin } from "#host/base/safe-paths.ts";
import { type LocalRun, runningApps } from "../servers/running-apps.ts";
import { appRunController } from "./controller.ts";

const log = createLogger("app_run");

/** A program that follows its files has started the server again by then. */
const patienceMs = 1_500;
const moduleFile = /\.[cm]?[jt]s$/;
/** What stands beside a server, but runs in the browser or in a test. */
const otherCode = /^(?:src|public|static|build|coverage|dist|out)\/|\.(?:spec|test)\./;

const checks = new Map<number, NodeJS.Timeout>();

/**
 * Starts an app again whose server runs older code than its files hold. `node server.js` follows no
 * file. On Linux, `node --watch` of Node.js 20 and 22 follows each only until it has been replaced once,
 * as saves and git do: the server would ignore every later edit, while the user is told that it is done.
 */
export function restartIfStale(appId: number): void {
  clearTimeout(checks.get(appId));
  const check = async () => {
    checks.delete(appId);
    const run = runningApps.get(appId);
    if (run?.mode !== "host" || run.isStopping) return;
    const isStale = await workInFolder(appId, "find-stale-server", (path) =>
      runsOldCode(run, path),
    );
    if (isStale) await appRunController.executeExternalLifecycle({ appId, operation: "restart" });
  };
  const report = (error: unknown) =>
    log.warn(`App ${appId} was not started again:`, errorMessage(error));
  checks.set(appId, setTimeout(() => void check().catch(report), patienceMs).unref());
}

async function runsOldCode(run: LocalRun, folder: string): Promise<boolean> {
  const startedAt = new Map<string, number>();
  for (const pid of await listProcessTree(run.process)) {
    const server = describeProcess(pid);
    const script = server && findScript(server, folder);
    if (!script) continue;
    const isWatcher = server.args.some((arg) => arg.startsWith("--watch"));
    // What it watches may have failed, which it has told then.
    const since = isWatcher ? lastPrintedAt(run.appId) : server.startedAt;
    startedAt.set(script, isWatcher ? (startedAt.get(script) ?? since) : since);
  }
  if (startedAt.size === 0) return false;
  const files = (await listAppFiles(folder, folder)).filter((file) => moduleFile.test(file));
  return [...startedAt].some(([script, since]) => {
    const place = dirname(script);
    return files.some((file) => {
      const path = join(folder, file);
      const isCode = isWithin(place, path) && !otherCode.test(relative(place, path));
      return isCode && (statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0) > since;
    });
  });
}

const lastPrintedAt = (appId: number) =>
  getAppLogs(appId).findLast(({ type }) => type === "server")?.timestamp ?? 0;

/** The file of the project that Node.js runs in a process; undefined for an installed program. */
function findScript(
  { args: [program = "", ...args], folder: start }: { args: string[]; folder: string },
  folder: string,
): string | undefined {
  if (basename(program) !== "node") return undefined;
  const script = args
    .map((arg) => resolve(start, arg))
    .find((path) => moduleFile.test(path) && existsSync(path));
  const isOwn = script && isWithin(folder, script) && !script.includes("/node_modules/");
  return isOwn ? script : undefined;
}
