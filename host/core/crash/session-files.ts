/*
 * Keeps two small JSON files in the user data folder, one about the run of the host and one about
 * dead page processes. Writing and clearing go through `orLog`, so a full disk is logged instead
 * of thrown, and the readers answer null for what they can't use. What an earlier run left has to
 * be read before `writeCrashSentinel`, which replaces it. The renderer record instead adds up over
 * several crashes until it is cleared.
 */
import { existsSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { z } from "zod";
import {
  type PerformanceSnapshot,
  performanceSnapshotSchema,
} from "#bridge/shared/performance-snapshot.ts";
import { createLogger } from "#host/base/logging.ts";
import { writeWholeFileSync } from "#host/base/write-whole-file.ts";
import { getUserDataPath } from "../user-data.ts";

const log = createLogger("crash");

/**
 * A bad chat id is dropped by itself, but without a valid `ts` the whole sentinel reads as null.
 */
const sentinelSchema = z.object({
  /** When the run began, in milliseconds since the epoch. */
  ts: z.number(),
  /** The chat whose turn was started last. */
  activeChatId: z.number().optional().catch(undefined),
});
/** Stays on disk while the host runs; the next start finds it when that run was killed. */
export type CrashSentinel = z.output<typeof sentinelSchema>;

/**
 * Each field falls back on its own, so one bad value doesn't cost the rest: a record with just a
 * count of -2 reads as reason "unknown", count 1 and the time of reading.
 */
const rendererCrashSchema = z.object({
  reason: z.string().catch("unknown"),
  exitCode: z.number().optional().catch(undefined),
  timestamp: z.number().catch(() => Date.now()),
  /** Crashes since the last report. */
  count: z.number().positive().catch(1),
  performance: performanceSnapshotSchema.optional().catch(undefined),
});
/** Remembers that the process of a page died, until the next page load reports it. */
export type RendererCrashRecord = z.output<typeof rendererCrashSchema>;

export function getCrashSentinelPath(): string {
  return join(getUserDataPath(), "session.lock");
}

export function getRendererCrashRecordPath(): string {
  return join(getUserDataPath(), "renderer-crash.json");
}

export function writeCrashSentinel(): void {
  orLog("Error writing crash sentinel:", () => saveSentinel({ ts: Date.now() }));
}

export function setCrashSentinelActiveChat(activeChatId: number): void {
  orLog("Error updating crash sentinel active chat:", () => {
    // The file is rewritten whole, so the start of the run has to be carried over. A file with
    // just 1700000000000 is valid JSON but no object: the first read gives null and the second
    // finds the number.
    const ts = readCrashSentinel()?.ts ?? readOlderSentinel() ?? Date.now();
    saveSentinel({ ts, activeChatId });
  });
}

export function clearCrashSentinel(): void {
  orLog("Error clearing crash sentinel:", () => rmSync(getCrashSentinelPath(), { force: true }));
}

export function hasCrashSentinel(): boolean {
  return existsSync(getCrashSentinelPath());
}

export function readCrashSentinel(): CrashSentinel | null {
  try {
    return sentinelSchema.parse(JSON.parse(readFileSync(getCrashSentinelPath(), "utf8")));
  } catch {
    return null;
  }
}

function saveSentinel(sentinel: CrashSentinel): void {
  writeFileSync(getCrashSentinelPath(), JSON.stringify(sentinel));
}

/** Earlier versions wrote the time alone. */
function readOlderSentinel(): number | null {
  // An empty file gives 0 and the text of an object gives NaN; both end as null.
  const ts = hasCrashSentinel() ? Number(readFileSync(getCrashSentinelPath(), "utf8")) : 0;
  return Number.isFinite(ts) && ts > 0 ? ts : null;
}

export function writeRendererCrashRecord(crash: {
  reason: string;
  exitCode?: number | undefined;
  timestamp?: number | undefined;
  performance?: PerformanceSnapshot | undefined;
}): void {
  const previous = readRendererCrashRecord();
  // Reason, exit code and time are those of the latest crash, while the count grows: three crashes
  // without a clear leave 3. Earlier measurements stay when this crash brings none.
  const record: RendererCrashRecord = {
    reason: crash.reason,
    exitCode: crash.exitCode,
    timestamp: crash.timestamp ?? Date.now(),
    count: (previous?.count ?? 0) + 1,
    performance: crash.performance ?? previous?.performance,
  };
  orLog("Error writing renderer crash record:", () => {
    writeWholeFileSync(getRendererCrashRecordPath(), JSON.stringify(record));
  });
}

export function readRendererCrashRecord(): RendererCrashRecord | null {
  const path = getRendererCrashRecordPath();
  if (!existsSync(path)) return null;
  try {
    // Text that isn't JSON throws and is logged; JSON that is no object has no `data` and becomes
    // null without a log entry.
    return rendererCrashSchema.safeParse(JSON.parse(readFileSync(path, "utf8"))).data ?? null;
  } catch (error) {
    log.error("Error reading renderer crash record:", error);
    return null;
  }
}

export function clearRendererCrashRecord(): void {
  orLog("Error clearing renderer crash record:", () =>
    rmSync(getRendererCrashRecordPath(), { force: true }),
  );
}

/** A failure here costs a diagnosis and nothing else. */
function orLog(message: string, work: () => void): void {
  try {
    work();
  } catch (error) {
    log.error(message, error);
  }
}
