/*
 * Runs real child processes and compares what is told about them with what is known from starting
 * them. The ways that use "ps" and "lsof" are called directly beside the functions that choose by
 * platform, so on Linux both they and the reading of /proc are tested. Each child is killed when
 * its test ends.
 */
import { spawn } from "node:child_process";
import { closeSync, mkdtempSync, openSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import {
  askForWriters,
  askForOpenFiles,
  askSystem,
  describeProcesses,
  listWriters,
  listOpenFiles,
  readProcessList,
} from "./describe-processes.ts";

test("every way to ask tells with what a process was started, where and when", async () => {
  const child = spawn("sleep", ["60"], { cwd: "/" });
  onTestFinished(() => void child.kill());
  for (const ask of [askSystem, describeProcesses]) {
    const [found, ...others] = await ask([child.pid!]);
    expect([found?.args, found?.folder, others]).toEqual([["sleep", "60"], "/", []]);
    expect(Math.abs(found!.startedAt - Date.now())).toBeLessThan(30_000);
  }
});

test("every way to ask tells what a process has open, and what of that was replaced", async () => {
  const folder = mkdtempSync(join(tmpdir(), "geöffnet-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const [kept, replaced] = ["kept.db", "replaced.db"].map((name) => join(folder, name));
  const files = [kept!, replaced!].map((path) => openSync(path, "w"));
  const child = spawn("sleep", ["60"], { stdio: ["ignore", ...files] });
  onTestFinished(() => void child.kill());
  // The child has its own copies. Left open here, these would make the test process a writer too.
  files.forEach((file) => closeSync(file));
  writeFileSync(`${replaced}.new`, "");
  // The child still holds the old file, which no folder names any more, while the path now leads
  // to a new one.
  renameSync(`${replaced}.new`, replaced!);
  for (const ask of [askForOpenFiles, listOpenFiles]) {
    const found = (await ask([child.pid!])).filter(({ path }) => path.endsWith(".db"));
    expect(found).toEqual([
      { path: kept, isDeleted: false },
      { path: replaced, isDeleted: true },
    ]);
  }
  // Has the file open only for reading, so it must be missing from the writers below. The wait is
  // needed because spawn returns before the program has opened anything.
  const reader = spawn("tail", ["--follow", kept!], { stdio: "ignore" });
  onTestFinished(() => void reader.kill());
  await vi.waitFor(async () =>
    expect(await listOpenFiles([reader.pid!])).toContainEqual({ path: kept, isDeleted: false }),
  );
  // Nobody has the new file at the second path open, so only the first is found.
  for (const ask of [askForWriters, listWriters])
    expect(await ask([kept!, replaced!])).toEqual([{ pid: child.pid, path: kept }]);
});

test("a process that has begun in the same moment is new, and not millions of years old", () => {
  // An age of that many days exceeds the time since 1970, so the start is set to now.
  const [found] = readProcessList("  12 213503982334-14:25:41 sleep 60\n");
  expect(Date.now() - found!.startedAt).toBeLessThan(30_000);
});
