/*
 * Holds the newest console entries of each app in memory alone, so they are gone when the process
 * ends.
 */
import type { AppLogEntry } from "#bridge/contracts/misc.ts";

const maxEntriesPerApp = 1_000;

/** What windows have reported of each app's console, oldest first. */
const logs = new Map<number, AppLogEntry[]>();

export function appendAppLog(entry: AppLogEntry): void {
  const entries = logs.get(entry.appId) ?? [];
  logs.set(entry.appId, entries);
  // `push` returns the new length, so entry 1,001 drops the oldest.
  if (entries.push(entry) > maxEntriesPerApp) entries.shift();
}

export function getAppLogs(appId: number): readonly AppLogEntry[] {
  return logs.get(appId) ?? [];
}

export function clearAppLogs(appId: number | "all"): void {
  if (appId === "all") logs.clear();
  else logs.delete(appId);
}
