/*
 * Takes the console store and the formatter of logged values to their limits. The summary of a
 * console gives its length, the place of the omission marker and the timestamp of its first line.
 */
import { expect, test } from "vitest";
import { type ConsoleEntry, isConsoleOmissionMarker } from "./console-entries.ts";
import { PreviewConsoleStore } from "./console-store.ts";
import { formatConsoleArgs } from "./console-text.ts";

const entries = (count: number, message = "line", from = 0): ConsoleEntry[] =>
  Array.from({ length: count }, (_, index) => ({
    appId: 7,
    level: "info",
    type: "server",
    message,
    timestamp: from + index,
  }));

function consoleAfter(...batches: ConsoleEntry[][]) {
  const store = new PreviewConsoleStore();
  for (const batch of batches) store.append(7, batch);
  const list = store.getSnapshot(7);
  const markerAt = list.flatMap((entry, index) => (isConsoleOmissionMarker(entry) ? index : []));
  return { list, summary: { length: list.length, markerAt, oldest: list[0]?.timestamp } };
}

// Timestamps count up from 0. Of 1001 entries the marker's place leaves room for 999, so 0 and 1
// go and the marker takes the timestamp 2. In the long batch the last is 5000, so the 999 kept
// start at 4002.
test.each([
  ["a full list", [entries(1000)], 1000, [], 0],
  ["one entry more", [entries(1000), entries(1, "line", 1000)], 1000, [0], 2],
  ["one batch that is too long", [entries(5000), entries(1, "line", 5000)], 1000, [0], 4002],
  ["exactly 2 MiB", [entries(32, "x".repeat(65_536))], 32, [], 0],
  [
    "more than 2 MiB, then little",
    [entries(33, "é".repeat(32_768)), entries(1, "a", 33)],
    33,
    [0],
    2,
  ],
])("keeps the newest that fit of %s", (_, batches, length, markerAt, oldest) => {
  expect(consoleAfter(...batches).summary).toEqual({ length, markerAt, oldest });
});

test("an entry is cut to its limits and belongs to the console that it is in", () => {
  // Each emoji takes 4 bytes and the truncation note 28, so (65,536 - 28) / 4 = 16,377 of them
  // fit.
  const long = entries(1, "🙂".repeat(20_000)).map((entry) => ({
    ...entry,
    appId: 9,
    sourceName: "",
  }));
  expect(consoleAfter(long).list).toEqual([
    { ...entries(1)[0], message: `${"🙂".repeat(16_377)}\n… [log payload truncated]` },
  ]);
});

test.each([
  [Array.from({ length: 25 }, () => 1), `head${" 1".repeat(20)} … [5 values omitted]`],
  [["a", "", "… [3 arguments omitted]"], "head a … [3 arguments omitted]"],
  [[Object.create(null)], "head [unable to format console value]"],
])("formats logged values, case %#", (values: unknown[], expected) => {
  expect(formatConsoleArgs("head", values)).toBe(expected);
});
