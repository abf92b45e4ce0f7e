/*
 * Sends workbooks through the parser and the generator and checks what comes out. The input is
 * either a file made with ExcelJS, with extras that the tree does not show, or a bare tree. Many
 * tests parse a file, edit the tree and generate again; the result is then loaded with ExcelJS,
 * searched as raw XML parts, validated or parsed once more. A few call the formula and date
 * helpers directly.
 */
import ExcelJS from "exceljs";
import { unzipSync, zipSync } from "fflate";
import { expect, test } from "vitest";
import type { WorkbookTree } from "#bridge/shared/office/workbook-tree.ts";
import { changedParts, partsOf, validationErrors } from "../../test-support/office-files.ts";
import { generateOfficeWorkbook, parseOfficeWorkbook } from "../index.ts";
import { isDateFormat } from "./dates.ts";
import { readFunctionNames, shiftSharedFormula, writeFunctionNames } from "./formulas.ts";

/**
 * The time is there so that the round trip has to keep a fraction of a day, here 14.5 / 24 or
 * about 0.604.
 */
const day = new Date("2024-03-05T14:30:00Z");
const richText = [{ text: "Rich ", font: { bold: true } }, { text: "text" }];

/** Written by another library, with much that the tree does not show. */
async function foreignWorkbook(): Promise<Uint8Array> {
  const workbook = new ExcelJS.Workbook();
  const sheet = workbook.addWorksheet("Prices", { views: [{ state: "frozen", ySplit: 1 }] });
  sheet.addRows([["00501", day, { richText }, true], [2], [3]]);
  // B3 is stored as a follower of the formula in B2, so the reader has to work out its own. The
  // results fit A2 being 2: 2*2 is 4 and 3*2 is 6.
  sheet.fillFormula("B2:B3", "A2*$A$2", [4, 6]);
  sheet.getCell("A2").style = {
    font: { name: "Georgia", italic: true },
    border: { top: { style: "thick" } },
    numFmt: "0.000",
  };
  sheet.getCell("A3").dataValidation = { type: "whole", operator: "between", formulae: [1, 9] };
  sheet.getCell("A3").note = "A comment";
  sheet.mergeCells("D2:E3");
  sheet.getRow(6).height = 40;
  sheet.getCell("A6").value = "Gone";
  workbook.addWorksheet("Scratch", { pageSetup: { printArea: "A1:B2" } });
  const totals = workbook.addWorksheet("Totals", { pageSetup: { printArea: "A1:C3" } });
  // The name in the quoted text must survive a rename of the sheet, unlike the reference before
  // it.
  totals.getCell("A1").value = { formula: 'SUM(Prices!B2:B3)&"Prices!"', result: "10Prices!" };
  totals.getCell("A2").value = { formula: "SUM(Prices:Totals!A9)", result: 0 };
  return new Uint8Array(await workbook.xlsx.writeBuffer());
}

/**
 * Copied first, since the buffer behind a view can be larger than the view and would hand over
 * bytes that do not belong to the file.
 */
const load = (bytes: Uint8Array) => new ExcelJS.Workbook().xlsx.load(new Uint8Array(bytes).buffer);

function cellOf(tree: WorkbookTree, reference: string, sheet = 0) {
  return tree.worksheets[sheet]!.rows.flatMap(({ cells }) => cells).find(
    (cell) => cell.reference === reference,
  )!;
}

test("a workbook is read with typed values and whole formulas, and is written back unchanged", async () => {
  const original = await foreignWorkbook();
  const tree = await parseOfficeWorkbook(original);
  expect(["A1", "B1", "C1", "D1", "B3"].map((reference) => cellOf(tree, reference))).toMatchObject([
    { value: "00501" },
    { value: day },
    { value: { text: "Rich text" } },
    { value: true },
    { value: 6, formula: "A3*$A$2" },
  ]);
  expect(changedParts(original, await generateOfficeWorkbook(structuredClone(tree)))).toEqual([]);
});

test("edited cells change, and the rest of the sheet and of their own style stays", async () => {
  const original = await foreignWorkbook();
  const tree = await parseOfficeWorkbook(original);
  const sheet = tree.worksheets[0]!;
  const styled = cellOf(tree, "A2");
  // The base is the number of the style the cell had. Bold is added and italic taken away on top
  // of it, while font name, border and number format have to come from the base.
  styled.style = {
    base: Number(styled.style),
    font: { bold: true, italic: false },
    fill: { color: "FFEE00" },
  };
  // Blanks at the ends, a markup sign and _x0041_, which the format would read as an escaped A,
  // must all come back as typed.
  Object.assign(cellOf(tree, "B2"), { formula: undefined, value: " a < b _x0041_ " });
  sheet.rows = sheet.rows.filter(({ rowNumber }) => rowNumber !== 6);
  // The row number decides the row and the reference just the column, so the cells read from B1
  // and C1 land in B4 and C4.
  sheet.rows.push({ rowNumber: 4, cells: [cellOf(tree, "B1"), cellOf(tree, "C1")] });
  sheet.dataValidations?.push({
    type: "list",
    sqref: "A9",
    formula1: '"Yes,No"',
    allowBlank: true,
  });
  const written = await generateOfficeWorkbook(tree);

  const result = (await load(written)).getWorksheet("Prices")!;
  expect(result.getCell("A2").style).toMatchObject({
    font: { name: "Georgia", bold: true },
    border: { top: { style: "thick" } },
    fill: { fgColor: { argb: "FFFFEE00" } },
    numFmt: "0.000",
  });
  expect(result.getCell("A2").font.italic).toBeUndefined();
  expect(["A1", "B3", "B4", "C4", "A6"].map((address) => result.getCell(address).value)).toEqual([
    "00501",
    { formula: "A3*$A$2", result: 6 },
    day,
    { richText },
    null,
  ]);
  expect(cellOf(await parseOfficeWorkbook(written), "B2").value).toBe(" a < b _x0041_ ");
  // The writer replaces just the first formula, so the 9 has to stay from the old element.
  expect(["A3", "A9"].map((address) => result.getCell(address).dataValidation.formulae)).toEqual([
    [1, 9],
    ['"Yes,No"'],
  ]);
  // Taking row 6 out of the tree empties its cell, but the height stays in the file.
  expect([result.getRow(6).height, result.getCell("E3").isMerged]).toEqual([40, true]);
  expect(changedParts(original, written)).toEqual([
    "xl/sharedStrings.xml",
    "xl/styles.xml",
    "xl/workbook.xml",
    "xl/worksheets/sheet1.xml",
  ]);
  const known = await validationErrors(original, "xlsx");
  expect(
    (await validationErrors(written, "xlsx")).filter((error) => !known.includes(error)),
  ).toEqual([]);
});

test("merged cells are parted when something is written into one that they hide", async () => {
  const workbook = new ExcelJS.Workbook();
  const sheet = workbook.addWorksheet("Prices");
  sheet.addRow(["Title"]);
  for (const range of ["A1:C1", "A3:B4", "D3:D4"]) sheet.mergeCells(range);
  const original = new Uint8Array(await workbook.xlsx.writeBuffer());
  const [prices] = (await parseOfficeWorkbook(original)).worksheets;
  // Ranges in the tree count from zero, so A3:B4 has rows 2 to 3 and columns 0 to 1.
  expect(prices!.merged).toContainEqual({ minRow: 2, maxRow: 3, minCol: 0, maxCol: 1 });
  const write = async (...references: string[]) => {
    const tree = await parseOfficeWorkbook(original);
    for (const reference of references) {
      // The second character is taken as the row, which holds for columns of one letter and rows
      // up to 9.
      const row = tree.worksheets[0]!.rows.find(
        ({ rowNumber }) => rowNumber === Number(reference[1]),
      )!;
      row.cells = row.cells.filter((cell) => cell.reference !== reference);
      row.cells.push({ reference, value: 5 });
    }
    const written = await generateOfficeWorkbook(tree);
    expect(await validationErrors(written, "xlsx")).toEqual(
      await validationErrors(original, "xlsx"),
    );
    return partsOf(written)["xl/worksheets/sheet1.xml"]!.match(/(?<=mergeCell ref=")[^"]+/g);
  };
  // A1 and A3 are the first cells of their ranges, and C3 lies between two ranges, so nothing
  // written is hidden.
  expect(await write("A1", "A3", "C3")).toEqual(["A1:C1", "A3:B4", "D3:D4"]);
  expect(await write("B1", "D4")).toEqual(["A3:B4"]);
  // With no range left, the whole list is gone and the pattern matches nothing.
  expect(await write("B1", "B4", "D4")).toBeNull();
});

test("a formula that needs whole ranges is marked, or others would take a single cell", async () => {
  const formulas = ["SUM(A1:A2*2)", "FILTER(A1:A2,A1:A2>1)", "SUM(A1:A2)"];
  // Neither rows nor cells have addresses, so they take them in order: the first formula stands in
  // B1, the second in B2.
  const rows = formulas.map((formula, index) => ({ cells: [{ value: index }, { formula }] }));
  const first = await generateOfficeWorkbook({ worksheets: [{ name: "A", rows }] });
  expect(await validationErrors(first, "xlsx")).toEqual([]);

  const tree = await parseOfficeWorkbook(first);
  expect(changedParts(first, await generateOfficeWorkbook(tree))).toEqual([]);
  // The first formula multiplies a whole column and needs the mark. In the second, the whole
  // column is a plain argument and the product takes a single row, so it needs none.
  tree.worksheets[0]!.rows[2]!.cells.push(
    { reference: "C3", formula: "MAX(Costs[Paid]*2)" },
    { reference: "D3", formula: "MAX(Costs[Paid],Costs[[#This Row],[Paid]]*2)" },
  );
  const parts = partsOf(await generateOfficeWorkbook(tree));
  expect(parts["xl/worksheets/sheet1.xml"]!.match(/<c r="..".*?<f[^>]*>/g)).toEqual([
    '<c r="A1"><v>0</v></c><c r="B1" cm="1"><f t="array" ref="B1">',
    '<c r="A2"><v>1</v></c><c r="B2" cm="1"><f t="array" ref="B2">',
    '<c r="A3"><v>2</v></c><c r="B3"><f>',
    '<c r="C3" cm="1"><f t="array" ref="C3">',
    '<c r="D3"><f>',
  ]);
  expect(Object.keys(parts).filter((path) => path.includes("metadata"))).toHaveLength(1);
});

test("formulas and names follow sheets that are renamed, moved and deleted", async () => {
  const tree = await parseOfficeWorkbook(await foreignWorkbook());
  const [prices, , totals] = tree.worksheets;
  const worksheets = [totals!, { ...prices!, name: "Bob's" }, { name: "New", rows: [] }];
  const written = await generateOfficeWorkbook({ ...tree, worksheets });

  const result = await load(written);
  // Print areas are tied to the position of their sheet. If they did not follow, that of Totals
  // would fall to New, which now stands third.
  expect(result.worksheets.map(({ name, pageSetup }) => [name, pageSetup.printArea])).toEqual([
    ["Totals", "A1:C3"],
    ["Bob's", undefined],
    ["New", undefined],
  ]);
  // An apostrophe is doubled inside quotes, and a span of sheets has one pair of quotes around
  // both names.
  expect(["A1", "A2"].map((at) => result.getWorksheet("Totals")?.getCell(at).formula)).toEqual([
    `SUM('Bob''s'!B2:B3)&"Prices!"`,
    "SUM('Bob''s:Totals'!A9)",
  ]);
  expect(Object.keys(partsOf(written))).not.toContain("xl/worksheets/sheet2.xml");
});

test("sheet names are made valid and unique, also where formulas name them", async () => {
  const long = "A very long name for a single sheet";
  // A sheet name has at most 31 characters. The long one has 35 and is cut to 31; its double is
  // cut to 27, as the number with its blank and brackets takes four. The empty name becomes Sheet,
  // with which sheet then clashes, as case does not count.
  const names = ["Q1/Q2: [plan]?", long, long, "", "sheet", "History"];
  const formula = `'${names[0]}'!A1+'${long}'!A1+Sheet!A1`;
  const rows = [{ cells: [{ value: 0, formula }] }];
  const tree = await parseOfficeWorkbook(
    await generateOfficeWorkbook({ worksheets: names.map((name) => ({ name, rows })) }),
  );
  expect(cellOf(tree, "A1").formula).toBe(
    "'Q1 Q2 plan'!A1+'A very long name for a single s'!A1+Sheet!A1",
  );
  expect(tree.worksheets.map(({ name }) => name)).toEqual([
    "Q1 Q2 plan",
    "A very long name for a single s",
    "A very long name for a sing (2)",
    "Sheet",
    "sheet (2)",
    "History (2)",
  ]);
});

test("a sheet with one cell in its last row stays one row, and a row beyond it is refused", async () => {
  // XFD is the last column of a sheet. The 1 after it gives way to the row number, so the cell
  // comes back as XFD1048576.
  const inRow = (rowNumber: number) => ({
    worksheets: [{ name: "Far", rows: [{ rowNumber, cells: [{ reference: "XFD1", value: 1 }] }] }],
  });
  const { worksheets } = await parseOfficeWorkbook(await generateOfficeWorkbook(inRow(1_048_576)));
  expect(worksheets[0]?.rows).toEqual([
    { rowNumber: 1_048_576, cells: [{ reference: "XFD1048576", value: 1 }] },
  ]);
  await expect(generateOfficeWorkbook(inRow(1_048_577))).rejects.toThrow("outside of a sheet");
});

// Two rows down and one column on, A1 becomes B3, while what follows a dollar sign stays. LOG10 is
// a function, AB1 a sheet and 1E3 a number, though each has the look of a cell in it.
test.each([
  ["A1+$B1+C$1+$D$1", "B3+$B3+D$1+$D$1"],
  ["LOG10(A1)&\"A1\"&'Q1 A1'!A1&AB1!A1", "LOG10(B3)&\"A1\"&'Q1 A1'!B3&AB1!B3"],
  ["SUM(A:B,1:2)*1E3", "SUM(B:C,3:4)*1E3"],
])("the shared formula %s is shifted", (formula, shifted) => {
  expect(shiftSharedFormula(formula, 2, 1)).toBe(shifted);
});

// In the second formula, b is a variable, a quoted text, a sheet and a column of a table, and just
// the variable takes the prefix. Likewise, the variable sum is told from the function SUM.
test.each([
  [
    'SUM(SORT(FILTER(A:A,B:B="SORT(")),RANK.EQ(1,C:C))',
    'SUM(_xlfn._xlws.SORT(_xlfn._xlws.FILTER(A:A,B:B="SORT(")),_xlfn.RANK.EQ(1,C:C))',
  ],
  [
    'LET(sum,SUM(A1,{1,2}),b,sum*2,sum&"b"&b&b!A1&B1&T[b])',
    '_xlfn.LET(_xlpm.sum,SUM(A1,{1,2}),_xlpm.b,_xlpm.sum*2,_xlpm.sum&"b"&_xlpm.b&b!A1&B1&T[b])',
  ],
])("what is younger than the format is marked in %s", (formula, written) => {
  expect(writeFunctionNames(formula)).toBe(written);
  expect(readFunctionNames(written)).toBe(formula);
});

test("formats that a file only names by their number are dates as well, as 2026年3月5日 is", () => {
  const numbers = [14, 20, 31, 33, 57, 72].filter((id) => isDateFormat(id));
  expect(numbers).toEqual([14, 31, 57]);
  // A d outside of quotes stands for the day, as in the second code; inside them it is mere text,
  // as in the fourth. Elapsed hours are no date either.
  const codes = ["aaaa", 'd"."', 'yyyy"年"', '0"d"', "[h]:mm", "General"];
  expect(codes.filter((code) => isDateFormat(164, code))).toEqual(codes.slice(0, 3));
});

test("a part that the file declares but lacks is declared only once when it is added", async () => {
  // The part is taken out of the archive, but the content types and the relationships still name
  // it.
  const { "xl/styles.xml": _, ...parts } = unzipSync(await foreignWorkbook());
  const tree = await parseOfficeWorkbook(zipSync(parts));
  cellOf(tree, "A2").style = { font: { bold: true } };
  const written = await generateOfficeWorkbook(tree);

  const places = ["[Content_Types].xml", "xl/_rels/workbook.xml.rels"];
  const declarations = places.map((path) => partsOf(written)[path]?.match(/styles\.xml"/g));
  expect(declarations).toEqual([['styles.xml"'], ['styles.xml"']]);
  expect((await load(written)).worksheets[0]?.getCell("A2").font.bold).toBe(true);
});

test("column A of an Arabic table stands at the right", async () => {
  // The word stands behind a number, so the direction cannot be told from the first cell alone.
  const worksheets = ["السعر", "Price"].map((name) => ({
    name,
    rows: [{ cells: [{ value: 5 }, { value: name }] }],
  }));
  const written = await generateOfficeWorkbook({ worksheets });
  const parts = partsOf(written);
  expect(parts["xl/worksheets/sheet1.xml"]).toContain('rightToLeft="1"');
  expect(parts["xl/worksheets/sheet2.xml"]).not.toContain("rightToLeft");
  expect(await validationErrors(written, "xlsx")).toEqual([]);
});

test("a deleted sheet leaves neither its texts nor its notes in the file", async () => {
  const original = await foreignWorkbook();
  const tree = await parseOfficeWorkbook(original);
  const written = await generateOfficeWorkbook({ ...tree, worksheets: tree.worksheets.slice(1) });
  const content = (bytes: Uint8Array) => Object.values(partsOf(bytes)).join("");
  for (const text of ["Gone", "A comment"]) {
    // Without this, the absence of the text afterwards would prove nothing.
    expect(content(original)).toContain(text);
    expect(content(written)).not.toContain(text);
  }
  // This way round, each error of the new file must occur in the original, which may have more of
  // them.
  expect(await validationErrors(original, "xlsx")).toEqual(
    expect.arrayContaining(await validationErrors(written, "xlsx")),
  );
});

test("the columns of a new sheet have room for a date in other programs", async () => {
  const workbook = new ExcelJS.Workbook();
  // An empty list of worksheets still yields one sheet, whose default width can then be compared
  // with the ten characters of the date.
  await workbook.xlsx.load(
    (await generateOfficeWorkbook({ worksheets: [] })).buffer as ArrayBuffer,
  );
  expect(workbook.worksheets[0]?.properties.defaultColWidth).toBeGreaterThan("2026-12-31".length);
});

// A blank gets a backslash, except within quotes and before a fraction, where it stays as it is.
test.each([
  ["#,##0.00 €", "#,##0.00\\ €"],
  ['0.0 %;-0.0 "a 0 b"', '0.0\\ %;-0.0\\ "a 0 b"'],
  ["# ?/?", "# ?/?"],
  ["#,##0 [$Ft]", "#,##0\\ [$Ft]"],
])("no program takes the blank in %s for a sign between thousands", async (numFmt, written) => {
  const rows = [{ cells: [{ value: 49.2, style: { numFmt } }] }];
  const file = await generateOfficeWorkbook({ worksheets: [{ name: "A", rows }] });
  const stylesOf = (workbook: Uint8Array) =>
    new TextDecoder().decode(unzipSync(workbook)["xl/styles.xml"]);
  const styles = stylesOf(file);
  expect(styles.replaceAll("&quot;", '"')).toContain(`formatCode="${written}"`);

  // Stands for a file whose blanks have no backslash. Reading and writing it must end in the very
  // same styles.
  const plain = new TextEncoder().encode(styles.replaceAll("\\ ", " "));
  const other = zipSync({ ...unzipSync(file), "xl/styles.xml": plain });
  expect(stylesOf(await generateOfficeWorkbook(await parseOfficeWorkbook(other)))).toBe(styles);
});
