import type { MemoryDiagnostics } from "#bridge/contracts/memory-diagnostics.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import type { ShellProcess } from "#host/desktop/types.ts";
import { createLogger } from "#host/base/logging.ts";
import {
  collectAppProcessTrees,
  largestFirst,
  readPsSnapshot,
  readTaskList,
  type RunningApp,
  type SnapshotEntry,
} from "./process-trees.ts";
import { collectProcessMetrics } from "./shell-memory.ts";
import { collectSystemMemory } from "./system-memory.ts";

const log = createLogger("process_memory_diagnostics");

const mostTopProcesses = 15;

export interface MemorySources {
  /** Every process of the application. */
  processes(): Promise<ShellProcess[]>;
  runningApps(): RunningApp[];
}

/** Where the machine's memory goes; each part says for itself what it could not read. */
export async function collectMemoryDiagnostics(sources: MemorySources): Promise<MemoryDiagnostics> {
  const collectedAt = new Date().toISOString();
  const isWindows = process.platform === "win32";
  let snapshot: SnapshotEntry[] | null = null;
  let snapshotError = "ps snapshot unavailable";
  if (!isWindows) {
    try {
      snapshot = await readPsSnapshot();
    } catch (error) {
      snapshotError = errorMessage(error);
      log.warn(`ps failed: ${snapshotError}`);
    }
  }
  const residentKb = isWindows
    ? await readTaskList().catch(() => new Map<number, number>())
    : new Map(snapshot?.map(({ pid, rssKb }) => [pid, rssKb]));
  const [shell, systemMemory] = await Promise.all([
    collectProcessMetrics(sources.processes, residentKb),
    collectSystemMemory(),
  ]);
  return {
    collectedAt,
    platform: process.platform,
    shell,
    appProcessTrees: isWindows
      ? {
          supported: false,
          trees: [],
          error: "Process tree collection is not supported on Windows",
        }
      : collectAppProcessTrees(sources.runningApps, snapshot, snapshotError),
    systemMemory,
    topProcesses: topProcesses(systemMemory.pressureDetected === true, snapshot, snapshotError),
  };
}

/** Others' processes concern a report only when memory is short. */
function topProcesses(
  isShort: boolean,
  snapshot: SnapshotEntry[] | null,
  snapshotError: string,
): MemoryDiagnostics["topProcesses"] {
  if (!isShort) return { captured: false, reason: "no memory pressure detected" };
  const reason = "memory pressure detected";
  if (!snapshot) return { captured: false, reason, error: snapshotError };
  return { captured: true, reason, processes: largestFirst(snapshot).slice(0, mostTopProcesses) };
}
