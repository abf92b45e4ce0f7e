import { readFile } from "node:fs/promises";
import { uptime } from "node:os";
import type { BrowserCommands, ShellProcess } from "./types.ts";

// Linux counts process times in these, whatever its own clock does.
const tickMs = 10;

/** This process and those of the browser. Only Linux tells their memory without running a program. */
export async function listProcesses(browser: BrowserCommands): Promise<ShellProcess[]> {
  const { processInfo } = await browser.send("SystemInfo.getProcessInfo");
  const processes = [
    { pid: process.pid, type: "host" },
    // The helpers' types are the names of what they do; a renderer renders a page.
    ...processInfo.map(({ id, type }) =>
      type.includes(".")
        ? { pid: id, type: "utility", name: type }
        : { pid: id, type: type === "renderer" ? "tab" : type },
    ),
  ];
  return await Promise.all(
    processes.map(async (one) => ({ ...one, ...(await readDetails(one.pid)) })),
  );
}

async function readDetails(pid: number): Promise<Pick<ShellProcess, "workingSetKB" | "createdAt">> {
  try {
    const [status, stat] = await Promise.all(
      ["status", "stat"].map((name) => readFile(`/proc/${pid}/${name}`, "utf8")),
    );
    const workingSet = /^VmRSS:\s+(\d+) kB$/m.exec(status ?? "")?.[1];
    // A process that has ended and is not yet collected.
    if (workingSet === undefined) return {};
    // The program's name stands in brackets and may hold anything.
    const fields = (stat ?? "").slice((stat ?? "").lastIndexOf(")") + 2).split(" ");
    const startedAfterBoot = Number(fields[19]) * tickMs;
    return {
      workingSetKB: Number(workingSet),
      createdAt: Math.round(Date.now() - uptime() * 1_000 + startedAfterBoot),
    };
  } catch {
    return {};
  }
}
