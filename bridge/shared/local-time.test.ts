/*
 * Formats one instant in three zones and parses each text back to it.
 */
import { expect, test } from "vitest";
import { formatLocalTime } from "./local-time.ts";

test.each([
  [0, "2026-03-01T02:05:09Z"],
  [-60, "2026-03-01T03:05:09+01:00"],
  [210, "2026-02-28T22:35:09-03:30"],
])("a local time names its zone, %i minutes behind that of the world", (offset, text) => {
  const time = new Date("2026-03-01T02:05:09Z");
  // Shadows the method on this one date, so the machine's own zone doesn't matter.
  time.getTimezoneOffset = () => offset;
  expect(formatLocalTime(time)).toBe(text);
  expect(Date.parse(text)).toBe(time.getTime());
});
