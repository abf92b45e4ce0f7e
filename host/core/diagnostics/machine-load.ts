import { cpus, freemem, totalmem } from "node:os";
import { getHeapStatistics } from "node:v8";

const bytesPerMB = 1_048_576;

/** What this process and the machine use at one moment; all figures are counters of the system. */
export interface MachineLoad {
  /** Milliseconds of a clock that never jumps. */
  time: number;
  /** Microseconds that this process has spent on a processor. */
  processCpu: number;
  /** Milliseconds of all processor cores together. */
  cores: { idle: number; total: number };
  /** Megabytes. */
  memory: number;
  peakMemory: number;
  heapUsed: number;
  heapLimit: number;
  systemMemoryUsed: number;
  systemMemoryTotal: number;
}

export function readMachineLoad(): MachineLoad {
  const { user, system } = process.cpuUsage();
  const heap = getHeapStatistics();
  const times = cpus().map((core) => core.times);
  const total = totalmem();
  return {
    time: performance.now(),
    processCpu: user + system,
    cores: {
      idle: sum(times.map(({ idle }) => idle)),
      total: sum(times.flatMap((core) => Object.values(core))),
    },
    memory: megabytes(process.memoryUsage.rss()),
    // The system counts this one in kilobytes.
    peakMemory: megabytes(process.resourceUsage().maxRSS * 1_024),
    heapUsed: megabytes(heap.used_heap_size),
    heapLimit: megabytes(heap.heap_size_limit),
    systemMemoryUsed: megabytes(total - freemem()),
    systemMemoryTotal: megabytes(total),
  };
}

/** Percentages of processor time between two moments. */
export function cpuUseBetween(
  before: MachineLoad,
  now: MachineLoad,
): { process: number; system: number } {
  const idle = now.cores.idle - before.cores.idle;
  const total = now.cores.total - before.cores.total;
  return {
    process: percent(now.processCpu - before.processCpu, (now.time - before.time) * 1_000),
    system: total > 0 ? roundPercent(100 - (100 * idle) / total) : 0,
  };
}

/** With two decimals; 0 when there is nothing to compare with. */
export function percent(part: number, whole: number): number {
  return whole > 0 ? roundPercent((part / whole) * 100) : 0;
}

function roundPercent(value: number): number {
  return Math.round(value * 100) / 100;
}

function megabytes(bytes: number): number {
  return Math.round(bytes / bytesPerMB);
}

function sum(values: number[]): number {
  return values.reduce((result, value) => result + value, 0);
}
