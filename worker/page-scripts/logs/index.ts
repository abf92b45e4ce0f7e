// Copies the page's console output to the panel.
import type { PageMessage } from "#bridge/shared/preview-page/messages.ts";
import { afterSecond } from "../dom.ts";
import { postToPanel } from "../panel.ts";
import { stringifyArgs } from "./stringify.ts";

/**
 * What the scripts beside this one print is for who works on them: it stays in the page's own console.
 * But a history call that fails is a fault of the app, which learns of it in no other way.
 */
const ownLine =
  /^\[?velkrin-?studio|^\[vite-dev-plugin\](?! Error calling)|^(?:Detected|Could not report) vite error/i;

/** A getter or a `toJSON` may log while its own object is being turned into text. */
let isForwarding = false;

/** As many as the panel keeps. */
const mostLines = 1000;
let sentLines = 0;
let waitingLines: PageMessage[] = [];

/**
 * An animation may log for each of its points, ten thousand times a second. The window would be busy with
 * that alone, so of such a flood it gets only the newest lines.
 */
function sendLine(line: PageMessage): void {
  if (sentLines === 0) afterSecond(sendWaitingLines);
  if (sentLines++ < mostLines) postToPanel(line);
  else if (waitingLines.push(line) === 2 * mostLines) waitingLines.splice(0, mostLines);
}

function sendWaitingLines(): void {
  const lines = waitingLines.slice(-mostLines);
  waitingLines = [];
  sentLines = 0;
  for (const line of lines) sendLine(line);
}

for (const level of ["log", "warn", "error", "info", "debug"] as const) {
  const original = console[level].bind(console);
  console[level] = (...args: unknown[]) => {
    if (!isForwarding && !(typeof args[0] === "string" && ownLine.test(args[0]))) {
      isForwarding = true;
      try {
        const timestamp = new Date().toISOString();
        sendLine({ type: "console-log", level, args: stringifyArgs(args), timestamp });
      } finally {
        isForwarding = false;
      }
    }
    original(...args);
  };
}
