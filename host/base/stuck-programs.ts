import type { ChildProcess } from "node:child_process";
import { statSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { preconditionError } from "#bridge/shared/errors.ts";
import { runProgram } from "./run-program.ts";

const lookEveryMs = 4_000;
const looksUntilStuck = 4;
/** A program may compute for long on what it has read, such as the differences of two large texts. */
const looksUntilEndless = 15;

/** The cause may also lie where no change of it is noticed. */
const refusedMs = 5 * 60_000;

/** What has computed without end, by its folder and command. */
const endless = new Map<string, { reason: string; rules: string; until: number }>();
const keyOf = (folder: string, command: readonly string[]) => [folder, ...command].join("\0");

const readRules = (folder: string) =>
  [".gitignore", ".git/info/exclude"].map((name) => readChangeTime(join(folder, name))).join();

function readChangeTime(path: string): number | null {
  try {
    return statSync(path).ctimeMs;
  } catch {
    return null;
  }
}

/**
 * Refuses what has just computed without end, until the folder has other rules. Windows ask for the same
 * every few seconds, and would keep a core busy for good.
 */
export function assertEnds(command: readonly string[], folder: string): void {
  const known = endless.get(keyOf(folder, command));
  if (known && Date.now() < known.until && known.rules === readRules(folder))
    throw preconditionError(known.reason);
}

/**
 * Ends a program that whoever made a project keeps from ever ending. Returns a function that then throws.
 *
 * It may wait for a pipe or a device in the place of a file such as `.gitignore`. Then it and its children
 * sleep and use no time at all. Those that wait for a hook or a server have children that are other
 * programs. Or it compares names with a pattern for which it would take years. Then it only computes: it
 * reads and writes nothing, and asks for no memory.
 */
export function endWhenStuck(child: ChildProcess, folder: string): () => void {
  const program = basename(child.spawnfile);
  const rules = readRules(folder);
  let reason: string | undefined;
  let [former, looks] = ["", 0];
  let isLooking = false;
  const look = async () => {
    const family = await listFamily(child);
    const isAsleep = family.every(({ sleeps }) => sleeps);
    const work = (await Promise.all(family.map(describeWork))).join("\n");
    looks = work && work === former ? looks + 1 : 1;
    former = work;
    if (looks < (isAsleep ? looksUntilStuck : looksUntilEndless) || child.exitCode !== null) return;
    reason = isAsleep
      ? `${program} would wait for ever in ${folder}: a pipe or a device is in the place of a file that it reads, such as .gitignore. Please remove it.`
      : `${program} would compute for ever in ${folder}. Mostly a line with many "**" in a file such as .gitignore is the cause. Please remove it, or install a newer ${program}.`;
    if (!isAsleep)
      endless.set(keyOf(folder, child.spawnargs), { reason, rules, until: Date.now() + refusedMs });
    for (const { pid } of family) process.kill(pid);
  };
  // Folders of Windows hold neither pipes nor devices.
  if (process.platform !== "win32") {
    const timer = setInterval(() => {
      if (isLooking) return;
      isLooking = true;
      void look()
        .catch(() => {})
        .finally(() => (isLooking = false));
    }, lookEveryMs);
    for (const end of ["exit", "error"]) child.once(end, () => clearInterval(timer));
  }
  return () => {
    if (reason) throw preconditionError(reason);
  };
}

interface Member {
  pid: number;
  time: string;
  sleeps: boolean;
}

/** A process and its descendants; empty when one of them is another program. */
async function listFamily({ pid: root, spawnfile }: ChildProcess): Promise<Member[]> {
  const columns = ["-A", "-o", "pid,ppid,stat,time,comm"];
  // On a busy machine it takes seconds, and a stuck program is what makes one busy.
  const { output } = await runProgram("ps", columns, { timeoutMs: 30_000 });
  const all = Array.from(
    output.matchAll(/^ *(\d+) +(\d+) +(\S+) +(\S+) +(.+)$/gm),
    ([, pid, parent, state = "", time = "", program = ""]) => ({
      pid: Number(pid),
      parent: Number(parent),
      time,
      sleeps: /^[SI]/.test(state),
      isSame: basename(program) === basename(spawnfile),
    }),
  );
  const family = new Set(all.filter(({ pid }) => pid === root));
  // Iterating a set also visits what is added meanwhile.
  for (const { pid } of family) for (const one of all) if (one.parent === pid) family.add(one);
  return [...family].every(({ isSame }) => isSame) ? [...family] : [];
}

/** Linux lists whole seconds, and tells more of a single process; elsewhere a busy one is always at work. */
async function describeWork({ pid, time, sleeps }: Member): Promise<string> {
  if (process.platform !== "linux") return time;
  const status = await readFile(`/proc/${pid}/stat`, "utf8");
  if (sleeps) return status;
  // Counted after the program's name: the pages of memory that it has asked for.
  const fields = status.slice(status.lastIndexOf(")") + 2).split(" ");
  const pages = [fields[7], fields[9], fields[20]].join(" ");
  return `${pid} ${pages} ${await readFile(`/proc/${pid}/io`, "utf8")}`;
}
