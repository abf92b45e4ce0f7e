import { expect, test } from "vitest";
import { collectMemoryDiagnostics } from "./index.ts";
import { collectAppProcessTrees, readTaskList } from "./process-trees.ts";
import { collectSystemMemory, parseSwapUsage, parseVmStat } from "./system-memory.ts";

const vmStat = `Mach Virtual Memory Statistics: (page size of 16384 bytes)
Pages free:                               10000.
Pages active:                            200000.
Pages inactive:                           20000.
Pages speculative:                         1000.
Pages wired down:                         50000.
Pages purgeable:                           3000.
Pages occupied by compressor:             60000.
"Translation faults":                  99999999.
Pageouts:                                   123.
`;

test("the counters of macOS are read with their page size", () => {
  expect(parseVmStat(vmStat)).toEqual({
    pageSizeBytes: 16_384,
    freePages: 10_000,
    activePages: 200_000,
    inactivePages: 20_000,
    speculativePages: 1_000,
    wiredPages: 50_000,
    purgeablePages: 3_000,
    compressorPages: 60_000,
    pageouts: 123,
  });
  expect(parseVmStat("Pages free: 7.")).toMatchObject({ pageSizeBytes: 4_096, freePages: 7 });
  expect(parseVmStat("command not found")).toBeNull();
});

test.each([
  ["total = 2048.00M  used = 1100.50M  free = 947.50M", { swapTotalMb: 2048, swapUsedMb: 1100.5 }],
  ["total = 2g  used = 512k", { swapTotalMb: 2048, swapUsedMb: 0.5 }],
  ["total = 0.00M", null],
])("swap of %j", (text, expected) => {
  expect(parseSwapUsage(text)).toEqual(expected);
});

test("much swapping means that memory is short, and what fails is named", async () => {
  const outputs: Record<string, string | Error> = {
    vm_stat: vmStat.replace("20000.", "99999999."),
    sysctl: "vm.swapusage: total = 2048.00M  used = 1100.50M",
  };
  const collect = () =>
    collectSystemMemory({
      platform: "darwin",
      run: async (program) => {
        const output = outputs[program] ?? "";
        if (output instanceof Error) throw output;
        return output;
      },
    });
  expect(await collect()).toMatchObject({ pressureDetected: true, appMemoryMb: 4797 });
  outputs.sysctl = new Error("no");
  expect(await collect()).toMatchObject({
    pressureDetected: false,
    error: "Failed to collect swap usage: no",
  });
  outputs.vm_stat = new Error("gone");
  expect(await collect()).toMatchObject({
    fallback: { usedMemoryMb: expect.any(Number) },
    error: "Failed to collect vm_stat: gone",
  });
});

test("an app's processes are found below its first one, and one that has ended is told", () => {
  const snapshot = [
    { pid: 12, parent: 11, rssKb: 4096, command: "vite" },
    { pid: 10, parent: 1, rssKb: 1024, command: "pnpm" },
    { pid: 11, parent: 10, rssKb: 2048, command: "sh" },
    { pid: 20, parent: 1, rssKb: 9999, command: "other" },
  ];
  const apps = [
    { appId: 1, pid: 10 },
    { appId: 2, pid: 99 },
  ];
  const [running, ended] = collectAppProcessTrees(() => apps, snapshot, "").trees;
  expect(running).toMatchObject({ appId: 1, totalRssMb: 7 });
  expect(running?.processes.map(({ command }) => command)).toEqual(["vite", "sh", "pnpm"]);
  expect(ended).toMatchObject({
    processes: [],
    totalRssMb: 0,
    note: expect.stringContaining("exited"),
  });
});

test("processes whose memory the shell does not know are looked up", async () => {
  const report = await collectMemoryDiagnostics({
    processes: async () => [{ type: "host", pid: process.pid }],
    runningApps: () => [],
  });
  expect(report.shell.totalWorkingSetSizeMb).toBeGreaterThan(10);

  const list = `"System","4","Services","0","1.234 K"\r\n"node.exe","812","Console","1","98,765 K"\r\n`;
  expect([...(await readTaskList(async () => list))]).toEqual([
    [4, 1234],
    [812, 98_765],
  ]);
});

test("a diagnosis of this machine holds what it can read, and says what it can't", async () => {
  const report = await collectMemoryDiagnostics({
    processes: () => Promise.reject(new Error("the browser has gone")),
    runningApps: () => [{ appId: 1, pid: process.pid }],
  });
  expect(report.appProcessTrees.trees[0]?.totalRssMb).toBeGreaterThan(10);
  expect(report.shell.mainProcess.rssMb).toBeGreaterThan(10);
  expect(report.shell.error).toContain("the browser has gone");
  expect(report.systemMemory.totalMemoryMb).toBeGreaterThan(100);
});
