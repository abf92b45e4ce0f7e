/*
 * Checks what a save changes in a workbook and what it must leave alone. The first tests share one
 * tree: it is read into sheets, cells are replaced, the formulas are calculated, and the written
 * sheet is compared with what was loaded, so that an unwanted change fails as well as a missing
 * one. The later tests type texts into single cells or small grids, and check the value and the
 * number format that come of it.
 */
import { expect, test } from "vitest";
import type { SheetRow, WorkbookTree } from "../workbook-tree.ts";
import { parseCellAddress } from "../formula/addresses.ts";
import { constantOf, shownText } from "../formula/cell-values.ts";
import { cellAt, placeCells, type SheetCell } from "../formula/sheet.ts";
import { computeWorkbook, openWorkbook } from "../formula/recalculate.ts";
import { withTypedText } from "./typed-cell.ts";
import { readSheets, writeSheets } from "./workbook.ts";

/**
 * Formatted but empty, in the last row that a sheet can have. It must survive a save without a
 * grid of a million rows.
 */
const farRow: SheetRow = { rowNumber: 1_048_576, cells: [{ reference: "A1048576", style: 1 }] };
/**
 * D1 is a text that looks like a formula. F1 is stored as 46,083, though C1 plus a day has a
 * fraction from 14:30: a result that the edit does not touch must stay as it was loaded.
 */
const cells: SheetRow["cells"] = [
  { reference: "A1", value: 2, style: 1 },
  { reference: "B1", value: "00501" },
  { reference: "C1", value: new Date("2026-03-01T14:30Z") },
  { reference: "D1", value: "=A1" },
  { reference: "E1", formula: "COUPNUM(1,2,3)", value: 40 },
  { reference: "F1", formula: "C1+1", value: 46_083 },
  { reference: "G1", formula: "E1+Data!A1", value: 42 },
  { reference: "H1", formula: "IFERROR(COUPNUM(A1,2,3),0)", value: 7 },
];
/**
 * The first is no list, so the grid's cells get no options from it. The second starts inside the
 * grid, which ends at row 100 here, and goes on below it.
 */
const validations = [
  { type: "whole", sqref: "A1", formula1: "1" },
  { type: "list", sqref: "H99:H5000", formula1: '"Yes,No"', sourceId: "list" },
];
/**
 * Style 1, which A1 has, is bold with number format 1, the built-in "0".
 */
const tree: WorkbookTree = {
  worksheets: [
    {
      name: "Data",
      rows: [{ rowNumber: 1, height: 30, cells }, farRow],
      dataValidations: validations,
    },
  ],
  cellXfs: [0, 1].map((id) => ({ fontId: id, fillId: 0, numFmtId: id })),
  fonts: [{}, { bold: true }],
};

/** Saves with changed cells, and returns the written sheet. */
function save(changes: Record<string, Partial<SheetCell>>, name = "Data") {
  const loaded = readSheets(tree);
  const edited = loaded.map((sheet) => {
    const placed = Object.entries(changes).map(([address, change]) => {
      const position = parseCellAddress(address)!;
      // A given style replaces the loaded one as a whole: what it leaves out, such as bold, counts
      // as removed.
      return { ...position, cell: { ...cellAt(sheet.grid, position), ...change } };
    });
    // Only the name changes. The loadedName is still Data, which is what the formula in G1 calls
    // the sheet.
    return { ...sheet, name, grid: placeCells(sheet.grid, placed) };
  });
  const { values } = computeWorkbook(edited, openWorkbook(loaded));
  return writeSheets(tree, loaded, edited, values).worksheets[0]!;
}

// With 3 in A1, G1 becomes 40 + 3 = 43, from the stored 40 of E1. D1 does not follow, as it is a
// text.
test("an edit changes its cell and the results that follow from it, also in a renamed sheet", () => {
  const changed = cells
    .with(0, { reference: "A1", value: 3, style: 1 })
    .with(6, { reference: "G1", formula: "E1+Data!A1", value: 43 })
    // For the next program to calculate.
    .with(7, { reference: "H1", formula: "IFERROR(COUPNUM(A1,2,3),0)", value: null });
  // The far row is not in the grid: it comes back from the cells that were kept outside.
  expect(save({ A1: { text: "3" } }, "Renamed")).toEqual({
    name: "Renamed",
    rows: [{ rowNumber: 1, height: 30, cells: changed }, farRow],
    dataValidations: validations,
  });
});

// The text is placed without the format that typing would add, so $1,234.50 keeps the style of A1.
// An unfinished formula is saved as a text. The last case gives no text, so the value stays 2; its
// "0" equals the loaded format and is not written, while the bold that it lacks is written as
// false.
test.each([
  [{ text: "0.5" }, { value: 0.5 }],
  [{ text: "007" }, { value: "007" }],
  [{ text: "4111111111111111" }, { value: "4111111111111111" }],
  [{ text: "TRUE" }, { value: true }],
  [{ text: "$1,234.50" }, { value: 1234.5 }],
  [
    { text: "3/15/2026", style: { bold: true, numberFormat: "m/d/yyyy" } },
    { value: new Date("2026-03-15"), style: { base: 1, numFmt: "m/d/yyyy" } },
  ],
  [{ text: '=IF(TRUE,"5")' }, { formula: 'IF(TRUE,"5")', value: "5" }],
  [{ text: "=1/0" }, { formula: "1/0", value: null, error: "#DIV/0!" }],
  [{ text: "=SUM(1" }, { value: "=SUM(1" }],
  [
    { style: { numberFormat: "0", fill: "#00aa00" } },
    {
      value: 2,
      style: { base: 1, font: { bold: false }, fill: { type: "solid", color: "00AA00" } },
    },
  ],
])("%j is written as %j", (change, expected) => {
  // An unchanged style is written as this 1; an expected style takes its place.
  expect(save({ A1: change }).rows[0]?.cells[0]).toEqual({
    reference: "A1",
    style: 1,
    ...expected,
  });
});

test("a list that loses a cell keeps its rows beyond the grid; equal new lists are joined", () => {
  // Each call makes a new array, so the two lists can only be joined by their equal options.
  const list = () => ({ style: { options: ["A", "B"] } });
  // The grid held H99:H100 of the loaded list. Without H99, H100 is left, and H101:H5000 is added
  // from beyond the grid. Addresses go by column, so A2 stands before H99.
  expect(save({ H99: list(), A2: list() }).dataValidations).toEqual([
    validations[0],
    { ...validations[1], sqref: "H100 H101:H5000" },
    { type: "list", sqref: "A2 H99", formula1: '"A,B"', allowBlank: true },
  ]);
});

test("a new list takes the place of what else the cell was checked for", () => {
  const list = { type: "list", sqref: "A1", formula1: '"A,B"', allowBlank: true };
  // The whole-number check covered A1 alone. Once the list has taken that cell, its range is
  // empty, and it is dropped rather than written without cells.
  const { dataValidations } = save({ A1: { style: { options: ["A", "B"] } } });
  expect(dataValidations).toEqual([validations[1], list]);
});

test("a sheet with a value in its last row is refused before a grid is built", () => {
  // Unlike the empty far cell above, this one has a value, which counts for the size of the grid.
  const rows = [{ ...farRow, cells: [{ reference: "A1048576", value: 1 }] }];
  expect(() => readSheets({ worksheets: [{ name: "Far", rows }] })).toThrow("it reaches A1048576");
});

test("what is typed below a list of texts stays one, and no other empty cell is written", () => {
  const columns = [{ min: 1, max: 2, width: 9, style: 1 }];
  // Format 49 is the built-in one for text. Columns A and B pass it on to their blank cells.
  const texts: WorkbookTree = {
    worksheets: [{ name: "A", columns, rows: [] }],
    cellXfs: [0, 49].map((numFmtId) => ({ fontId: 0, fillId: 0, numFmtId })),
  };
  const loaded = readSheets(texts);
  const { grid } = loaded[0]!;
  // This is B5. As a number, "1.10" would become 1.1 and lose its last zero.
  const cell = withTypedText(grid[4]![1]!, "1.10", grid);
  const workbook = [{ ...loaded[0]!, grid: placeCells(grid, [{ row: 4, col: 1, cell }]) }];
  const { values } = openWorkbook(workbook);
  expect(writeSheets(texts, loaded, workbook, values).worksheets[0]?.rows).toEqual([
    { rowNumber: 5, cells: [{ reference: "B5", value: "1.10", style: 1 }] },
  ]);
});

// The words of a format are taken off before the number is read, so "12 pcs" is 12. Another
// currency or a percentage brings its own format, while € fits EUR. A format in thousands shows 1
// as 0, so its word is not taken off and "5 thousand" stays a text.
test.each([
  ['#,##0.00 "лв."', "1,400.50 лв.", 1400.5, '#,##0.00 "лв."'],
  ['#,##0.00 "лв."', "680 €", 680, "#,##0.00 €"],
  ['#,##0.00 "лв."', "$680", 680, "$#,##0.00"],
  ["#,##0.00 [$EUR]", "680 €", 680, "#,##0.00 [$EUR]"],
  ["#,##0.00 [$EUR]", "10%", 0.1, "0%"],
  ['0 "pcs."', "12 pcs", 12, '0 "pcs."'],
  ['#,##0, "thousand"', "5 thousand", "5 thousand", '#,##0, "thousand"'],
  ['0 "pcs."', "2.5.", "2.5.", '0 "pcs."'],
])("among numbers like %s, %s is %s", (code, typed, value, numberFormat) => {
  const cell = withTypedText({ text: "", style: { numberFormat: code } }, typed, []);
  expect([constantOf(cell), cell.style?.numberFormat]).toEqual([value, numberFormat]);
});

// The results are given, not calculated: 19.25 is the total once 7.5 has become 7.25. One typed
// decimal leads to the format 0.0#####, which has room for more.
test.each([
  ["that a file has as texts", "'1250.50", "=SUM(A1:B1)", 1262.5, "1262.50"],
  ["of which one gets more decimals later", "7.5", "=SUM(A1:B1)", 19.25, "19.25"],
  ["beside a price", "7.5", "=A1+C1", 12.25, "$12.25"],
  ["that were whole", "250", "=A1+D1", 1250.75, "1250.75"],
  ["whose mean has no end", "7.5", "=AVERAGE(A1:B1)", 9.666_666_7, "9.67"],
])("the total of figures %s shows all of its decimals", (_, text, formula, result, shown) => {
  // These fill B1 to D1, beside the figure of each case in A1.
  const others = [
    ["'12", "@"],
    ["4.5", "$#,##0.00"],
    ["1,000", "#,##0"],
  ].map(([typed = "", numberFormat]) => ({ text: typed, style: { numberFormat } }));
  const grid = [[{ text }, ...others]];
  expect(shownText(withTypedText({ text: "" }, formula, grid), result)).toBe(shown);
});

test("the time between two clocks is no time of day", () => {
  const grid = [["8:30 AM", "5:30 PM"].map((text) => withTypedText({ text: "" }, text, []))];
  // From 8:30 AM to 5:30 PM it is 9 hours, which a clock would show as a time in the morning. With
  // [h], hours also count on beyond 24.
  expect(withTypedText({ text: "" }, "=B1-A1", grid).style?.numberFormat).toBe("[h]:mm");
});
