import { getHeapStatistics } from "node:v8";
import type { MemoryDiagnostics } from "#bridge/contracts/memory-diagnostics.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import type { ShellProcess } from "#host/desktop/types.ts";
import { toMb, withTwoDecimals } from "./units.ts";

const mb = (bytes: number) => withTwoDecimals(toMb(bytes));

/**
 * The memory of this process and of the browser that renders the windows. `residentKb` tells it by
 * process id where the shell does not know it.
 */
export async function collectProcessMetrics(
  listProcesses: () => Promise<ShellProcess[]>,
  residentKb: ReadonlyMap<number, number>,
): Promise<MemoryDiagnostics["shell"]> {
  const { rss, heapTotal, heapUsed, external } = process.memoryUsage();
  const heap = getHeapStatistics();
  const own = {
    mainProcess: {
      rssMb: mb(rss),
      heapTotalMb: mb(heapTotal),
      heapUsedMb: mb(heapUsed),
      externalMb: mb(external),
    },
    scriptHeap: {
      heapSizeLimitMb: mb(heap.heap_size_limit),
      totalHeapSizeMb: mb(heap.total_heap_size),
      usedHeapSizeMb: mb(heap.used_heap_size),
      mallocedMemoryMb: mb(heap.malloced_memory),
      externalMemoryMb: mb(heap.external_memory),
    },
  };
  try {
    const processes = (await listProcesses()).map(
      ({ type, pid, name, workingSetKB = residentKb.get(pid) ?? 0, createdAt = 0 }) => ({
        type,
        pid,
        workingSetSizeKb: workingSetKB,
        creationTime: createdAt,
        ...(name !== undefined && { name }),
      }),
    );
    const totalKb = processes.reduce((total, { workingSetSizeKb }) => total + workingSetSizeKb, 0);
    return { processes, totalWorkingSetSizeMb: withTwoDecimals(totalKb / 1_024), ...own };
  } catch (error) {
    const reason = `Failed to collect shell process metrics: ${errorMessage(error)}`;
    return { processes: [], totalWorkingSetSizeMb: 0, ...own, error: reason };
  }
}
