/*
 * Samples the load of the process and the machine on a timer and stores the latest snapshot in the
 * settings, along with the peaks so far. Each sample first asks for the list of processes, then
 * reads the load and compares it with the previous reading, because processor use can only be told
 * from the difference of two counters. The first sample is therefore logged but not saved.
 * Stopping takes a final sample without the list.
 */
import type { ActivitySnapshot, PerformanceSnapshot } from "#bridge/shared/performance-snapshot.ts";
import type { ShellProcess } from "#host/desktop/types.ts";
import { createLogger } from "#host/base/logging.ts";
import { writeSettings } from "../settings/index.ts";
import {
  type MachineLoad,
  percent,
  processCpuPercent,
  readMachineLoad,
  sampleSystemCpuPercent,
} from "./machine-load.ts";

const log = createLogger("performance-monitor");

const sampleIntervalMs = 30_000;

export interface PerformanceMonitorOptions {
  /** Every process of the application. */
  processes(): Promise<ShellProcess[]>;
  /** What the application is busy with. */
  activity(): ActivitySnapshot;
  /**
   * Falls back to readMachineLoad; tests pass their own to control the figures.
   */
  readLoad?(): MachineLoad;
}

/**
 * The three figures start at 0 and are always there, while the activity and the time are absent
 * until a first peak is recorded.
 */
type Peaks = Required<Pick<PerformanceSnapshot, "peakHeapUsedMB" | "peakHeapPct" | "peakRssMB">> &
  Pick<PerformanceSnapshot, "peakActivity" | "peakTimestamp">;

/**
 * Writes into the settings, twice a minute, what the application uses and does: after a crash, the
 * next run reads there how it came to it.
 */
export class PerformanceMonitor {
  readonly #options: PerformanceMonitorOptions;
  readonly #readLoad: () => MachineLoad;
  #timer: NodeJS.Timeout | null = null;
  /**
   * The reading that the next sample is compared with. Stopping does not clear it, nor the peaks.
   */
  #previous: MachineLoad | null = null;
  #peaks: Peaks = { peakHeapUsedMB: 0, peakHeapPct: 0, peakRssMB: 0 };
  /**
   * Kept apart from the other peaks because each type of process has its highest value at its own
   * moment.
   */
  readonly #peakWorkingSets: Record<string, number> = {};

  constructor(options: PerformanceMonitorOptions) {
    this.#options = options;
    this.#readLoad = options.readLoad ?? readMachineLoad;
  }

  startPerformanceMonitor(): void {
    if (this.#timer) {
      log.warn("Performance monitoring already started");
      return;
    }
    log.info("Starting performance monitoring");
    this.#timer = setInterval(() => void this.samplePerformance(), sampleIntervalMs);
    // The interval fires only after 30 seconds. Sampling at once sets the baseline now, so the
    // first tick can already save a snapshot.
    void this.samplePerformance();
  }

  stopPerformanceMonitor(): void {
    if (!this.#timer) return;
    log.info("Stopping performance monitoring");
    clearInterval(this.#timer);
    this.#timer = null;
    // The application ends at once, so the list of its processes would come too late.
    this.#record(null);
  }

  async samplePerformance(): Promise<void> {
    // If the processes can't be listed, the sample goes on with null and merely lacks the figures
    // per type.
    const processes = await this.#options.processes().catch(() => null);
    this.#record(processes && workingSetsOf(processes));
  }

  #record(workingSets: Record<string, number> | null): void {
    try {
      const load = this.#readLoad();
      const previous = this.#previous;
      // The baseline moves on before saving, so a failed write does not stretch the next
      // comparison over two intervals. If reading the load fails, the old baseline stays.
      this.#previous = load;
      if (previous) this.#save(previous, load, workingSets);
      else logFirstSample(load, workingSets);
    } catch (error) {
      // A failed reading or write costs one sample; the timer keeps running, and stopping does not
      // throw.
      log.error("Error capturing performance metrics:", error);
    }
  }

  #save(
    previous: MachineLoad,
    load: MachineLoad,
    workingSets: Record<string, number> | null,
  ): void {
    const cpu = processCpuPercent(previous, load);
    const systemCpu = sampleSystemCpuPercent(previous, load);
    const activity = this.#options.activity();
    log.debug(
      `Performance: Memory=${load.memory}MB, Heap=${load.heapUsed}/${load.heapLimit}MB, ` +
        `All Processes=${totalOf(workingSets)}MB, CPU=${cpu}%, ` +
        `System Memory=${load.systemMemoryUsed}/${load.systemMemoryTotal}MB ` +
        `(${systemMemoryPercent(load)}%), System CPU=${systemCpu}%`,
    );
    // This has to come before the snapshot is built, or a new peak would be missing from the very
    // sample that caused it.
    this.#raisePeaks(load, activity, workingSets ?? {});
    // Spreading a null leaves processWorkingSetsMB out altogether. The peaks per type are copied,
    // since the monitor goes on changing its own object.
    const lastKnownPerformance: PerformanceSnapshot = {
      timestamp: Date.now(),
      memoryUsageMB: load.memory,
      cpuUsagePercent: cpu,
      systemMemoryUsageMB: load.systemMemoryUsed,
      systemMemoryTotalMB: load.systemMemoryTotal,
      systemCpuPercent: systemCpu,
      heapUsedMB: load.heapUsed,
      heapLimitMB: load.heapLimit,
      ...(workingSets && { processWorkingSetsMB: workingSets }),
      activity,
      ...this.#peaks,
      peakProcessWorkingSetsMB: { ...this.#peakWorkingSets },
    };
    writeSettings({ lastKnownPerformance });
  }

  #raisePeaks(
    load: MachineLoad,
    activity: ActivitySnapshot,
    workingSets: Record<string, number>,
  ): void {
    for (const [type, megabytes] of Object.entries(workingSets))
      this.#peakWorkingSets[type] = Math.max(this.#peakWorkingSets[type] ?? 0, megabytes);
    const { peakHeapUsedMB, peakHeapPct, peakRssMB } = this.#peaks;
    const heapPercent = percent(load.heapUsed, load.heapLimit);
    // One rising figure is enough to move the activity and the time to this sample, while the
    // others keep their maximum. With peaks of 900 MB and 90%, a heap of 40 MB changes nothing
    // unless the peak memory of the process has grown.
    const hasRisen =
      load.heapUsed > peakHeapUsedMB || heapPercent > peakHeapPct || load.peakMemory > peakRssMB;
    if (!hasRisen) return;
    this.#peaks = {
      peakHeapUsedMB: Math.max(peakHeapUsedMB, load.heapUsed),
      peakHeapPct: Math.max(peakHeapPct, heapPercent),
      peakRssMB: Math.max(peakRssMB, load.peakMemory),
      peakActivity: activity,
      peakTimestamp: Date.now(),
    };
  }
}

/** There is no use of the processor to tell before the second sample. */
function logFirstSample(load: MachineLoad, workingSets: Record<string, number> | null): void {
  log.debug(
    `Performance: Memory=${load.memory}MB, All Processes=${totalOf(workingSets)}MB, ` +
      `CPU=initializing, System Memory=${systemMemoryPercent(load)}%, System CPU=initializing`,
  );
}

function systemMemoryPercent(load: MachineLoad): number {
  return percent(load.systemMemoryUsed, load.systemMemoryTotal);
}

/**
 * A question mark keeps an unknown total apart from a real 0 in the log.
 */
function totalOf(workingSets: Record<string, number> | null): number | "?" {
  return workingSets ? Object.values(workingSets).reduce((sum, one) => sum + one, 0) : "?";
}

/** Megabytes by type of process; null where the system does not tell them. */
function workingSetsOf(processes: ShellProcess[]): Record<string, number> | null {
  const kilobytes = new Map<string, number>();
  for (const { type, workingSetKB } of processes) {
    if (workingSetKB === undefined) continue;
    const key = type.toLowerCase();
    // Kilobytes are added up per type before rounding, so two tabs of 512 KB make 1 MB; rounded
    // one by one they would make 2.
    kilobytes.set(key, (kilobytes.get(key) ?? 0) + workingSetKB);
  }
  if (kilobytes.size === 0) return null;
  return Object.fromEntries(
    [...kilobytes].map(([type, total]) => [type, Math.round(total / 1_024)]),
  );
}
