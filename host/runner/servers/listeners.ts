import { runProgram } from "#host/base/run-program.ts";
import { windowsSystemProgram } from "#host/base/windows-programs.ts";

/** A process that accepts connections on a port of this machine. */
export interface Listener {
  pid: number;
  port: number;
}

interface Tool {
  program: string;
  args: string[];
  read(output: string): Listener[];
}

const lsof: Tool = {
  program: "lsof",
  args: ["-nP", "-iTCP", "-sTCP:LISTEN"],
  read: readLsof,
};

/** The first one that the system has is asked. */
const tools: Partial<Record<NodeJS.Platform, Tool[]>> = {
  win32: [{ program: windowsSystemProgram("netstat.exe"), args: ["-nao"], read: readNetstat }],
  linux: [{ program: "ss", args: ["-Hltnp"], read: readSs }, lsof],
};

/** Leaves out the processes of other users. */
export async function listListeners(): Promise<Listener[]> {
  for (const { program, args, read } of tools[process.platform] ?? [lsof]) {
    const result = await runProgram(program, args, { timeoutMs: 10_000 }).catch(() => null);
    if (result) return read(result.output);
  }
  return [];
}

/** A listener is told by having no peer; the name of its state is in the system's language. */
export function readNetstat(output: string): Listener[] {
  return readLines(output, /^\s*TCP\s+\S+:(?<port>\d+)\s+\S+:0\s.*\s(?<pid>\d+)\s*$/gm);
}

export function readLsof(output: string): Listener[] {
  return readLines(output, /^\S+\s+(?<pid>\d+)\s.*:(?<port>\d+) \(LISTEN\)$/gm);
}

/** One line lists all processes that share a port, as the workers of a cluster do. */
export function readSs(output: string): Listener[] {
  return output.split("\n").flatMap((line) => {
    const port = Number(/:(\d+)\s/.exec(line)?.[1]);
    return Array.from(line.matchAll(/pid=(\d+)/g), ([, pid]) => ({ pid: Number(pid), port }));
  });
}

function readLines(output: string, pattern: RegExp): Listener[] {
  return Array.from(output.matchAll(pattern), ({ groups }) => ({
    pid: Number(groups?.pid),
    port: Number(groups?.port),
  }));
}
