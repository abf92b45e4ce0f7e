import { expect, test } from "vitest";
import { describeLost, followChanges, hasFormOf, losesEntries } from "./list-loss.ts";

const items = [
  { id: 1, text: "Anna Berg", due: "2027-01-05T10:00:00.000Z", group: "work" },
  { id: 2, text: "Ben Ott", due: "2027-02-07T10:00:00.000Z", group: "work" },
];
const examples = [
  { id: 1, text: "First task", group: "work" },
  { id: 2, text: "Second task", group: "home" },
];
const store = (entries: unknown) => ({ state: { entries, groups: ["work", "home"] }, version: 0 });

test.each([
  ["an empty list", items, [], true],
  ["examples of the same groups", items, examples, true],
  ["an empty list in a store that has its groups", store(items), store([]), true],
  ["an empty list as text in a store", { todos: JSON.stringify(items) }, { todos: "[]" }, true],
  ["a list of numbers that is emptied", [80, 81.5], [], true],
  ["presets without the days that were ticked", [{ days: ["Mon", "Tue"] }], [{ days: [] }], true],
  ["only the entries that have a newer field", [...examples, ...items], items, true],
  ["a few chosen to stay", examples, examples.slice(1), false],
  [
    "names in two parts, and dates as numbers",
    items,
    items.map(({ text, due, group }) => ({ names: text.split(" "), due: Date.parse(due), group })),
    false,
  ],
  ["emptied notes", "Call Anna on Monday", "", true],
  ["another day and tab", { day: "Sat Jan 02 2027", tab: "plan" }, { day: "", tab: "home" }, false],
  ["the list in a store", items, store(items), false],
  ["the next place of a snake", [{ x: 1, y: 2 }], [{ x: 5, y: 5 }], false],
])("judges %s", (_, former, value, isLost) => {
  expect(losesEntries(JSON.stringify(former), JSON.stringify(value))).toBe(isLost);
});

test.each([
  [store(items), store(items.slice(0, 1)), "Ben Ott"],
  [[{ id: "a-few", day: "2027-01-05T10:00:00.000Z", kg: 80 }], [], "2027-01-05T10:00:00.000Z"],
  ["Call Anna on Monday", "", "Call Anna on Monday"],
  [
    { 3: [{ id: 9, day: "2027-01-05", eggs: 77 }] },
    [{ id: 1, day: "2027-01-05", eggs: 412 }],
    "77",
  ],
])("names an entry that is gone, as the user knows it", (former, value, name) => {
  expect(describeLost(JSON.stringify(former), JSON.stringify(value))).toBe(name);
});

const followedFrom = (former: unknown, by: unknown, current: unknown) => {
  const [old, made, now] = [former, by, current].map((value) => JSON.stringify(value));
  const { value, isUnclear } = followChanges(old!, made!, now!);
  return { value: JSON.parse(value) as unknown, isUnclear };
};

const [anna, ben] = [
  { id: 1, name: "Anna", price: 80 },
  { id: 2, name: "Ben", price: 81.5 },
];
const emil = { id: 3, name: "Emil", price: 5 };

test.each([
  ["in an emptied list", [], [{ ...emil, id: 1 }], [anna, ben, emil]],
  [
    "beside fields and entries that code has added",
    [
      { ...anna, isNew: true },
      { ...ben, isNew: true },
      { ...emil, id: 9 },
    ],
    [
      { ...ben, isNew: true, price: 90 },
      { ...emil, id: 9 },
      { ...emil, isNew: true },
    ],
    [
      { ...ben, price: 90 },
      { ...emil, isNew: true },
    ],
  ],
  [
    "where code has corrected one of the others",
    [anna, { ...ben, name: "Benjamin" }],
    [anna, { ...ben, name: "Benjamin" }, emil],
    [anna, ben, emil],
  ],
])("what the user has done %s is done to the entries that return", (_, by, current, returned) => {
  expect(followedFrom([anna, ben], by, current)).toEqual({ value: returned, isUnclear: false });
});

const milk = { name: "Milk", days: [0, 0, 0] };
const [bread, tea] = [
  { ...milk, name: "Bread" },
  { ...milk, name: "Tea" },
];
const withShop = (entry: object) => ({ ...entry, shop: "" });

test.each([
  ["added", [milk, bread, tea], [milk, bread, { ...tea, shop: "" }]],
  ["removed", [bread], [bread]],
  ["changed", [milk, { ...bread, days: [0, 2, 0] }], [milk, { ...bread, days: [0, 2, 0] }]],
])("an entry without an id that is %s is so in the former form, too", (_, current, returned) => {
  const by = [milk, bread].map(withShop);
  expect(followedFrom([milk, bread], by, current.map(withShop)).value).toEqual(returned);
});

test.each([
  [
    "a board",
    [
      [2, 0],
      [0, 0],
    ],
    [
      [0, 0],
      [0, 0],
    ],
    [
      [0, 0],
      [4, 4],
    ],
    [
      [2, 0],
      [4, 4],
    ],
  ],
  ["a text that he goes on with", "Buy milk\nHe", "He", "Hello", "Buy milk\nHello"],
])("what the user changes in %s has its place", (_, former, by, current, returned) => {
  expect(followedFrom(former, by, current).value).toEqual(returned);
});

test("what is entered in one of two lists stays there, however long the other one is", () => {
  const former = { clients: [anna, ben], orders: [{ id: 1, total: 5 }] };
  const current = { clients: [], orders: [{ id: 1, total: 9 }] };
  expect(followedFrom(former, { clients: [], orders: [] }, current).value).toEqual({
    clients: [anna, ben],
    orders: [...former.orders, { id: 2, total: 9 }],
  });
});

const inCents = (entry: typeof anna) => ({ ...entry, price: entry.price * 100 });
const renamed = ({ id, name }: typeof anna) => ({ id, person: name });

test.each([
  ["amounts in cents", [anna, ben].map(inCents), [anna, ben, emil].map(inCents)],
  ["another name of a field", [anna, ben].map(renamed), [anna, ben, emil].map(renamed)],
  ["a new form of the next entry alone", [], [renamed(emil)]],
  ["a list that has moved", { list: [anna, ben] }, { list: [anna, ben, emil] }],
])("it is unclear what the former code makes of %s", (_, by, current) => {
  expect(followedFrom([anna, ben], by, current).isUnclear).toBe(true);
});

test("so it is of amounts in cents where the entries have no ids", () => {
  const [old, by, current] = [[anna], [inCents(anna)], [anna, ben].map(inCents)].map((entries) =>
    entries.map(({ name, price }) => ({ name, price })),
  );
  expect(followedFrom(old, by, current).isUnclear).toBe(true);
});

test.each([
  ["another name of a field", [anna, ben, emil].map(renamed), false],
  ["a list that has moved", store([anna, ben]), false],
  ["an emptied field", [{ ...anna, price: undefined }, ben], true],
  ["an emptied list", [], true],
])("tells whether former code can read %s", (_, value, canRead) => {
  expect(hasFormOf(JSON.stringify([anna, ben]), JSON.stringify(value))).toBe(canRead);
});
