/*
 * Starts a host process that runs two shell commands with a background sleep each, kills it with
 * SIGKILL, and waits until none of the four processes is alive.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { expect, test } from "vitest";
import { isAlive } from "#testing/processes.ts";

/**
 * Each shell prints its own id and that of its sleep on one line. Two lines split at the newline
 * into three parts, so nothing is written before both have arrived.
 */
const host = `
  import { spawnBuffered } from "#host/base/spawn-buffered.ts";
  await spawnBuffered({ command: "true" });
  let pids = "";
  const onStdout = (text) => {
    pids += text;
    if (pids.split("\\n").length > 2) process.stdout.write(pids);
  };
  const command = "sleep 600 & echo $$ $!; wait";
  await Promise.all([spawnBuffered({ command, onStdout }), spawnBuffered({ command, onStdout })]);
`;

test("each command ends with the host, also when that is killed", async () => {
  const child = spawn(process.execPath, ["--input-type=module", "-e", host], {
    cwd: join(import.meta.dirname, "../.."),
    stdio: ["ignore", "pipe", "inherit"],
  });
  const [output] = (await once(child.stdout, "data")) as [Buffer];
  const pids = output.toString().trim().split(/\s/).map(Number);
  expect(pids.map(isAlive)).toEqual([true, true, true, true]);
  child.kill("SIGKILL");
  await expect.poll(() => pids.filter(isAlive)).toEqual([]);
});
