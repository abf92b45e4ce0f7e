/*
 * Describes a snapshot of memory use, from the application's own processes through those of
 * running apps to the whole machine. The smaller schemas are nested into one report, whose parts
 * carry their own optional error, so one failed reading need not void the rest. Units differ
 * between levels: single processes are given in kB, totals in MB.
 */
import { z } from "zod";

/**
 * Shared by the app trees and the top processes, so a change here alters both.
 */
const processEntrySchema = z.object({
  pid: z.number(),
  rssKb: z.number(),
  command: z.string(),
});
export type ProcessEntry = z.infer<typeof processEntrySchema>;

/**
 * Convert before comparing an entry with the total: `workingSetSizeKb` is in kB,
 * `totalWorkingSetSizeMb` in MB.
 */
const shellMemorySchema = z.object({
  processes: z.array(
    z.object({
      type: z.string(),
      pid: z.number(),
      workingSetSizeKb: z.number(),
      creationTime: z.number(),
      name: z.string().optional(),
      serviceName: z.string().optional(),
    }),
  ),
  totalWorkingSetSizeMb: z.number(),
  mainProcess: z.object({
    rssMb: z.number(),
    heapTotalMb: z.number(),
    heapUsedMb: z.number(),
    externalMb: z.number(),
  }),
  scriptHeap: z.object({
    heapSizeLimitMb: z.number(),
    totalHeapSizeMb: z.number(),
    usedHeapSizeMb: z.number(),
    mallocedMemoryMb: z.number(),
    externalMemoryMb: z.number(),
  }),
  error: z.string().optional(),
});

/**
 * Only the platform and the total are required. A missing figure means that it was not given, not
 * that it is zero. The fields of `vmStat` that end in `Pages` count pages: 1000 free pages of
 * 16384 bytes are 16,384,000 bytes.
 */
const systemMemorySchema = z.object({
  platform: z.string(),
  totalMemoryMb: z.number(),
  appMemoryMb: z.number().optional(),
  reclaimableMb: z.number().optional(),
  freeMb: z.number().optional(),
  swapUsedMb: z.number().optional(),
  swapTotalMb: z.number().optional(),
  pressureDetected: z.boolean().optional(),
  vmStat: z
    .object({
      pageSizeBytes: z.number(),
      freePages: z.number(),
      activePages: z.number(),
      inactivePages: z.number(),
      speculativePages: z.number(),
      wiredPages: z.number(),
      purgeablePages: z.number(),
      compressorPages: z.number(),
      pageouts: z.number(),
    })
    .optional(),
  /** Where the platform gives no finer figures. */
  fallback: z
    .object({ usedMemoryMb: z.number(), freeMemoryMb: z.number(), usagePercent: z.number() })
    .optional(),
  error: z.string().optional(),
});
export type SystemMemoryReport = z.infer<typeof systemMemorySchema>;

/** Where the machine's memory goes; each part says for itself what could not be read. */
export const memoryDiagnosticsSchema = z.object({
  collectedAt: z.string(),
  platform: z.string(),
  /** The application's own processes. */
  shell: shellMemorySchema,
  /** The processes of each running app. */
  appProcessTrees: z.object({
    supported: z.boolean(),
    trees: z.array(
      z.object({
        appId: z.number(),
        rootPid: z.number(),
        processes: z.array(processEntrySchema),
        totalRssMb: z.number(),
        note: z.string().optional(),
      }),
    ),
    error: z.string().optional(),
  }),
  systemMemory: systemMemorySchema,
  /** Captured only when memory is short. */
  topProcesses: z.object({
    captured: z.boolean(),
    reason: z.string(),
    processes: z.array(processEntrySchema).optional(),
    error: z.string().optional(),
  }),
});
export type MemoryDiagnostics = z.infer<typeof memoryDiagnosticsSchema>;
