import type { MessageOfType, PageMessage } from "#bridge/shared/preview-page/messages.ts";
import type { ConsoleEntry } from "#ui/shared/app-run/console-entries.ts";
import { formatConsoleArgs } from "#ui/shared/app-run/console-text.ts";

// What the page reports, as lines of the console, which the model reads too: nothing is translated.

export type LogLine = Pick<ConsoleEntry, "level" | "type" | "message">;
type Report<Type extends PageMessage["type"]> = MessageOfType<PageMessage, Type>;

const consoleMethods = new Set(["log", "warn", "error", "info", "debug"]);

export function consoleLine({ level = "log", args }: Report<"console-log">): LogLine {
  const prefix = `[${(consoleMethods.has(level) ? level : "log").toUpperCase()}]`;
  return {
    type: "client",
    level: level === "error" || level === "warn" ? level : "info",
    message: formatConsoleArgs(prefix, fillPlaceholders(Array.isArray(args) ? args : [args])),
  };
}

/** As the browser's own console does. React writes its warnings in this way. */
function fillPlaceholders(args: readonly unknown[]): unknown[] {
  const [first, ...values] = args;
  if (args.length === 0) return [];
  if (typeof first !== "string" || values.length === 0) return [first, ...values];
  const text = first.replaceAll(/%[sdifoOc%]/g, (placeholder) => {
    if (placeholder === "%%") return "%";
    if (typeof values[0] !== "string") return placeholder;
    const value = values.shift() as string;
    return placeholder === "%c" ? "" : value;
  });
  return [text, ...values];
}

export function requestLine({ method, url }: Report<"network-request">): LogLine {
  return networkLine("info", "→", [method, url]);
}

export function responseLine({
  method,
  url,
  status,
  duration,
}: Report<"network-response">): LogLine {
  const level = (status ?? 0) >= 400 ? "error" : (status ?? 0) >= 300 ? "warn" : "info";
  return networkLine(level, `[${status ?? "unknown status"}]`, [
    method,
    url,
    durationText(duration),
  ]);
}

export function networkErrorLine(report: Report<"network-error">): LogLine {
  const { method, url, status, error = "", duration } = report;
  const values = [method, url, "-", error, durationText(duration)];
  return networkLine("error", status ? `[${status}]` : "", values);
}

function networkLine(level: LogLine["level"], prefix: string, values: string[]): LogLine {
  return { type: "network-requests", level, message: formatConsoleArgs(prefix, values) };
}

const durationText = (ms: number | undefined): string =>
  ms === undefined ? "(unknown duration)" : `(${ms}ms)`;

/** An error of the page: the text of its banner, and its line in the console. */
export interface PageError {
  text: string;
  logged: string;
}

// Not translated: the model reads it.
export function thrownError({
  type,
  payload: { message, reason, stack = "" },
}: Report<"window-error" | "unhandled-rejection" | "iframe-sourcemapped-error">): PageError {
  // The top frame of a mapped stack is the place in the app's source.
  const shown = type === "iframe-sourcemapped-error" ? stack.split("\n", 1)[0] : stack;
  const text = `Error ${message || reason || ""}\nStack trace: ${shown}`;
  return { text, logged: `Iframe error: ${text}` };
}

// Not translated: the model reads it.
export function buildError({
  payload: { message, file, frame },
}: Report<"build-error-report" | "morvint-page-needs-restart">): PageError {
  // Some compilers put the place into the message instead.
  const place = file ? ["from file", file] : [];
  const source = frame ? ["Source code:", frame] : [];
  const sentence = file ? `${message} from file ${file}.` : message;
  return {
    text: [sentence, source.join("\n")].filter(Boolean).join("\n\n"),
    logged: formatConsoleArgs("Build error report:", [message, ...place, ...source]),
  };
}
