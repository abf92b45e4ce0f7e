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
  return await readLines((lines) => {
    let level: string | undefined;
    return lines
      .filter((line) => {
        // A stack trace has no level of its own, and neither has the output of the user's servers.
        level = levelOf(line) ?? level;
        return level === undefined || level === "warn" || level === "error";
      })
      .slice(-count);
  }).catch((error: unknown) => `Error reading logs: ${String(error)}`);
}

async function readLines(choose: (lines: string[]) => string[]): Promise<string> {
  const text = await readFile(logFile(), "utf8");
  return choose(text.trimEnd().split("\n")).join("\n");
}

/** The level of a line of our own log. Many servers write theirs in a similar way. */
const levelOf = (line: string) => /^\[\d{4}-\d\d-\d\d [\d:.]+\] \[(\w+)\]/.exec(line)?.[1];
