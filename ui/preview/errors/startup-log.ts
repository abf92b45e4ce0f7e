import { type AppRunSnapshot, startingAgain } from "#bridge/shared/machines/app-run.ts";
import type { ConsoleEntry } from "#ui/shared/app-run/console-entries.ts";
import { plainLogText } from "../console/log-text.ts";

// Not translated: the host writes them.
const startMarkers = new Set(["Connecting to app...", "Restarting app...", startingAgain]);
/** Lines that tell of no failure. What ends the server may come in the same piece of its output. */
const remarks =
  /^(?:.*(?:DeprecationWarning|Deprecation:\s|npm (?:warn|notice))|\(Use `node --trace-).*(?:\n[ \t]+at .*)*\n?/gim;
const withoutRemarks = (message: string) => message.replace(remarks, "");
const isRemark = (message: string) => withoutRemarks(message).trim() === "";
/** Node.js ends an error with it, which may arrive as a piece of its own. */
const nodeVersion = /^\s*Node\.js v\S+\s*$/;
/** A package manager says with it only that it has failed, which follows the reason. */
const closingNote =
  /ELIFECYCLE|Lifecycle script|Command failed with exit code|^\s*npm err(?:or|!)\s*(?:A complete log of this run|$)/i;
const pnpmErrorCode = /\bERR_PNPM_[A-Z\d_]+\b/;
/** How many errors of a running server are handed on. */
const lastErrors = 5;
const maxExcerpts = 10;
const maxExcerptLength = 2000;

const isServerInfo = ({ type, level }: ConsoleEntry) => type === "server" && level === "info";

/** What the console holds of the newest attempt to start the app. */
export function readStartupLog(all: readonly ConsoleEntry[], exit: AppRunSnapshot["exit"]) {
  const attemptStart = previewStartAttemptAt(all);
  const entries = all.filter(
    ({ timestamp, type, level, message }) =>
      timestamp >= attemptStart && (type === "server" || level !== "info") && message.trim() !== "",
  );
  // A repeated error counts where it came last: it may be the reason of the exit.
  const messages = entries
    .filter(isStartupErrorEntry)
    .map(({ message }) => withoutRemarks(message));
  const told = messages.some((message) => !closingNote.test(message));
  // Some programs print their errors where they print all else.
  const output = endOfOutput(entries);
  const reasons = told || !output ? messages : [...messages, output];
  const errors = [...new Set(reasons.toReversed())].toReversed();
  const hasFailed = Boolean(exit?.exitCode) && (exit?.timestamp ?? -1) >= attemptStart;
  const latestLine = entries.findLast(isServerInfo)?.message;
  return {
    attemptStart,
    entries,
    /** Empty unless the server has exited with a failure: a running one also writes to stderr. */
    errors: hasFailed ? errors : [],
    latestLine: latestLine && firstLine(latestLine),
  };
}

/** What a running server has last written of its errors, or last written at all. */
export function lastServerErrors(all: readonly ConsoleEntry[]): string[] {
  const errors = all.filter(isStartupErrorEntry).slice(-lastErrors);
  const messages = errors.length > 0 ? errors.map(({ message }) => message) : [endOfOutput(all)];
  return messages.filter(Boolean).map(sanitizeLogExcerpt);
}

/** As much as an excerpt may hold: an installer prints its reason a dozen lines before its end. */
function endOfOutput(entries: readonly ConsoleEntry[]): string {
  const printed = entries.filter(isServerInfo).map(({ message }) => message.trim());
  let length = 0;
  const start = printed.findLastIndex((text) => (length += text.length + 1) > maxExcerptLength);
  return printed.slice(Math.min(start + 1, printed.length - 1)).join("\n");
}

/** The newest entry that tells something, for where there is room for one. */
export function findLatestNews(all: readonly ConsoleEntry[]): ConsoleEntry | undefined {
  return all.findLast(({ message }) => !closingNote.test(message) && !nodeVersion.test(message));
}

/**
 * Only the log knows: who comes back to an app that has no page yet begins a new run, which takes its
 * server over as it is. What that has printed before may be all that it ever says.
 */
function previewStartAttemptAt(entries: readonly ConsoleEntry[]): number {
  const marker = entries.findLast(
    (entry) => isServerInfo(entry) && startMarkers.has(entry.message),
  );
  return marker?.timestamp ?? 0;
}

/** What fails in the page ends no server. */
function isStartupErrorEntry({ type, level, message }: ConsoleEntry): boolean {
  if (type !== "server" || isRemark(message) || nodeVersion.test(message)) return false;
  return level === "error" || pnpmErrorCode.test(message);
}

/** npm writes warnings to stderr, and pnpm errors to stdout. */
export function startupLogDisplayLevel({ level, message }: ConsoleEntry): ConsoleEntry["level"] {
  if (level === "error" && isRemark(message)) return "warn";
  return level === "info" && pnpmErrorCode.test(message) ? "error" : level;
}

export function firstLine(message: string): string {
  return plainLogText(message).trim().split("\n", 1)[0] ?? "";
}

const ownOption = /\s--port \d+/;
// Not translated: the model reads it.
const optionNote =
  "The options from `--port` on are none of the project's: this application adds them to its script when it starts it. Do not change a script for their sake.";

// Not translated: the model reads it.
export function describeStartupErrors(errors: readonly string[]) {
  // A server that has run for hours says last why it ends.
  const excerpts = errors
    .slice(-maxExcerpts)
    .map((message, index) => ({ index: index + 1, message: sanitizeLogExcerpt(message) }));
  const omitted = errors.length - excerpts.length;
  return {
    prompt: [
      `The app failed to start. We ran into ${excerpts.length} error(s) either while installing node modules or running the dev script. Please review package.json to identify and fix the issue(s). Focus on critical errors and do not try to fix non-critical errors like deprecation warnings.`,
      ...(excerpts.some(({ message }) => ownOption.test(message)) ? [optionNote] : []),
      ...(omitted > 0 ? [`${omitted} additional error(s) omitted.`] : []),
      "Error log excerpts (JSON):",
    ].join("\n\n"),
    log: JSON.stringify(excerpts, null, 2),
  };
}

function sanitizeLogExcerpt(message: string): string {
  const text = plainLogText(message);
  return text.length > maxExcerptLength ? `${text.slice(0, maxExcerptLength)}\n[truncated]` : text;
}
