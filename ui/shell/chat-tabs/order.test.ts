/*
 * Pins down the rules for the order of chat tabs, how many fit, and which one follows a closed
 * one, using plain lists of ids.
 */
import { expect, test } from "vitest";
import {
  groupTabOrderByApp,
  neighbourOf,
  reorderVisibleTabs,
  restoreTabOrder,
  tabCapacity,
  visibleTabCount,
  visibleTabOrder,
} from "./order.ts";

/**
 * Chats 1, 3 and 5 belong to app 1, chats 2 and 4 to app 0.
 */
const chats = [1, 2, 3, 4, 5].map((id) => ({ id, appId: id % 2 }));
const ids = (tabs: { id: number }[]) => tabs.map(({ id }) => id);

test("tabs stand in the user's order, new ones behind, and by app if wanted", () => {
  // 9 is no known chat, 4 isn't open and 5 was closed, so all three drop out; 2 has no place in
  // the order and goes last.
  const cells = { order: [3, 9, 1, 4], openIds: new Set([1, 2, 3, 5]), closedIds: new Set([5]) };
  const tabs = visibleTabOrder(chats, cells);
  expect(ids(tabs)).toEqual([3, 1, 2]);
  expect(ids(groupTabOrderByApp(chats))).toEqual([1, 3, 5, 2, 4]);
});

// The count matters too: 500 pixels hold all of three tabs, but only two of five.
test.each([
  [0, 5, 0],
  [500, 5, 2],
  [500, 3, 3],
  [328, 2, 2],
  [323, 2, 1],
  [100, 4, 1],
])("in %i pixels, of %i tabs %i fit", (width, count, expected) => {
  expect(tabCapacity(width, count)).toBe(expected);
});

test("until the width is known, there are three tabs at most", () => {
  expect([visibleTabCount(0, 5), visibleTabCount(0, 2)]).toEqual([3, 2]);
});

// Dragged left, a tab lands before its target, dragged right, behind it. In the last row target 3
// isn't among the two visible tabs, so nothing moves.
test.each([
  [4, 4, 2, [1, 4, 2, 3, 5]],
  [4, 1, 3, [2, 3, 1, 4, 5]],
  [2, 1, 3, [1, 2, 3, 4, 5]],
])("with %i visible tabs, %i dropped on %i gives %j", (visible, dragged, target, expected) => {
  expect(reorderVisibleTabs([1, 2, 3, 4, 5], visible, dragged, target)).toEqual(expected);
});

// The tab is 2 each time. In the last row the earlier order lacks it, so it is taken out.
test.each([
  [
    [1, 3],
    [1, 2, 3],
    [1, 2, 3],
  ],
  [
    [1, 9],
    [1, 2, 3],
    [1, 2, 9],
  ],
  [[1], [2], [2, 1]],
  [[2, 1], [1], [1]],
])("a tab comes back into %j as it stood in %j", (current, earlier, expected) => {
  expect(restoreTabOrder(current, earlier, 2)).toEqual(expected);
});

test("after a closed tab comes the one behind it, else the one before it", () => {
  expect([3, 5].map((id) => neighbourOf(chats, id)?.id)).toEqual([4, 4]);
  expect(neighbourOf(chats.slice(0, 1), 1)).toBeUndefined();
});
