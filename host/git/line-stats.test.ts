/*
 * Checks the counts of added and deleted lines, given in that order at the end of each case.
 */
import { expect, test } from "vitest";
import { lineDiffStats } from "./line-stats.ts";

const many = Array.from({ length: 2001 }, (_, i) => `line ${i}`);

// A moved line counts as one added and one deleted, and so does a last line that gains its break.
test.each([
  ["nothing changed", "a\nb", "a\nb", 0, 0],
  ["from nothing", "", "a\nb\n", 2, 0],
  ["to nothing", "a\nb", "", 0, 2],
  ["one line replaced", "a\nb\nc\n", "a\nx\nc\n", 1, 1],
  ["a line moved", "a\nb\nc\nd\n", "b\nc\na\nd\n", 1, 1],
  ["lines repeated", "a\na\na\n", "a\na\n", 0, 1],
  ["only the final break", "a\nb", "a\nb\n", 1, 1],
  ["too long to compare exactly", many.join("\n"), many.toReversed().join("\n"), 0, 0],
  ["too long, and one more", many.join("\n"), [...many, "new"].join("\n"), 1, 0],
])("%s", (_, oldText, newText, additions, deletions) => {
  expect(lineDiffStats(oldText, newText)).toEqual({ additions, deletions });
});
