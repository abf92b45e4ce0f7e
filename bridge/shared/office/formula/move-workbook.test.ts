/*
 * Opens small workbooks, inserts or deletes one row or column through `moveWorkbook`, and checks
 * the formula texts, results or styles that come out. Places in a move count from 0 while
 * addresses count from 1, so `at: 2` is row 3. The last argument is the line beside which the new
 * one was asked for, and it can decide whether a range grows.
 */
import { expect, test } from "vitest";
import { sheetOf, textsOf } from "../test-support/sheets.ts";
import { moveWorkbook } from "./move-workbook.ts";
import { openWorkbook } from "./recalculate.ts";
import { placeCells } from "./sheet.ts";
import { valueToText } from "./values.ts";

function openBudget() {
  const budget = sheetOf([
    ["Name", "Cost"],
    ["Rent", "900"],
    ["Food", "400"],
    ["Total", "=SUM(B2:B3)"],
  ]);
  // XIRR shows 7 only because that result was loaded with the cell. It has to survive while the
  // formula merely follows its row, and to give way to "Not calculated" once the deletion takes B3
  // away.
  const text = "=XIRR(Sheet1!B3,A9)";
  const stored = { text, loaded: { text, record: { formula: text.slice(1), value: 7 } } };
  const other = sheetOf([["=Sheet1!B3*2", ""]], "Other");
  const grid = placeCells(other.grid, [{ row: 0, col: 1, cell: stored }]);
  return openWorkbook([budget, { ...other, grid }]);
}

// Inserting at 2 falls inside B2:B3, so its end simply shifts. Inserting at 3 falls after its end,
// and B2:B4 comes about only because the total right below claims the new row.
test.each([
  [
    "inserted above a row",
    { axis: "row", at: 2, count: 1 },
    "=SUM(B2:B4)",
    ["=Sheet1!B4*2", "800", "7"],
  ],
  [
    "inserted above the total",
    { axis: "row", at: 3, count: 1 },
    "=SUM(B2:B4)",
    ["=Sheet1!B3*2", "800", "7"],
  ],
  [
    "deleted",
    { axis: "row", at: 2, count: -1 },
    "=SUM(B2:B2)",
    ["=#REF!*2", "#REF!", "Not calculated"],
  ],
] as const)("formulas follow a row that is %s", (_, move, total, [text, ...shown]) => {
  const { workbook, values } = moveWorkbook(openBudget(), 0, move, 1);
  expect(textsOf(workbook[0]!.grid, 5, 2).flat()).toContain(total);
  expect(workbook[1]!.grid[0]![0]!.text).toBe(text);
  expect(values.get("Other")![0]!.slice(0, 2).map(valueToText)).toEqual(shown);
});

// These names hold combining marks, digits of other scripts or a middle dot, which a narrow
// pattern for letters would cut short. The new row is empty, so the sum stays 2+3+4 = 9.
test.each(["ห้องพัก", "दिसंबर", "๒๕๖๙", "Col·lecció"])(
  "a formula that reads the sheet %s, without quotes, is calculated and follows a row",
  (name) => {
    const nights = sheetOf([["2"], ["3"], ["4"]], name);
    const total = sheetOf([[`=SUM(${name}!$A$1:$A$3)`]], "Total");
    const move = { axis: "row", at: 1, count: 1 } as const;
    const { workbook, values } = moveWorkbook(openWorkbook([nights, total]), 0, move, 0);
    expect(workbook[1]!.grid[0]![0]!.text).toBe(`=SUM(${name}!$A$1:$A$4)`);
    expect(values.get("Total")![0]![0]).toBe(9);
  },
);

test("a whole column is added up again, and rows are numbered anew", () => {
  // Neither formula changes its text or the size of its range when a row goes, so both depend on
  // the extra check for whole columns and for formulas that read places. Without 20, the sum is
  // 10+30 = 40, and the entry of 30 becomes number 2.
  const numbered = ["10", "20", "30"].map((cost) => ["=ROW()-1", cost, "=SUM(B:B)"]);
  const opened = openWorkbook([sheetOf([["No.", "Cost", "Sum"], ...numbered])]);
  const { values } = moveWorkbook(opened, 0, { axis: "row", at: 2, count: -1 }, 2);
  const shown = values
    .get("Sheet1")!
    .slice(1, 3)
    .map((row) => row.slice(0, 3));
  expect(shown).toEqual([
    [1, 10, 40],
    [2, 30, 40],
  ]);
});

// A1:A3 ends right before the inserted column, as a list before its total would, but it runs along
// that column. Growing it to A1:B3 would count cells of another kind.
test.each([
  ["column", "col", [["a", "=COUNTIF(A1:A3,A1)"], ["b"], ["a"]]],
  ["whole column", "col", [["a", "=COUNTIF(A:A,A1)"]]],
  ["row", "row", [["1", "2"], ["=SUM(A1:B1)"]]],
] as const)(
  "a formula beside its %s reads no line that is inserted between them",
  (_, axis, rows) => {
    const sheet = sheetOf(rows.map((row) => [...row]));
    const { workbook } = moveWorkbook(openWorkbook([sheet]), 0, { axis, at: 1, count: 1 }, 0);
    const formula = rows.flat().find((text) => text.startsWith("="));
    expect(textsOf(workbook[0]!.grid, 3, 3).flat()).toContain(formula);
  },
);

// Expected are, in order, C2, C3, the total and the other sheet. C3 is a running total in the last
// row: a row below leaves it at B3, while a new first row stretches it to B4, since its own row
// moves down. C2 grows in both cases, even from a row at the edge, because of its "$".
test.each([
  ["last", { at: 3 }, ["=SUM($B$2:$B$4)", "=SUM(B$2:B3)", "=SUM(B2:B4)", "=SUM(B2:B4)"]],
  ["first", { at: 1 }, ["=SUM($B$2:$B$4)", "=SUM(B$2:B4)", "=SUM(B2:B4)", "=SUM(B2:B4)"]],
])("all that reads a list takes in its new %s row", (_, { at }, expected) => {
  const list = sheetOf([
    ["Name", "Cost"],
    ["Rent", "900", "=SUM($B$2:$B$3)"],
    ["Food", "400", "=SUM(B$2:B3)"],
    ["Total", "=SUM(B2:B3)"],
  ]);
  const other = sheetOf([["=SUM(Sheet1!B2:B3)"]], "Other");
  const move = { axis: "row", at, count: 1 } as const;
  const { workbook } = moveWorkbook(openWorkbook([list, other]), 0, move, 1);
  const formulas = workbook
    .flatMap(({ grid }) => grid.flat())
    .flatMap(({ text }) => (text.startsWith("=") ? [text.replace("Sheet1!", "")] : []));
  expect(formulas).toEqual(expected);
});

test.each([
  ["above a total", 2],
  ["below a header", 1],
])("a row that was asked for %s looks like those between them", (_, at) => {
  const sheet = sheetOf([["Cost"], ["900"], ["=SUM(A2:A2)"]]);
  const [header, cost, total] = sheet.grid.map(([cell]) => cell!);
  const style = { numberFormat: "0.00" };
  const grid = [[{ ...header!, style: { bold: true } }], [{ ...cost!, style }], [total!]];
  // The line asked for is the wrong model on purpose: the bold header or the total without a
  // style. The list has to win over it.
  const beside = at === 1 ? 0 : 2;
  const move = { axis: "row", at, count: 1 } as const;
  const { workbook } = moveWorkbook(openWorkbook([{ ...sheet, grid }]), 0, move, beside);
  expect(workbook[0]?.grid[at]?.[0]?.style).toEqual(style);
});

// The sheet has no total and no header, so `beside` alone decides. Row 1 is right before the
// insertion and makes the new row part of the list; row 2 does not.
test.each([
  ["below the last one of a list belongs to it", 1, "=SUM(Sheet1!B1:B3)"],
  ["above the next line does not", 2, "=SUM(Sheet1!B1:B2)"],
])("a row that was asked for %s", (_, beside, expected) => {
  const list = sheetOf([["Rent", "900"], ["Food", "400"], ["Checked by Ann"]]);
  const other = sheetOf([["=SUM(Sheet1!B1:B2)"]], "Other");
  const move = { axis: "row", at: 2, count: 1 } as const;
  const { workbook } = moveWorkbook(openWorkbook([list, other]), 0, move, beside);
  expect(workbook[1]?.grid[0]?.[0]?.text).toBe(expected);
});

test.each([2, 3])("the balances of a table go on through a new entry in row %i", (at) => {
  const columns = ["In", "Balance"];
  const rows = [columns, ["1", "=A2"], ["2", "=B2+A3"], ["3", "=B3+A4"]];
  // The table counts only where its `sheet` equals the `loadedName` of the model, so both have to
  // be "Sheet1".
  const table = { name: "Book", sheet: "Sheet1", ref: "A1:B4", headerRows: 1, totalsRows: 0 };
  const names = { defined: [], tables: [{ ...table, columns }] };
  const book = openWorkbook([{ ...sheetOf(rows), loadedName: "Sheet1", names }]);
  const [sheet] = moveWorkbook(book, 0, { axis: "row", at, count: 1 }, at).workbook;
  const balances = textsOf(sheet!.grid, 5, 2).map(([, text]) => text);
  // The new row gets its own balance, and the one after it has to read that instead of skipping
  // it. With `at` 2, the old =B2+A3 moves to row 4 and becomes =B3+A4.
  expect(balances).toEqual(["Balance", "=A2", "=B2+A3", "=B3+A4", "=B4+A5"]);
});

test("totals count a new first entry, though the header has years", () => {
  const rows = [
    ["Item", "2026"],
    ["a", "1"],
    ["b", "2"],
    ["Total", "=SUM(B2:B3)"],
  ];
  const move = { axis: "row", at: 1, count: 1 } as const;
  const list = sheetOf(rows, "List");
  const overview = sheetOf([["=SUM(List!B2:B3)"]]);
  const { workbook } = moveWorkbook(openWorkbook([list, overview]), 0, move, 0);
  expect(workbook[0]?.grid[4]?.[1]?.text).toBe("=SUM(B2:B4)");
  expect(workbook[1]?.grid[0]?.[0]?.text).toBe("=SUM(List!B2:B4)");

  // Now no total on the sheet marks where the list begins. The header has to be recognized by its
  // text and by 2026 passing as a year, with figures in the line below.
  const withoutTotal = { ...list, grid: list.grid.slice(0, 3) };
  const other = moveWorkbook(openWorkbook([withoutTotal, overview]), 0, move, 0).workbook[1];
  expect(other?.grid[0]?.[0]?.text).toBe("=SUM(List!B2:B4)");
});
