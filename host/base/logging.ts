import { closeSync, mkdirSync, openSync, statSync, writeSync } from "node:fs";
import { dirname } from "node:path";
import { inspect } from "node:util";
import { renamePathSync } from "./rename.ts";
import { maskPrinted } from "./secret-files.ts";

export type LogLevel = "error" | "warn" | "info" | "log" | "debug";

export type Logger = Record<LogLevel, (...values: unknown[]) => void>;

// Two files of this size at most: the current one and the one before it.
const maxFileBytes = 10 * 1024 * 1024;

let file: { path: string; handle: number; size: number } | null = null;

// With the terminal or pipe gone each write fails. Unhandled, that is an uncaught error, whose log
// line fails in turn, without end.
process.stderr.on("error", () => {});

/** Sends every later line to `path`; lines before that go to the terminal only. */
export function openLogFile(path: string): void {
  closeLogFile();
  mkdirSync(dirname(path), { recursive: true });
  const handle = openSync(path, "a", 0o600);
  file = { path, handle, size: statSync(path).size };
}

export function closeLogFile(): void {
  if (file) closeSync(file.handle);
  file = null;
}

/** The logger of one module. Debug bundles read the date and the level back from each line. */
export function createLogger(scope: string): Logger {
  const at =
    (level: LogLevel) =>
    (...values: unknown[]) =>
      write(level, `(${scope}) ${values.map(textOf).join(" ")}`);
  return {
    error: at("error"),
    warn: at("warn"),
    info: at("info"),
    log: at("log"),
    debug: at("debug"),
  };
}

function textOf(value: unknown): string {
  return typeof value === "string" ? value : inspect(value, { depth: 5, breakLength: Infinity });
}

function write(level: LogLevel, text: string): void {
  const line = `[${timestamp(new Date())}] [${level}] ${maskPrinted(text)}\n`;
  if (isForTheTerminal(level)) process.stderr.write(line);
  if (!file) return;
  try {
    if (file.size > maxFileBytes) rotate(file.path);
    file.size += writeSync(file.handle, line);
  } catch {
    // A full disk must not stop the work that is being logged.
  }
}

// Who starts the application from a terminal wants to read of trouble only.
function isForTheTerminal(level: LogLevel): boolean {
  if (process.env.VITEST !== undefined) return false;
  return level === "error" || level === "warn" || process.env.NODE_ENV === "development";
}

function rotate(path: string): void {
  closeLogFile();
  renamePathSync(path, path.replace(/\.log$/, ".old.log"));
  openLogFile(path);
}

function timestamp(now: Date): string {
  const local = new Date(now.getTime() - now.getTimezoneOffset() * 60_000);
  return local.toISOString().replace("T", " ").slice(0, -1);
}
