/*
 * Checks when a change to a page would cost users the entries that their browser stores. The first
 * table changes how a list is read, the second adds a statement that deletes. Each case holds code
 * and whether a loss is expected.
 */
import { expect, test } from "vitest";
import { describeLostEntries } from "./lost-entries.ts";

// A constant counts by its value, so moving "orders" into KEY loses nothing. A higher version of a
// database keeps its name. Negated reads such as the one of "begun" are mere notes that something
// was done. The old name left in `setItem` does not save the list, because the page no longer
// reads it.
test.each([
  ['localStorage.getItem("orders")', 'localStorage.getItem("orders_v2")', true],
  [
    'const KEY = "orders";\nlocalStorage.getItem(KEY)',
    'const KEY = "all";\nlocalStorage.getItem(KEY)',
    true,
  ],
  ['useLocalStorage<Order[]>("orders", [])', 'useLocalStorage<Order[]>("all", [])', true],
  [
    'localStorage.getItem("orders")',
    'localStorage.getItem("all") ?? localStorage.getItem("orders")',
    false,
  ],
  ['localStorage.getItem("orders")', 'const KEY = "orders";\nlocalStorage.getItem(KEY)', false],
  ['localStorage.getItem("orders")', "const orders = useOrders();", false],
  ['indexedDB.open("photos", 1)', 'indexedDB.open("photos_v2", 1)', true],
  ['indexedDB.open("photos", 1)', 'indexedDB.open("photos", 2)', false],
  ['indexedDB.open("photos", 1)', 'indexedDB.open("photos", 2); db.deleteObjectStore("a")', true],
  ['if (!localStorage.getItem("begun"))', 'if (!localStorage.getItem("begun2"))', false],
  [
    'localStorage.getItem("orders"); localStorage.setItem("orders", all)',
    'localStorage.getItem("all"); localStorage.setItem("orders", all)',
    true,
  ],
  [
    'localStorage.getItem("orders"); localStorage.setItem("all", all)',
    'localStorage.getItem("all"); localStorage.setItem("all", all)',
    true,
  ],
])("%j becomes %j: the user's entries are lost: %s", (before, after, isLost) => {
  expect(describeLostEntries([before], [after]) !== undefined).toBe(isLost);
});

/**
 * This read stands before and after, so the name stays in use and just the added statement
 * differs.
 */
const read = 'localStorage.getItem("orders");\n';
test.each([
  ['localStorage.removeItem("orders");', true],
  ["localStorage.clear();", true],
  ['useEffect(() => {\n  localStorage.removeItem("orders");\n}, []);', true],
  ['useEffect(() => localStorage.removeItem("cart"), []);', false],
  ['if (!localStorage.getItem("emptied")) localStorage.removeItem("orders");', false],
  ['const empty = () => {\n  localStorage.removeItem("orders");\n};', false],
])("%j deletes the user's entries at each start: %s", (added, isLost) => {
  expect(describeLostEntries([read], [read + added]) !== undefined).toBe(isLost);
  expect(describeLostEntries([read + added], [read + added])).toBeUndefined();
});
