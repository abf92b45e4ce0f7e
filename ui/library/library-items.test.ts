/*
 * Runs searchLibraryItems over one theme and two prompts and compares the titles that are left, in
 * order.
 */
import { expect, test } from "vitest";
import { promptItem, searchLibraryItems, textsOf, themeItem } from "./library-items.ts";

/**
 * Equal createdAt values cannot explain the expected order. Ocean and Review tie on updatedAt and
 * keep their input order, because toSorted is stable.
 */
const at = (time: number) => ({ id: time, createdAt: new Date(0), updatedAt: new Date(time) });
const items = [
  themeItem({ ...at(1), name: "Ocean", description: "Calm blue", prompt: "Use teal" }),
  promptItem({ ...at(1), title: "Review", description: null, content: "Be calm", slug: "check" }),
  promptItem({ ...at(2), title: "Tidy", description: null, content: "Sort", slug: null }),
];

// The blank in "calm " counts, so "Be calm", which ends there, is not found. "null" finds nothing
// because a null description is searched as empty text.
test.each([
  ["  ", ["Tidy", "Ocean", "Review"]],
  ["CALM", ["Ocean", "Review"]],
  ["calm ", ["Ocean"]],
  ["teal", ["Ocean"]],
  ["tid", ["Tidy"]],
  ["null", []],
])("the search %j finds %j", (search, titles) => {
  expect(searchLibraryItems(items, search).map((item) => textsOf(item).title)).toEqual(titles);
});
