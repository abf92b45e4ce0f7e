import type { AppLogEntry } from "#bridge/contracts/misc.ts";
import { truncateToUtf8Bytes, utf8ByteLength } from "#bridge/shared/utf8.ts";
import { phrase } from "#ui/base/translations/translator.ts";
import { maxMessageBytes, truncateLogText } from "./console-text.ts";

export interface ConsoleEntry extends AppLogEntry {
  /** Only on the line that stands for dropped entries, which never leaves the window. */
  __velkrinStudioConsoleOmissionMarker?: true;
}

const maxEntries = 1000;
const maxBytes = 2 * 1024 * 1024;
const maxSourceNameBytes = 1024;

/** Every append adds up the whole list, so each entry is measured only once. */
const byteLengths = new WeakMap<ConsoleEntry, number>();

function consoleEntryByteLength(entry: ConsoleEntry): number {
  const bytes =
    byteLengths.get(entry) ??
    utf8ByteLength(entry.message) + utf8ByteLength(entry.sourceName ?? "");
  byteLengths.set(entry, bytes);
  return bytes;
}

/** Returns the same record when it is within the limits. */
export function clampConsoleEntry(entry: ConsoleEntry, appId = entry.appId): ConsoleEntry {
  const message = truncateLogText(entry.message, maxMessageBytes);
  const sourceName = entry.sourceName
    ? truncateToUtf8Bytes(entry.sourceName, maxSourceNameBytes, "… [source truncated]")
    : undefined;
  const isSame =
    message === entry.message && sourceName === entry.sourceName && appId === entry.appId;
  return isSame ? entry : { ...entry, appId, message, sourceName };
}

function createConsoleOmissionEntry(appId: number, timestamp: number): ConsoleEntry {
  return {
    appId,
    level: "warn",
    type: "server",
    message: String(phrase("home:shared.appRun.olderPreviewLogsOmitted")),
    sourceName: "Morvint Studio",
    timestamp,
    __velkrinStudioConsoleOmissionMarker: true,
  };
}

const markerBytes = consoleEntryByteLength(createConsoleOmissionEntry(0, 0));

export const isConsoleOmissionMarker = (entry: ConsoleEntry): boolean =>
  entry.__velkrinStudioConsoleOmissionMarker === true;

/** The newest entries that fit, oldest first, behind one marker if any were ever dropped. */
export function mergeConsoleEntriesWithinLimits(
  appId: number,
  existing: readonly ConsoleEntry[],
  incoming: readonly ConsoleEntry[],
): ConsoleEntry[] {
  // One more than fits, so that a large batch still counts as cut.
  const newest = incoming.slice(-maxEntries - 1).map((entry) => clampConsoleEntry(entry, appId));
  const all = [...existing, ...newest];
  const entries = all.filter((entry) => !isConsoleOmissionMarker(entry));
  if (newestWithin(entries, maxEntries, maxBytes).length === all.length) return entries;
  const kept = newestWithin(entries, maxEntries - 1, maxBytes - markerBytes);
  return kept[0] ? [createConsoleOmissionEntry(appId, kept[0].timestamp), ...kept] : kept;
}

function newestWithin(entries: ConsoleEntry[], count: number, bytes: number): ConsoleEntry[] {
  const candidates = entries.slice(-count);
  let total = 0;
  const lastDropped = candidates.findLastIndex((entry) => {
    total += consoleEntryByteLength(entry);
    return total > bytes;
  });
  return candidates.slice(lastDropped + 1);
}
