import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { getUserDataPath } from "../../folders.ts";

const logFile = () => join(getUserDataPath(), "logs", "main.log");

/** The last lines of the log, of every level; an empty text before anything was logged. */
export async function readLogTail(count: number): Promise<string> {
  return await readLines((lines) => lines.slice(-count)).catch((error: NodeJS.ErrnoException) =>
    error.code === "ENOENT" ? "" : `Error reading logs: ${error}`,
  );
}

/** The last lines that tell of trouble, with whatever lines belong to them. */
export async function readTroubleTail(count: number): Promise<string> {
  return await readLines((lines) =>
    lines.filter((line) => ["warn", "error", undefined].includes(levelOf(line))).slice(-count),
  ).catch((error: unknown) => `Error reading logs: ${String(error)}`);
}

async function readLines(choose: (lines: string[]) => string[]): Promise<string> {
  const text = await readFile(logFile(), "utf8");
  return choose(text.trimEnd().split("\n")).join("\n");
}

/** Lines of a stack trace have none. */
const levelOf = (line: string) => /^[^[]*\[[^\]]*\] \[(\w+)\]/.exec(line)?.[1];
