import { existsSync, realpathSync } from "node:fs";
import { connect } from "node:net";
import { isAbsolute } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { describeProcesses } from "#host/base/describe-processes.ts";
import { isWithin } from "#host/base/safe-paths.ts";
import { apps, db } from "#host/core/database/index.ts";
import { resolveAppPath } from "#host/core/folders.ts";
import { workerFile } from "#host/core/worker-files.ts";
import { stopContainersOnPort } from "./docker.ts";
import { listListeners } from "./listeners.ts";
import { getAppPort } from "./ports.ts";
import { readRuntimeMode } from "./running-apps.ts";

/**
 * Ends what an app has left on its port, as the server of a host that was killed. Any other program there is the
 * user's own, such as his database, and goes on. Never fails.
 */
export async function freeAppPort(port: number): Promise<void> {
  if (readRuntimeMode() === "docker") {
    await stopContainersOnPort(port);
    return;
  }
  // Asked first, because looking through all processes takes long.
  if (!(await isInUse(port))) return;
  // Of very many apps, several have the same port.
  const owners = db
    .select()
    .from(apps)
    .all()
    .filter(({ id }) => getAppPort(id) === port);
  const folders = owners.map(({ path }) => resolveAppPath(path)).filter((path) => existsSync(path));
  const realFolders = folders.map((path) => realpathSync(path));
  await endListeners(port, (pid) => runsIn(realFolders, pid));
}

async function runsIn(folders: readonly string[], pid: number): Promise<boolean> {
  const [server] = await describeProcesses([pid]).catch(() => []);
  const isThere = (path: string) => folders.some((folder) => isWithin(folder, path));
  if (!server) return false;
  if (server.folder !== null) return isThere(server.folder);
  // Windows tells only what it runs: a file of the app, or our own server for its pages.
  const ownServer = workerFile("static-server");
  return server.args.some((arg) => arg === ownServer || (isAbsolute(arg) && isThere(arg)));
}

/** Ends those processes on a port that `isUnwanted` names, and waits until it is free. */
export async function endListeners(
  port: number,
  isUnwanted: (pid: number) => Promise<boolean>,
): Promise<void> {
  const listeners = (await listListeners()).filter((listener) => listener.port === port);
  const ended: number[] = [];
  for (const pid of new Set(listeners.map((listener) => listener.pid))) {
    // A port that the host itself listens on may happen to be that of an app.
    if (pid !== process.pid && (await isUnwanted(pid)) && kill(pid)) ended.push(pid);
  }
  for (let tries = 0; ended.length > 0 && tries < 50 && (await isInUse(port)); tries++)
    await wait(20);
}

export function isInUse(port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect({ port, host: "localhost", timeout: 1_000 });
    const finish = (isTaken: boolean) => () => {
      socket.destroy();
      resolve(isTaken);
    };
    socket.on("connect", finish(true)).on("timeout", finish(true)).on("error", finish(false));
  });
}

function kill(pid: number): boolean {
  try {
    return pid > 0 && process.kill(pid, "SIGKILL");
  } catch {
    return false;
  }
}
