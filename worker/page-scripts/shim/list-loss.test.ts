/*
 * Checks four judgements on stored lists: whether entries were lost, whether one was added,
 * whether code has them in another form, and by which words a lost one is named. Each table pairs
 * a former value with a later one and ends with the expected result. Most values go in as JSON
 * text, as they would be stored, while the checks of the form also pass plain objects. The records
 * at the top are shared by several tables, so rows build variants by spreading or mapping and
 * never change them.
 */
import { expect, test } from "vitest";
import { describeGone, findAdded, hasOtherForm, losesEntries } from "./list-loss.ts";

const items = [
  { id: 1, text: "Anna Berg", due: "2027-01-05T10:00:00.000Z", group: "work" },
  { id: 2, text: "Ben Ott", due: "2027-02-07T10:00:00.000Z", group: "work" },
];
/**
 * The ids 1 and 2 and the group "work" recur from the items above, while the texts differ.
 * Replacing those items by these must still count as a loss, so equal ids or groups alone prove
 * nothing.
 */
const examples = [
  { id: 1, text: "First task", group: "work" },
  { id: 2, text: "Second task", group: "home" },
];
/**
 * With nothing but a group, equal entries can only be told apart by their number: food, food, rent
 * against food, rent is one less.
 */
const [food, rent] = [{ group: "Food" }, { group: "Rent" }];
const withState = (state: string) => ["Anna", "Ben"].map((name) => ({ name, state }));
/**
 * The groups stay filled when the entries are emptied, so a loss has to show although the store as
 * a whole still has text in it.
 */
const store = (entries: unknown) => ({ state: { entries, groups: ["work", "home"] }, version: 0 });

// The rows that expect false keep the content in another shape: "Anna Berg" becomes two strings,
// or a date its milliseconds. In the row of amounts, 5.5 even moves from 2027-01-06 to 2027-01-05,
// and that is still no loss.
test.each([
  ["an empty list", items, [], true],
  ["examples of the same groups", items, examples, true],
  ["an empty list in a store that has its groups", store(items), store([]), true],
  ["an empty list as text in a store", { todos: JSON.stringify(items) }, { todos: "[]" }, true],
  ["a list of numbers that is emptied", [80, 81.5], [], true],
  ["presets without the days that were ticked", [{ days: ["Mon", "Tue"] }], [{ days: [] }], true],
  ["only the entries that have a newer field", [...examples, ...items], items, true],
  ["all but one", [...examples, ...items], [...examples.slice(1), ...items], true],
  ["examples in place of more with the same groups", [food, food, rent], [food, rent], true],
  ["other weights", [{ day: "2027-01-05", kg: 80 }], [{ day: "2026-01-01", kg: 70 }], true],
  [
    "no order of known customers",
    { customers: ["Li"], orders: [["Li", 5]] },
    { customers: ["Li"] },
    true,
  ],
  ["a shopping list of single letters", ["米", "油"], ["书", "笔"], true],
  ["orders that are overdue now", withState("open"), withState("overdue"), false],
  [
    "names in two parts, and dates as numbers",
    items,
    items.map(({ text, due, group }) => ({ names: text.split(" "), due: Date.parse(due), group })),
    false,
  ],
  // Each vowel sign stands between two letters.
  ["others of the same title", ["ນາງ ບົວ", "ນາງ ຈັນ"], ["ນາງ ດາ"], true],
  ["no day of a diary", { "2027-01-05": { mood: "calm" } }, {}, true],
  ["emptied notes", "Call Anna on Monday", "", true],
  ["emptied notes without blanks", "ໂທຫານາງບົວວັນຈັນ", "", true],
  ["another day and tab", { day: "Sat Jan 02 2027", tab: "plan" }, { day: "", tab: "home" }, false],
  ["the list in a store", items, store(items), false],
  [
    "a board whose cards get a state",
    [{ title: "To do", cards: items }],
    items.map((item) => ({ ...item, state: "todo" })),
    false,
  ],
  [
    "amounts under their days that become one list",
    { "2027-01-05": [3, 4], "2027-01-06": [5.5] },
    [3, 4, 5.5].map((amount) => ({ day: "2027-01-05", amount })),
    false,
  ],
  ["tags in one text", [{ tags: ["work", "phone"] }], [{ tag: "work, phone" }], false],
  [
    "the next place of a snake",
    [
      [1, 2],
      [2, 2],
    ],
    [
      [2, 2],
      [3, 2],
    ],
    false,
  ],
])("judges %s", (_, former, value, isLost) => {
  expect(losesEntries(JSON.stringify(former), JSON.stringify(value))).toBe(isLost);
});

// The expected names join the values in the order of the fields and leave out ids: neither 9,
// "a-few" nor the long growerId appears. Of two equal entries, one that goes is named as well.
test.each([
  [store(items), store(items.slice(0, 1)), "Ben Ott, 2027-02-07T10:00:00.000Z, work"],
  [[{ id: "a-few", day: "2027-01-05T10:00:00.000Z", kg: 80 }], [], "2027-01-05T10:00:00.000Z, 80"],
  ["Call Anna on Monday", "", "Call Anna on Monday"],
  [["Anna", "Ben"].map((name) => ({ state: "open", name })), [], "open, Anna"],
  [
    { 3: [{ id: 9, day: "2027-01-05", eggs: 77 }] },
    [{ id: 1, day: "2027-01-05", eggs: 412 }],
    "2027-01-05, 77",
  ],
  [[items[0], items[0]], [items[0]], "Anna Berg, 2027-01-05T10:00:00.000Z, work"],
  [[{ growerId: 1798847002153, day: "2027-01-05", kg: 55 }], [], "2027-01-05, 55"],
  [
    [
      { name: "Anna", paid: [{ way: "Cash" }] },
      { name: "Ben Ott", items: [{ item: "Tent" }] },
    ],
    [{ name: "Anna" }],
    "Ben Ott, Tent",
  ],
])("names an entry that is gone, as the user knows it", (former, value, name) => {
  const list = JSON.stringify(former);
  expect(describeGone(list, { lists: [list], now: [JSON.stringify(value)], before: [] })).toBe(
    name,
  );
});

/**
 * Both orders share the price and the days, so a new entry can consist wholly of values that are
 * already there.
 */
const orders = [
  { id: 1, customer: "Keisha", size: "M", price: 3250, paid: 0, days: [true, false] },
  { id: 2, customer: "Anil", size: "L", price: 3250, paid: 500, days: [true, false] },
];
const [keisha, anil] = orders;

// A repeated value counts as well: paying 3250 adds a third 3250 to the two prices. Another
// sequence of whole orders, or the name of an open tab, adds nothing.
test.each([
  ["the same order again", [...orders, { ...keisha, id: 3 }], true],
  ["an order of known names and amounts", [...orders, { ...anil, id: 3, size: "M" }], true],
  ["a payment that equals the price", [{ ...keisha, paid: 3250 }, anil], true],
  ["another day", [{ ...keisha, days: [false, true] }, anil], true],
  ["one order less", [anil], false],
  ["the orders in another sequence", orders.toReversed(), false],
  ["the orders and an open tab in a store", { state: { orders, tab: "paid" } }, false],
  ["an order under its id", { orders, "8f-a": { customer: "Anil" } }, true],
])("tells whether the user has entered something: %s", (_, value, isAdded) => {
  expect(findAdded(JSON.stringify(orders), JSON.stringify(value)) !== undefined).toBe(isAdded);
});

const other = (form: (one: (typeof items)[number]) => unknown) => items.map(form);

// A missing group is no other form, but a missing day is one. A further field, or null in place of
// a date, changes nothing either.
test.each([
  ["another name of a field", other(({ text, ...rest }) => ({ ...rest, title: text })), true],
  ["a field of another type", other((one) => ({ ...one, due: Date.parse(one.due) })), true],
  ["the list at another place", store(items), true],
  ["a further field", other((one) => ({ ...one, isPaid: false })), false],
  ["one of another form", [...items, { id: 3, title: "Emil" }], true],
  ["an emptied field", other((one) => ({ ...one, due: null })), false],
  ["one that gets its group later", [...items, { id: 3, text: "Emil", due: "2027-01-09" }], false],
  ["one without a day", [...items, { id: 3, text: "Emil", group: "work" }], true],
  ["none", [], false],
])("tells whether code can show entries with %s", (_, value, isOther) => {
  expect(hasOtherForm(JSON.stringify(items), JSON.stringify(value))).toBe(isOther);
  // The same pair one level deeper, and as objects instead of text. In the row that already has a
  // store, the entries then lie two stores deep.
  expect(hasOtherForm(store(items), store(value))).toBe(isOther);
  // Entries under their ids.
  expect(hasOtherForm(Object.assign({}, items), Object.assign({}, value))).toBe(isOther);
  // A list within each entry.
  const hold = (list: unknown) => [{ name: "Ida", list }];
  // The outer entry is equal on both sides, so only the inner list can decide.
  expect(hasOtherForm(hold(items), hold(value))).toBe(isOther);
});

/**
 * The equal price of 30 leaves the name as the only difference between the three.
 */
const [anna, ben, emil] = ["Anna", "Ben", "Emil"].map((name) => ({ name, price: 30 }));
/**
 * The same people in another form: "who" replaces "name", and "paid" replaces the price.
 */
const [annaNow, benNow, emilNow] = [anna, ben, emil].map((one) => ({ who: one!.name, paid: true }));

// The id "c17988" links two records, so the order is named "Emil, 77" although Emil himself is
// still in a present list.
test.each([
  ["what he has added", [anna, ben, emil], [[anna, ben]], [[anna, ben]], "Emil, 30"],
  ["the same entry again", [anna, ben, ben], [[anna, ben]], [[anna, ben]], "Ben, 30"],
  ["a tick", [anna, { ...ben, paid: true }], [[anna, ben]], [[anna, ben]], "Ben, 30"],
  ["nothing that is in another list", [anna], [[], [ben, anna]], [[anna, ben]], undefined],
  ["a name, first of all", [annaNow, emilNow, benNow], [[anna, ben]], [[anna, ben]], "Emil"],
  ["a name that code has in another form", [annaNow, emilNow], [[anna, ben]], undefined, "Emil"],
  [
    "a name that stands elsewhere",
    [
      { id: "c17988", who: "Emil" },
      { to: "c17988", price: 77 },
    ],
    [[{ who: "Emil" }]],
    [],
    "Emil, 77",
  ],
  ["nothing that has another form now", [annaNow, benNow], [[anna, ben]], undefined, undefined],
])("tells what the user has no more: %s", (_, former, lists, before, example) => {
  const toTexts = (all: unknown[]) => all.map((list) => JSON.stringify(list));
  const list = JSON.stringify(former);
  const now = toTexts(lists);
  // An undefined "before" is passed on as it is, whereas an empty array is truthy and stays an
  // empty list. The rows use both.
  expect(describeGone(list, { lists: [list], now, before: before && toTexts(before) })).toBe(
    example,
  );
});

test("orders that point to customers in another list are there, and others of the same customers are not", () => {
  const toText = (all: unknown) => JSON.stringify(all);
  const loses = (value: unknown, ...others: unknown[]) =>
    losesEntries(toText(orders), toText(value), others.map(toText));
  // The name leaves the order, and a made-up reference takes its place: "Keisha" has six letters
  // and gives "7ac-6", "Anil" gives "7ac-4".
  const linked = orders.map(({ customer, ...rest }) => ({
    ...rest,
    to: `7ac-${customer.length}`,
  }));
  const customers = ["Keisha", "Anil"];
  // Without the list of customers, both names are gone.
  expect(loses(linked)).toBe(true);
  expect(loses(linked, customers)).toBe(false);
  // The known customers must not excuse everything: either the price of 3250 is gone from both
  // orders, or both name somebody else.
  for (const change of [{ price: 100 }, { customer: "Example" }]) {
    const changed = linked.map((order) => ({ ...order, ...change }));
    expect(loses(changed, customers)).toBe(true);
  }
});
