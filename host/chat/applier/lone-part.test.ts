/*
 * Pins down when a written text is taken for a mere part of the former one, and when it is a whole
 * new version. Both tables call `isPartAlone` with the former lines, the written ones and
 * sometimes a path; the first expects a lone part, the second a whole text. A path ending in .csv
 * applies the stricter rules for tables.
 */
import { expect, test } from "vitest";
import { isPartAlone } from "./lone-part.ts";

const debts = [
  "Debts",
  "Ada owes 40",
  "Ben owes 25",
  "Cleo owes 90",
  "Dora owes 12",
  "Eli owes 33",
];
/**
 * The total does not count as a line, so six of the seven remain.
 */
const table = ["Name;Amount", "Ada;40", "Ben;25", "Cleo;90", "Dora;12", "Eli;33", "Total;200"];
const letter = [
  "Dear Ms Ada,",
  "I hope you are well.",
  "In March I bought a piano from you.",
  "Two strings are broken.",
  "The repair costs 120.",
  "Please tell me what you think.",
  "You can reach me each evening.",
  "Kind regards, Ben",
];
const report = ["# Harvest", ...letter.slice(1, 7), "## Sales", "Good."];

// Three new rows below the headings stay a part: five rows are lost, and 3 is not above 5 * 2 / 3.
// The letter that ends as before is a part because of its dots, which are looked for before the
// ending is.
test.each<[what: string, before: string[], after: string[], path?: string]>([
  ["the new line", debts, ["Zoe owes 5"]],
  ["the changed line", debts, ["Ada owes 45"]],
  ["the title and the new line", debts, ["Debts", "Zoe owes 5"]],
  ["the first lines, dots and the new one", debts, ["Debts", "Ada owes 40", "...", "Zoe owes 5"]],
  ["the first lines and dots", table, [...table.slice(0, 3), "... (4 weitere)"], "a.csv"],
  ["the end below dots", letter, ["Dear Ms Ada,", "…", "It costs 150.", "Kind regards, Ben"]],
  ["the new rows below their headings", table, ["Name;Amount", "Zoe;5", "Kim;6", "Ian;7"], "a.csv"],
  ["the new row and the total", table, ["Name;Amount", "Zoe;5", "Total;205"], "a.csv"],
  ["the new total", table, ["Total;205"], "a.csv"],
  ["a new paragraph", letter, ["最初の弦は交換しました。"]],
  ["a new section", report, ["## Costs", "Diesel has cost 900.", "Seeds have cost 300."]],
])("%s stands alone", (_what, before, after, path) => {
  expect(isPartAlone(before, after, path)).toBe(true);
});

// Each case is whole for a reason of its own. Three new debts for five lost ones are more than
// half, "Hello" has fewer than three lines, and the summed-up report keeps its first line and adds
// more than two.
test.each<[what: string, before: string[], after: string[], path?: string]>([
  ["with one more line", debts, [...debts, "Zoe owes 5"]],
  ["without most lines", debts, ["Cleo owes 90"]],
  ["without most rows and with another total", table, [table[0]!, "Ada;40", "Total;40"], "a.csv"],
  [
    "in capitals and without one row",
    table,
    ["Name;Amount", "ADA;40", "BEN;25", "CLEO;90", "ELI;33", "Sum;188"],
    "a.csv",
  ],
  ["without a column", table, table.map((row) => row.split(";")[0]!), "a.csv"],
  ["emptied", debts, [""]],
  ["of other people", debts, ["Debts", "Kim owes 5", "Ian owes 6", "Zoe owes 7"]],
  ["shortened", letter, ["Dear Ms Ada,", "The repair costs 120. Shall we share?", letter.at(-1)!]],
  [
    "written anew",
    letter,
    ["Hello Ada,", "Two strings broke.", "Shall we share it?", "Call me.", "Thanks, Ben"],
  ],
  [
    "summed up",
    report,
    ["# Harvest", "It was good.", "Sales, too.", "Next year we need more seeds."],
  ],
  ["of longer lines", letter, [letter.slice(0, 4).join(" "), letter.slice(4).join(" ")]],
  ["of one line", ["Hello"], ["Bye"]],
])("a text is whole that is %s", (_what, before, after, path) => {
  expect(isPartAlone(before, after, path)).toBe(false);
});
