import { spawn } from "node:child_process";
import { expect, onTestFinished, test } from "vitest";
import { askSystem, describeProcesses, readProcessList } from "./describe-processes.ts";

test("every way to ask tells with what a process was started, where and when", async () => {
  const child = spawn("sleep", ["60"], { cwd: "/" });
  onTestFinished(() => void child.kill());
  for (const ask of [askSystem, describeProcesses]) {
    const [found, ...others] = await ask([child.pid!]);
    expect([found?.args, found?.folder, others]).toEqual([["sleep", "60"], "/", []]);
    expect(Math.abs(found!.startedAt - Date.now())).toBeLessThan(30_000);
  }
});

test("a process that has begun in the same moment is new, and not millions of years old", () => {
  const [found] = readProcessList("  12 213503982334-14:25:41 sleep 60\n");
  expect(Date.now() - found!.startedAt).toBeLessThan(30_000);
});
