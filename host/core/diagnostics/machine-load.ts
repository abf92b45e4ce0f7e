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

/** How busy this process kept one processor core between two moments. */
export function processCpuPercent(before: MachineLoad, now: MachineLoad): number {
  return percent(now.processCpu - before.processCpu, (now.time - before.time) * 1_000);
}

/** How busy all cores of the machine were between two moments. */
export function sampleSystemCpuPercent(before: MachineLoad, now: MachineLoad): number {
  const total = now.cores.total - before.cores.total;
  const idle = now.cores.idle - before.cores.idle;
  return percent(total - idle, total);
}

/** With two decimals; 0 when there is nothing to compare with. */
export function percent(part: number, whole: number): number {
  return whole > 0 ? Math.round((part / whole) * 10_000) / 100 : 0;
}

function megabytes(bytes: number): number {
  return Math.round(bytes / bytesPerMB);
}

function sum(values: number[]): number {
  return values.reduce((result, value) => result + value, 0);
}
