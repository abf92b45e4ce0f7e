/*
 * Checks joinLists with lists as texts: each row has the former list, what code made of it and the
 * present value, then the joined result if there should be one.
 */
import { expect, test } from "vitest";
import { joinLists } from "./join-lists.ts";

const [anna, ben, carl] = ["Anna", "Ben", "Carl"].map((name, id) => ({ id, name, age: 30 }));
const dora = { id: 9, name: "Dora", age: 40 };
const older = { ...anna, age: 31 };
const store = (people: unknown[]) => ({ state: { people, groups: ["home"] }, version: 1 });

test.each([
  ["a list", [anna, ben, carl], [anna, ben], [older, ben, dora], [older, ben, carl, dora]],
  ["a store", store([anna, ben]), store([anna]), store([anna, dora]), store([anna, ben, dora])],
  ["a new entry with the id of a lost one", [anna, ben], [anna], [anna, { ...dora, id: 1 }]],
  ["entries without ids", [{ name: "Anna" }, { name: "Ben" }], [], [{ name: "Dora" }]],
  [
    "a newer form",
    [anna, ben],
    [anna],
    [
      { ...anna, town: "Bern" },
      { ...dora, town: "Ulm" },
    ],
  ],
  ["examples of new code", [anna, ben], [carl], [carl, dora]],
])("joins what was lost and what was added: %s", (_, former, made, value, joined?: unknown) => {
  const texts = [former, made, value].map((list) => JSON.stringify(list));
  const [old = "", left = "", now = ""] = texts;
  // Rows without a fifth item leave joined undefined, so there joinLists has to refuse. Texts are
  // compared, so order counts too: former entries first, added ones after them.
  expect(joinLists(old, left, now)).toBe(joined && JSON.stringify(joined));
});
