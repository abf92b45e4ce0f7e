import { z } from "zod";

const megabytesByProcessType = z.record(z.string(), z.number());

/** What the application was busy with when a sample was taken. */
const activitySnapshotSchema = z.object({
  activeStreams: z.number(),
  runningApps: z.number(),
  /** A codebase is being read for a prompt. */
  extractCodebase: z.boolean(),
  /** The heavy worker operation in progress. */
  tsUtilityProcess: z.enum(["code-explorer", "supabase-dependency-analysis", "tsc"]).nullable(),
});
export type ActivitySnapshot = z.output<typeof activitySnapshotSchema>;

/** Memory and processor use at one moment, with the peaks of the run so far. */
export const performanceSnapshotSchema = z.object({
  /** Milliseconds since the epoch. */
  timestamp: z.number(),
  memoryUsageMB: z.number(),
  cpuUsagePercent: z.number().optional(),
  systemMemoryUsageMB: z.number().optional(),
  systemMemoryTotalMB: z.number().optional(),
  systemCpuPercent: z.number().optional(),
  heapUsedMB: z.number().optional(),
  heapLimitMB: z.number().optional(),
  processWorkingSetsMB: megabytesByProcessType.optional(),
  activity: activitySnapshotSchema.optional(),
  peakHeapUsedMB: z.number().optional(),
  peakHeapPct: z.number().optional(),
  peakRssMB: z.number().optional(),
  peakProcessWorkingSetsMB: megabytesByProcessType.optional(),
  /** The activity of the sample that last raised a peak. */
  peakActivity: activitySnapshotSchema.optional(),
  peakTimestamp: z.number().optional(),
});
export type PerformanceSnapshot = z.output<typeof performanceSnapshotSchema>;
