/*
 * Drives the monitor with fake timers and a replaceable load, and checks what ends up in the
 * settings. Since a snapshot needs two readings, the tests let the first one pass as a baseline
 * before they expect anything written. The last test leaves the load reader out and so measures
 * the real process.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { performanceSnapshotSchema } from "#bridge/shared/performance-snapshot.ts";
import { readSettings } from "../settings/index.ts";
import { temporarySettings } from "../settings/test-support/test-store.ts";
import type { MachineLoad } from "./machine-load.ts";
import { PerformanceMonitor } from "./performance-monitor.ts";

temporarySettings();
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const load: MachineLoad = {
  time: 0,
  processCpu: 0,
  cores: { idle: 0, total: 0 },
  memory: 200,
  peakMemory: 210,
  heapUsed: 50,
  heapLimit: 1_000,
  systemMemoryUsed: 4_000,
  systemMemoryTotal: 16_000,
};
const idle = { activeStreams: 0, runningApps: 0, extractCodebase: false, tsUtilityProcess: null };

/**
 * The callbacks look at `state` anew on each sample, so a test changes what the monitor sees by
 * assigning to it between two ticks. The sizes add up to 20 MB for the GPU and 1 + 2 = 3 MB for
 * the tabs; the utility process has no size and is left out.
 */
function startMonitor() {
  const state = { load, activity: idle, gpuKB: 20_480 };
  const monitor = new PerformanceMonitor({
    readLoad: () => state.load,
    activity: () => state.activity,
    processes: async () => [
      { pid: 1, type: "GPU", workingSetKB: state.gpuKB },
      { pid: 2, type: "tab", workingSetKB: 1_024 },
      { pid: 3, type: "tab", workingSetKB: 2_048 },
      { pid: 4, type: "utility" },
    ],
  });
  monitor.startPerformanceMonitor();
  return { monitor, state };
}

const written = () => readSettings().lastKnownPerformance;

test("writes nothing before it knows the use of the processor", async () => {
  const { state } = startMonitor();
  await vi.advanceTimersByTimeAsync(29_999);
  expect(written()).toBeUndefined();
  // The process used 3,000,000 of the 30,000,000 microseconds that passed, which is 10%. The cores
  // were idle for 75 of 100, which leaves 25%. The heap holds 50 of 1,000 MB, hence 5%.
  state.load = { ...load, time: 30_000, processCpu: 3_000_000, cores: { idle: 75, total: 100 } };
  await vi.advanceTimersByTimeAsync(1);
  expect(written()).toMatchObject({
    memoryUsageMB: 200,
    cpuUsagePercent: 10,
    systemCpuPercent: 25,
    processWorkingSetsMB: { gpu: 20, tab: 3 },
    peakHeapPct: 5,
    peakActivity: idle,
  });
});

test("keeps the peaks of the run, and what the application did then", async () => {
  const { monitor, state } = startMonitor();
  const busy = { ...idle, activeStreams: 3 };
  state.activity = busy;
  state.load = { ...load, heapUsed: 900 };
  await vi.advanceTimersByTimeAsync(30_000);
  const peakTimestamp = written()?.peakTimestamp;
  state.activity = idle;
  state.gpuKB = 102_400;
  // A heap limit of 0 gives 0% instead of a division by zero, so neither heap figure exceeds its
  // earlier peak of 900 MB and 90%. Only the GPU has grown, from 20 to 100 MB.
  state.load = { ...load, heapUsed: 40, heapLimit: 0 };
  await vi.advanceTimersByTimeAsync(30_000);
  // A process that grows moves its own peak only.
  expect(written()).toMatchObject({
    heapUsedMB: 40,
    peakHeapUsedMB: 900,
    peakActivity: busy,
    peakTimestamp,
    peakProcessWorkingSetsMB: { gpu: 100, tab: 3 },
  });
  monitor.stopPerformanceMonitor();
});

test("takes a last sample when it stops, and none afterwards", async () => {
  const { monitor, state } = startMonitor();
  // The second start is ignored. Were it to set another timer, stopping would clear just one of
  // them and the 999 below would be written.
  monitor.startPerformanceMonitor();
  // Advancing by zero lets the promise of the first sample settle, so that stopping has a baseline
  // to compare with and writes a snapshot.
  await vi.advanceTimersByTimeAsync(0);
  monitor.stopPerformanceMonitor();
  expect(written()?.memoryUsageMB).toBe(200);
  state.load = { ...load, memory: 999 };
  await vi.advanceTimersByTimeAsync(60_000);
  expect(written()?.memoryUsageMB).toBe(200);
});

test("measures this machine", async () => {
  const monitor = new PerformanceMonitor({ activity: () => idle, processes: async () => [] });
  // The first call only sets the baseline; the second one writes the snapshot.
  await monitor.samplePerformance();
  await monitor.samplePerformance();
  const snapshot = performanceSnapshotSchema.parse(written());
  expect(snapshot.memoryUsageMB).toBeGreaterThan(20);
  expect(snapshot.heapUsedMB).toBeLessThan(snapshot.heapLimitMB!);
  expect(snapshot.systemMemoryUsageMB).toBeLessThan(snapshot.systemMemoryTotalMB!);
});
