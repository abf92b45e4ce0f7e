import { connect } from "node:net";
import { setTimeout as wait } from "node:timers/promises";
import { stopContainersOnPort } from "./docker.ts";
import { listListeners } from "./listeners.ts";
import { readRuntimeMode } from "./running-apps.ts";

/** Ends whatever holds an app's port, as the server of a host that was killed. Never fails. */
export async function freeAppPort(port: number): Promise<void> {
  if (readRuntimeMode() === "docker") {
    await stopContainersOnPort(port);
    return;
  }
  // Asked first, because looking through all processes takes long.
  if (!(await isInUse(port))) return;
  const listeners = (await listListeners()).filter((listener) => listener.port === port);
  const pids = new Set(listeners.map(({ pid }) => pid));
  // A port that the host itself listens on may happen to be that of an app.
  const killed = [...pids].filter((pid) => pid !== process.pid && kill(pid));
  for (let tries = 0; killed.length > 0 && tries < 50 && (await isInUse(port)); tries++)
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
