/*
 * Runs refreshChart on small pieces of chart XML against one sheet, and expects the cached copy to
 * be rewritten, dropped or left exactly as it was. All tests share the same rows, and the last one
 * hides a row for good, so a test added after it would see that.
 */
import { expect, test } from "vitest";
import type { SheetRow } from "#bridge/shared/office/workbook-tree.ts";
import { epochOf } from "./dates.ts";
import { refreshChart } from "./chart-values.ts";

const values = [
  ["Ann", 4100],
  ["Bob & Co", 3900, true],
  ["Zoe", new Date("2026-01-01")],
];
const rows: SheetRow[] = values.map((cells) => ({ cells: cells.map((value) => ({ value })) }));
const sheets = [{ name: "Pay & Tax", rows }];
const refresh = (chart: string) => refreshChart(chart, sheets, epochOf(false));

const series = (type: string, address: string, ...points: (string | number)[]) =>
  `<c:f>${address}</c:f><c:${type}Cache><c:ptCount val="${points.length}"/>${points
    .map((value, index) => `<c:pt idx="${index}"><c:v>${value}</c:v></c:pt>`)
    .join("")}</c:${type}Cache>`;

test.each([
  ["str", "'Pay &amp; Tax'!$A$1:$A$2", "Ann", "Bob &amp; Co"],
  ["num", "'pay &amp; tax'!B1:B3", 4100, 3900, 46023],
])("the copy of a chart (%s, %s) follows the cells", (type, address, ...now) => {
  // The old copy has four points, so the surplus must go as well. The date comes back as its
  // serial number, 46023.
  expect(refresh(series(type, address, "Deleted", 1, 2, 3))).toBe(series(type, address, ...now));
  // The extra attribute would be lost if the points were written anew, so it shows that an
  // up-to-date copy is returned untouched.
  const formatted = series(type, address, ...now).replace("<c:pt ", '<c:pt formatCode="0" ');
  expect(refresh(formatted)).toBe(formatted);
});

// The whole column is given up for its size: over a million cells, where 100,000 is the limit.
test.each(["#REF!", "Gone!A1", "'Pay &amp; Tax'!A:A", "Names"])(
  "a chart keeps no copy of what cannot be read: %s",
  (address) => expect(refresh(series("str", address, "Deleted"))).toBe(`<c:f>${address}</c:f>`),
);

test.each([
  ["the values of another file", "num", "[1]Pay!A1:A2", 1, 2],
  ["its own name", "str", "&quot;Net&quot;", "Net"],
  ["a date as it is written", "str", "'Pay &amp; Tax'!B3", "1 Jan"],
])("a chart keeps %s", (_, type, address, ...points) => {
  const chart = series(type, address, ...points);
  expect(refresh(chart)).toBe(chart);
});

test("a chart shows no hidden rows, unless it is to", () => {
  rows[0]!.hidden = true;
  const address = "'Pay &amp; Tax'!A1:A2";
  const all = series("str", address, "Ann", "Bob &amp; Co");
  // Points are numbered after hidden rows are left out, so the second row gets index 0.
  expect(refresh(all)).toBe(series("str", address, "Bob &amp; Co"));
  const isShown = `${all}<c:plotVisOnly val="0"/>`;
  expect(refresh(isShown)).toBe(isShown);
});
