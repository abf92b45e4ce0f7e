import { spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { expect, test } from "vitest";
import { isAlive } from "#testing/processes.ts";

const host = `
  import { spawnBuffered } from "#host/base/spawn-buffered.ts";
  const onStdout = (pids) => process.stdout.write(pids);
  await spawnBuffered({ command: "sleep 600 & echo $$ $!; wait", onStdout });
`;

test("a command ends with the host, also when that is killed", async () => {
  const child = spawn(process.execPath, ["--input-type=module", "-e", host], {
    cwd: join(import.meta.dirname, "../.."),
    stdio: ["ignore", "pipe", "inherit"],
  });
  const [output] = (await once(child.stdout, "data")) as [Buffer];
  const pids = output.toString().trim().split(" ").map(Number);
  expect(pids.map(isAlive)).toEqual([true, true]);
  child.kill("SIGKILL");
  await expect.poll(() => pids.filter(isAlive)).toEqual([]);
});
