/*
 * Checks, with pairs of a former and a present state, what counts as a loss once code has
 * rewritten stored lists. The tables for lacks, isGone and countLost run on the bare JSON and
 * again within a store, so that depth changes no result. Mind the order of arguments: lacks takes
 * the present state first, the others the former one.
 */
import { expect, test } from "vitest";
import { countLost, describe, isGone, isKnown, lacks } from "./stored-entries.ts";

const anna = { id: 1, name: "Anna Berg", price: 10 };
const ben = { id: 2, name: "Ben", price: 20 };

/** As a library stores it. */
const inStore = (orders: unknown) =>
  JSON.stringify({ state: { orders, filter: "all" }, version: 0 });

// In the row with one payment less, "Anna Berg" and 10 still stand in the other entry, so only the
// id 3, which is gone, tells of the loss. The bare numbers 71 and 72 are all found again, but as
// entries with a field "kg" that their code can't know.
test.each([
  ["further entries, also with further fields", [anna], [anna, { ...ben, day: 1 }], false],
  ["a ticked entry", [anna], [{ ...anna, isPaid: true }], false],
  ["another price", [anna], [{ ...anna, price: 11 }], true],
  ["one entry less", [anna, ben], [ben], true],
  ["one payment less, as another one is", [anna, { ...anna, id: 3 }], [anna, ben], true],
  ["numbers that have become entries", [71, 72], [{ kg: 71 }, { kg: 72 }, { kg: 73 }], true],
  ["a further day", { mon: "Anna" }, { mon: "Anna", tue: "Ben" }, false],
  ["a day less", { mon: "Anna", tue: "Ben" }, { tue: "Ben" }, true],
  ["days in another form", { mon: "Anna" }, { mon: { text: "Anna" } }, true],
])("the user may miss something or not, with %s", (_, former, present, isMissed) => {
  expect(lacks(JSON.stringify(present), JSON.stringify(former))).toBe(isMissed);
  expect(lacks(inStore(present), inStore(former))).toBe(isMissed);
});

test.each([
  ["a field less", [{ id: 1, name: "Anna Berg" }], true],
  ["further fields, and no more of some entries", [{ ...ben, day: 1 }], false],
  ["texts in place of entries", ["Anna Berg"], true],
  ["nothing", [], true],
])("a list is gone for its code or not, with %s", (_, present, isLeft) => {
  // Only one entry has a note, so its absence never makes the list gone; a missing price does, as
  // both had one.
  const former = [anna, { ...ben, note: "Call her" }];
  expect(isGone(JSON.stringify(former), JSON.stringify(present))).toBe(isLeft);
  expect(isGone(inStore(former), inStore(present))).toBe(isLeft);
});

test.each([
  ["a further day", { mon: "Anna" }, { mon: "Anna and Ida", tue: "Ben" }, true],
  ["days in another form", { mon: "Anna" }, { mon: { text: "Anna" } }, false],
  ["a list under another name", { todo: ["a"], done: [] }, { open: ["a"], done: [] }, false],
  ["the list within something else", ["a"], { todo: ["a"] }, false],
])("former code may know what stands there or not, with %s", (_, former, present, isShown) => {
  // "Anna and Ida" passes because a text that replaces a text under the same name isn't missing.
  // An object in its place is.
  expect(isKnown(JSON.stringify(former), JSON.stringify(present))).toBe(isShown);
});

test.each([
  ["in another form", [{ person: "Anna Berg", cost: 10 }, { person: "Ben" }], 0],
  ["with parted names", [{ first: "Anna", last: "Berg" }, ben], 0],
  ["with other amounts", [anna, { ...ben, price: 22 }], 0],
  ["without one of them", [anna], 1],
  ["not at all", [], 2],
  ["no more, but for examples", [{ id: 1, name: "Example", price: 10 }], 2],
])("entries that stand there %s are counted as lost where they are", (_, present, lost) => {
  // Amounts are ignored where an entry also has words, so 22 in place of 20 loses nothing.
  expect(countLost(JSON.stringify([anna, ben]), JSON.stringify(present))).toBe(lost);
  expect(countLost(inStore([anna, ben]), inStore(present))).toBe(lost);
});

test("what is lost may be nothing but numbers, or no list", () => {
  // Without any words, the numbers themselves are compared.
  expect(countLost('[{"customer":7,"price":10},{"customer":7,"price":20}]', "[]")).toBe(2);
  expect(countLost("Call Anna", "")).toBe(1);
  expect(countLost('{"a7":{"title":"Call Anna"}}', "{}")).toBe(1);
  // A text that replaces another is a changed setting, but one that leaves nothing behind, as
  // above, is lost.
  expect(countLost("light", "dark")).toBe(0);
  // Without a list, all missing texts together count as one entry, hence 1 and not 2.
  expect(countLost('{"mon":"Anna","tue":"Ben"}', '{"wed":"Example"}')).toBe(1);
  // The day "mon" is now a name and no value, and is still found.
  expect(countLost('[{"name":"Run","done":["mon"]}]', '[{"name":"Run","done":{"mon":true}}]')).toBe(
    0,
  );
});

test("a list is described by what is nowhere else, and then by what the present one lacks", () => {
  const texts = JSON.stringify([anna, { ...ben, photo: "data:image/png;base64,iVBO" }]);
  // Ben and 20 stand in no present list and come first; equals keep their stored order. The photo
  // is left out.
  expect(describe("orders", texts, JSON.stringify([anna]))).toBe("Ben, 20, Anna Berg, 10");
  // Newer code has put the names of all customers into another list.
  const customers = JSON.stringify([{ name: "Anna Berg" }]);
  expect(describe("orders", texts, "[]", { customers })).toBe("10, Ben, 20, Anna Berg");
  // A value outside any list gets its name in front, as 41 alone would tell nothing.
  expect(describe("visits", "41")).toBe("visits: 41");
  expect(describe("orders", "[]")).toBe("");
});
