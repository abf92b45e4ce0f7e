/*
 * Checks that a line index and a caret offset lead to the same place, or to the nearest one left,
 * after a change.
 */
import { expect, test } from "vitest";
import { followOffset, followLine } from "./follow-text.ts";

const lease = ["Lease", "1. The rent is due.", "____", "2. The tenant repairs.", "____", "End"];

test.each([
  ["paragraphs above and below", ["New", ...lease, "New"], 3, 4],
  ["one of several equal ones", ["New", ...lease.slice(0, 5), "New", "End"], 4, 5],
  [
    "itself and those around it",
    ["New", "Lease", "1. Rent.", "2. The landlord repairs.", "End"],
    3,
    3,
  ],
  [
    "a paragraph right before it",
    [...lease.slice(0, 3), "New", "2. The tenant cleans.", "End"],
    3,
    4,
  ],
  ["all that follows, and it is gone", ["Lease"], 3, 0],
])("a paragraph is found again after a change of %s", (_, after, index, expected) => {
  expect(followLine(lease, after, index)).toBe(expected);
});

// The "|" marks the caret and is removed before the call. In the third case "nt is due" lies
// behind it but only "t is due" is shared, so it goes to where the change starts.
test.each([
  ["The rent| is due", "The rent| was due"],
  ["The rent is| due", "The monthly rent is| due"],
  ["The re|nt is due", "The |deposit is due"],
  ["aa|", "aa|a"],
])("the caret in %s goes to %s", (before, after) => {
  const [one, other] = [before, after].map((text) => text.replace("|", ""));
  expect(followOffset(one!, other!, before.indexOf("|"))).toBe(after.indexOf("|"));
});
