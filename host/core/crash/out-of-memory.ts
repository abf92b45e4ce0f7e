/*
 * Judges from a dump and the last memory measurements whether a process ran out of memory. Both
 * sources are turned into lists of signal names, and the verdict follows from which list has
 * entries. A dump outranks the measurements, which decide only when there is none.
 */
import type { PerformanceSnapshot } from "#bridge/shared/performance-snapshot.ts";
import type { NativeCrashSummary } from "./minidump.ts";

export interface OomVerdict {
  /** Without a dump, the last measurements can only raise a suspicion. */
  verdict: "native_oom" | "suspected_oom" | "none";
  /**
   * The facts found, native ones first; they may be present even when the verdict is "none".
   */
  signals: string[];
}

const outOfMemoryException = 0xe0000008;
const nearLimit = 0.95;

/** Decides whether a lack of memory ended the previous run. */
export function classifyOutOfMemory({
  nativeCrash,
  performance,
  platform = process.platform,
}: {
  nativeCrash: NativeCrashSummary | null;
  performance: PerformanceSnapshot | null;
  platform?: NodeJS.Platform;
}): OomVerdict {
  const native = nativeCrash ? nativeSignals(nativeCrash) : [];
  const measured = performance ? performanceSignals(performance, platform) : [];
  const signals = [...native, ...measured];
  if (native.length > 0) return { verdict: "native_oom", signals };
  // A dump without native signals rules out the suspicion: a heap at 960 of 1000 MB is still
  // listed, but the verdict is "none".
  return { verdict: !nativeCrash && signals.length > 0 ? "suspected_oom" : "none", signals };
}

function nativeSignals(crash: NativeCrashSummary): string[] {
  const annotations = Object.entries(crash.annotations ?? {});
  const isHeapOom = annotations.some(
    ([key, value]) => key.endsWith("v8-oom.is_heap_oom") && value === "1",
  );
  // The specific note replaces the general one, so at most one of the two is listed.
  const engineNote = isHeapOom
    ? "v8_heap_oom_annotation"
    : annotations.some(([key]) => /v8-oom[.-]/.test(key)) && "v8_oom_annotation";
  // Failed checks yield false and are filtered out. An allocation size of 0 still counts, because
  // it is compared with undefined.
  return [
    crash.exceptionCode === outOfMemoryException && "oom_exception_code",
    crash.oomAllocationSizeBytes !== undefined && "oom_allocation_size",
    Boolean(crash.annotations?.["oom-size"]) && "oom_size_annotation",
    engineNote,
  ].filter((signal) => signal !== false);
}

function performanceSignals(performance: PerformanceSnapshot, platform: NodeJS.Platform): string[] {
  const { heapUsedMB, heapLimitMB, systemMemoryUsageMB, systemMemoryTotalMB } = performance;
  return [
    isNearLimit(heapUsedMB, heapLimitMB) && "heap_near_limit",
    // Elsewhere the system's own caches count as used.
    platform === "win32" &&
      isNearLimit(systemMemoryUsageMB, systemMemoryTotalMB) &&
      "system_memory_near_limit",
  ].filter((signal) => signal !== false);
}

function isNearLimit(used = 0, limit = 0): boolean {
  // Missing numbers become 0, and a limit of 0 gives false before the division. 950 of 1000 counts
  // as near, 949 does not.
  return limit > 0 && used / limit >= nearLimit;
}
