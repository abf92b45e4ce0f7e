// npm run bench [group ...]: prints figures beside their aims. It fails for a group that gave no
// figures, never for a missed aim.
import { once } from "node:events";
import { join } from "node:path";
import { killProcessTree, startProcess } from "#host/base/processes.ts";
import { build } from "../scripts/build.ts";
import { groups, longGroups } from "./groups.ts";

/** Most groups take a minute or two, and beside other work several times as long. */
const timeLimitSeconds = (name: string) => (longGroups.has(name) ? 4_500 : 900);

const names = Object.keys(groups);
const wanted = process.argv.slice(2);
const unknown = wanted.filter((name) => !names.includes(name));
if (unknown.length > 0) {
  console.error(`No such group: ${unknown.join(", ")}. The groups are: ${names.join(", ")}.`);
  process.exit(2);
}

// The terminal's signal does not reach a group's processes; an exit of this one ends them.
for (const signal of ["SIGINT", "SIGTERM"]) process.on(signal, () => process.exit(1));

await build();
const failed: string[] = [];
for (const name of wanted.length > 0 ? wanted : names.filter((one) => !longGroups.has(one))) {
  console.log(`\n${name}`);
  const started = performance.now();
  const failure = await runGroup(name);
  const seconds = Math.round((performance.now() - started) / 1000);
  console.log(failure ? `FAILED after ${seconds} s: ${failure}` : `(${seconds} s)`);
  if (failure) failed.push(name);
}
if (failed.length > 0) {
  console.error(`\nFailed: ${failed.join(", ")}`);
  process.exitCode = 1;
}

/** In a process of its own, which leaves nothing behind for the next group. Returns why it failed. */
async function runGroup(name: string): Promise<string | null> {
  const child = startProcess(process.execPath, [join(import.meta.dirname, "run-group.ts"), name], {
    env: process.env,
    stdio: ["ignore", "inherit", "inherit"],
  });
  try {
    const signal = AbortSignal.timeout(timeLimitSeconds(name) * 1000);
    const [exitCode] = (await once(child, "exit", { signal })) as [number | null];
    return exitCode === 0 ? null : `it ended with ${exitCode ?? child.signalCode}`;
  } catch {
    return "it did not end in time";
  } finally {
    await killProcessTree(child, "SIGKILL");
  }
}
