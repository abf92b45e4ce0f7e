/*
 * Checks which parts of a value come back as the old objects and which stay new.
 */
import { expect, test } from "vitest";
import { shareUnchanged } from "./share-unchanged.ts";

const message = (id: number, time = 0) => ({ id, createdAt: new Date(time) });

test("what was fetched again keeps its identity where it is equal, dates included", () => {
  const before = { messages: [message(1), message(2)] };
  expect(shareUnchanged(before, structuredClone(before))).toBe(before);

  const after = { messages: [message(1), message(2, 5)] };
  const shared = shareUnchanged(before, after);
  expect(shared).toEqual(after);
  expect(shared.messages[0]).toBe(before.messages[0]);
  // A second pass finds nothing more to share, so it returns its argument itself, not another
  // copy.
  expect(shareUnchanged(before, shared)).toBe(shared);
});

// In the third pair both keys read as `undefined` on either side; only the check for an own key
// tells them apart.
test.each([
  [[1, 2], [1]],
  [{ a: 1, b: 2 }, { a: 1 }],
  [{ a: undefined }, { b: undefined }],
  [new Set([1]), new Set([2])],
])("%j gives way to %j", (before, after) => {
  expect(shareUnchanged(before, after)).toStrictEqual(after);
});
