import { connect } from "node:net";
import { setTimeout as wait } from "node:timers/promises";
import { runProgram } from "#host/base/run-program.ts";
import { windowsSystemProgram } from "#host/base/windows-programs.ts";
import { stopContainersOnPort } from "./docker.ts";
import { readRuntimeMode } from "./running-apps.ts";

const timeoutMs = 10_000;

/** Ends whatever holds an app's port, as the server of a host that was killed. Never fails. */
export async function freeAppPort(port: number): Promise<void> {
  if (readRuntimeMode() === "docker") {
    await stopContainersOnPort(port);
    return;
  }
  // Asked first, because looking through all processes takes long.
  if (!(await isInUse(port))) return;
  const listeners = await findListeners(port).catch(() => []);
  // A port that the host itself listens on may happen to be that of an app.
  const killed = listeners.filter((pid) => pid !== process.pid && kill(pid));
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

async function findListeners(port: number): Promise<number[]> {
  if (process.platform === "win32") {
    const netstat = await runProgram(windowsSystemProgram("netstat.exe"), ["-nao"], { timeoutMs });
    return listenersInNetstat(netstat.output, port);
  }
  // Listeners only: the host and the browser are among the port's clients.
  const { output } = await runProgram("lsof", ["-nPt", `-iTCP:${port}`, "-sTCP:LISTEN"], {
    timeoutMs,
  }).catch(() => runProgram("fuser", [`${port}/tcp`], { timeoutMs }));
  return Array.from(output.matchAll(/\d+/g), Number);
}

/** A listener is told by having no peer; the name of its state is in the system's language. */
export function listenersInNetstat(output: string, port: number): number[] {
  const listener = new RegExp(`^\\s*TCP\\s+\\S+:${port}\\s+\\S+:0\\s.*\\s(\\d+)\\s*$`, "gm");
  return [...new Set(Array.from(output.matchAll(listener), ([, pid]) => Number(pid)))];
}

function kill(pid: number): boolean {
  try {
    return pid > 0 && process.kill(pid, "SIGKILL");
  } catch {
    return false;
  }
}
