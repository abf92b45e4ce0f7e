/*
 * Turns what is known about a crash into flat properties for analytics. The last measurements and
 * the peak ones pass through the same two helpers, told apart by a prefix, and `withoutMissing`
 * then drops what the snapshot lacks. Annotations take a path of their own, past the check of
 * `isAllowedAnnotation`. Nothing here keeps state between calls or changes its input.
 */
import type { ActivitySnapshot, PerformanceSnapshot } from "#bridge/shared/performance-snapshot.ts";
import { type Annotations, isAllowedAnnotation } from "./annotations.ts";

type Properties = Record<string, unknown>;

/** The last measurements before a crash, as analytics name them. */
export function performanceTelemetryProperties(
  snapshot: PerformanceSnapshot,
  now = Date.now(),
): Properties {
  return withoutMissing({
    last_known_memory_mb: snapshot.memoryUsageMB,
    last_known_cpu_pct: snapshot.cpuUsagePercent,
    last_known_system_memory_mb: snapshot.systemMemoryUsageMB,
    last_known_system_memory_total_mb: snapshot.systemMemoryTotalMB,
    last_known_system_cpu_pct: snapshot.systemCpuPercent,
    last_known_snapshot_timestamp: snapshot.timestamp,
    time_since_last_heartbeat_ms: now - snapshot.timestamp,
    last_known_heap_used_mb: snapshot.heapUsedMB,
    last_known_heap_limit_mb: snapshot.heapLimitMB,
    peak_heap_used_mb: snapshot.peakHeapUsedMB,
    peak_heap_pct: snapshot.peakHeapPct,
    peak_rss_mb: snapshot.peakRssMB,
    peak_timestamp: snapshot.peakTimestamp,
    ...workingSetProperties("last_known_working_set", snapshot.processWorkingSetsMB),
    ...workingSetProperties("peak_working_set", snapshot.peakProcessWorkingSetsMB),
    ...activityProperties("last_known", snapshot.activity),
    ...activityProperties("peak", snapshot.peakActivity),
  });
}

const namedTypes: ReadonlySet<string> = new Set(["browser", "tab", "gpu", "utility"]);

/**
 * Types outside `namedTypes` are added up, so that the set of property names stays fixed. Sizes of
 * 90 for `gpu`, 10 for `a` and 5 for `b` give 90 under `_gpu_mb` and 15 under `_other_mb`. A
 * missing set gives no properties, and a sum of 0 is left out.
 */
function workingSetProperties(prefix: string, sets: Record<string, number> = {}): Properties {
  const properties: Properties = {};
  let others = 0;
  for (const [type, megabytes] of Object.entries(sets)) {
    if (namedTypes.has(type)) properties[`${prefix}_${type}_mb`] = megabytes;
    else others += megabytes;
  }
  if (others > 0) properties[`${prefix}_other_mb`] = others;
  return properties;
}

function activityProperties(prefix: string, activity?: ActivitySnapshot): Properties {
  return activity
    ? {
        [`${prefix}_active_streams`]: activity.activeStreams,
        [`${prefix}_running_apps`]: activity.runningApps,
        [`${prefix}_extract_codebase`]: activity.extractCodebase,
        [`${prefix}_ts_utility_process`]: activity.tsUtilityProcess,
      }
    : {};
}

/** Only what the crashed process noted under a known name; the rest is counted. */
export function crashAnnotationProperties(annotations: Annotations): Properties {
  const properties: Properties = {};
  let dropped = 0;
  for (const [key, value] of Object.entries(annotations)) {
    // The key is checked as it was noted, and only then rewritten: `Page-Load..State`, if allowed,
    // becomes `crash_annotation_page_load_state`, with one underscore for each run of other
    // characters.
    if (isAllowedAnnotation(key))
      properties[`crash_annotation_${key.toLowerCase().replace(/[^a-z0-9]+/g, "_")}`] = value;
    else dropped++;
  }
  if (dropped > 0) properties.crash_annotations_dropped = dropped;
  return properties;
}

/**
 * Takes out undefined alone; null, 0 and false are values and stay.
 */
export function withoutMissing(properties: Properties): Properties {
  return Object.fromEntries(Object.entries(properties).filter(([, value]) => value !== undefined));
}
