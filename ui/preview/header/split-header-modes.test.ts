/*
 * Checks which buttons stay in the row at widths on both sides of the point where four of them
 * stop fitting.
 */
import { expect, test } from "vitest";
import { splitHeaderModes } from "./split-header-modes.ts";

// The four need 170 + 3 × 4 = 182 px. At 181 the budget is 181 - 24 - 4 = 153: a, b and c need
// 158, a and b need 84.
test.each([
  [182, null, "abcd"],
  [181, null, "ab"],
  [181, "b", "ab"],
  [181, "d", "abd"],
  [181, "c", "ac"],
  [10, "c", "c"],
  [10, null, ""],
])("%i px with %s active show the buttons %s", (availableWidth, active, expected) => {
  const { visible, hidden } = splitHeaderModes({
    order: ["a", "b", "c", "d"],
    widths: { a: 40, b: 40, c: 70, d: 20 },
    active,
    availableWidth,
    gap: 4,
    overflowWidth: 24,
  });
  expect(visible.join("")).toBe(expected);
  // No button may be lost or doubled by the split.
  expect([...visible, ...hidden].toSorted()).toEqual(["a", "b", "c", "d"]);
});
