// Copies the page's console output to the panel.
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

for (const level of ["log", "warn", "error", "info", "debug"] as const) {
  const original = console[level].bind(console);
  console[level] = (...args: unknown[]) => {
    if (!isForwarding && !(typeof args[0] === "string" && ownLine.test(args[0]))) {
      isForwarding = true;
      try {
        const timestamp = new Date().toISOString();
        postToPanel({ type: "console-log", level, args: stringifyArgs(args), timestamp });
      } finally {
        isForwarding = false;
      }
    }
    original(...args);
  };
}
