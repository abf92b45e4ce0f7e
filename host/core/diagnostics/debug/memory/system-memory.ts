import { freemem, totalmem } from "node:os";
import type { SystemMemoryReport } from "#bridge/contracts/memory-diagnostics.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { runDiagnostic } from "../run-diagnostic.ts";
import { toMb, withTwoDecimals } from "./units.ts";

/** Less than this share of the memory free or reclaimable, or more than this much swapped out. */
const shortOfMemory = { share: 0.15, swapMb: 1_024 };

export interface SystemMemoryOptions {
  platform?: NodeJS.Platform;
  run?: typeof runDiagnostic;
}

/** How the machine's memory is used; finer figures come from macOS only. */
export async function collectSystemMemory({
  platform = process.platform,
  run = runDiagnostic,
}: SystemMemoryOptions = {}): Promise<SystemMemoryReport> {
  const report = { platform, totalMemoryMb: Math.round(toMb(totalmem())) };
  if (platform !== "darwin") return { ...report, fallback: usedAndFree() };

  const [pages, swap] = await Promise.allSettled([
    run("vm_stat", []),
    run("sysctl", ["vm.swapusage"]),
  ]);
  if (pages.status === "rejected") {
    const error = `Failed to collect vm_stat: ${errorMessage(pages.reason)}`;
    return { ...report, fallback: usedAndFree(), error };
  }
  const vmStat = parseVmStat(pages.value);
  if (!vmStat) return { ...report, error: "Failed to parse vm_stat output" };

  const mb = (count: number) => Math.round(toMb(count * vmStat.pageSizeBytes));
  const { activePages, wiredPages, compressorPages, purgeablePages } = vmStat;
  const freeMb = mb(vmStat.freePages);
  const reclaimableMb = mb(vmStat.inactivePages + vmStat.speculativePages + purgeablePages);
  const swapUsage = swap.status === "fulfilled" ? parseSwapUsage(swap.value) : null;
  return {
    ...report,
    appMemoryMb: Math.max(0, mb(activePages + wiredPages + compressorPages) - mb(purgeablePages)),
    reclaimableMb,
    freeMb,
    ...swapUsage,
    pressureDetected:
      (freeMb + reclaimableMb) / report.totalMemoryMb < shortOfMemory.share ||
      (swapUsage?.swapUsedMb ?? 0) > shortOfMemory.swapMb,
    vmStat,
    ...(swap.status === "rejected" && {
      error: `Failed to collect swap usage: ${errorMessage(swap.reason)}`,
    }),
  };
}

function usedAndFree(): NonNullable<SystemMemoryReport["fallback"]> {
  const total = totalmem();
  const free = freemem();
  return {
    usedMemoryMb: Math.round(toMb(total - free)),
    freeMemoryMb: Math.round(toMb(free)),
    usagePercent: withTwoDecimals(((total - free) / total) * 100),
  };
}

const usualPageSize = 4_096;

/** Null when the text is no output of vm_stat. */
export function parseVmStat(text: string): NonNullable<SystemMemoryReport["vmStat"]> | null {
  const pageSize = /page size of (\d+) bytes/.exec(text)?.[1];
  const counters = new Map(
    Array.from(text.matchAll(/^"?([^":\n]+)"?:\s+(\d+)\.?\s*$/gm), ([, name, count]) => [
      name,
      Number(count),
    ]),
  );
  if (!pageSize && counters.size === 0) return null;
  const pages = (name: string) => counters.get(name) ?? 0;
  return {
    pageSizeBytes: Number(pageSize ?? usualPageSize),
    freePages: pages("Pages free"),
    activePages: pages("Pages active"),
    inactivePages: pages("Pages inactive"),
    speculativePages: pages("Pages speculative"),
    wiredPages: pages("Pages wired down"),
    purgeablePages: pages("Pages purgeable"),
    compressorPages: pages("Pages occupied by compressor"),
    pageouts: pages("Pageouts"),
  };
}

const megabytesIn: Record<string, number> = { K: 1 / 1_024, M: 1, G: 1_024, T: 1_024 ** 2 };

export function parseSwapUsage(text: string): { swapUsedMb: number; swapTotalMb: number } | null {
  const read = (name: string) => {
    const [, size, unit = "M"] =
      new RegExp(`${name}\\s*=\\s*([\\d.]+)([KMGT])?`, "i").exec(text) ?? [];
    const factor = megabytesIn[unit.toUpperCase()] ?? 1;
    return size === undefined ? null : withTwoDecimals(Number(size) * factor);
  };
  const swapUsedMb = read("used");
  const swapTotalMb = read("total");
  return swapUsedMb === null || swapTotalMb === null ? null : { swapUsedMb, swapTotalMb };
}
