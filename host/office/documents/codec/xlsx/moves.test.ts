/*
 * Checks that formulas, rules, tables, notes, merged cells and other parts of a workbook follow
 * when rows and columns are inserted, deleted or sorted, and when table headings are renamed. The
 * first tests call the formula functions directly. The others build a file with ExcelJS, parse it
 * to a tree, change the tree and generate a file again, then look at the XML or parse it once
 * more. Where cells change places, a test sets them in the tree itself and lists the same change
 * in moves, which carries what the tree leaves out. In a move, the position is zero-based, so row
 * 4 is the fifth row.
 */
import ExcelJS from "exceljs";
import { strFromU8, strToU8, unzipSync, zipSync } from "fflate";
import { expect, test } from "vitest";
import { columnFromOne, columnLettersFromOne } from "#bridge/shared/office/cell-references.ts";
import {
  moveFormula,
  moveRule,
  moveSpan,
  type SheetMove,
} from "#bridge/shared/office/formula/moves.ts";
import type { Worksheet } from "#bridge/shared/office/workbook-tree.ts";
import { partsOf, validationErrors } from "../../test-support/office-files.ts";
import { generateOfficeWorkbook, parseOfficeWorkbook } from "../index.ts";

// An insertion at 6 comes before row 7, so B5:B7 grows to B5:B8 and B8 becomes B9, while B4 stays.
// A deletion shrinks a range that keeps some rows, and only a reference with nothing left becomes
// #REF!. In the last case rows 5 and 6 go, and the range written from bottom to top keeps its
// order.
test.each([
  ["SUM(B5:B7)+B4+B8", 6, 1, "SUM(B5:B8)+B4+B9"],
  ["SUM(B5:B7)+$B$6", 5, -1, "SUM(B5:B6)+#REF!"],
  ["SUM(B6:B6)*Data!B9*Other!B9+C:C", 5, -1, "SUM(#REF!)*Data!B8*Other!B9+C:C"],
  ["SUM($B$7:B5)", 4, -2, "SUM($B$5:B5)"],
])("%s follows a change at row %i by %i: %s", (formula, at, count, expected) => {
  // A null sheet stands for a reference without a sheet name. Other!B9 is refused here and
  // therefore stays as it is.
  const isMoved = (sheet: string | null) => sheet === null || sheet === "Data";
  expect(moveFormula(formula, [{ axis: "row", at, count }], isMoved)).toBe(expected);
});

// A rule is written as seen from the first cell of its range. When a row is inserted at 1 and
// joins the range, or row 2 is deleted, the range still starts at row 2, so $I2 stays. An
// insertion at 0 pushes the range down to row 3, and the rule becomes $I3. Fixed references such
// as $F$5 follow their own cell.
test.each([
  ["$I2=0", 1, 1, "$I2=0"],
  ["$I2=0", 1, -1, "$I2=0"],
  ["$I2=0", 0, 1, "$I3=0"],
  ["B2<>B1", 4, 1, "B2<>B1"],
  ["COUNTIF(B$2:B2,B2)>$F$5", 1, 1, "COUNTIF(B$2:B2,B2)>$F$6"],
  ["COUNTIF($B$2:$B$9,B2)>1", 1, -1, "COUNTIF($B$2:$B$8,B2)>1"],
])("the rule %s for A2:C9 follows a change at row %i by %i: %s", (rule, at, count, expected) => {
  // Only an insertion right at the upper edge of A2:C9 leaves open whether the new row belongs to
  // the range, so only that case says that it joins.
  const joins = count > 0 && at === 1 ? "after" : undefined;
  const move = { axis: "row", at, count, joins } as const;
  expect(moveRule(rule, "A2:C9", [move], (sheet) => sheet === null)).toBe(expected);
});

// With one column and three rows frozen, B4 is the first cell that scrolls. A change right behind
// the frozen part leaves B4 in view, whether a row comes in or goes. A row or column inserted at 0
// enlarges the frozen part, so the first scrolling cell becomes B5 or C4.
test.each([
  ["row", 3, 1, "B4"],
  ["row", 3, -1, "B4"],
  ["row", 0, 1, "B5"],
  ["col", 1, 1, "B4"],
  ["col", 0, 1, "C4"],
] as const)(
  "what follows frozen cells is in view after a change at %s %i by %i",
  async (...given) => {
    const [axis, at, count, expected] = given;
    const workbook = new ExcelJS.Workbook();
    const views = [{ state: "frozen", xSplit: 1, ySplit: 3, topLeftCell: "B4" }] as const;
    workbook.addWorksheet("Data", { views: [...views] }).getCell("A1").value = 1;
    const path = "xl/worksheets/sheet1.xml";
    const files = unzipSync(new Uint8Array(await workbook.xlsx.writeBuffer()));
    // Some programs always say where the whole sheet begins.
    const sheet = strFromU8(files[path]!).replace("<sheetView ", '$&topLeftCell="A1" ');
    const tree = await parseOfficeWorkbook(zipSync({ ...files, [path]: strToU8(sheet) }));
    const worksheets = tree.worksheets.map((each) => ({ ...each, moves: [{ axis, at, count }] }));
    const written = partsOf(await generateOfficeWorkbook({ ...tree, worksheets }))[path];
    // Both attributes are collected in document order, the one of the sheet view before the one of
    // its pane. The first has to stay A1 even when a row is inserted above it.
    expect(written?.match(/(?<=topLeftCell=")\w+/g)).toEqual(["A1", expected]);
  },
);

/**
 * Builds the workbook that several tests share. The table fills A3:C6, with headings in row 3 and
 * three rows of data. Around it are a merged title, a note, a validation, a conditional format, a
 * column width, a defined name and a formula on a second sheet that all point at known cells, so a
 * change of these positions also changes what the tests expect.
 */
async function workbookWithRanges(): Promise<Uint8Array> {
  const workbook = new ExcelJS.Workbook();
  const sheet = workbook.addWorksheet("Data", { views: [{ state: "frozen", ySplit: 3 }] });
  sheet.getCell("A1").value = "Title";
  sheet.mergeCells("A1:D1");
  sheet.addTable({
    name: "Costs",
    ref: "A3",
    headerRow: true,
    columns: [{ name: "Name", filterButton: true }, { name: "Cost" }, { name: "Paid" }],
    rows: [
      ["Rent", 900, 1],
      ["Food", 400, 2],
      ["Fun", 100, 3],
    ],
  });
  sheet.getCell("B5").note = "Too much";
  sheet.getCell("D5").dataValidation = { type: "whole", operator: "between", formulae: [1, 9] };
  sheet.addConditionalFormatting({
    ref: "B4:B6",
    rules: [
      { type: "expression", priority: 1, formulae: ["B4>$B$6"], style: { font: { bold: true } } },
    ],
  });
  sheet.getColumn("C").width = 33;
  sheet.getRow(5).height = 40;
  workbook.definedNames.add("Data!$B$4:$B$6", "Amounts");
  const other = workbook.addWorksheet("Other");
  other.getCell("A1").value = { formula: "SUM(Data!B4:B6)", result: 1400 };
  return new Uint8Array(await workbook.xlsx.writeBuffer());
}

test("all that a tree does not show follows inserted and deleted rows and columns", async () => {
  const original = await workbookWithRanges();
  const tree = await parseOfficeWorkbook(original);
  // The moves build on one another in this order. The note in B5 starts at row index 4, goes to 6
  // with the two new rows and to 5 when the first row is deleted. Its column index goes from 1 to
  // 2, which makes it C6.
  const moves: SheetMove[] = [
    { axis: "row", at: 4, count: 2 },
    { axis: "col", at: 1, count: 1 },
    { axis: "row", at: 0, count: -1 },
  ];
  const [sheet, other] = tree.worksheets;
  // Takes a one-based line and gives its zero-based place after all moves, or undefined when it
  // was deleted.
  const place = (line: number, axis: SheetMove["axis"]) =>
    moveSpan([line - 1, line - 1], axis, moves)?.[0];
  const rows = sheet!.rows.flatMap((row) => {
    const newRow = place(row.rowNumber!, "row");
    // The comparison is with undefined because 0 is a valid place: the old second row ends up
    // there.
    if (newRow === undefined) return [];
    const cells = row.cells.map((cell) => ({
      ...cell,
      reference:
        columnLettersFromOne(place(columnFromOne(cell.reference!), "col")! + 1) + (newRow + 1),
    }));
    return [{ ...row, rowNumber: newRow + 1, cells }];
  });
  // Column C had the width 33 and is column 4 after the insertion. The tree holds widths, so the
  // test has to move this one itself, as it does with the validation from D5 to E6.
  const columns = [{ min: 4, max: 4, width: 33 }];
  const written = await generateOfficeWorkbook({
    ...tree,
    worksheets: [
      {
        ...sheet!,
        rows,
        columns,
        dataValidations: [{ ...sheet!.dataValidations![0]!, sqref: "E6" }],
        moves,
      },
      {
        ...other!,
        rows: [
          { rowNumber: 1, cells: [{ reference: "A1", formula: "SUM(Data!C3:C7)", value: 1400 }] },
        ],
      },
    ],
  });

  const markup = Object.entries(partsOf(written))
    .filter(([path]) => /sheet1\.xml$|table|comments|workbook\.xml$|vml/.test(path))
    .map(([, text]) => text)
    .join("\n");
  const found = markup.match(
    /\bs?q?ref="[^"]*"|<formula>[^<]*|\$C\$3:[^<]*|<x:(?:Row|Column)>\d+|ySplit="\d+"|<col [^/]*|<tableColumn id="\d" name="\w+"/g,
  );
  // The table went from A3:C6 to A2:D7: its last row index 5 becomes 7 and then 6. The inserted
  // column has a new id and name between the old ones. The merged title is gone with its row, and
  // one frozen row fewer is left. The note appears twice, as C6 and as the zero-based row 5 and
  // column 2 of its drawing.
  expect(found).toEqual([
    'ref="A1:D7"',
    'ySplit="2"',
    '<col min="4" max="4" width="33" customWidth="1"',
    'sqref="C3:C7"',
    "<formula>C3&gt;$C$7",
    'sqref="E6"',
    'ref="C6"',
    "<x:Row>5",
    "<x:Column>2",
    'ref="A2:D7"',
    'ref="A2:D7"',
    '<tableColumn id="1" name="Name"',
    '<tableColumn id="4" name="Column2"',
    '<tableColumn id="2" name="Cost"',
    '<tableColumn id="3" name="Paid"',
    "$C$3:$C$7",
  ]);
  // The file from ExcelJS may have errors of its own, so only those that the change added count.
  const known = await validationErrors(original, "xlsx");
  expect(
    (await validationErrors(written, "xlsx")).filter((error) => !known.includes(error)),
  ).toEqual([]);
});

// The table takes up A1:B3: a header, one row and the totals.
test("a row below the totals of a table is no part of it, and a column beside them is", async () => {
  const workbook = new ExcelJS.Workbook();
  const columns = [{ name: "Name" }, { name: "Cost", totalsRowFunction: "sum" as const }];
  const table = { name: "Costs", ref: "A1", totalsRow: true, columns, rows: [["Rent", 900]] };
  workbook.addWorksheet("Data").addTable(table);
  const tree = await parseOfficeWorkbook(new Uint8Array(await workbook.xlsx.writeBuffer()));
  const rangeAfter = async (axis: SheetMove["axis"], at: number) => {
    // Both insertions ask to join what is before them. For the row below the totals this must have
    // no effect, while the column to the right does widen the table.
    const moves: SheetMove[] = [{ axis, at, count: 1, joins: "before" }];
    const worksheets = tree.worksheets.map((sheet) => ({ ...sheet, moves }));
    const parts = partsOf(await generateOfficeWorkbook({ ...tree, worksheets }));
    // The space before ref keeps longer attribute names that end in the same letters from
    // matching.
    return / ref="(.*?)"/.exec(parts["xl/tables/table1.xml"] ?? "")?.[1];
  };
  expect(await rangeAfter("row", 3)).toBe("A1:B3");
  expect(await rangeAfter("col", 2)).toBe("A1:C3");
});

test("notes, links, hidden rows and merged cells go along when rows are sorted", async () => {
  const workbook = new ExcelJS.Workbook();
  const sheet = workbook.addWorksheet("Data");
  sheet.addRows([["Name"], ["Rent"], ["Food"], ["Fun"]]);
  // Only the entries of the second group stay together.
  for (const range of ["B2:C2", "D2:D3", "E3:E4"]) sheet.mergeCells(range);
  sheet.getCell("A2").note = "Too much";
  sheet.getRow(2).hidden = true;
  sheet.getCell("A4").value = { text: "Fun", hyperlink: "https://example.com" };
  const tree = await parseOfficeWorkbook(new Uint8Array(await workbook.xlsx.writeBuffer()));
  // Each entry of the order names the old row that comes to that place, counted from the start of
  // the sorted rows. So Food is first, Fun second and Rent last, which moves Rent from row 2 to 4.
  // The row inserted on top then makes it 5.
  const moves: SheetMove[] = [
    { axis: "row", at: 1, count: 0, sorted: { order: [1, 2, 0], cols: [0, 4] } },
    { axis: "row", at: 0, count: 1 },
  ];
  const [data] = tree.worksheets;
  const texts = ["Name", "Food", "Fun", "Rent"];
  // The rows are handed over in their final order and start at 2, below the inserted one. They
  // don't say that any is hidden, so that has to come along with the move.
  const rows = texts.map((value, index) => ({
    rowNumber: index + 2,
    cells: [{ reference: `A${index + 2}`, value }],
  }));
  const written = await generateOfficeWorkbook({
    ...tree,
    worksheets: [{ ...data!, rows, moves }],
  });
  const markup = Object.values(partsOf(written)).join("\n");
  // The matches are sorted because the order of the parts in the file doesn't matter. The drawing
  // counts rows from zero, so its row 4 is the same as A5 of the note.
  expect(markup.match(/<(?:comment|hyperlink) ref="\w+"|<x:Row>\d+/g)?.toSorted()).toEqual([
    '<comment ref="A5"',
    '<hyperlink ref="A4"',
    "<x:Row>4",
  ]);
  expect(markup.match(/<row [^>]*hidden="[^>]*/g)).toEqual([expect.stringContaining('r="5"')]);
  // B2:C2 lies in one row and follows Rent to row 5. E3:E4 covers Food and Fun, which stay
  // neighbours in the same order. D2:D3 covers Rent and Food, which are parted, so that merge is
  // dropped.
  expect(markup.match(/<mergeCell ref="[^"]*/g)).toEqual([
    '<mergeCell ref="B5:C5',
    '<mergeCell ref="E3:E4',
  ]);
});

// Here the deleted row takes the last entry out of a list. An empty list that stays behind could
// make the file invalid, so the written file is validated as well.
test("a workbook stays valid when the row with its only note and sparkline goes", async () => {
  const workbook = new ExcelJS.Workbook();
  workbook.addWorksheet("Data").addRows([["Name"], ["Rent"]]);
  workbook.getWorksheet("Data")!.getCell("A2").note = "Too much";
  const files = unzipSync(new Uint8Array(await workbook.xlsx.writeBuffer()));
  const path = "xl/worksheets/sheet1.xml";
  const sparkline =
    "<x14:sparklines><x14:sparkline><xm:f>Data!B2:D2</xm:f><xm:sqref>A2</xm:sqref></x14:sparkline></x14:sparklines>";
  const extension = `<extLst><ext uri="{05C60535-1F16-4fd2-B633-F4F36F0B64E0}" xmlns:x14="http://schemas.microsoft.com/office/spreadsheetml/2009/9/main"><x14:sparklineGroups xmlns:xm="http://schemas.microsoft.com/office/excel/2006/main"><x14:sparklineGroup><x14:colorSeries theme="4"/>${sparkline}</x14:sparklineGroup></x14:sparklineGroups></ext></extLst>`;
  // The extension is put in as text just before the closing tag, which $& puts back.
  files[path] = strToU8(strFromU8(files[path]!).replace("</worksheet>", `${extension}$&`));
  const original = zipSync(files);
  const tree = await parseOfficeWorkbook(original);
  const [data] = tree.worksheets;
  const moves: SheetMove[] = [{ axis: "row", at: 1, count: -1 }];
  const written = await generateOfficeWorkbook({
    ...tree,
    worksheets: [{ ...data!, rows: data!.rows.slice(0, 1), moves }],
  });
  expect(partsOf(written)["xl/comments1.xml"]).not.toContain("Too much");
  const known = await validationErrors(original, "xlsx");
  expect(
    (await validationErrors(written, "xlsx")).filter((error) => !known.includes(error)),
  ).toEqual([]);
});

// The position of the box and the cell that it is linked to are stored in different parts, so both
// are checked.
test("a check box keeps its place and its cell when a row is inserted above them", async () => {
  const workbook = new ExcelJS.Workbook();
  workbook.addWorksheet("Data").addRows([["Name"], ["Rent"]]);
  const files = unzipSync(new Uint8Array(await workbook.xlsx.writeBuffer()));
  const path = "xl/worksheets/sheet1.xml";
  const corner = (name: string, col: number, row: number) =>
    `<${name}><xdr:col>${col}</xdr:col><xdr:row>${row}</xdr:row></${name}>`;
  // The anchor counts from zero. The same function builds the input with row 1 and the expected
  // markup with row 2, so the two can differ in nothing but the row.
  const box = (row: number) =>
    `<anchor xmlns:xdr="urn:x">${corner("from", 2, row)}${corner("to", 3, row + 1)}</anchor>`;
  const controls = `<controls><control shapeId="1"><controlPr>${box(1)}</controlPr></control></controls>`;
  files[path] = strToU8(strFromU8(files[path]!).replace("</worksheet>", `${controls}$&`));
  files["xl/ctrlProps/ctrlProp1.xml"] = strToU8('<formControlPr fmlaLink="$B$2"/>');
  // Without this relationship nothing would lead from the sheet to the part with the linked cell.
  files["xl/worksheets/_rels/sheet1.xml.rels"] = strToU8(
    '<Relationships><Relationship Id="r" Type="x/ctrlProp" Target="../ctrlProps/ctrlProp1.xml"/></Relationships>',
  );
  const tree = await parseOfficeWorkbook(zipSync(files));
  const moves: SheetMove[] = [{ axis: "row", at: 1, count: 1 }];
  const written = await generateOfficeWorkbook({
    ...tree,
    worksheets: [{ ...tree.worksheets[0]!, moves }],
  });
  const parts = partsOf(written);
  expect(parts[path]).toContain(box(2));
  expect(parts["xl/ctrlProps/ctrlProp1.xml"]).toContain('fmlaLink="$B$3"');
});

// Cost becomes Paid while Paid becomes another name. Renaming one after the other would turn Cost
// into the final name of Paid, so the result shows that both are replaced at once.
test("formulas follow the headings of a table that are renamed", async () => {
  const workbook = new ExcelJS.Workbook();
  await workbook.xlsx.load((await workbookWithRanges()).buffer as ArrayBuffer);
  const formulas = [
    "SUM(Costs[Cost])",
    "SUM(Costs[[Cost]:[Paid]])",
    'COUNTA(Other[Cost],"[Cost]")',
  ];
  for (const [index, formula] of formulas.entries())
    workbook.getWorksheet("Other")!.getCell(`A${index + 2}`).value = { formula, result: 1 };
  const tree = await parseOfficeWorkbook(new Uint8Array(await workbook.xlsx.writeBuffer()));
  // No moves are given here: the new headings are found only in the cells of row 3.
  const header = tree.worksheets[0]!.rows.find(({ rowNumber }) => rowNumber === 3)!;
  for (const [index, value] of ["Name", "Paid", "Net [EUR]"].entries())
    header.cells[index] = { ...header.cells[index], value };

  const written = await generateOfficeWorkbook(tree);
  expect(
    partsOf(written)["xl/tables/table1.xml"]?.match(/(?<=Column id="\d" name=")[^"]+/g),
  ).toEqual(["Name", "Paid", "Net [EUR]"]);
  const other = (await parseOfficeWorkbook(written)).worksheets[1];
  // The first row is skipped, as it holds the fixture's own formula. Brackets inside a heading are
  // escaped with an apostrophe. The last formula stays as it was, because it names another table
  // and has the heading in a quoted text.
  expect(other?.rows.slice(1).map(({ cells }) => cells[0]?.formula)).toEqual([
    "SUM(Costs[Paid])",
    "SUM(Costs[[Paid]:[Net '[EUR']]])",
    formulas[2],
  ]);
});

// Headings must be texts that differ in more than their case. The third column was already called
// Paid and keeps its name, so the first one has to give way and becomes paid2. The number 2026
// becomes a text.
test("each heading of a table stays a text of its own, or the table is lost", async () => {
  const tree = await parseOfficeWorkbook(await workbookWithRanges());
  const header = tree.worksheets[0]!.rows.find(({ rowNumber }) => rowNumber === 3)!;
  for (const [index, value] of ["paid", 2026, "Paid"].entries())
    header.cells[index] = { ...header.cells[index], value };

  const written = await generateOfficeWorkbook(tree);
  const table = partsOf(written)["xl/tables/table1.xml"];
  const { worksheets } = await parseOfficeWorkbook(written);
  const cells = worksheets[0]?.rows.find(({ rowNumber }) => rowNumber === 3)?.cells;
  const names = ["paid2", "2026", "Paid"];
  expect(table?.match(/(?<=Column id="\d" name=")[^"]+/g)).toEqual(names);
  // The cells have to say the same as the column list of the table, so both are compared with the
  // same names.
  expect(cells?.map(({ value }) => value)).toEqual(names);
});

test("formulas follow a heading without the name of their table, and the deletion of columns", async () => {
  const workbook = new ExcelJS.Workbook();
  await workbook.xlsx.load((await workbookWithRanges()).buffer as ArrayBuffer);
  workbook.getWorksheet("Data")!.getCell("B8").value = { formula: "SUM([Cost])", result: 1400 };
  workbook.getWorksheet("Other")!.getCell("A1").value = {
    formula: "SUM(Costs[Cost])*2",
    result: 2,
  };
  const tree = await parseOfficeWorkbook(new Uint8Array(await workbook.xlsx.writeBuffer()));
  const [data, other] = tree.worksheets as [Worksheet, Worksheet];
  // A copy of the row is changed, since the later cases start from the unchanged data.
  const rows = data.rows.map((row) =>
    row.rowNumber === 3
      ? { ...row, cells: row.cells.with(1, { reference: "B3", value: "Net" }) }
      : row,
  );
  // Writes the given sheets, reads them back and returns the last formula in the last row of each.
  const formulasIn = async (worksheets: Worksheet[]) => {
    const written = await generateOfficeWorkbook({ ...tree, worksheets });
    const sheets = (await parseOfficeWorkbook(written)).worksheets;
    return sheets.map(
      (sheet) => sheet.rows.at(-1)?.cells.findLast(({ formula }) => formula)?.formula,
    );
  };
  expect(await formulasIn([{ ...data, rows }, other])).toEqual(["SUM([Net])", "SUM(Costs[Net])*2"]);
  // Leaving out the sheet with the table makes each reference to it #REF!.
  expect(await formulasIn([other])).toEqual(["SUM(#REF!)*2"]);
  // Column B is deleted by hand in the tree: its cells go, and those of C take their place. The
  // move says the same for the rest of the file.
  const left = data.rows.map((row) => ({
    ...row,
    cells: row.cells
      .filter(({ reference }) => !reference?.startsWith("B"))
      .map((cell) => ({ ...cell, reference: cell.reference?.replace("C", "B") })),
  }));
  const moves: SheetMove[] = [{ axis: "col", at: 1, count: -1 }];
  expect((await formulasIn([{ ...data, rows: left, moves }, other])).at(-1)).toBe("SUM(#REF!)*2");
});

// The name refers to Costs[Cost], which are the cells B4:B6. Without its header the table is lost,
// so the name has to become a plain range, one row higher. In the second case column B goes and
// the next column is now headed Cost. The name must not pass on to that one and becomes #REF!.
test.each<[string, SheetMove, string]>([
  ["a table without its header", { axis: "row", at: 2, count: -1 }, "'Data'!$B$3:$B$5"],
  ["a column whose name another one gets", { axis: "col", at: 1, count: -1 }, "#REF!"],
])("a name does not come to mean other cells than those of %s", async (_, move, meant) => {
  const files = unzipSync(await workbookWithRanges());
  const path = "xl/workbook.xml";
  files[path] = strToU8(strFromU8(files[path]!).replace(/Data'?!\$B\$4:\$B\$6/, "Costs[Cost]"));
  const tree = await parseOfficeWorkbook(zipSync(files));
  const [data, other] = tree.worksheets as [Worksheet, Worksheet];
  const headings = ["Name", "Cost"].map((value, col) => ({ reference: "AB"[col] + "3", value }));
  const rows = move.axis === "col" ? [{ rowNumber: 3, cells: headings }] : [];
  const worksheets = [{ ...data, rows, moves: [move] }, other];
  const written = partsOf(await generateOfficeWorkbook({ ...tree, worksheets }))[path];
  expect(written).toContain(`>${meant}</definedName>`);
});
