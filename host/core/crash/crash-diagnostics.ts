/*
 * Works out how the previous run ended from three traces: a sentinel file, an older flag in the
 * settings, and the dumps of crashed processes. `startRun` has to come first, because it reads the
 * traces before it leaves a new sentinel, and because judging a dump depends on what it found. The
 * findings stay in memory until the main window can be told, and are then reset. Crashes of a
 * single page take another path: they are recorded on disk when they happen and reported through a
 * page that has loaded.
 */
import { join } from "node:path";
import { systemEvents } from "#bridge/contracts/system.ts";
import type { PerformanceSnapshot } from "#bridge/shared/performance-snapshot.ts";
import type { ShellWindow } from "#host/desktop/types.ts";
import { createLogger } from "#host/base/logging.ts";
import { readSettings, tryWriteSettings } from "../settings/index.ts";
import { sendTelemetryEventTo } from "#bridge/host/telemetry.ts";
import { getUserDataPath } from "../user-data.ts";
import { collectDumps } from "./dump-folder.ts";
import { type NativeCrashSummary, readMinidumpFile } from "./minidump.ts";
import { classifyOutOfMemory } from "./out-of-memory.ts";
import {
  clearRendererCrashRecord,
  hasCrashSentinel,
  readCrashSentinel,
  readRendererCrashRecord,
  writeCrashSentinel,
  writeRendererCrashRecord,
} from "./session-files.ts";
import {
  crashAnnotationProperties,
  performanceTelemetryProperties,
  withoutMissing,
} from "./telemetry-properties.ts";

const log = createLogger("crash");

interface PendingNativeCrash {
  summary: NativeCrashSummary;
  /** The dump names the main process itself, or only fits to a run that did not end cleanly. */
  attribution: "ptype" | "sentinel";
}

/**
 * Finds out at start how the previous run ended, and tells the main window once, when its page is
 * there. Dumps never leave the machine.
 */
export class CrashDiagnostics {
  readonly #crashDumps: string;
  /**
   * Asked at each delivery instead of once, since the main window may not exist when this object
   * is made.
   */
  readonly #mainWindow: () => ShellWindow | null;
  #previousRunCrashed = false;
  #previousPerformance: PerformanceSnapshot | null = null;
  #activeChatId: number | undefined;
  #nativeCrash: PendingNativeCrash | null = null;
  /**
   * Holds the promise, not a flag, so that callers who come during the collection wait for its end
   * too.
   */
  #collection: Promise<void> | null = null;

  constructor(options: { crashDumps: string; mainWindow(): ShellWindow | null }) {
    this.#crashDumps = options.crashDumps;
    this.#mainWindow = options.mainWindow;
  }

  /** Comes once at start, before anything measures the new run. */
  startRun(): void {
    const { isRunning, lastKnownPerformance } = readSettings();
    // Either trace is enough. Both are read before the lines below clear the flag and write the
    // sentinel of this run; in the other order each start would look like a crash.
    if (hasCrashSentinel() || isRunning) {
      log.warn("App was force-closed on previous run");
      this.#previousRunCrashed = true;
      this.#activeChatId = readCrashSentinel()?.activeChatId;
      if (lastKnownPerformance) {
        log.warn("Last known performance:", lastKnownPerformance);
        // Kept only after a run that ended badly. A native crash found without such a trace is
        // therefore reported without performance data.
        this.#previousPerformance = lastKnownPerformance;
      }
    }
    // Left set, the flag would make the next start count as a crash again.
    if (isRunning)
      tryWriteSettings({ isRunning: false }, "clearing the legacy isRunning crash flag");
    writeCrashSentinel();
  }

  /** Reads the dumps of crashed processes and puts them away; later calls of a run do nothing. */
  collectNativeCrashDumps(): Promise<void> {
    const userData = getUserDataPath();
    this.#collection ??= collectDumps(
      {
        crashDumps: this.#crashDumps,
        reports: join(userData, "crash-reports"),
        olderReports: join(userData, "velkrin-studio-crash-reports"),
      },
      async (path) => {
        const summary = await readMinidumpFile(path);
        // A dump that gives no summary has no part in the explanation.
        if (summary) this.#consider(summary);
      },
    );
    return this.#collection;
  }

  /**
   * Comes once for each readable dump and keeps one of them. The first that fits stays, except
   * that one naming the main process replaces one that only fits by circumstance. Given an unnamed
   * dump and then two of "browser", the first "browser" dump is kept. Which dump wins thus depends
   * on the order in which `collectDumps` hands them over.
   */
  #consider(summary: NativeCrashSummary): void {
    const { ptype, crashReason, faultingModule, faultingOffset } = summary;
    log.info("Native crash:", ptype, crashReason, faultingModule, faultingOffset);
    const attribution = this.#attributionOf(summary);
    if (!attribution) return;
    const isBetter = attribution === "ptype" && this.#nativeCrash?.attribution === "sentinel";
    if (!this.#nativeCrash || isBetter) this.#nativeCrash = { summary, attribution };
  }

  /**
   * "browser" is Chromium's name for the main process. A dump that names another type, such as
   * "renderer", is left out; one that names none counts only if the previous run ended badly, so
   * `startRun` must have run before.
   */
  #attributionOf({ ptype, annotations }: NativeCrashSummary) {
    const processType = ptype ?? annotations?.process_type;
    if (processType === "browser") return "ptype";
    return processType === undefined && this.#previousRunCrashed ? "sentinel" : null;
  }

  /** Tells a window that has loaded its page how the previous run ended; once in a run. */
  async deliverCrashNotice(window: ShellWindow): Promise<void> {
    // The only wait in this method. From here on the check, the sending and the reset run without
    // a break, so of two calls at once only one can send.
    await this.collectNativeCrashDumps();
    // Checked after the wait, because the window may have been closed meanwhile. The findings then
    // stay for the next window that loads.
    const isMain = window === this.#mainWindow() && !window.isDestroyed();
    if (!isMain || !(this.#previousRunCrashed || this.#nativeCrash)) return;
    const performance = this.#previousPerformance;
    const { channel, payload } = systemEvents.forceCloseDetected;
    // The application outlives the process that draws its windows: a dump of that is no forced close.
    if (this.#previousRunCrashed)
      window.page.send(
        channel,
        payload.parse({
          performanceData: performance ?? undefined,
          activeChatId: this.#activeChatId,
        }),
      );
    const properties = crashProperties(this.#nativeCrash, performance);
    sendTelemetryEventTo(window.page, "app:crash_detected", properties);
    // Reset only after sending, so that an error on the way does not lose the findings.
    this.#nativeCrash = null;
    this.#previousPerformance = null;
    this.#activeChatId = undefined;
    this.#previousRunCrashed = false;
  }

  /** The process of a window's page has died. */
  recordPageCrash({ reason, exitCode }: { reason: string; exitCode: number }): void {
    // Read at the moment of the crash and stored in the record, so that the report does not depend
    // on what the settings hold later.
    const performance = readSettings().lastKnownPerformance;
    writeRendererCrashRecord({ reason, exitCode, performance });
  }

  /** Reports what `recordPageCrash` has noted, through a window whose page has loaded. */
  reportPageCrash(window: ShellWindow): void {
    const record = readRendererCrashRecord();
    if (!record) return;
    const { reason, exitCode, count, timestamp, performance } = record;
    sendTelemetryEventTo(
      window.page,
      "renderer:crash_detected",
      withoutMissing({
        error: true,
        reason,
        exit_code: exitCode,
        crash_count: count,
        crash_timestamp: timestamp,
        ms_since_crash: Date.now() - timestamp,
        has_performance_data: performance !== undefined,
        ...(performance && performanceTelemetryProperties(performance)),
      }),
    );
    // Cleared after sending, so each record is reported once; without a record the method returns
    // early.
    clearRendererCrashRecord();
  }
}

/**
 * Joins the two sources, either of which may be null. Spreading null or false adds no keys, so a
 * crash without a dump has "unknown" as its cause and no dump details, and `oom_signals` appears
 * only if there are signals.
 */
function crashProperties(
  crash: PendingNativeCrash | null,
  performance: PerformanceSnapshot | null,
): Record<string, unknown> {
  const nativeCrash = crash?.summary ?? null;
  const { verdict, signals } = classifyOutOfMemory({ nativeCrash, performance });
  return withoutMissing({
    error: true,
    has_performance_data: performance !== null,
    ...(performance && performanceTelemetryProperties(performance)),
    crash_cause: crash ? "native" : "unknown",
    ...(crash && nativeCrashProperties(crash)),
    oom_verdict: verdict,
    ...(signals.length > 0 && { oom_signals: signals.join(",") }),
  });
}

/**
 * Gives the fields of the summary their telemetry names. Those the dump did not yield are
 * undefined here; `crashProperties` passes the result through `withoutMissing`.
 */
function nativeCrashProperties({
  summary,
  attribution,
}: PendingNativeCrash): Record<string, unknown> {
  return {
    crash_attribution: attribution,
    crash_reason: summary.crashReason,
    exception_code: summary.exceptionCode,
    fault_address: summary.faultAddress,
    access_type: summary.accessType,
    in_page_error_status: summary.inPageErrorStatus,
    oom_allocation_size_bytes: summary.oomAllocationSizeBytes,
    fast_fail_code: summary.fastFailCode,
    faulting_module: summary.faultingModule,
    faulting_offset: summary.faultingOffset,
    faulting_debug_file: summary.faultingDebugFile,
    faulting_debug_id: summary.faultingDebugId,
    ...crashAnnotationProperties(summary.annotations ?? {}),
  };
}
