// What the running application holds, read from outside: by its debugging ports and from /proc.
import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { readdirSync, readFileSync } from "node:fs";
import type { Page } from "@playwright/test";
import { WebSocket } from "ws";

export type Gauges = Record<string, { value: number; unit: string }>;

const count = (value: number) => ({ value, unit: "" });
const megabytes = (bytes: number) => ({ value: bytes / 1e6, unit: "MB" });

/** Runs in the host. Every listener is a function, whichever list keeps it. */
function readOwnState() {
  const v8 = process.getBuiltinModule("node:v8");
  // This collects the garbage first.
  const functions = v8.queryObjects(Function, { format: "count" });
  const { heapUsed, external } = process.memoryUsage();
  return { functions, heapUsed, external, handles: process.getActiveResourcesInfo().length };
}

/** Evaluates an expression in the host, which has to run with `--inspect` on that port. */
async function evaluateInHost<T>(port: number, expression: string): Promise<T> {
  const targets = await fetch(`http://127.0.0.1:${port}/json`);
  const [target] = (await targets.json()) as [{ webSocketDebuggerUrl: string }];
  const socket = new WebSocket(target.webSocketDebuggerUrl);
  await once(socket, "open");
  const params = { expression, returnByValue: true };
  socket.send(JSON.stringify({ id: 1, method: "Runtime.evaluate", params }));
  const [reply] = (await once(socket, "message")) as [Buffer];
  socket.close();
  return (JSON.parse(String(reply)) as { result: { result: { value: T } } }).result.result.value;
}

export async function readHostGauges(pid: number, port: number): Promise<Gauges> {
  const state = await evaluateInHost<ReturnType<typeof readOwnState>>(
    port,
    `(${String(readOwnState)})()`,
  );
  return {
    "host: heap": megabytes(state.heapUsed),
    "host: buffers": megabytes(state.external),
    "host: functions, such as listeners": count(state.functions),
    "host: handles and timers": count(state.handles),
    "host: open files and sockets": count(readdirSync(`/proc/${pid}/fd`).length),
    "host: threads": count(readdirSync(`/proc/${pid}/task`).length),
    "host: processes below it": count(descendantsOf(pid).length),
  };
}

export async function readPageGauges(page: Page): Promise<Gauges> {
  const session = await page.context().newCDPSession(page);
  // Nodes go only in the collection after that of their script objects.
  for (let pass = 0; pass < 3; pass++) await session.send("HeapProfiler.collectGarbage");
  const { usedSize } = await session.send("Runtime.getHeapUsage");
  const { documents, nodes, jsEventListeners } = await session.send("Memory.getDOMCounters");
  await session.detach();
  return {
    "page: heap": megabytes(usedSize),
    "page: documents": count(documents),
    "page: nodes": count(nodes),
    "page: listeners": count(jsEventListeners),
  };
}

export function descendantsOf(pid: number): number[] {
  const rows = execFileSync("ps", ["-e", "-o", "pid=,ppid="], { encoding: "utf8" })
    .trim()
    .split("\n")
    .map((line) => line.trim().split(/\s+/).map(Number) as [pid: number, parent: number]);
  const below = (parent: number): number[] =>
    rows.flatMap(([child, of]) => (of === parent ? [child, ...below(child)] : []));
  return below(pid);
}

/** What a process and its ended children have used so far, in ms; 0 once it has ended. */
export function processorTime(pid: number): number {
  try {
    const stat = readFileSync(`/proc/${pid}/stat`, "utf8");
    const fields = stat.slice(stat.lastIndexOf(")") + 2).split(" ");
    return fields.slice(11, 15).reduce((sum, ticks) => sum + Number(ticks) * 10, 0);
  } catch {
    return 0;
  }
}
