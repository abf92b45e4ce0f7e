import { constants, lstatSync, readdirSync, readFileSync, readlinkSync } from "node:fs";
import { uptime } from "node:os";
import { pauseWhenBusy } from "./event-loop-share.ts";
import { runProgram } from "./run-program.ts";
import { powerShellProgram, powerShellScript } from "./windows-programs.ts";

interface ProcessDescription {
  args: string[];
  /** Null where the system does not tell in which folder it runs. */
  folder: string | null;
  startedAt: number;
}

/** Leaves out those that have ended meanwhile. */
export async function describeProcesses(pids: readonly number[]): Promise<ProcessDescription[]> {
  if (process.platform === "linux") return pids.flatMap(readProcess);
  if (pids.length === 0) return [];
  return process.platform === "win32" ? askWindows(pids) : askSystem(pids);
}

function readProcess(pid: number): ProcessDescription[] {
  try {
    const read = (name: string) => readFileSync(`/proc/${pid}/${name}`, "utf8");
    // In hundredths since the system's start, after the name, which may hold anything.
    const ticks = Number(
      read("stat")
        .replace(/^.*\) /s, "")
        .split(" ")[19],
    );
    const description = {
      args: read("cmdline").split("\0").slice(0, -1),
      folder: readlinkSync(`/proc/${pid}/cwd`),
      startedAt: Date.now() - uptime() * 1000 + ticks * 10,
    };
    return [description];
  } catch {
    return [];
  }
}

export interface OpenFile {
  path: string;
  /** Its folder holds it no more, or another file in its place. */
  isDeleted: boolean;
}

/** What these processes have open. Empty on Windows, which moves and replaces no such file. */
export async function listOpenFiles(pids: readonly number[]): Promise<OpenFile[]> {
  if (process.platform === "linux") return pids.flatMap((pid) => readOpenFiles(pid));
  return process.platform === "win32" || pids.length === 0 ? [] : askForOpenFiles(pids);
}

const deletedMark = / \(deleted\)$/;

function readOpenFiles(pid: number, { onlyWritable = false } = {}): OpenFile[] {
  const folder = `/proc/${pid}/fd`;
  try {
    return readdirSync(folder).flatMap((name) => {
      try {
        const link = `${folder}/${name}`;
        if (onlyWritable && !(lstatSync(link).mode & constants.S_IWUSR)) return [];
        const path = readlinkSync(link);
        return { path: path.replace(deletedMark, ""), isDeleted: deletedMark.test(path) };
      } catch {
        return [];
      }
    });
  } catch {
    return [];
  }
}

interface Writer {
  pid: number;
  path: string;
}

/** Which processes of the user may write to these files, by their real paths. Empty on Windows, as above. */
export async function listWriters(paths: readonly string[]): Promise<Writer[]> {
  if (process.platform === "win32" || paths.length === 0) return [];
  if (process.platform !== "linux") return askForWriters(paths);
  const writers: Writer[] = [];
  for (const pid of readdirSync("/proc").map(Number).filter(Boolean)) {
    await pauseWhenBusy();
    for (const { path, isDeleted } of readOpenFiles(pid, { onlyWritable: true }))
      if (!isDeleted && paths.includes(path)) writers.push({ pid, path });
  }
  return writers;
}

/** As on macOS. */
export async function askForWriters(paths: readonly string[]): Promise<Writer[]> {
  const found = await listByLsof(["-Fpan", "--", ...paths]);
  return found.split(/^p/m).flatMap((part) => {
    const pid = Number.parseInt(part);
    return Array.from(part.matchAll(/^a[uw]\nn(.+)$/gm), ([, path = ""]) => ({ pid, path }));
  });
}

/** Without a wait for the names of other computers. */
async function listByLsof(args: string[]): Promise<string> {
  const options = { timeoutMs: 10_000, env: { LC_ALL: "C" } };
  const found = await runProgram("lsof", ["-nP", ...args], options).catch(() => null);
  // It writes the bytes of letters such as "é", as it would anyway where a program is not started in a terminal.
  return (found?.output ?? "").replaceAll(/(?:\\x[\da-f]{2})+/g, (bytes) =>
    Buffer.from(bytes.replaceAll("\\x", ""), "hex").toString(),
  );
}

/** As on macOS. */
export async function askForOpenFiles(pids: readonly number[]): Promise<OpenFile[]> {
  const found = await listByLsof(["+L", "-Fkn", "-p", pids.join(",")]);
  return Array.from(found.matchAll(/^k(\d+)\nn(.+)$/gm), ([, links, path = ""]) => ({
    path: path.replace(deletedMark, ""),
    isDeleted: links === "0",
  }));
}

/** As on macOS. */
export async function askSystem(pids: readonly number[]): Promise<ProcessDescription[]> {
  const list = pids.join(",");
  const [{ output }, open] = await Promise.all([
    runProgram("ps", ["-ww", "-o", listedColumns, "-p", list], { timeoutMs: 10_000 }),
    listByLsof(["-a", "-d", "cwd", "-Fpn", "-p", list]),
  ]);
  const folders = new Map(
    Array.from(open.matchAll(/^p(\d+)\n(?:f.*\n)?n(.+)$/gm), ([, pid, path = ""]) => [pid, path]),
  );
  return readProcessList(output).map(({ pid, args, startedAt }) => ({
    args,
    startedAt,
    folder: folders.get(pid) ?? null,
  }));
}

export const listedColumns = "pid,etime,args";

/** Reads what "ps" prints with these columns. */
export const readProcessList = (output: string) =>
  Array.from(
    output.matchAll(/^ *(\d+) +(?:(\d+)-)?(?:(\d+):)?(\d+):(\d+) +(.+)$/gm),
    ([, pid, days = 0, hours = 0, minutes, seconds, command = ""]) => {
      const age =
        (((Number(days) * 24 + Number(hours)) * 60 + Number(minutes)) * 60 + Number(seconds)) *
        1000;
      const now = Date.now();
      // A process that has just begun may seem to be millions of years old on Linux.
      return { pid, args: command.split(" "), startedAt: age > now ? now : now - age };
    },
  );

async function askWindows(pids: readonly number[]): Promise<ProcessDescription[]> {
  const script = `Get-CimInstance Win32_Process | ? { $_.ProcessId -in ${pids.join(",")} } | % { "$(([DateTimeOffset]$_.CreationDate).ToUnixTimeMilliseconds()) $($_.CommandLine)" }`;
  const { output } = await runProgram(powerShellProgram(), powerShellScript(script), {
    timeoutMs: 10_000,
  });
  return Array.from(output.matchAll(/^(\d+) (.+?)\r?$/gm), ([, startedAt, command = ""]) => ({
    args: Array.from(command.matchAll(/"([^"]*)"|\S+/g), ([word, quoted]) => quoted ?? word),
    folder: null,
    startedAt: Number(startedAt),
  }));
}
