import { truncateToUtf8Bytes } from "#bridge/shared/utf8.ts";

export const maxMessageBytes = 64 * 1024;
const maxValueBytes = 8 * 1024;
const maxValues = 20;

/** What the page's console forwarder appends when it leaves arguments out. */
const omittedArguments = /^… \[\d+ arguments omitted\]$/;

export const truncateLogText = (text: string, budget: number): string =>
  truncateToUtf8Bytes(text, budget, "\n… [log payload truncated]");

/** Joins a heading and logged values into one message of bounded size. */
export function formatConsoleArgs(message: string, values: readonly unknown[]): string {
  const last = values.at(-1);
  const marker = typeof last === "string" && omittedArguments.test(last) ? last : "";
  const count = values.length - (marker ? 1 : 0);
  const parts = [message, ...values.slice(0, Math.min(count, maxValues)).map(toText)].map((text) =>
    truncateLogText(text, maxValueBytes),
  );
  parts.push(count > maxValues ? `… [${count - maxValues} values omitted]` : marker);
  return truncateLogText(parts.filter(Boolean).join(" "), maxMessageBytes);
}

function toText(value: unknown): string {
  try {
    return String(value);
  } catch {
    return "[unable to format console value]";
  }
}
