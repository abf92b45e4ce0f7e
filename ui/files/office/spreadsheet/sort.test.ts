/*
 * Checks which rows a sort takes from a sheet, in what order it puts them and what becomes of
 * their formulas. Sheets are built from plain texts; findTableRows picks the rows around a
 * selected cell, and sortRows gives a new grid by an order that comes from orderOfRows or is
 * written out in the test. Positions such as from, to, row and col count from 0, while addresses
 * in formulas count from 1, so row 3 is the one that B4 names.
 */
import { expect, test } from "vitest";
import { openWorkbook } from "#bridge/shared/office/formula/recalculate.ts";
import { sheetOf, textsOf } from "#bridge/shared/office/test-support/sheets.ts";
import { findTableRows, orderOfRows, readElsewhere, sortRows } from "./sort.ts";

test("a sort leaves titles, totals and other tables where they are", () => {
  const sheet = sheetOf([
    ["Budget"],
    [""],
    ["Name", "Cost", "Taxed"],
    ["Rent", "$900", "=B4*$B$10"],
    ["Food", "", "=B5*B10"],
    ["Fun", "$1,100", "=B6*B10"],
    ["Total", "=SUM(B4:B6)", "=SUM(C4:C6)"],
    ["Checked by Ann"],
    [""],
    ["Tax", "1.2"],
    ["Other", "7"],
  ]);
  // The order is made from calculated values, not from the texts, so "$900" and "$1,100" compare
  // as numbers.
  const values = openWorkbook([sheet]).values.get(sheet.id)!;
  const rows = findTableRows(sheet.grid, { row: 4, col: 1 });
  // Gives [2, 0, 1], counted from the first sorted row: Fun with 1,100, Rent with 900, then Food,
  // whose empty cost comes last in a descending sort too.
  const order = orderOfRows(values, rows, 1, -1);
  // Fun goes from sheet row 6 to 4, so its =B6*B10 becomes =B4*B10. B10 stands outside of the
  // sorted rows and is kept, with or without the dollar signs.
  expect(textsOf(sortRows(sheet.grid, rows, order), 11, 3)).toEqual([
    ["Budget", "", ""],
    ["", "", ""],
    ["Name", "Cost", "Taxed"],
    ["Fun", "$1,100", "=B4*B10"],
    ["Rent", "$900", "=B5*$B$10"],
    ["Food", "", "=B6*B10"],
    ["Total", "=SUM(B4:B6)", "=SUM(C4:C6)"],
    ["Checked by Ann", "", ""],
    ["", "", ""],
    ["Tax", "1.2", ""],
    ["Other", "7", ""],
  ]);
  // Without a selected cell in a table, the largest one of the column is meant.
  expect(findTableRows(sheet.grid, { row: 0, col: 1 })).toMatchObject({ from: 3, to: 5 });
});

// A first row with several filled cells is tried as the header, but its date is no text, so the
// search goes on to the row with Name. Costs stands alone in its row and is passed over like a
// title.
test.each([[["Report", "As of:", "1/31/2026"]], [["As of:", "1/31/2026"]], [["", "Costs", ""]]])(
  "what stands right above a header, such as %j, stays there with it",
  (above) => {
    const sheet = sheetOf([
      above,
      ["Name", "City", "Cost"],
      ["b", "x", "2"],
      ["a", "", "1"],
      ["Общий итог", "", "3"],
    ]);
    // The last row has a typed 3 and no formula, and is still left out of the sort.
    expect(findTableRows(sheet.grid, { row: 3, col: 0 })).toMatchObject({ from: 2, to: 3 });
  },
);

// The header has three figures, more than the two up to which a row of figures is not taken for a
// header. Without that rule, the search would go on and take Zoe's row, which is all texts, for
// the header.
test("a roster is sorted from its first entry, below the days of the month", () => {
  const rows = [
    ["Name", "1", "2", "3"],
    ["Zoe", "F", "S", "N"],
    ["Ann", "S", "F", "F"],
  ];
  expect(findTableRows(sheetOf(rows).grid, { row: 1, col: 0 })).toMatchObject({ from: 1, to: 2 });
});

test("what stands beside a table is no part of it, and stays where it is", () => {
  const sheet = sheetOf([
    ["Name", "Cost", "Taxed", "", "1/31/2026"],
    ["b", "2", "=B2*E3", "", "=SUM(B2:B3)"],
    ["a", "1", "=B3*E$3", "", "1.2"],
    ["", "", "", "", "x"],
    ["Other", "7", "", "", "y"],
  ]);
  const rows = findTableRows(sheet.grid, { row: 1, col: 0 });
  // Column E is outside of the sorted columns, so its cells keep their places and E3 is not
  // shifted even without a dollar sign, while B3 becomes B2 as its row moves up.
  expect(textsOf(sortRows(sheet.grid, rows, [1, 0]), 5, 5)).toEqual([
    ["Name", "Cost", "Taxed", "", "1/31/2026"],
    ["a", "1", "=B2*E$3", "", "=SUM(B2:B3)"],
    ["b", "2", "=B3*E3", "", "1.2"],
    ["", "", "", "", "x"],
    ["Other", "7", "", "", "y"],
  ]);
});

// Column 0 lies to the left of the two empty columns and column 3 to the right. From either side
// the rows must be found as a whole, or the costs would part from their names.
test.each([0, 3])(
  "an empty column does not part the entries of a list sorted by column %i",
  (col) => {
    const sheet = sheetOf([
      ["Purchases"],
      ["Name", "", "", "Cost", "Taxed"],
      ["b", "", "", "2", "=D3*2"],
      ["a", "", "", "1", "=D4*2"],
      ["Total", "", "", "=SUM(D3:D4)", "=SUM(E3:E4)"],
    ]);
    const rows = findTableRows(sheet.grid, { row: 2, col });
    expect(textsOf(sortRows(sheet.grid, rows, [1, 0]), 5, 5).slice(2)).toEqual([
      ["a", "", "", "1", "=D3*2"],
      ["b", "", "", "2", "=D4*2"],
      ["Total", "", "", "=SUM(D3:D4)", "=SUM(E3:E4)"],
    ]);
  },
);

test.each([
  [1, ["1", "2", "3"]],
  [-1, ["3", "2", "1"]],
] as const)(
  "the entries of a cash book are sorted in direction %i, and the balance goes on from row to row",
  (direction, days) => {
    const sheet = sheetOf([
      ["Day", "Amount", "Balance"],
      ["", "Opening", "100"],
      ["1", "50", "=C2+B3"],
      ["3", "20", "=C3+B4"],
      ["2", "-5", "=C4+B5"],
      ["", "Closing", "=C5"],
    ]);
    const rows = findTableRows(sheet.grid, { row: 3, col: 0 });
    const values = openWorkbook([sheet]).values.get(sheet.id)!;
    // The entries stand as days 1, 3, 2, so the order is [0, 2, 1] upwards and [1, 2, 0]
    // downwards.
    const sorted = sortRows(sheet.grid, rows, orderOfRows(values, rows, 0, direction));
    const texts = textsOf(sorted, 6, 3);
    // The empty texts around the days are the opening and closing rows, which keep their places in
    // both directions.
    expect(texts.map(([day]) => day)).toEqual(["Day", "", ...days, ""]);
    // The balance formulas must read as before the sort, row by row: each adds its own amount to
    // the balance right above, whichever entry now stands there.
    expect(texts.map((cells) => cells[2])).toEqual(
      sheet.grid.slice(0, 6).map((cells) => cells[2]!.text),
    );
  },
);

// The row with 2/7/2026 is the first with more than one filled cell and so looks like a header. A
// date right below it in the same column shows that it is an entry.
test("the first entry below the name of a month is sorted as the others are", () => {
  const sheet = sheetOf([["February"], ["2/7/2026", "a"], ["2/5/2026", "b"], ["2/6/2026", "c"]]);
  expect(findTableRows(sheet.grid, { row: 2, col: 0 })).toMatchObject({ from: 1, to: 3 });
});

test("the name of a month below the opening balance stays above its entries", () => {
  const sheet = sheetOf([
    ["Text", "In", "Balance"],
    ["Brought forward", "", "100"],
    ["May"],
    ["b", "1", "=C2+B4"],
    ["a", "2", "=C4+B5"],
    ["Total", "=SUM(B4:B5)"],
  ]);
  // The total reads B4:B5, which are rows 3 and 4, so the sort begins there and not at row 1,
  // right below the header.
  expect(findTableRows(sheet.grid, { row: 3, col: 0 })).toMatchObject({ from: 3, to: 4 });
});

test("the name of a group, which its total leaves out, stays above its entries", () => {
  const sheet = sheetOf([
    ["Item", "Price"],
    ["Food"],
    ["b", "5"],
    ["a", "7"],
    ["Total", "=SUM(B3:B4)"],
  ]);
  // Food has fewer filled cells than the header, so it does not replace it. It would then be the
  // first row to sort, if SUM(B3:B4) did not begin one row further down.
  expect(findTableRows(sheet.grid, { row: 2, col: 0 })).toMatchObject({ from: 2, to: 3 });
});

/**
 * A header, the name of a group and two entries in rows 2 and 3, which are B3:B4 in formulas.
 * Other tests add rows around it, so the positions they expect depend on it.
 */
const ponton = [["Berth", "Fee"], ["Ponton A"], ["b", "5"], ["a", "7"]];

// The last three columns are the texts, and the first and last row to sort. With a deposit,
// =SUM(B3:B4)-B5 reads rows 2 to 4, but because of the minus the range alone counts, so the sort
// ends at row 3 and the deposit stays in B5.
test.each([
  ["with a free row in it", [...ponton, [""], ["Total", "=SUM(B3:B5)"]], 2, 3],
  ["above the list", [["Total", "=SUM(B5:B6)"], [""], ...ponton], 4, 5],
  ["on another sheet", ponton, 2, 3],
  [
    "of each group",
    [...ponton, ["Ponton A costs", "=SUM(B3:B4)"], ["Ponton B"], ["d", "3"], ["c", "4"]],
    2,
    3,
  ],
  ["less a deposit", [...ponton, ["Deposit", "2"], ["To pay", "=SUM(B3:B4)-B5"]], 2, 3],
  ["and what is not taxed", [...ponton, ["Fuel", "2"], ["To pay", "=SUM(B3:B4)*1.2+B5"]], 2, 3],
  ["without the last entry", [...ponton, ["Fuel", "2"], ["Tax", "=SUM(B3:B4)*0.2"]], 2, 3],
])("a sort leaves the entries of a total %s in its range", (_, texts, from, to) => {
  const sheet = sheetOf(texts);
  // Matters just for the case that passes ponton itself, where no formula on the sheet reads the
  // entries. There readElsewhere finds rows 2 to 3 in this sum.
  const summary = sheetOf([["Fees", "=SUM(Sheet1!B3:B4)"]], "Summary");
  const elsewhere = texts === ponton ? readElsewhere([sheet, summary], sheet) : [];
  // Whoever has typed the last entry is in the row below it.
  for (const row of [from, to + 1])
    expect(findTableRows(sheet.grid, { row, col: 0 }, elsewhere)).toMatchObject({ from, to });
});

test("of several groups in one list, the one with the selected cell is sorted", () => {
  const other = [["Ponton B"], ["d", "3"], ["c", "4"], ["Total", "=SUM(B7:B8)"]];
  const sheet = sheetOf([...ponton, ["Total", "=SUM(B3:B4)"], ...other, ["Tax", "=B9*0.2"]]);
  // Row 9 is the tax below the last total. The search goes upwards from the cell, so it finds the
  // nearer group, in rows 6 and 7.
  const rows = [3, 6, 9].map((row) => findTableRows(sheet.grid, { row, col: 0 }));
  expect(rows.map(({ from, to }) => [from, to])).toEqual([
    [2, 3],
    [6, 7],
    [6, 7],
  ]);
});

test("of several groups without names, the one with the selected cell is sorted", () => {
  const sheet = sheetOf([
    ["Month", "Sales"],
    ["January", "5"],
    ["February", "7"],
    ["First", "=SUM(B2:B3)"],
    ["March", "3"],
    ["April", "4"],
    ["Second", "=SUM(B5:B6)"],
    ["Tax", "=B7*0.2"],
    ["Fee", "2"],
    ["To pay", "=SUM(B7:B9)"],
  ]);
  expect(findTableRows(sheet.grid, { row: 2, col: 0 })).toMatchObject({ from: 1, to: 2 });
  // Row 8 is the fee. The last sum reads B7:B9 and so begins with the second total, which makes
  // the tax and the fee no group of their own; the search goes on up to March and April.
  for (const row of [5, 8])
    expect(findTableRows(sheet.grid, { row, col: 0 })).toMatchObject({ from: 4, to: 5 });
});

test.each(["=INDEX(F$2:F$3,MATCH(A2,E$2:E$3,0))", "=COUNTIF(A$1:A1,A2)", "=C2/AVERAGE(C$2:C$3)"])(
  "a formula that each entry has, as %s, is no total",
  (formula) => {
    // Shifts the references without a dollar sign as a fill downwards would: in sheet row 4,
    // COUNTIF(A$1:A1,A2) becomes COUNTIF(A$1:A3,A4).
    const rows = [2, 3, 4, 5, 6].map((row) => [
      "b",
      formula.replace(/(?<!\$)([AC])([12])/g, (_, col, at) => `${col}${row - 2 + Number(at)}`),
      "1",
    ]);
    const sheet = sheetOf([["Item", "Price", "Amount"], ...rows, ["We pay", "=SUM(B2:C6)"]]);
    expect(findTableRows(sheet.grid, { row: 1, col: 0 })).toMatchObject({ from: 1, to: 5 });
  },
);

test("of two lists beside each other that have their own totals, only one is sorted", () => {
  const sheet = sheetOf([
    ["Income", "", "", "Costs", ""],
    ["b", "5", "", "x", "3"],
    ["a", "7", "", "y", "2"],
    ["Total", "=SUM(B2:B3)", "", "z", "1"],
    ["", "", "", "Total", "=SUM(E2:E4)"],
  ]);
  const [income, costs] = [0, 3].map((col) => findTableRows(sheet.grid, { row: 1, col }));
  // Sheet row 4 has the total of the income and also the cost z, so one sort across both lists
  // could not suit both. The columns are compared too, as they keep the other list in place.
  expect(income).toEqual({ from: 1, to: 2, cols: [0, 1] });
  expect(costs).toEqual({ from: 1, to: 3, cols: [3, 4] });
});

test("the first entry below the name of a group, which a total adds up, is no header", () => {
  // Without its header the sheet begins with the lone name, and b is the first row with two filled
  // cells. That SUM(B2:B3) begins in that row tells it from a header.
  const sheet = sheetOf([...ponton.slice(1), ["We got", "=SUM(B2:B3)"], ["Ponton B"], ["d", "3"]]);
  for (const row of [1, 2])
    expect(findTableRows(sheet.grid, { row, col: 0 })).toMatchObject({ from: 1, to: 2 });
});

test("a sum that names each cell ends the list, whatever its label", () => {
  const sheet = sheetOf([
    ["Item", "Price"],
    ["a", "5"],
    ["b", "7"],
    ["We spent", "=B2+B3"],
  ]);
  // The sum has two single cells and no range, and still its row 3 must not be sorted among the
  // entries.
  expect(findTableRows(sheet.grid, { row: 1, col: 0 })).toMatchObject({ from: 1, to: 2 });
});

test("years may be the headings, and all data texts", () => {
  // Two years are too few figures to pass as the days of a plan. The row is the header as the
  // first with several filled cells, and the search stops there because the next row has numbers.
  const years = sheetOf([
    ["", "2025", "2026"],
    ["b", "2", "3"],
    ["a", "1", "4"],
  ]);
  expect(findTableRows(years.grid, { row: 1, col: 0 })).toMatchObject({ from: 1, to: 2 });
  // With texts throughout, the search stops at the first row, since the next one has no more
  // filled cells than it.
  const names = sheetOf([
    ["Name", "City"],
    ["b", "x"],
    ["a", "y"],
  ]);
  expect(findTableRows(names.grid, { row: 1, col: 0 })).toMatchObject({ from: 1, to: 2 });
});
