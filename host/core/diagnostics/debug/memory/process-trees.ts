import type { MemoryDiagnostics, ProcessEntry } from "#bridge/contracts/memory-diagnostics.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { windowsSystemProgram } from "#host/base/windows-programs.ts";
import { runDiagnostic } from "../run-diagnostic.ts";

export interface SnapshotEntry extends ProcessEntry {
  parent: number;
}

/** Every process of the machine. Windows has no such list at hand. */
export async function readPsSnapshot(): Promise<SnapshotEntry[]> {
  const text = await runDiagnostic("ps", ["-axo", "pid,ppid,rss,comm"]);
  return Array.from(
    text.matchAll(/^\s*(\d+)\s+(\d+)\s+(\d+)\s+(\S.*?)\s*$/gm),
    ([, pid, parent, rss, command = ""]) => ({
      pid: Number(pid),
      parent: Number(parent),
      rssKb: Number(rss),
      command,
    }),
  );
}

/** Windows: the memory of every process in KB, by its id. */
export async function readTaskList(run = runDiagnostic): Promise<Map<number, number>> {
  const text = await run(windowsSystemProgram("tasklist.exe"), ["/fo", "csv", "/nh"]);
  // The last of five columns is a text such as "1,234 K"; each language groups the digits its own way.
  const rows = text.matchAll(/^"[^"]*","(\d+)","[^"]*","[^"]*","([^"]*)"/gm);
  return new Map(
    Array.from(rows, ([, pid, memory = ""]) => [Number(pid), Number(memory.replace(/\D/g, ""))]),
  );
}

/** An app's development server, as far as it runs on this machine itself. */
export interface RunningApp {
  appId: number;
  pid: number;
}

type AppProcessTrees = MemoryDiagnostics["appProcessTrees"];

/** What each running app has started, largest first. */
export function collectAppProcessTrees(
  runningApps: () => RunningApp[],
  snapshot: SnapshotEntry[] | null,
  snapshotError: string,
): AppProcessTrees {
  try {
    const apps = runningApps();
    if (apps.length === 0) return { supported: true, trees: [] };
    if (!snapshot) return { supported: true, trees: [], error: snapshotError };
    return { supported: true, trees: apps.map((app) => treeOf(app, snapshot)) };
  } catch (error) {
    const reason = `Failed to collect app process trees: ${errorMessage(error)}`;
    return { supported: true, trees: [], error: reason };
  }
}

function treeOf({ appId, pid }: RunningApp, snapshot: SnapshotEntry[]) {
  const processes = largestFirst(descendantsOf(pid, snapshot));
  const totalRssKb = processes.reduce((total, { rssKb }) => total + rssKb, 0);
  return {
    appId,
    rootPid: pid,
    processes,
    totalRssMb: Math.round(totalRssKb / 1_024),
    ...(processes.length === 0 && {
      note: "root pid not found in ps snapshot (process exited?)",
    }),
  };
}

/** The process itself included. */
function descendantsOf(root: number, snapshot: SnapshotEntry[]): SnapshotEntry[] {
  const pids = new Set([root]);
  // The set grows while it is walked, and holds each process once.
  for (const parent of pids)
    for (const process of snapshot) if (process.parent === parent) pids.add(process.pid);
  return snapshot.filter(({ pid }) => pids.has(pid));
}

export function largestFirst(processes: SnapshotEntry[]): ProcessEntry[] {
  return processes
    .toSorted((one, other) => other.rssKb - one.rssKb)
    .map(({ pid, rssKb, command }) => ({ pid, rssKb, command }));
}
