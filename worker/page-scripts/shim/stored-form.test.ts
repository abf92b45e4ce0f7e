/*
 * Checks how a rewritten list is told from one that its former code can still read, and which
 * entries the user would miss. The form is judged by fields and kinds of values, a loss by words
 * and numbers found anywhere in the present state. isMissed builds on the result of findMissing,
 * so both need the same pair of states.
 */
import { expect, test } from "vitest";
import { findMissing, hasOtherForm, isMissed, replacesAll } from "./stored-form.ts";

const anna = { id: 1, name: "Anna Berg", price: 10 };

// An entry is of another form if it has a new field and also lacks one that all the others share.
// This is tried in both directions, hence the two rows with "person". An amount that becomes text
// differs by its kind, though its name stays.
test.each([
  [
    "has further fields and entries",
    [anna],
    [
      { ...anna, color: "red" },
      { id: 2, name: "Ben" },
    ],
    false,
  ],
  [
    "lacks a field that not all had",
    [anna, { id: 2, name: "Ben" }],
    [{ id: 2, name: "Ben" }],
    false,
  ],
  ["has new entries with other fields", [anna], [anna, { id: 2, person: "Ben", price: 20 }], true],
  ["had some in a newer form", [anna, { id: 2, person: "Ben", price: 20 }], [anna], true],
  ["has other fields", [anna], [{ id: 1, first: "Anna", last: "Berg", price: 10 }], true],
  ["holds text in place of an amount", [anna], [{ ...anna, price: "10 €" }], true],
  ["has other fields in a list of an entry", [{ parts: [anna] }], [{ parts: [{ id: 1 }] }], true],
  ["has texts in place of entries", [anna], ["Anna Berg"], true],
  ["is empty", [anna], [], false],
  ["is no list any more", [], { all: [anna] }, true],
])(
  "another form of a list is told from the same one, where it %s",
  (_, former, present, isOther) => {
    const inStorage = (list: unknown) => ({ orders: JSON.stringify(list) });
    // An empty present list tells nothing of its form, so it counts as the same.
    expect(hasOtherForm(inStorage(former), inStorage(present))).toBe(isOther);
    // As a library stores it.
    const inStore = (orders: unknown) => ({
      app: JSON.stringify({ state: { orders }, version: 0 }),
    });
    expect(hasOtherForm(inStore(former), inStore(present))).toBe(isOther);
  },
);

test("a list has another form once it stands under another name, and not where it was deleted", () => {
  const orders = JSON.stringify([anna]);
  // The words "Anna" and "Berg" under the added name show that the list has moved. Numbers alone
  // would not, as they may agree by chance.
  expect(hasOtherForm({ orders }, { "orders-v2": orders })).toBe(true);
  expect(hasOtherForm({ orders }, { theme: "dark", stock: '["Tents"]' })).toBe(false);
});

test("missing is what stands nowhere in any form, and no setting", () => {
  const orders = JSON.stringify([anna, { id: 2, name: "Ben", price: 20 }]);
  const others = JSON.stringify([{ first: "Anna", last: "Berg", price: 10 }]);
  // Names are compared word by word, so the parted "Anna Berg" is found. A single word outside a
  // list, such as "light", is taken for a setting.
  expect(findMissing({ orders, theme: "light" }, { others, theme: "dark" })).toEqual(["Ben", 20]);
  expect(findMissing({ notes: "Call Anna" }, {})).toEqual(["Call Anna"]);
});

test("a list is replaced once none of its entries is left", () => {
  const ben = { id: 2, name: "Ben" };
  // Entries are sought by id as plain text within the saved value. A price of 10 for Ben would
  // already contain Anna's id 1 and turn this result round.
  expect(replacesAll(JSON.stringify([anna]), JSON.stringify([ben]))).toBe(true);
  expect(replacesAll(JSON.stringify([anna, ben]), JSON.stringify([ben]))).toBe(false);
  // Without an id, the first word stands for the entry, and "Call" is still there.
  expect(replacesAll("Call Anna", "Call Ann")).toBe(false);
  expect(replacesAll("light", "dark")).toBe(false);
});

test("amounts are missed once there are fewer entries, and not where they have changed", () => {
  const sales = [
    { id: 1, customer: 7, price: 10 },
    { id: 2, customer: 7, price: 20 },
  ];
  const isMissedIn = (present: unknown) =>
    isMissed({ sales }, { sales: present }, findMissing({ sales }, { sales: present }));
  // Of 7, 10, 7 and 20, only 10 is missing after doubling. Numbers count as missed only if all are
  // gone or the list is shorter.
  expect(isMissedIn(sales.map((sale) => ({ ...sale, price: sale.price * 2 })))).toBe(false);
  expect(isMissedIn([sales[0]])).toBe(true);
  // Here nothing is missing by value, and only the count of three against two tells.
  expect(isMissed({ sales: [...sales, sales[0]] }, { sales }, [])).toBe(true);
});
