/*
 * Pins the added and deleted line counts, including the limits of the comparison.
 */
import { expect, test } from "vitest";
import { countLineChanges } from "./line-changes.ts";

/**
 * Gives 3000 lines that differ at both ends, so no shared start or end can be skipped.
 */
const numbered = (mark: string) =>
  `${mark}\n${Array.from({ length: 2998 }, (_, line) => line).join("\n")}\n${mark}`;

// The last row needs 8000 edits, beyond the limit of 4000, so its 2000 shared lines go uncounted.
test.each([
  ["a new file", "", "a\nb\nc\n", 3, 0],
  ["a final line break", "a", "a\n", 0, 0],
  ["a repeated line", "a\na", "a\na\na", 1, 0],
  ["changes around common lines", "a\nb\nc\nd", "x\nb\ny\nz\nd\ne", 4, 2],
  ["a file that the host did not send", "<binary file not shown>", "a", 0, 0],
  ["few changes far apart in a long file", numbered("old"), numbered("new"), 2, 2],
  ["a change too large to compare", "a\nb\n".repeat(3000), "c\nb\nc\n".repeat(2000), 6000, 6000],
])("counts %s", (_, oldText, newText, additions, deletions) => {
  expect(countLineChanges(oldText, newText)).toEqual({ additions, deletions });
});
