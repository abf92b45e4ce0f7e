import {
  type ChildProcess,
  type ChildProcessWithoutNullStreams,
  spawn,
  type SpawnOptions,
  type SpawnOptionsWithoutStdio,
} from "node:child_process";
import { readdir, readFile } from "node:fs/promises";
import { Socket } from "node:net";
import { runProgram } from "./run-program.ts";
import { resolveStartCommand } from "./start-command.ts";
import { userEnvironment } from "./user-environment.ts";
import { powerShellProgram, powerShellScript, windowsSystemProgram } from "./windows-programs.ts";

const isWindows = process.platform === "win32";

/** The process groups that each child's descendants are known to be in, starting with its own. */
const groupsOf = new WeakMap<ChildProcess, Set<number>>();
/** Only tells whether a group still has members. */
const probeSignal = 0;
const running = new Set<ChildProcess>();
/** Those that have ended, but not all that they have started. */
const left = new Set<ChildProcess>();

/**
 * Like `spawn`, for a process that `killProcessTree` can end with all its descendants. It gets the
 * user's environment unless `env` is given, and it ends with the host.
 */
export function startProcess(
  command: string,
  args?: readonly string[],
  options?: SpawnOptionsWithoutStdio,
): ChildProcessWithoutNullStreams;
export function startProcess(
  command: string,
  args: readonly string[],
  options: SpawnOptions,
): ChildProcess;
export function startProcess(
  command: string,
  args: readonly string[] = [],
  options: SpawnOptions = {},
): ChildProcess {
  const env = options.env ?? userEnvironment();
  const start = options.shell
    ? { command, args }
    : resolveStartCommand(command, args, { env, cwd: options.cwd?.toString() });
  const child = spawn(start.command, start.args, {
    windowsHide: true,
    ...options,
    ...start,
    env,
    // A group of its own also holds the descendants whose parent has already exited.
    detached: !isWindows,
  });
  // Writing to a process that has just exited is no failure of the host.
  child.stdin?.on("error", () => {});
  if (child.pid === undefined) return child;
  const groups = new Set([child.pid]);
  groupsOf.set(child, groups);
  if (running.size === 0) process.once("exit", killAllOnExit);
  running.add(child);
  tellWatcher();
  child.once("close", () => {
    running.delete(child);
    tellWatcher();
    if (!isWindows) signalGroups(groups, probeSignal);
    if (!isWindows && groups.size > 0) left.add(child);
    if (running.size === 0) process.off("exit", killAllOnExit);
  });
  return child;
}

let watcher: ReturnType<typeof startWatcher> | undefined;

/**
 * A host that is killed can't end its children, and a command would go on to change a project. So a
 * small shell reads which groups are running, and ends them when the system closes its pipe.
 */
function tellWatcher(): void {
  if (isWindows) return;
  watcher ??= startWatcher();
  watcher.stdin.write(`${Array.from(running, ({ pid }) => pid).join(" ")}\n`);
}

function startWatcher() {
  const script = `while read -r line; do groups=$line; done
    for group in $groups; do kill -s KILL -- -$group; done`;
  const shell = spawn("/bin/sh", ["-c", script], {
    cwd: "/",
    env: {},
    detached: true,
    stdio: ["pipe", "ignore", "ignore"],
  });
  // Neither the shell nor its pipe keeps the host from ending.
  shell.unref();
  if (shell.stdin instanceof Socket) shell.stdin.unref();
  // The children run just as well without it, and the next one starts another.
  for (const emitter of [shell, shell.stdin]) emitter.on("error", () => (watcher = undefined));
  return shell;
}

/** Signals a child of `startProcess` and all its descendants, also after it has exited. Never rejects. */
export async function killProcessTree(
  child: ChildProcess,
  signal: NodeJS.Signals = "SIGTERM",
): Promise<void> {
  const groups = groupsOf.get(child);
  if (child.pid === undefined || !groups) {
    child.kill(signal);
  } else if (isWindows) {
    if (hasExited(child)) return;
    const result = await runProgram(...taskKillCommand(child.pid)).catch(() => null);
    if (result?.code !== 0) child.kill(signal);
  } else if (groups.size > 0) {
    // Looked up first: once a parent is gone, nothing leads to a child in another group.
    await findTree(groups);
    signalGroups(groups, signal);
  }
}

/** On Windows, its id may be another process's by now. */
const hasExited = ({ exitCode, signalCode }: ChildProcess) =>
  exitCode !== null || signalCode !== null;

/** The ids of a child of `startProcess` and its descendants; empty when they can't be found out. */
export async function listProcessTree(child: ChildProcess): Promise<number[]> {
  // A copy: by the time that the child is ended, a group found now may be that of a stranger.
  if (!isWindows) return findTree(new Set(groupsOf.get(child)));
  const script = 'Get-CimInstance Win32_Process | % { "$($_.ProcessId) $($_.ParentProcessId)" }';
  const listing = await runProgram(powerShellProgram(), powerShellScript(script), {
    timeoutMs: 10_000,
  }).catch(() => null);
  const pairs = Array.from((listing?.output ?? "").matchAll(/^(\d+) (\d+)\s*$/gm), ([, ...ids]) =>
    ids.map(Number),
  );
  const members = new Set([child.pid ?? 0]);
  for (const member of members)
    for (const [pid = 0, parent] of pairs) if (parent === member && pid !== 0) members.add(pid);
  return [...members];
}

/** The ids of this process and of all that it has started by `startProcess`. Empty of those on Windows. */
export async function listOwnProcesses(): Promise<Set<number>> {
  const groups = [...left, ...running].flatMap((child) => [...(groupsOf.get(child) ?? [])]);
  return new Set([process.pid, ...(isWindows ? [] : await findTree(new Set(groups)))]);
}

/** Whether a child that has ended left this process in the background. */
export async function isLeftBehind(pid: number): Promise<boolean> {
  for (const child of [...left, ...running].filter(hasExited)) {
    const pids = await listProcessTree(child);
    if (pids.includes(pid)) return true;
    if (pids.length === 0) left.delete(child);
  }
  return false;
}

export function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === "EPERM";
  }
}

export function taskKillCommand(pid: number): [program: string, args: string[]] {
  return [windowsSystemProgram("taskkill.exe"), ["/F", "/T", "/PID", String(pid)]];
}

/** On a busy machine `ps` takes seconds, and what it does not list would be left running. */
const listingTimeoutMs = 30_000;

async function listProcesses(): Promise<{ pid: number; parent: number; group: number }[]> {
  // Reading what `ps` reads takes a fraction of the time in which that program starts.
  if (process.platform === "linux") {
    const ids = (await readdir("/proc")).map(Number).filter(Boolean);
    const statuses = ids.map((pid) => readFile(`/proc/${pid}/stat`, "utf8").catch(() => ""));
    return (await Promise.all(statuses)).map((status, position) => {
      const [, parent, group] = fieldsOf(status);
      return { pid: ids[position]!, parent: Number(parent), group: Number(group) };
    });
  }
  const listing = await runProgram("ps", ["-A", "-o", "pid,ppid,pgid"], {
    timeoutMs: listingTimeoutMs,
  }).catch(() => null);
  return Array.from(
    (listing?.output ?? "").matchAll(/^ *(\d+) +(\d+) +(\d+)$/gm),
    ([, pid, parent, group]) => ({
      pid: Number(pid),
      parent: Number(parent),
      group: Number(group),
    }),
  );
}

/** What Linux says of a process after the name of its program, in which anything may stand. */
const fieldsOf = (status: string) => status.slice(status.lastIndexOf(")") + 2).split(" ");

/** Returns the processes of these groups and their descendants, and adds the groups of those. */
async function findTree(groups: Set<number>): Promise<number[]> {
  const processes = await listProcesses();
  const members = new Set(processes.filter(({ group }) => groups.has(group)));
  // Iterating a set also visits what is added meanwhile.
  for (const member of members) {
    groups.add(member.group);
    for (const other of processes) if (other.parent === member.pid) members.add(other);
  }
  return Array.from(members, ({ pid }) => pid);
}

function signalGroups(groups: Set<number>, signal: NodeJS.Signals | typeof probeSignal): void {
  for (const group of groups) {
    try {
      process.kill(-group, signal);
    } catch {
      // The group is empty, and its number may be given to another process.
      groups.delete(group);
    }
  }
}

function killAllOnExit(): void {
  for (const child of running) {
    if (child.pid === undefined) continue;
    if (!isWindows) signalGroups(groupsOf.get(child) ?? new Set(), "SIGKILL");
    else if (!hasExited(child))
      spawn(...taskKillCommand(child.pid), { detached: true, windowsHide: true });
  }
}
