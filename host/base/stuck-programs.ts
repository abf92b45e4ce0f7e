import type { ChildProcess } from "node:child_process";
import { readFile } from "node:fs/promises";
import { basename } from "node:path";
import { preconditionError } from "#bridge/shared/errors.ts";
import { runProgram } from "./run-program.ts";

const lookEveryMs = 4_000;
const looksUntilStuck = 4;

/**
 * Ends a program that waits for a pipe or a device, which whoever made a project has put in the place
 * of a file such as `.gitignore`. Returns a function that then throws.
 *
 * Such a program and its children sleep and use no time at all. Those that wait for a hook or a server
 * have children that are other programs.
 */
export function endWhenStuck(child: ChildProcess, folder: string): () => void {
  let isStuck = false;
  let [former, looks] = ["", 0];
  const look = async () => {
    const family = await listSleepingFamily(child);
    const work = (await Promise.all(family.map(describeWork))).join("\n");
    looks = work && work === former ? looks + 1 : 1;
    former = work;
    if (looks < looksUntilStuck || child.exitCode !== null) return;
    isStuck = true;
    for (const { pid } of family) process.kill(pid);
  };
  // Folders of Windows hold neither pipes nor devices.
  if (process.platform !== "win32") {
    const timer = setInterval(() => void look().catch(() => {}), lookEveryMs);
    for (const end of ["exit", "error"]) child.once(end, () => clearInterval(timer));
  }
  return () => {
    if (isStuck)
      throw preconditionError(
        `${basename(child.spawnfile)} would wait for ever in ${folder}: a pipe or a device is in the place of a file that it reads, such as .gitignore. Please remove it.`,
      );
  };
}

/** A process and its descendants; empty when one of them is busy or another program. */
async function listSleepingFamily({ pid: root, spawnfile }: ChildProcess) {
  const columns = ["-A", "-o", "pid=,ppid=,stat=,time=,comm="];
  const { output } = await runProgram("ps", columns, { timeoutMs: 1_000 });
  const all = Array.from(
    output.matchAll(/^ *(\d+) +(\d+) +(\S+) +(\S+) +(.+)$/gm),
    ([, pid, parent, state = "", time = "", program = ""]) => ({
      pid: Number(pid),
      parent: Number(parent),
      time,
      sleeps: /^[SI]/.test(state) && basename(program) === basename(spawnfile),
    }),
  );
  const family = new Set(all.filter(({ pid }) => pid === root));
  // Iterating a set also visits what is added meanwhile.
  for (const { pid } of family) for (const one of all) if (one.parent === pid) family.add(one);
  return [...family].every(({ sleeps }) => sleeps) ? [...family] : [];
}

/** Linux lists whole seconds, and tells more of a single process. */
async function describeWork({ pid, time }: { pid: number; time: string }): Promise<string> {
  return process.platform === "linux" ? readFile(`/proc/${pid}/stat`, "utf8") : time;
}
