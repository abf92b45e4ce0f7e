import type { AppLogEntry } from "#bridge/contracts/misc.ts";

const maxEntries = 1_000;
const maxCharacters = 2 * 1024 * 1024;

/** What each app's server has printed and its page has logged, oldest first. The agent reads it. */
const logs = new Map<number, { entries: AppLogEntry[]; characters: number }>();

export function appendAppLog(entry: AppLogEntry): void {
  const log = logs.get(entry.appId) ?? { entries: [], characters: 0 };
  const isSame = ({ type, timestamp, message }: AppLogEntry) =>
    type === entry.type && timestamp === entry.timestamp && message === entry.message;
  // Each window asks for these itself, and once more after a reload.
  if (entry.type === "edge-function" && log.entries.some(isSame)) return;
  logs.set(entry.appId, log);
  log.entries.push(entry);
  log.characters += entry.message.length;
  while (log.entries.length > maxEntries || log.characters > maxCharacters)
    log.characters -= log.entries.shift()?.message.length ?? 0;
}

export function getAppLogs(appId: number): readonly AppLogEntry[] {
  return logs.get(appId)?.entries ?? [];
}

export function clearAppLogs(appId: number | "all"): void {
  if (appId === "all") logs.clear();
  else logs.delete(appId);
}
