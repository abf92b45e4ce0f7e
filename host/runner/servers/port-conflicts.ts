import { findApp } from "#host/apps/app-records.ts";
import { isLeftBehind, listProcessTree } from "#host/base/processes.ts";
import { endListeners, isInUse } from "./free-port.ts";
import { listListeners } from "./listeners.ts";
import { runningApps } from "./running-apps.ts";

/** By app: the port that it could not have since its last start, and without which it, or a part of it, does not run. */
const missedPorts = new Map<number, number>();

/** Not any port that the output names: it also holds the command with our own. */
const takenPort =
  /EADDRINUSE[^\n]*:(\d+)\b|\bport:? (\d+)\b[^\n]*\balready\b|\balready\b[^\n]* port (\d+)/i;

export function notePortConflict(appId: number, output: string): void {
  const port = takenPort.exec(output)?.slice(1).find(Boolean);
  if (port) missedPorts.set(appId, Number(port));
}

/** The page at the address that the user has named for an app may be that of another one, in which he would enter things. */
export async function noteHolderOfPreview(appId: number, previewUrl: string): Promise<void> {
  const { hostname, port } = URL.parse(previewUrl) ?? {};
  if (!port || !/^(?:localhost|127\.0\.0\.1|0\.0\.0\.0|\[::1?\])$/.test(hostname ?? "")) return;
  const holder = await findHolder(Number(port));
  if (holder && holder.appId !== appId) missedPorts.set(appId, Number(port));
}

export function forgetPortConflict(appId: number): void {
  missedPorts.delete(appId);
}

interface Holder {
  appId: number;
  name: string;
}

export interface PortConflict {
  port: number;
  /** Null for a program that is none of our apps. */
  holder: Holder | null;
}

/** Who keeps an app from starting by holding its port; null where nobody does, or does so no more. */
export async function findPortConflict(appId: number): Promise<PortConflict | null> {
  const port = missedPorts.get(appId);
  if (port === undefined || !(await isInUse(port))) return null;
  const holder = await findHolder(port);
  // A part of the app may have tried again with success.
  return holder?.appId === appId ? null : { port, holder };
}

/** The app of ours that listens on a port. */
export async function findHolder(port: number): Promise<Holder | null> {
  const listeners = (await listListeners()).filter((listener) => listener.port === port);
  if (listeners.length === 0) return null;
  for (const run of runningApps.values()) {
    const name = findApp(run.appId)?.name;
    if (run.mode === "cloud" || name === undefined) continue;
    const pids = await listProcessTree(run.process);
    if (listeners.some(({ pid }) => pids.includes(pid))) return { appId: run.appId, name };
  }
  return null;
}

/**
 * Ends a server that a command has left on the port that the app could not have: an agent that tries an app
 * often starts it in the background. Returns whether the port is free now.
 */
export async function endLeftServer(appId: number): Promise<boolean> {
  const missed = missedPorts.get(appId);
  if (missed === undefined) return false;
  const holder = (await listListeners()).find(({ port }) => port === missed);
  if (!holder || !(await isLeftBehind(holder.pid))) return false;
  // An app's own command may have ended, too.
  if ((await findPortConflict(appId))?.holder !== null) return false;
  await endListeners(missed, isLeftBehind);
  return !(await isInUse(missed));
}
