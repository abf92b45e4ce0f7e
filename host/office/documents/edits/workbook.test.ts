/*
 * Tests how edits to a workbook turn into cells, formulas, formats and messages for the model.
 * Most tests build or read a file, parse it into a tree, run changeWorkbook on that and compare
 * the text form, the values or the "replaced" messages; some call withValue on a single cell
 * instead. Rows in a change are counted as in the file that was read, so many expected formulas
 * differ from the written ones by the rows that moved. Several tests set the user's country, which
 * is shared state, and put it back when they finish.
 */
import ExcelJS from "exceljs";
import { expect, onTestFinished, test } from "vitest";
import { signsOf } from "#bridge/shared/office/currency-names.ts";
import { constantOf } from "#bridge/shared/office/formula/cell-values.ts";
import { setUserCountry, userForms } from "#bridge/shared/office/local-forms.ts";
import { withFormulaResults } from "#bridge/shared/office/formula/tree-results.ts";
import { buildXlsxFromToolInput } from "../builders/xlsx.ts";
import { generateOfficeWorkbook, parseOfficeWorkbook } from "../codec/index.ts";
import { officeTreeToText } from "../model/to-markdown.ts";
import { readForeignFile } from "../test-support/office-files.ts";
import { withValue } from "./cell-value.ts";
import { changeWorkbook, type WorkbookChange } from "./workbook.ts";

/**
 * Parses the cost sheet anew for each call, so no test sees the edits of another. As read, its
 * rows are Miete (2), Strom (3), Porto (4), Software (5) and the total Gesamt (6), whose D6 is
 * 19415.8.
 */
async function change(...changes: WorkbookChange[]) {
  const { tree, ...result } = changeWorkbook(
    await parseOfficeWorkbook(await readForeignFile("costs.xlsx")),
    changes,
  );
  // The slice drops the two lines above row 2 and the last three of the text. So lines[0] is row 2
  // of the first sheet, and lines.at(-1) is its last row.
  return { ...result, lines: officeTreeToText(tree).split("\n").slice(2, -3) };
}

test("all changes count rows as in the file that was read, and tell what the rows held", async () => {
  // Wasser is written as row 6, the one after row 5. With two rows deleted and Heizung added above
  // it, it ends as row 5, so "=B6*C6" becomes "=B5*C5". Gas is the second row after 5 and
  // therefore counts as row 7. Its "D6" means Wasser, which gives 20 / 546 = 0.0366.
  const result = await change(
    { delete_row: 3 },
    { delete_row: 4 },
    { after_row: 5, cells: ["Wasser", 12, 45.5, "=B6*C6"] },
    { after_row: 5, cells: ["Gas", 2, 10, "=B7*C7/D6"] },
    { after_row: 2, cells: ["Heizung", 1, "=C2+B5", "=B3*C3"] },
    { cell: "C5", value: 300 },
  );
  // In Heizung, "B5" is Software of the file, now in row 4, so 1450.5 + 3 = 1453.5. The messages
  // quote the deleted and changed rows with the numbers and formulas they had before the edit.
  expect(result).toEqual({
    lines: [
      "A2: Miete | B2: 12 | C2: 1450.5 € | D2: =B2*C2 -> 17406 €",
      "A3: Heizung | B3: 1 | C3: =C2+B4 -> 1453.5 € | D3: =B3*C3 -> 1453.5 €",
      "A4: Software | B4: 3 | C4: 300 € | D4: =B4*C4 -> 900 €",
      "A5: Wasser | B5: 12 | C5: 45.5 € | D5: =B5*C5 -> 546 €",
      "A6: Gas | B6: 2 | C6: 10 € | D6: =B6*C6/D5 -> 0.0366300366300366 €",
      "A7: Gesamt | D7: =SUM(D2:D6) -> 20305.5366300366 €",
    ],
    replaced: [
      'Row 3 of "Kosten 2026" is gone: A3: Strom | B3: 12 | C3: 89.9 € | D3: =B3*C3 -> 1078.8 €',
      'Row 4 of "Kosten 2026" is gone: A4: Porto | B4: 40 | C4: 0.85 € | D4: =B4*C4 -> 34 €',
      'Row 5 of "Kosten 2026" was: A5: Software | B5: 3 | C5: 299 € | D5: =B5*C5 -> 897 €',
    ],
    movesPlaces: true,
  });
});

// Three rows go below row 2 and become rows 3 to 5 in the order given. "=SUM(B4:B5)" in the first
// reads the two that follow it, 100 + 300 = 400, and Koch's share is 100 / 400 = 0.25.
test("formulas of new rows read those below them, and shares are of the total that was read", async () => {
  const { lines } = await change(
    { after_row: 2, cells: ["Personal", "=SUM(B4:B5)"] },
    { after_row: 2, cells: ["Koch", 100, 1, null, "=B4/B$3"] },
    { after_row: 2, cells: ["Kellner", 300, 1, null, "=B5/B$3"] },
    { after_row: 5, cells: ["Gas", 2, 10, null, "=D6/D$6"] },
  );
  // The row Gas is written with "=D6/D$6", where one number has two meanings. The plain D6 is the
  // new row itself, which ends as row 9, while D$6 with its dollar sign is the total of the file,
  // which ends as row 10.
  expect(lines).toEqual(
    expect.arrayContaining([
      expect.stringContaining("A3: Personal | B3: =SUM(B4:B5) -> 400"),
      expect.stringMatching(/^A4: Koch .*=B4\/B\$3 -> 0\.25/),
      expect.stringMatching(/^A9: Gas .*=D9\/D\$10 ->/),
      expect.stringContaining("A10: Gesamt"),
    ]),
  );
});

// Two rows after the last one, 6, become rows 7 and 8, and C2 can name them in the same edit: 100
// * 1.5 + 0.2 = 150.2.
test("a cell reads the row that is added below the last one in the same edit", async () => {
  const { lines } = await change(
    { after_row: 6, cells: ["Kurs", 1.5] },
    { after_row: 6, cells: ["Steuer", 0.2] },
    { cell: "C2", value: "=100*B7+B8" },
  );
  expect(lines[0]).toContain("C2: =100*B7+B8 -> 150.2");
});

test("a column that is added beside a list looks like the others, and its taxes are amounts", async () => {
  const rows = [
    ["Kunde", "Netto"],
    ["Brandt", 1250.5],
    ["Weber", 980],
  ];
  const bytes = await generateOfficeWorkbook(
    buildXlsxFromToolInput({ sheets: [{ name: "Bill", headers: rows[0], rows: rows.slice(1) }] }),
  );
  // Column C touches the list and should take over its looks. E2 has the empty column D between
  // itself and the list, so it is the counterexample.
  const changes = [
    { cell: "C1", value: "USt" },
    { cell: "C2", value: "=ROUND(B2*19/119,2)" },
    { cell: "C3", value: "=ROUND(B3/B2,2)" },
    { cell: "E2", value: "bezahlt" },
  ];
  const { tree } = changeWorkbook(await parseOfficeWorkbook(bytes), changes);
  const workbook = new ExcelJS.Workbook();
  await workbook.xlsx.load((await generateOfficeWorkbook(tree)).buffer as ArrayBuffer);
  const sheet = workbook.getWorksheet("Bill")!;
  for (const row of [1, 2, 3]) {
    // Compares font, fill and border of column C with column B in the header and in both rows
    // below, after the tree was written to bytes and read by another library.
    const [model, added] = ["B", "C"].map((column) => sheet.getCell(`${column}${row}`));
    expect([added?.font, added?.fill, added?.border]).toEqual([
      model?.font,
      model?.fill,
      model?.border,
    ]);
  }
  // C2 is a tax on an amount and gets the format of amounts. C3 divides one amount by another, so
  // its result is a ratio, and it gets no number format.
  expect(["C2", "C3"].map((cell) => sheet.getCell(cell).numFmt)).toEqual(["#,##0.00", undefined]);
  expect(sheet.getCell("E2").border).toBeUndefined();
});

// The new row gives three cells, and its D2 is filled in with the formula that the rows below
// have: 2 * 10 = 20. It stands above the first row of the old range, yet the total takes it in:
// 19415.8 + 20 = 19435.8.
test("a first row below the header goes on with the formulas below it, and is summed up", async () => {
  const { lines } = await change({ after_row: 1, cells: ["Gas", 2, 10] });
  expect(lines[0]).toBe("A2: Gas | B2: 2 | C2: 10 € | D2: =B2*C2 -> 20 €");
  expect(lines.at(-1)).toBe("A7: Gesamt | D7: =SUM(D2:D6) -> 19435.8 €");
});

test.each([
  [
    ["Item", 2025],
    ["Tea", 100.5],
    ["Gas", 10],
  ],
  [
    ["Task", "Who"],
    ["Tea", "Ann"],
    ["Gas", "Bo"],
  ],
])("below the header %j, a first row looks like the others", async (headers, row, cells) => {
  const built = buildXlsxFromToolInput({ sheets: [{ headers, rows: [row] }] });
  const file = await parseOfficeWorkbook(await generateOfficeWorkbook(built));
  const { tree } = changeWorkbook(file, [{ after_row: 1, cells }]);
  // Leaves out the header and compares the style of the second column in the new row with that of
  // the old row, now below it. The two cases have a number and a text in the header, which the new
  // row must not take its looks from.
  const [, first, second] = tree.worksheets[0]!.rows.map((each) => each.cells[1]!.style);
  expect(first).toEqual(second);
});

// A subtotal repeats what the rows above it hold, so the total keeps D2:D5 and stays 19415.8. A
// discount is an amount of its own: -9707.9 is taken in through D2:D6, which leaves 9707.9.
test.each([
  ["Zwischensumme", "=SUM(D2:D5)", "A7: Gesamt | D7: =SUM(D2:D5) -> 19415.8 €"],
  ["Rabatt", "=-SUM(D2:D5)*0.5", "A7: Gesamt | D7: =SUM(D2:D6) -> 9707.9 €"],
])("in the total, %s (%s) counts as it has to", async (name, formula, total) => {
  const { lines } = await change({ after_row: 5, cells: [name, null, null, formula] });
  expect(lines.at(-1)).toBe(total);
});

// The format widens as far as the new rate needs: 17.75% gets two decimals and 0.175 gets one. One
// third has no last decimal, so the old format stays. An amount in dollars replaces the percent
// format. The doubled percent sign in the title prints a single one.
test.each([
  ["17.75%", "0.00%"],
  [0.175, "0.0%"],
  [1 / 3, "0%"],
  ["$25.00", "$#,##0.00"],
])("a tax of 18%% that becomes %j has the format %s", (rate, numberFormat) => {
  const cell = { text: "18%", style: { numberFormat: "0%" } };
  const sheet = { id: "1", name: "Taxes", grid: [[cell]] };
  expect(withValue(cell, rate, sheet, 0).style).toEqual({ numberFormat });
});

// The null in column D gets no formula here, because the row above is the total and no entry; the
// expected line therefore ends with C7. The date is shown as a date, although the column holds
// prices in euros above it.
test("what stands below a total does not go on with its formula, and a date there is one", async () => {
  const { lines } = await change({
    after_row: 6,
    cells: ["Zahlbar bis", null, "2026-12-05", null],
  });
  expect(lines.at(-1)).toBe("A7: Zahlbar bis | C7: 2026-12-05");
});

// One text in C3 breaks D3, which multiplies it, and through that the total in D6. Both are told
// before the message on the changed row itself.
test("the model is told which formulas have lost their results", async () => {
  const { replaced } = await change({ cell: "C3", value: "n/a" });
  expect(replaced).toEqual([
    'D3 of "Kosten 2026" has lost its result: =B3*C3 -> #VALUE!',
    'D6 of "Kosten 2026" has lost its result: =SUM(D2:D5) -> #VALUE!',
    expect.stringMatching(/^Row 3 of "Kosten 2026" was: A3: Strom/),
  ]);
});

// These four values are texts made of digits. The message counts two of them and names "125400" as
// the first, so being made of digits alone does not make a text an amount.
test("the model is told which amounts are texts, which its total leaves out", async () => {
  const rows = ["2025", "125400", "98500", "0012"].map((value, row) => ({
    rowNumber: row + 1,
    cells: [{ reference: `A${row + 1}`, value }],
  }));
  const tree = { worksheets: [{ name: "Export", rows }] };
  const { replaced } = changeWorkbook(tree, [{ after_row: 4, cells: ["=SUM(A1:A4)"] }]);
  expect(replaced).toEqual([
    'A5 of "Export" leaves out 2 texts such as "125400". Write these amounts as numbers.',
  ]);
  // Here a text of digits, "4711", already stands in the range of the total. Once A3 becomes "4",
  // the message counts that one alone and says nothing of the older text.
  const form = ["Bill", "4711", null].map((value) => ({ cells: [{ value }] }));
  const total = { cells: [{ formula: "SUM(A2:A3)", value: 0 }] };
  const bill = { worksheets: [{ name: "Bill", rows: [...form, total] }] };
  const edited = await parseOfficeWorkbook(await generateOfficeWorkbook(bill));
  expect(changeWorkbook(edited, [{ cell: "A3", value: "4" }]).replaced[0]).toContain(
    'A4 of "Bill" leaves out 1 texts such as "4".',
  );
});

// The closing bracket is left out on purpose. The edit goes through, and the cell holds the
// formula as plain text, which the message has to say.
test("the model is told which of its formulas has a mistake", async () => {
  const { replaced } = await change({ cell: "D3", value: "=SUM(B3:C3" });
  expect(replaced[0]).toBe(
    'D3 of "Kosten 2026" is a text now, since this formula has a mistake: =SUM(B3:C3',
  );
});

// Each row gives an unclear price and the two clear spellings that the error must offer: first the
// one for 1215, then the one for 1.215.
test.each([
  ["€1,215", "€1215,00", "€1,2150"],
  ["1.215 €", "1215,00 €", "1,2150 €"],
  ["1,215", "1215,00", "1,2150"],
])("a model that writes %s has to say which of two figures it means", async (price, ...clear) => {
  const { locale } = userForms;
  // The country is kept outside the test, so it is put back through the hook, which also runs when
  // an expectation fails. Otherwise later tests would read numbers in the German way.
  onTestFinished(() => setUserCountry(locale));
  setUserCountry("de-DE");
  // The column already holds 0.685, a price with three decimals, beside 18.4.
  const rows = ["Preis", 0.685, 18.4].map((value) => ({ cells: [{ value }] }));
  const file = await generateOfficeWorkbook({ worksheets: [{ name: "Malz", rows }] });
  const tree = await parseOfficeWorkbook(file);
  const write = (value: string) =>
    officeTreeToText(changeWorkbook(tree, [{ cell: "A3", value }]).tree);
  // The offered spellings must themselves be accepted, which the next lines check by writing them
  // back. "1.250 €" is not questioned and counts as 1250, although "1.215 €" has the same shape
  // and is refused.
  expect(() => write(price)).toThrow(`Write "${clear.join('" or "')}".`);
  expect(write(clear[0])).toMatch(/A3: 1215( €)?$/);
  expect(write("1.250 €")).toMatch(/A3: 1250 €$/);
  expect(write(clear[1])).toMatch(/A3: 1\.215( €)?$/);
});

test("in Suriname, amounts with SRD are told apart from those with $, which may be American", async () => {
  const { locale } = userForms;
  onTestFinished(() => setUserCountry(locale));
  // With this country set, the texts of the old file are read with a comma for decimals, so "SRD
  // 1.250,50" is 1250.5.
  setUserCountry("nl-SR");
  const rows = [["SRD 1.250,50"], ["$ 40,00"], ["US$ 30,00"]];
  const old = buildXlsxFromToolInput({ sheets: [{ headers: ["Bedrag"], rows }] });
  const file = await parseOfficeWorkbook(await generateOfficeWorkbook(old));
  const { tree } = changeWorkbook(file, [{ cell: "A2", value: "99.5 SRD" }]);
  // The three signs stay distinct in the text for the model: SRD, the bare $ and US$. The new
  // value "99.5 SRD" is written with a point and is still read as 99.5, not as 995.
  expect(officeTreeToText(file)).toContain("A2: 1250.5 SRD\nA3: 40 $\nA4: 30 US$");
  expect(officeTreeToText(tree)).toContain("A2: 99.5 SRD");
});

test("a sheet is found, and named in formulas, whatever the form of its letters", async () => {
  // Unicode normalization splits this Bengali letter into a base letter and a dot, and does not
  // put them together again. The two strings look the same but differ in their code points.
  const [one, two] = ["\u09df", "\u09df".normalize()];
  const sheet = (name: string, ...texts: (string | number)[]) => ({
    name,
    rows: [{ cells: texts.map((value) => ({ value })) }],
  });
  const worksheets = [sheet("A", 1), sheet(`ব্য${one}`, 20, `আ${one}`)];
  const tree = await parseOfficeWorkbook(await generateOfficeWorkbook({ worksheets }));
  // The changes use the split form throughout, and the file has the single letter. The sheet must
  // be found all the same.
  const changed = changeWorkbook(tree, [
    { cell: "A1", value: `='ব্য${two}'!A1*2` },
    { sheet: `ব্য${two}`, after_row: 1, cells: [5, `আ${two}`] },
  ]);
  // Both the sheet name in the formula and the text of the new cell are expected in the form that
  // the file uses. The result 40 is 20 * 2 and shows that the reference was resolved.
  expect(officeTreeToText(changed.tree)).toContain(`'ব্য${one}'!A1*2 -> 40`);
  expect(officeTreeToText(changed.tree)).toContain(`B2: আ${one}`);
});

test("old Romanian letters are kept in what is added, and can be corrected", async () => {
  // The file has the letters with a cedilla, and the changes below have those with a comma. They
  // look nearly alike but are different characters.
  const worksheets = [{ name: "Plăţi", rows: [{ cells: [{ value: "Braşov" }, { value: 5 }] }] }];
  const tree = await parseOfficeWorkbook(await generateOfficeWorkbook({ worksheets }));
  const changed = changeWorkbook(tree, [
    { sheet: "Plăți", cell: "C1", value: '=SUMIF(A1:A1,"Brașov",B1:B1)' },
    { cell: "A2", value: "Iași" },
  ]);
  // The sum is 5 only if the criterion matches the cell, so the letters in the formula must have
  // been brought to the form of the file. The new text "Iași" is stored with the cedilla as well.
  expect(officeTreeToText(changed.tree)).toContain("-> 5\nA2: Iaşi");
  // Here the new text differs from the old one in nothing but the form of a letter. Adapting it to
  // the file would turn it back into what the cell held, so it has to stay as written.
  const corrected = changeWorkbook(tree, [{ cell: "A1", value: "Brașov" }]);
  expect(officeTreeToText(corrected.tree)).toContain("A1: Brașov");
});

test("a new formula has the letters of a file whose accents are characters of their own", async () => {
  const split = (text: string) => text.normalize("NFD");
  // The last was typed by somebody else.
  const names = [split("Mường Hoa"), split("Hồ Tây"), "Sa Pả"];
  // Two names have split accents and one has composed ones, so the file is mixed.
  const rows = names.map((value) => ({ cells: [{ value }, { value: 5 }] }));
  const worksheets = [{ name: split("Công nợ"), rows }];
  const tree = await parseOfficeWorkbook(await generateOfficeWorkbook({ worksheets }));
  // The formula is written with composed letters for the sheet and for the criterion. Its result
  // is 5, the amount of one row, only if both have been matched to the split letters of the file.
  const value = `=SUMIF('Công nợ'!A1:A3,"Mường Hoa",'Công nợ'!B1:B3)`;
  const changed = changeWorkbook(tree, [{ cell: "C1", value }]);
  expect(officeTreeToText(changed.tree)).toContain("-> 5\n");
});

// The four cases are a total that would include its own cell, a value that the cell already has, a
// row beyond the end and a sheet name that is just the beginning of the real one. The last is not
// guessed but answered with the names that exist.
test.each([
  [{ cell: "D6", value: "=SUM(D2:D6)" }, /D6 of "Kosten 2026", .* would read itself/],
  [{ cell: "C2", value: 1450.5 }, /Nothing was changed/],
  [{ delete_row: 900 }, /no row 900/],
  [{ sheet: "Kosten", cell: "A1", value: 1 }, /Those of the file: "Kosten 2026", "Hinweise"/],
])("the change %j is refused", async (refused, message) => {
  await expect(change(refused)).rejects.toThrow(message);
});

// In the first edit, "after row 6" may be meant as "after the new row", counted on from the one
// added after 5, although row 6 of the file is the total. That is refused, even when a change to
// another sheet stands between the two.
test("rows that are counted on from the first new one are refused, and added below the last one", async () => {
  const after = (row: number) => ({ after_row: row, cells: ["Gas", 2, 10] });
  await expect(change(after(5), after(6))).rejects.toThrow("the same after_row");
  const elsewhere = { ...after(1), sheet: "Hinweise" };
  await expect(change(after(5), elsewhere, after(6))).rejects.toThrow("the same after_row");
  // The other way round nothing can be counted on, since a row after 6 does not move row 5. Below
  // the last row, 7 and 8 can mean nothing but the rows just added, so they are accepted.
  await expect(change(after(6), after(5))).resolves.toBeDefined();
  const { lines } = await change(after(6), after(7), after(8));
  // The first seven characters are enough to show the place and the name, as in "A7: Gas".
  expect(lines.slice(-3).map((line) => line.slice(0, 7))).toEqual([
    "A7: Gas",
    "A8: Gas",
    "A9: Gas",
  ]);
});

test("a price in another currency shows it, and one converted to it does not show the old one", async () => {
  const headers = ["Item", "Price"];
  const old = buildXlsxFromToolInput({ sheets: [{ headers, rows: [["Bread", "2 лв."]] }] });
  const file = await generateOfficeWorkbook(old);
  // The rows are all added after row 2 and keep the order in which they are given.
  const { tree } = changeWorkbook(await parseOfficeWorkbook(file), [
    { cell: "C1", value: "Price, €" },
    { cell: "C2", value: "=B2/2" },
    { after_row: 2, cells: ["Rolls", 3, 1.5] },
    { after_row: 2, cells: ["Cake", "4 €", ""] },
    { after_row: 2, cells: ["All in dollars", "=SUM(B2:B3)/2", ""] },
  ]);
  // Rolls takes on the лв. of its column, while "4 €" keeps the sign it came with. The formulas
  // that divide by 2 convert to something else, so their results, 1 and (2 + 3) / 2 = 2.5, are
  // shown without the old sign.
  expect(officeTreeToText(tree).split("\n").slice(2)).toEqual([
    "A2: Bread | B2: 2 лв. | C2: =B2/2 -> 1",
    "A3: Rolls | B3: 3 лв. | C3: 1.5",
    "A4: Cake | B4: 4 €",
    "A5: All in dollars | B5: =SUM(B2:B3)/2 -> 2.5",
  ]);
});

// The row above the new one is in pounds, but the new row names EUR. Its price therefore follows
// the older EUR row, and so does the amount, 4 * 11.5 = 46 €. The duty is in dram in both old rows
// and stays so.
test("the amounts of a new row are in the currency that it names, like others in the column", async () => {
  const headers = ["Currency", "Bottles", "Price", "Amount", "Duty"];
  const rows = [
    ["EUR", 2, "11.40 €", "=B2*C2", "900 ֏"],
    ["GBP", 3, "£9.75", "=B3*C3", "800 ֏"],
  ];
  const old = buildXlsxFromToolInput({ sheets: [{ headers, rows }] });
  const { tree } = changeWorkbook(await parseOfficeWorkbook(await generateOfficeWorkbook(old)), [
    { after_row: 3, cells: ["EUR", 4, 11.5, null, 700] },
  ]);
  expect(officeTreeToText(tree).split("\n").slice(3)).toEqual([
    "A3: GBP | B3: 3 | C3: 9.75 £ | D3: =B3*C3 -> 29.25 £ | E3: 800 ֏",
    "A4: EUR | B4: 4 | C4: 11.5 € | D4: =B4*C4 -> 46 € | E4: 700 ֏",
  ]);
});

test("an invoice whose prices are put into another currency has its total in that as well", async () => {
  const headers = ["Item", "Bottles", "Price", "Amount"];
  const rows = [
    ["A", 2, "900 ֏", "=B2*C2"],
    ["B", 3, "800 ֏", "=B3*C3"],
    ["Total", null, null, "=SUM(D2:D3)"],
  ];
  const old = buildXlsxFromToolInput({ sheets: [{ headers, rows }] });
  const file = await generateOfficeWorkbook(old);
  // Parses the same bytes again for each call, so the edits do not add up. Each item line and the
  // total have one formula, and the part behind its arrow is the result with its currency.
  const totalAfter = async (...changes: WorkbookChange[]) =>
    officeTreeToText(changeWorkbook(await parseOfficeWorkbook(file), changes).tree)
      .split("\n")
      .slice(2)
      .map((line) => line.split("-> ")[1]);
  const [first, second] = ["C2", "C3"].map((cell) => ({ cell, value: "11.50 €" }));
  // With one price in euros, the total adds 23 € and 2400 ֏. A sum of two currencies has none of
  // its own, so 2423 stands without a sign.
  expect(await totalAfter(first!)).toEqual(["23 €", "2400 ֏", "2423"]);
  // The two prices are given in reverse order, and the total still ends up in euros: 23 + 34.5 =
  // 57.5.
  expect(await totalAfter(second!, first!)).toEqual(["23 €", "34.5 €", "57.5 €"]);
  // The number stays 900 and just the currency changes, which must count as a change too.
  const rename = { cell: "C2", value: "900 €" };
  expect(await totalAfter(rename)).toEqual(["1800 €", "2400 ֏", "4200"]);
  const added = { after_row: 3, cells: ["C", 2, "11.50 €", null] };
  // The null at the end of the new row asks for the formula of the column: 2 * 11.5 = 23 €. The
  // total again mixes two currencies: 1800 + 2400 + 23 = 4223.
  expect(await totalAfter(added)).toEqual(["1800 ֏", "2400 ֏", "23 €", "4223"]);
});

// The tax stands in column E behind the empty column D. Whether the new row spells out the nulls
// or stops after the net amount, E4 must get the formula: 200 * 0.21 = 42.
test.each([
  ["with nulls up to the tax", ["Bill", null, 200, null, null]],
  ["without the tax", ["Bill", null, 200]],
])("a new row %s goes on with the formulas behind an empty column", async (_, cells) => {
  const workbook = new ExcelJS.Workbook();
  const rows = [2, 3].map((row) => ["Bill", null, 100, null, { formula: `C${row}*0.21` }]);
  workbook.addWorksheet("Bills").addRows([["Name", null, "Net", null, "Tax"], ...rows]);
  const file = Buffer.from(await workbook.xlsx.writeBuffer());
  const { tree } = changeWorkbook(await parseOfficeWorkbook(file), [{ after_row: 3, cells }]);
  expect(officeTreeToText(tree)).toContain("E4: =C4*0.21 -> 42");
});

// A pound sign is added to the format because it says something new. A dollar sign among plain
// prices does not, so the format stays as it was. In both cases the sign is taken off the number.
test.each([
  ["£3.95", "£#,##0.00"],
  ["$3.95", "#,##0.00"],
])("among plain prices of an American, %s has the format %s", (price, format) => {
  const cell = { text: "1", style: { numberFormat: "#,##0.00" } };
  const written = withValue(cell, price, { id: "1", name: "A", grid: [[cell]] }, 0);
  expect([written.text, written.style?.numberFormat]).toEqual(["3.95", format]);
});

test("60.000 KMF are never 60", async () => {
  const { locale } = userForms;
  onTestFinished(() => setUserCountry(locale));
  const input = { headers: ["Item", "Price"], rows: [["Ice", "46 500 KMF"]] };
  const file = await generateOfficeWorkbook(buildXlsxFromToolInput({ sheets: [input] }));
  const tree = await parseOfficeWorkbook(file);
  // This is a function so that the same change can run under whichever country is set just before
  // it is called. The file itself was built and parsed before any country was set here.
  const write = () => changeWorkbook(tree, [{ cell: "B2", value: "60.000 KMF" }]).tree;
  setUserCountry("de-DE");
  // In German a point groups thousands, so the amount is clear. For the second country the same
  // text is refused with two spellings to choose from, rather than being read as 60.
  expect(write().worksheets[0]!.rows[1]!.cells[1]!.value).toBe(60_000);
  setUserCountry("fr-KM");
  expect(write).toThrow('Write "60000,00 KMF" or "60,0000 KMF"');
});

test("in every country, a model writes an amount as it has read others in that cell", () => {
  const { locale } = userForms;
  onTestFinished(() => setUserCountry(locale));
  // Deviations are collected instead of asserted one by one, so a failure lists each country,
  // format and value that went wrong.
  const others: unknown[] = [];
  for (const country of "AL AM BT CH CU DE FR IN IQ JP MU NA PA QA SN SR SZ US VN".split(" ")) {
    // Completes a bare country to its likely language and script, for example "und-DE" to
    // "de-Latn-DE".
    setUserCountry(new Intl.Locale(`und-${country}`).maximize().baseName);
    for (const numberFormat of [
      userForms.currencyFormat,
      "$#,##0.00",
      '"Nu."#,##0.00',
      '"N$"0.00',
    ]) {
      // The sign is read from the format itself, so a value is written with the same sign that the
      // cell shows.
      const [sign = ""] = signsOf(numberFormat);
      const cell = { text: "5", style: { numberFormat } };
      const sheet = { id: "1", name: "A", grid: [[{ text: "Price" }], [cell]] };
      // The amount is given with the sign behind it, with the sign before it and as a bare number.
      // Each must come out as 1250.5 and leave the format alone, also in countries where a point
      // is no decimal sign.
      for (const value of [`1250.5 ${sign}`, `${sign}1250.50`, 1250.5]) {
        const written = withValue(cell, value, sheet, 0);
        if (constantOf(written) !== 1250.5 || written.style?.numberFormat !== numberFormat)
          others.push([country, numberFormat, value, written]);
      }
    }
  }
  expect(others).toEqual([]);
});

test("a model hears which cells are struck out, and a new row below them is not", async () => {
  // This tree is given directly in the raw form, where a cell's style is an index: 1 leads to the
  // second entry of cellXfs and from there to the struck-out font.
  const tree = {
    fonts: [{}, { strike: true }],
    fills: [],
    numFmts: [],
    cellXfs: [0, 1].map((fontId) => ({ fontId, fillId: 0, numFmtId: 0 })),
    worksheets: [{ name: "A", rows: [{ cells: [{ value: "Open" }, { value: 2, style: 1 }] }] }],
  };
  expect(officeTreeToText(tree)).toMatch(/A1: Open \| B1: ~~2~~$/);

  // This file goes through the generator instead, with styles written out as objects. A new row
  // normally takes its looks from the row above, but being struck out says something about the old
  // values and must not be carried over.
  const cells = [2, 3].map((value) => ({ value, style: { font: { strike: true } } }));
  const file = await generateOfficeWorkbook({ worksheets: [{ name: "A", rows: [{ cells }] }] });
  const changed = changeWorkbook(await parseOfficeWorkbook(file), [
    { after_row: 1, cells: [4, 5] },
  ]);
  const written = await parseOfficeWorkbook(await generateOfficeWorkbook(changed.tree));
  expect(officeTreeToText(written)).toMatch(/A1: ~~2~~ \| B1: ~~3~~\nA2: 4 \| B2: 5$/);
});

test("what a file has calculated on an earlier day is read as programs show it today", async () => {
  // The stored results are out of date on purpose. The first two depend on today's date and are
  // calculated again to 0 and "in time". The third is wrong as well, but depends on no date, so
  // its stored 7 must stay.
  const cells = [
    { value: 1, formula: "TODAY()-TODAY()" },
    { value: "late", formula: 'IF(A1>0,"late","in time")' },
    { value: 7, formula: "1+1" },
  ];
  const tree = { worksheets: [{ name: "A", rows: [{ cells }] }] };
  expect(officeTreeToText(withFormulaResults(tree))).toMatch(/-> 0 \| .+ -> in time \| .+ -> 7$/);
});

test("a model hears which cells nobody can read", async () => {
  const font = { color: "FFFFFF" };
  // White on dark blue can be read. White without a fill, a format with empty sections and a dark
  // fill under a font of no stated colour cannot, and these three get the mark.
  const cells = [
    { value: "Total", style: { font, fill: { color: "1F3864" } } },
    { value: "Cost 40", style: { font } },
    { value: "Margin 9", style: { numFmt: ";;;" } },
    { value: "Ann", style: { fill: { color: "000000" } } },
  ];
  const file = await generateOfficeWorkbook({ worksheets: [{ name: "A", rows: [{ cells }] }] });
  expect(officeTreeToText(await parseOfficeWorkbook(file))).toMatch(
    /A1: Total \| B1: Cost 40 \(hidden\) \| C1: Margin 9 \(hidden\) \| D1: Ann \(hidden\)$/,
  );
  const foreign = new ExcelJS.Workbook();
  const sheet = foreign.addWorksheet("A");
  const columns = [{ name: "Task" }];
  sheet.addTable({ name: "T", ref: "A1", columns, rows: [["Bake"]] });
  sheet.getCell("B1").value = "late";
  sheet.getCell("C1").value = "Cost 40";
  // White letters on the whole row would hide all three cells. A1 lies in the header of a table
  // and B1 under a conditional rule, so neither is marked as hidden; C1 has nothing of that kind.
  sheet.getRow(1).font = { color: { argb: "FFFFFFFF" } };
  const style = { fill: { type: "pattern" as const, pattern: "solid" as const } };
  const rule = { type: "expression" as const, formulae: ["A2>0"], priority: 1, style };
  sheet.addConditionalFormatting({ ref: "B1:B9", rules: [rule] });
  // Tables and rules have colours of their own.
  expect(
    officeTreeToText(await parseOfficeWorkbook(new Uint8Array(await foreign.xlsx.writeBuffer()))),
  ).toContain("A1: Task | B1: late | C1: Cost 40 (hidden)");
});

// The model may copy a cell the way it was shown, with the displayed form in brackets, the strike
// marks or the note on being hidden. These are taken off again. "8 (2 free)" does not fit what the
// format would show for 8, so it is a text of its own and stays whole.
test.each([
  ["0.3 (30.0%)", "0.0%", 0.3],
  ["8 (8 boxes)", '0 "boxes"', 8],
  ["8 (2 free)", '0 "boxes"', "8 (2 free)"],
  ["~~50~~", "0", 50],
  ["Ann (hidden)", undefined, "Ann"],
])("%j, as a model reads a cell, is written as its value", (text, numberFormat, value) => {
  const cell = { text: "1", style: { numberFormat } };
  const sheet = { id: "1", name: "A", grid: [[cell]] };
  expect(withValue(cell, text, sheet, 0).loaded?.record?.value).toBe(value);
});

test("a model reads rates, thousands and units also as the user sees them", () => {
  // Each format is one way in which the display can differ from the value. The comma at the end
  // divides by a thousand, the third section is the one for zero, and the escaped percent sign is
  // a plain character, so 19 is not multiplied by 100.
  const cells = [
    { value: 0.9, style: { numFmt: "0.0%" } },
    { value: 1_250_000, style: { numFmt: "#,##0," } },
    { value: 1_250_000, style: { numFmt: "#,##0" } },
    { value: 10, style: { numFmt: '0" boxes"' } },
    { value: 0, style: { numFmt: '"yes";;"no"' } },
    { value: 4.5, style: { numFmt: '0.00 "€"' } },
    { value: 1067, style: { numFmt: "00000" } },
    { value: 19, style: { numFmt: "0\\%" } },
    { value: 40, style: { numFmt: ";;;" } },
    { value: -7.5, style: { numFmt: '_-* #,##0.00_-;[Red](#,##0.00);_-* "-"??_-;_-@_-' } },
  ];
  // A bracket is added where the display says more than the number does. Mere grouping as in C1, a
  // currency that is shown anyway as in F1, and the accounting format in J1 add none.
  expect(officeTreeToText({ worksheets: [{ name: "A", rows: [{ cells }] }] })).toMatch(
    /A1: 0.9 \(90.0%\) \| B1: 1250000 \(1,250\) \| C1: 1250000 \| D1: 10 \(10 boxes\) \| E1: 0 \(no\) \| F1: 4.5 € \| G1: 1067 \(01067\) \| H1: 19 \(19%\) \| I1: 40 \(hidden\) \| J1: -7.5$/,
  );
});

test("a value that a model writes as the cells around it are shown is a number", async () => {
  const formats = ["00000", '0" boxes"'];
  const cells = [1067, 10].map((value, at) => ({ value, style: { numFmt: formats[at] } }));
  const file = await generateOfficeWorkbook({ worksheets: [{ name: "A", rows: [{ cells }] }] });
  // Both values are texts, but each matches the format of the cell above. They become 1099 and 12
  // and can be calculated with, while the zeros and the unit come from the format.
  const { tree } = changeWorkbook(await parseOfficeWorkbook(file), [
    { after_row: 1, cells: ["01099", "12 boxes"] },
  ]);
  expect(officeTreeToText(tree)).toMatch(/A2: 1099 \(01099\) \| B2: 12 \(12 boxes\)$/);
});

test("a table takes in a row that is written right below it, and new formulas know its columns", async () => {
  const workbook = new ExcelJS.Workbook();
  const columns = [{ name: "Branch" }, { name: "Cost" }];
  const rows = [["Centro", 900]];
  workbook
    .addWorksheet("Data")
    .addTable({ name: "Costs", ref: "A1", headerRow: true, columns, rows });
  workbook.addWorksheet("Sum").getCell("A1").value = { formula: "SUM(Costs[Cost])", result: 900 };
  const original = await parseOfficeWorkbook(new Uint8Array(await workbook.xlsx.writeBuffer()));
  // The table covers A1:B2. Writing A3 and B3 right below it extends it to row 3, and the formulas
  // on the other sheet count that in the same edit.
  const { tree, replaced } = changeWorkbook(original, [
    { cell: "A3", value: "Satélite" },
    { cell: "B3", value: 50 },
    { cell: "C1", value: "Paid" },
    { sheet: "Sum", cell: "A2", value: "=MIN(Costs[Cost])" },
    { sheet: "Sum", cell: "A3", value: "=COUNTA(Costs[Paid])" },
  ]);
  // A header typed in C1 beside the table does not make a new column of it. The formula that asks
  // for "Paid" is therefore reported together with the reason.
  expect(replaced[0]).toMatch(/^A3 .* The table Costs has no column "Paid": /);
  const written = await parseOfficeWorkbook(await generateOfficeWorkbook(tree));
  expect(written.names?.tables[0]?.ref).toBe("A1:B3");
  const sums = written.worksheets[1]?.rows.map(({ cells }) => cells[0]?.value);
  // 900 + 50 = 950 for the sum that was there, and 50 for the new minimum.
  expect(sums?.slice(0, 2)).toEqual([950, 50]);

  // Here the rows are added with after_row. The second is a total over the table's column, so it
  // may not become part of the table, or it would read itself. Both sums must be 950.
  const newRows = [
    ["Satélite", 50],
    ["Todo", "=SUM(Costs[Cost])"],
  ];
  const added = newRows.map((cells) => ({ after_row: 2, cells }));
  const [data, sum] = changeWorkbook(original, added).tree.worksheets;
  expect([data?.rows[3]?.cells[1]?.value, sum?.rows[0]?.cells[0]?.value]).toEqual([950, 950]);
});

// Each case gives the formulas of column C, the row to add after, the cell whose formula must now
// lead through the new row, and that formula. In the last case the balance runs upwards, so C2
// reads the row below it.
test.each([
  ["the balance of a cash book", ["B1", "C1+B2", "C2+B3", "C3+B4"], 2, "C4", "C3+B4"],
  ["its last one", ["B1", "C1+B2", "C2+B3"], 2, "C4", "C3+B4"],
  ["its second one", ["B1", "C1+B2", "C2+B3"], 1, "C3", "C2+B3"],
  ["one with the newest on top", ["C2+B1", "C3+B2", "C4+B3", "B4"], 2, "C2", "C3+B2"],
])(
  "%s goes on through a new row, but not through a heading",
  async (_, formulas, after_row, at, joined) => {
    const workbook = new ExcelJS.Workbook();
    // The formulas are written without results, since the test compares their text alone.
    workbook.addWorksheet("Cash").addRows(formulas.map((formula) => ["", 1, { formula }]));
    const original = await parseOfficeWorkbook(new Uint8Array(await workbook.xlsx.writeBuffer()));
    const formulasWith = (cells: string[] | [string, number]) => {
      const { tree, replaced } = changeWorkbook(original, [{ after_row, cells }]);
      expect(replaced).toEqual([]);
      return tree.worksheets[0]!.rows.map((row) => row.cells.at(-1)?.formula);
    };
    // After row 2 the new row is row 3. The old "C2+B3" moves to row 4 and has to become "C3+B4",
    // so that the new balance is part of the chain.
    expect(formulasWith(["new", 5])[Number(at.slice(1)) - 1]).toBe(joined);
    // A row with just a month's name has no balance. No formula may read its cell in column C, so
    // the chain has to step over it, whether the empty cells are spelled out or left off.
    for (const cells of [["February", "", ""], ["February"]])
      expect(JSON.stringify(formulasWith(cells))).not.toContain(`C${after_row + 1}`);
  },
);

test.each([
  ["the second entry", 2],
  ["the last entry", 4],
])("balances go on through %s of a cash book", async (_, after_row) => {
  const workbook = new ExcelJS.Workbook();
  const sheet = workbook.addWorksheet("Cash");
  // The balances run through column D and take off a fee below the list, at C$6. One new row moves
  // the fee to C$7 in each formula, and the absolute reference must follow it.
  const rows = ["B2-C$6", "D2+B3-C$6", "D3+B4-C$6"].map((formula) => ["", 9, 0, { formula }]);
  sheet.addRows([["Text", "In", "Out", "Balance"], ...rows, [], ["Fee", null, 2]]);
  const original = await parseOfficeWorkbook(new Uint8Array(await workbook.xlsx.writeBuffer()));
  const { tree, replaced } = changeWorkbook(original, [{ after_row, cells: ["new", 5] }]);
  const balances = tree.worksheets[0]!.rows.slice(1, 5).map(({ cells }) => cells.at(-1)?.formula);
  // The same four formulas are expected for both places: an entry in the middle links the two
  // parts of the chain, and one at the end goes on with it.
  expect(balances).toEqual(["B2-C$7", "D2+B3-C$7", "D3+B4-C$7", "D4+B5-C$7"]);
  expect(replaced).toEqual([]);
});

test("an entry below the opening balance has its own, and the total counts it", async () => {
  const workbook = new ExcelJS.Workbook();
  // The opening balance of 100 has no amount in column A, and the total in the last row adds up
  // A2:A3.
  const entries = ["B1+A2", "B2+A3"].map((formula) => [5, { formula }]);
  const rows = [[null, 100], ...entries, [{ formula: "SUM(A2:A3)" }]];
  workbook.addWorksheet("Cash").addRows(rows);
  const original = await parseOfficeWorkbook(new Uint8Array(await workbook.xlsx.writeBuffer()));
  const { tree } = changeWorkbook(original, [{ after_row: 1, cells: [2] }]);
  const values = tree.worksheets[0]!.rows.map(({ cells }) => cells.at(-1)?.value);
  // The new amount 2 gives 102, and the old entries follow with 107 and 112. The total becomes 2 +
  // 5 + 5 = 12, so its range has grown upwards to the new first entry.
  expect(values).toEqual([100, 102, 107, 112, 12]);
});

// The first old sum is "=A2" with nothing above it to go on from. When an entry is put above it,
// it must start from that one's sum: with 10 on top, the old 5 gives 15 instead of 5.
test.each([
  [[10], [10, 15, 20, 25]],
  [
    [10, null],
    [10, 15, 20, 25],
  ],
  [
    [10, "=A2"],
    [10, 15, 20, 25],
  ],
  // An opening balance.
  [
    [null, 10],
    [10, 15, 20, 25],
  ],
  // These are no entries.
  [["January"], ["January", 5, 10, 15]],
  [
    ["Total", "=SUM(A2:A4)"],
    [15, 5, 10, 15],
  ],
])("above the first sum so far, the row %j counts as an entry does", async (cells, sums) => {
  const workbook = new ExcelJS.Workbook();
  // Three amounts of 5 give 5, 10 and 15 as the file stands, which are also the sums expected
  // below a heading or a total.
  const rows = ["A2", "B2+A3", "B3+A4"].map((formula) => [5, { formula }]);
  workbook.addWorksheet("Year").addRows([["In", "So far"], ...rows]);
  const original = await parseOfficeWorkbook(new Uint8Array(await workbook.xlsx.writeBuffer()));
  const { tree } = changeWorkbook(original, [{ after_row: 1, cells }]);
  expect(tree.worksheets[0]!.rows.slice(1).map((row) => row.cells.at(-1)?.value)).toEqual(sums);
});

test("the goal of the first year stays what it is when an earlier year is added", async () => {
  const workbook = new ExcelJS.Workbook();
  // The first goal is a typed number and the later ones build on it, each adding 10% of the sales.
  const goals = [100, { formula: "B2+A3*10%" }, { formula: "B3+A4*10%" }];
  workbook.addWorksheet("Goals").addRows([["Sales", "Goal"], ...goals.map((goal) => [100, goal])]);
  const original = await parseOfficeWorkbook(new Uint8Array(await workbook.xlsx.writeBuffer()));
  const { tree } = changeWorkbook(original, [{ after_row: 1, cells: [90, 95] }]);
  const values = tree.worksheets[0]!.rows.slice(1).map(({ cells }) => cells[1]?.value);
  // The 95 of the new year does not feed into the old first goal. That stays 100, and the ones
  // below it stay 110 and 120.
  expect(values).toEqual([95, 100, 110, 120]);
});

test("what some entries have, such as a discount, a new one gets only where the model asks for it", async () => {
  const workbook = new ExcelJS.Workbook();
  // Rows 3 and 5 have a discount of a tenth, rows 2 and 4 have none, so the column has no rule
  // that fits every row.
  const rows = [2, 3, 4, 5].map((row) => {
    const discount = row % 2 ? { formula: `A${row}/10` } : null;
    return [100, discount, { formula: `A${row}-B${row}` }];
  });
  workbook.addWorksheet("Prices").addRows([["Price", "Discount", "Net"], ...rows]);
  const original = await parseOfficeWorkbook(new Uint8Array(await workbook.xlsx.writeBuffer()));
  const netOf = (cells: (number | null)[]) =>
    changeWorkbook(original, [{ after_row: 5, cells }])
      .tree.worksheets[0]!.rows.at(-1)
      ?.cells.at(-1);
  // Leaving the cell off and writing null differ here. Without it the new row has no discount, and
  // the net is 200. The null asks for the column's formula: 200 / 10 = 20 off, which makes 180.
  expect(netOf([200])).toMatchObject({ formula: "A6-B6", value: 200 });
  expect(netOf([200, null])).toMatchObject({ formula: "A6-B6", value: 180 });
});

test("the closing balance counts a new last row, and the model learns which cells do not", async () => {
  const workbook = new ExcelJS.Workbook();
  // The amounts 0, 1 and 2 give balances of 0, 1 and 3. After an empty row, the closing balance
  // repeats C3.
  const formulas = ["B1", "C1+B2", "C2+B3"].map((formula, row) => ["", row, { formula }]);
  workbook.addWorksheet("Cash").addRows([...formulas, [], ["", "", { formula: "C3" }]]);
  workbook.addWorksheet("Sum").addRow([{ formula: "Cash!$C$3" }, { formula: "Cash!C2" }]);
  const original = await parseOfficeWorkbook(new Uint8Array(await workbook.xlsx.writeBuffer()));
  const { replaced, tree } = changeWorkbook(original, [{ after_row: 3, cells: [null, 5] }]);
  // The new last entry has the balance 3 + 5 = 8, and the closing balance is moved on from C3 to
  // C4 to show it.
  expect(tree.worksheets[0]!.rows.at(-1)?.cells.at(-1)).toMatchObject({ formula: "C4", value: 8 });
  // The reference from the other sheet has dollar signs and is left alone, so the model is told of
  // it. The one to C2 did not read the last balance and needs no message.
  expect(replaced).toEqual(['A1 of "Sum" is still =Cash!$C$3, from the row above the new one.']);
});

test("an entry that is written into a free row has its balance, and the total and the closing balance count it", async () => {
  const workbook = new ExcelJS.Workbook();
  const formulas = ["A1", "B1+A2", "B2+A3"].map((formula, row) => [row, { formula }]);
  const totals = [{ formula: "SUM(A1:A3)" }, { formula: "B3" }];
  workbook.addWorksheet("Cash").addRows([...formulas, [], totals]);
  const original = await parseOfficeWorkbook(new Uint8Array(await workbook.xlsx.writeBuffer()));
  // This writes a cell into the empty row 4 instead of adding a row, so nothing moves. It must
  // still work like a new entry.
  const { tree } = changeWorkbook(original, [{ cell: "A4", value: 5 }]);
  const written = tree.worksheets[0]!.rows.slice(3).map(({ cells }) =>
    cells.map(({ value }) => value),
  );
  // B4 gets the balance 3 + 5 = 8. In the totals below, the sum becomes 0 + 1 + 2 + 5 = 8, and the
  // closing balance reads B4 instead of B3.
  expect(written).toEqual([
    [5, 8],
    [8, 8],
  ]);
});

// Row 2 puts the entry between the first two balances, row 3 between the last two. With amounts of
// 1 throughout, balances of 1 to 4 show that the chain has no gap and counts nothing twice.
test.each([2, 3])("the balances of a table go on through an entry after row %i", async (row) => {
  const workbook = new ExcelJS.Workbook();
  const columns = [{ name: "In" }, { name: "Balance" }];
  const rows = ["A2", "B2+A3", "B3+A4"].map((formula) => [1, { formula }]);
  workbook.addWorksheet("Cash").addTable({ name: "Cash", ref: "A1", columns, rows });
  const original = await parseOfficeWorkbook(new Uint8Array(await workbook.xlsx.writeBuffer()));
  const { tree } = changeWorkbook(original, [{ after_row: row, cells: [1] }]);
  const balances = tree.worksheets[0]!.rows.slice(1).map(({ cells }) => cells[1]?.value);
  expect(balances).toEqual([1, 2, 3, 4]);
});

test("all rows of a table are replaced by new ones below its header, and none is left empty", async () => {
  const workbook = new ExcelJS.Workbook();
  const columns = [{ name: "Branch" }, { name: "Cost" }];
  const rows = [
    ["Centro", 900],
    ["Norte", 300],
  ];
  const sheet = workbook.addWorksheet("Data");
  sheet.addTable({ name: "Costs", ref: "A1", headerRow: true, columns, rows });
  // Two sums watch the column, one through the name of the table and one through plain cells. The
  // plain one is the harder case, as both rows of its range are deleted in the same edit.
  sheet.getCell("D1").value = { formula: "SUM(Costs[Cost])", result: 1200 };
  sheet.getCell("E1").value = { formula: "SUM(B2:B3)", result: 1200 };
  const original = await parseOfficeWorkbook(new Uint8Array(await workbook.xlsx.writeBuffer()));
  const { tree } = changeWorkbook(original, [
    { delete_row: 2 },
    { delete_row: 3 },
    { after_row: 1, cells: ["Sur", 50] },
  ]);
  const written = await parseOfficeWorkbook(await generateOfficeWorkbook(tree));
  // The table ends as its header and the one new row. Both sums read 50, so neither has lost its
  // range with the old rows.
  expect(written.names?.tables[0]?.ref).toBe("A1:B2");
  const values = written.worksheets[0]?.rows.map(({ cells }) => cells.map(({ value }) => value));
  expect(values).toEqual([
    ["Branch", "Cost", 50, 50],
    ["Sur", 50],
  ]);
});

test("a list counts its new last row although a table begins beside its total", async () => {
  const workbook = new ExcelJS.Workbook();
  const sheet = workbook.addWorksheet("Data");
  sheet.addRows([[1], [2], [{ formula: "SUM(A1:A2)", result: 3 }]]);
  // The table lies two columns to the right, and its first row is level with the last entry of the
  // list. Adding a row must still extend SUM(A1:A2), which gives 1 + 2 + 4 = 7.
  sheet.addTable({ name: "Costs", ref: "C2", columns: [{ name: "Cost" }], rows: [[9]] });
  const original = await parseOfficeWorkbook(new Uint8Array(await workbook.xlsx.writeBuffer()));
  const { tree } = changeWorkbook(original, [{ after_row: 2, cells: [4] }]);
  expect(tree.worksheets[0]?.rows[3]?.cells[0]?.value).toBe(7);
});

// The sheet Gap compares Plan with Real line by line. When a line is added at the same place in
// all three, the new line of Gap has to read the new lines of the others, not the old ones that
// they pushed down.
test("a row that is added to several sheets is the same one in formulas between them", async () => {
  const gap = [
    ["=Plan!A2", "=Plan!B2-Real!B2"],
    ["=Plan!A3", "=Plan!B3-Real!B3"],
  ];
  const plan = [
    ["Fuel", 90],
    ["Rent", 50],
  ];
  const sheets = Object.entries({ Gap: gap, Plan: plan, Real: plan }).map(([name, rows]) => ({
    name,
    headers: ["Item", "Cost"],
    rows,
  }));
  const built = await generateOfficeWorkbook(buildXlsxFromToolInput({ sheets }));
  const tree = await parseOfficeWorkbook(built);
  for (const [after_row, result] of [
    [1, ["Ice", 5, "Fuel", 0, "Rent", 0]],
    [2, ["Fuel", 0, "Ice", 5, "Rent", 0]],
  ] as const) {
    const added = [
      { sheet: "Plan", after_row, cells: ["Ice", 20] },
      { sheet: "Real", after_row, cells: ["Ice", 15] },
    ];
    const row = { sheet: "Gap", after_row, cells: [null, null] };
    // The summary row comes first in one order and last in the other. The result must not depend
    // on that.
    for (const changes of [
      [row, ...added],
      [...added, row],
    ]) {
      const { rows } = changeWorkbook(tree, changes).tree.worksheets[0]!;
      const values = rows.slice(1).flatMap(({ cells }) => cells.map(({ value }) => value));
      // The difference for Ice is 20 - 15 = 5, and the old items keep 0, so they still read
      // matching rows.
      expect(values).toEqual(result);
    }
  }
  const ice = { sheet: "Plan", after_row: 2, cells: ["Ice", 20] };
  // Once a row is added after row 2 of Plan, "row 3" may mean the new one or Rent, which was row 3
  // in the file. A formula that names it from another sheet is refused instead of guessed.
  for (const formula of [
    { sheet: "Gap", after_row: 2, cells: ["=Plan!A3"] },
    { cell: "A5", value: "=SUM(Plan!B2:B3)" },
  ])
    expect(() => changeWorkbook(tree, [ice, formula])).toThrow('may mean the new row 3 of "Plan"');
  // With Gap given as the third argument, an edit that has no formula of its own is refused too.
  // The formula in the message is the one that Gap already holds.
  expect(() => changeWorkbook(tree, [ice], ["Gap"])).toThrow("=Plan!A3 may mean");
  const last = { ...ice, after_row: 3 };
  // Below the last row there is no old row 4, so "=Plan!A4" is clear and reads Ice.
  const { rows } = changeWorkbook(tree, [last, { cell: "A5", value: "=Plan!A4" }]).tree
    .worksheets[0]!;
  expect(rows.at(-1)?.cells[0]?.value).toBe("Ice");
});

// The edit deletes row 3 on both sheets, adds one entry after row 5 and two more after the row of
// the case. That covers the place below the header, the deleted row itself, and the same place as
// the first entry.
test.each([1, 3, 4, 5])(
  "in several sheets, new entries after row %i and another one are the same ones",
  async (after_row) => {
    const headers = ["Item", "Cost"];
    const rows = Object.entries({ Fuel: 90, Rent: 50, Bus: 30, Food: 70 });
    const sheets = [
      { name: "Year", headers, rows: rows.map((_, at) => [`=Jan!A${at + 2}`, `=Jan!B${at + 2}`]) },
      { name: "Jan", headers, rows },
    ];
    const built = await generateOfficeWorkbook(buildXlsxFromToolInput({ sheets }));
    // Adds the entry to Jan and a row of nulls to Year at the same place. The nulls are to be
    // filled with formulas that read the new entry.
    const add = (after: number, cells: (string | number)[]) => [
      { sheet: "Jan", after_row: after, cells },
      { sheet: "Year", after_row: after, cells: [null, null] },
    ];
    const changes = [
      ...["Jan", "Year"].map((sheet) => ({ sheet, delete_row: 3 })),
      ...add(5, ["Sofa", 400]),
      ...add(after_row, ["Ice", 20]),
      ...add(after_row, ["Tea", 15]),
    ];
    const { tree } = changeWorkbook(await parseOfficeWorkbook(built), changes);
    const [year, jan] = tree.worksheets.map((sheet) =>
      sheet.rows.map(({ cells }) => cells.map(({ value }) => value)),
    );
    // Seven rows are the header, the four entries less one, and the three new ones. As Year reads
    // Jan throughout, equal values show that each line reads its own partner, in the same order.
    expect(jan).toHaveLength(7);
    expect(year).toEqual(jan);
  },
);

test("new rows of a table read those of another one that are added with them", async () => {
  const workbook = new ExcelJS.Workbook();
  const costs = [50, 90, 30];
  const rowsOf = {
    Jan: costs,
    Year: costs.map((result, at) => ({ formula: `Jan!A${at + 2}`, result })),
  };
  for (const [name, values] of Object.entries(rowsOf))
    workbook.addWorksheet(name).addTable({
      name: `T${name}`,
      ref: "A1",
      headerRow: true,
      columns: [{ name: "Cost" }],
      rows: values.map((value) => [value]),
    });
  const file = await parseOfficeWorkbook(new Uint8Array(await workbook.xlsx.writeBuffer()));
  // Three pairs are added at one and the same place, so each new row of Year has to find its own
  // partner among three. If they all read the first, 7 would stand there three times.
  const changes = [7, 8, 9].flatMap((cost) => [
    { sheet: "Jan", after_row: 2, cells: [cost] },
    { sheet: "Year", after_row: 2, cells: [null] },
  ]);
  const year = changeWorkbook(file, changes).tree.worksheets[1]!;
  const values = year.rows.map(({ cells }) => cells[0]!.value);
  expect(values).toEqual(["Cost", 50, 7, 8, 9, 90, 30]);
});

test("the model hears where a new row of a summary reads an old one, as the total of another month", async () => {
  const headers = ["Item", "Jan", "Feb"];
  const year = { name: "Year", headers, rows: [["Rent", "=Jan!B2", "=Feb!B2"]] };
  const months = ["Jan", "Feb"].map((name) => ({
    name,
    headers: ["Item", "Cost"],
    rows: [["Rent", 50]],
    totals: ["Cost"],
  }));
  // In each month, row 2 is Rent and row 3 the total. An item added after row 2 takes row 3 and
  // moves the total down, but just in the months where it is added.
  const built = buildXlsxFromToolInput({ sheets: [year, ...months] });
  const tree = await parseOfficeWorkbook(await generateOfficeWorkbook(built));
  const row = { sheet: "Year", after_row: 2, cells: ["Vet", null, null] };
  const inMonth = (sheet: string) => ({ sheet, after_row: 2, cells: ["Vet", 120] });
  // The nulls go on to "=Jan!B3" and "=Feb!B3". Jan has the new item there, whereas Feb still has
  // its total in that row, which would be shown as the cost of the item.
  expect(changeWorkbook(tree, [inMonth("Jan"), row]).replaced).toEqual([
    expect.stringContaining('=Feb!B3, but "Feb" has no new row there'),
  ]);
  expect(changeWorkbook(tree, [inMonth("Jan"), inMonth("Feb"), row]).replaced).toEqual([]);
});

// "D4" may be the new subtotal, which counts as row 4, or Porto, which is row 4 of the file. The
// model has to read the sheet again before it can name the cell clearly.
test("the sum of two new subtotals is refused until they can be read", async () => {
  const subtotals = [
    { after_row: 3, cells: ["Haus", null, null, "=SUM(D2:D3)"] },
    { after_row: 5, cells: ["Büro", null, null, "=SUM(D4:D5)"] },
  ];
  const sum = { after_row: 5, cells: ["Beide", null, null, "=D4+D6"] };
  await expect(change(...subtotals, sum)).rejects.toThrow("=D4+D6 may mean the new row 4");
  // Three rows are added here after row 5, counting as rows 6 to 8 by the formulas they get or
  // could be given; the total's "D7" may be one of them, so it is refused as well.
  const added = [6, 7].map((row) => ({ after_row: 5, cells: ["Gas", 1, row, `=B${row}*C${row}`] }));
  const total = { cell: "D6", value: "=D5+D7" };
  await expect(change(...added, total)).rejects.toThrow("=D5+D7 may mean the new row 7");
});

test("the model hears which total leaves out a discount that it has added below a subtotal", async () => {
  const subtotal = { after_row: 5, cells: ["Zwischensumme", null, null, "=SUM(D2:D5)"] };
  // The total reads D2:D5, which is right as long as just a subtotal follows. The discount of -5
  // below the subtotal is then in no sum, so the model is told. With the subtotal alone there is
  // nothing to tell.
  const { replaced } = await change(subtotal, { after_row: 5, cells: ["Rabatt", null, null, -5] });
  expect(replaced).toEqual([expect.stringContaining("is still =SUM(D2:D5)")]);
  expect((await change(subtotal)).replaced).toEqual([]);
});

test("an entry whose amount is not known yet does not get the total below it", async () => {
  const rows = [
    ["Fuel", 90],
    ["Rent", null],
  ];
  const input = { headers: ["Item", "Cost"], rows, totals: ["Cost"] };
  const built = await generateOfficeWorkbook(buildXlsxFromToolInput({ sheets: [input] }));
  // A null can ask for the formula of the column, but the one formula here is the total below the
  // entries. Fuel is the only item with an amount, so the last row must still give 90.
  const added = { after_row: 3, cells: ["Ice", null] };
  const { tree } = changeWorkbook(await parseOfficeWorkbook(built), [added]);
  expect(tree.worksheets[0]!.rows.at(-1)!.cells[1]!.value).toBe(90);
});

test("the model hears which formulas read several sheets whose rows have moved", async () => {
  // The summary reads one cell across a span of sheets and one through an address in a text. A row
  // added to Feb alone moves Food there from row 3 to row 4, while Jan keeps its rows.
  const sheets = ["Jan", "Feb", "All"].map((name) => ({
    name,
    headers: ["Item", "Cost"],
    rows: [
      ["Rent", name === "All" ? "=SUM(Jan:Feb!B2)" : 5],
      ["Food", name === "All" ? '=INDIRECT("Feb!B3")' : 5],
    ],
  }));
  const built = await generateOfficeWorkbook(buildXlsxFromToolInput({ sheets }));
  const tree = await parseOfficeWorkbook(built);
  const { replaced } = changeWorkbook(tree, [{ sheet: "Feb", after_row: 1, cells: ["Ice", 1] }]);
  // No single new reference fits both sheets of the span, and the text is no reference at all.
  // Both cells are therefore named in one message.
  expect(replaced).toEqual([expect.stringContaining('B2, B3 of "All"')]);
});

test("a column is put before the total of a table, which formulas of other sheets go on reading", async () => {
  const workbook = new ExcelJS.Workbook();
  const columns = ["Name", "Jan", "Total"].map((name) => ({ name }));
  const rows = [["Rent", 900, { formula: "SUM(B2:B2)", result: 900 }]];
  workbook.addWorksheet("Data").addTable({ name: "Costs", ref: "A1", columns, rows });
  workbook.addWorksheet("All").getCell("A1").value = { formula: "Data!C2", result: 900 };
  const bytes = new Uint8Array(await workbook.xlsx.writeBuffer());
  // Parses, edits and writes the file, so that the next step works on what was really stored.
  const edit = async (file: Uint8Array, ...changes: WorkbookChange[]) =>
    generateOfficeWorkbook(changeWorkbook(await parseOfficeWorkbook(file), changes).tree);
  const added = await edit(bytes, { new_column: "C" });
  // Without a text in each header, programs repair the file, and the table is lost.
  expect(officeTreeToText(await parseOfficeWorkbook(added))).toContain("C1: Column3 | D1: Total");
  const filled = await edit(added, { cell: "C1", value: "Feb" }, { cell: "C2", value: 50 });
  const text = officeTreeToText(await parseOfficeWorkbook(filled));
  // The total read just Jan, and its range grows to take in the column put right before it: 900 +
  // 50 = 950. The other sheet follows the total from C2 to D2.
  expect(text).toContain("C2: 50 | D2: =SUM(B2:C2) -> 950");
  expect(text).toContain("A1: =Data!D2 -> 950");
  // The letter of a column may be small. With Jan gone, the total is 50, and the other sheet
  // follows it back to C2.
  const deleted = await parseOfficeWorkbook(await edit(filled, { delete_column: "b" }));
  expect(officeTreeToText(deleted)).toContain("A1: =Data!C2 -> 50");

  // IFERROR turns a broken reference into 0, so the result alone would not show that the formula
  // has lost its source. The numbers below fill the column so far that the message has to shorten
  // it.
  const hiding = [
    { cell: "E1", value: "=IFERROR(B2*2,0)" },
    ...Array.from({ length: 12 }, (_, row) => ({ cell: `B${row + 4}`, value: row })),
    { cell: "B16", value: "Total" },
  ];
  const withHiding = await parseOfficeWorkbook(await edit(filled, ...hiding));
  // The message on the formula is expected although its result is no error. Of the fifteen values
  // in the deleted column, the first five and the last five are quoted.
  expect(changeWorkbook(withHiding, [{ delete_column: "B" }]).replaced).toEqual([
    'D1 of "Data" has lost its result: =IFERROR(#REF!*2,0) -> 0',
    'Column B of "Data" is gone: Jan | 900 | 0 | 1 | 2 | ... | 8 | 9 | 10 | 11 | Total',
  ]);

  // Both formulas choose a column by the number 4. That is no reference and does not move when a
  // column is put in before it.
  const looking = [
    { cell: "E1", value: '=VLOOKUP("Rent",A1:D2,4,FALSE)' },
    { cell: "E2", value: "=INDEX(Costs[],1,4)" },
  ];
  const withLookup = await parseOfficeWorkbook(await edit(filled, ...looking));
  // The two lookups have moved from E to F and are named there. The second message is about the
  // total, whose range began at the old B and now begins behind the new column.
  expect(changeWorkbook(withLookup, [{ new_column: "B" }]).replaced).toEqual([
    expect.stringContaining('F1, F2 of "Data"'),
    expect.stringContaining('E2 of "Data" will leave out'),
  ]);

  // Cells in the same edit could be counted with or without the new column, so columns have to be
  // put in by an edit of their own. Values given along with the column are refused too.
  for (const given of [
    [{ new_column: "C" }, { cell: "C1", value: "Feb" }],
    [{ new_column: "C", cells: ["Feb", 50] }],
  ])
    await expect(edit(bytes, ...given)).rejects.toThrow("columns first");
  // "C" after a new "B" may be counted on from it, and a second "B" may mean the next column after
  // the first has gone. A change to another sheet between them does not make that clearer.
  for (const given of [
    [{ new_column: "B" }, { new_column: "C" }],
    [{ delete_column: "B" }, { delete_column: "B" }],
    [{ delete_column: "B" }, { sheet: "All", delete_column: "A" }, { delete_column: "B" }],
  ])
    await expect(edit(bytes, ...given)).rejects.toThrow("columns count as in the file");
  await expect(edit(bytes, { new_column: "ZZ" })).rejects.toThrow('no column "ZZ"');
});

test("a new group between two others counts in its own total only, and its rows are summed up", async () => {
  const rows = [
    ["Dental", "Pay", 10, 20, "=SUM(C2:D2)"],
    ["Dental", "Lab", 1, 2, "=SUM(C3:D3)"],
    ["Total dental", "", "=SUM(C2:C3)", "=SUM(D2:D3)", "=SUM(E2:E3)"],
    ["Office", "Pay", 30, 40, "=SUM(C5:D5)"],
    ["Office", "Rent", 3, 4, "=SUM(C6:D6)"],
    ["Total office", "", "=SUM(C5:C6)", "=SUM(D5:D6)", "=SUM(E5:E6)"],
  ];
  const headers = ["Group", "Item", "Jan", "Feb", "Year"];
  const built = buildXlsxFromToolInput({ sheets: [{ headers, rows }] });
  const file = await parseOfficeWorkbook(await generateOfficeWorkbook(built));
  const edit = (after_row: number, ...added: WorkbookChange["cells"][]) =>
    changeWorkbook(
      file,
      added.map((cells) => ({ after_row, cells })),
    );
  const items = [
    ["Lab", "Pay", 5, 6, null],
    ["Lab", "Glass", 7, 8, null],
  ];
  // The group is added after row 4, so its items take rows 5 and 6. In the file those were the
  // rows of Office, but this total stands in the same block and means the new ones.
  const total = ["Total lab", "", "=SUM(C5:C6)", "=SUM(D5:D6)", "=SUM(E5:E6)"];
  const { tree, replaced } = edit(4, ...items, total);
  const valuesOf = (row: number) => tree.worksheets[0]!.rows[row - 1]!.cells.map((c) => c.value);
  // The nulls under Year become sums over the months, 5 + 6 = 11 and 7 + 8 = 15. Row 10 is the
  // total of Office, which still gives 33, 44 and 77 without the new group.
  expect([5, 6, 7, 10].map((row) => valuesOf(row).slice(2))).toEqual([
    [5, 6, 11],
    [7, 8, 15],
    [12, 14, 26],
    [33, 44, 77],
  ]);
  expect(replaced).toEqual([]);
  // Without a total of their own, the new items are in no sum. The message names the next total,
  // which has moved from row 7 to row 9.
  expect(edit(4, ...items).replaced[0]).toBe(
    'C9 of "Sheet1" is still =SUM(C7:C8), without the new rows.',
  );
  // Below the last total there is no entry to go on from directly, yet the sums over the months
  // are filled in.
  const atEnd = edit(7, ...items).tree.worksheets[0]!.rows;
  expect(atEnd.slice(7).map(({ cells }) => cells.at(-1)!.value)).toEqual([11, 15]);
});

test("a column that was put before dates, amounts or chosen values has none of these", async () => {
  const sheets = [{ headers: ["Date", "Paid to", "Cost"], rows: [["2026-03-02", "Ann", 1250.5]] }];
  const built = buildXlsxFromToolInput({ sheets });
  // The list of allowed values covers A2:A9 of the file.
  const list = { type: "list", sqref: "A2:A9", formula1: '"Ann,Bo"' };
  const worksheets = built.worksheets.map((each) => ({ ...each, dataValidations: [list] }));
  let file = await generateOfficeWorkbook({ ...built, worksheets });
  // The columns come in the first edit and the values in the second, since both cannot go
  // together. The new A stands before the dates. The second one is given as C of the file and ends
  // as D, before the costs.
  for (const changes of [
    [{ new_column: "A" }, { new_column: "C" }],
    [
      { cell: "A2", value: 7 },
      { cell: "D2", value: 4410 },
    ],
  ])
    file = await generateOfficeWorkbook(
      changeWorkbook(await parseOfficeWorkbook(file), changes).tree,
    );
  const workbook = new ExcelJS.Workbook();
  await workbook.xlsx.load(file.buffer as ArrayBuffer);
  const formats = ["A2", "D2", "E2"].map((cell) => workbook.worksheets[0]!.getCell(cell).numFmt);
  // The plain numbers 7 and 4410 must not turn into a date or a price, so A2 and D2 have no
  // format, while the costs in E2 keep theirs.
  expect(formats).toEqual([undefined, undefined, "#,##0.00"]);
  const { dataValidations } = (await parseOfficeWorkbook(file)).worksheets[0]!;
  // The rule has moved with its column from A to B and does not spread to the new one.
  expect(dataValidations?.map(({ sqref }) => sqref)).toEqual(["B2:B9"]);
});

test("account codes before the months and a quarter between them are in no sum of these, and the model hears of the year", async () => {
  const sheets = [
    { name: "Costs", headers: ["Item", "May", "June", "July", "Year"] },
    { name: "All", headers: ["Item", "Spring"] },
  ];
  const rows = [[["Tea", 1, 2, 4, "=SUM(B2:D2)"]], [["Tea", "=SUM(Costs!B2:C2)"]]];
  const built = buildXlsxFromToolInput({
    sheets: sheets.map((sheet, index) => ({ ...sheet, rows: rows[index] })),
  });
  const file = await parseOfficeWorkbook(await generateOfficeWorkbook(built));
  // The new D lies between June and July, inside the sum of the year, which will count whatever is
  // written there. The sum for spring ends at June, right before the new column, and will leave it
  // out. The model is told of both.
  const { tree, replaced } = changeWorkbook(file, [{ new_column: "D" }]);
  expect(replaced).toEqual([
    expect.stringContaining('F2 of "Costs" will count'),
    expect.stringContaining('B2 of "All" will leave out'),
  ]);
  const spaced = await parseOfficeWorkbook(await generateOfficeWorkbook(tree));
  expect(officeTreeToText(spaced)).toContain("B2: =SUM(Costs!B2:C2) -> 3");
  const codes = changeWorkbook(file, [{ new_column: "B" }]).tree;
  // A column put before May stays outside the sum: 1 + 2 + 4 = 7 is read from C to E.
  expect(officeTreeToText(codes)).toContain("F2: =SUM(C2:E2) -> 7");
  const filled = changeWorkbook(spaced, [{ cell: "D2", value: "=SUM(B2:C2)" }]);
  // With a quarter of 1 + 2 = 3 in D2, the year would add May and June a second time.
  expect(filled.replaced[0]).toBe(
    'F2 of "Costs" counts amounts twice: =SUM(B2:E2) takes in =SUM(B2:C2) as well.',
  );
  // SUBTOTAL skips other SUBTOTAL cells in its range, so nothing is counted twice, and the one
  // message left is about the changed row.
  const skipping = { cell: "F2", value: "=SUBTOTAL(9,B2:E2)" };
  const both = [{ cell: "D2", value: "=SUBTOTAL(9,B2:C2)" }, skipping];
  expect(changeWorkbook(spaced, both).replaced).toEqual([expect.stringMatching(/^Row 2 /)]);
  const corrected = { cell: "F2", value: "=D2+E2" };
  // Here the year is corrected in the same edit to add the quarter and July, so no warning may
  // remain, although D2 alone would cause one.
  const right = changeWorkbook(spaced, [{ cell: "D2", value: "=SUM(B2:C2)" }, corrected]);
  expect(right.replaced).toEqual([expect.stringMatching(/^Row 2 /)]);
});

test("the model hears which totals leave out a month that it writes behind the last one", async () => {
  const headers = ["Item", "Year", "May", "June"];
  // The total stands before the months, and its range ends at June in D2. A month written into E2
  // lies just outside.
  const sheets = [{ name: "Costs", headers, rows: [["Tea", '=SUMIF(C2:D2,">0")', 1, 2]] }];
  const built = await generateOfficeWorkbook(buildXlsxFromToolInput({ sheets }));
  const edit = async (...changes: WorkbookChange[]) =>
    changeWorkbook(await parseOfficeWorkbook(built), changes).replaced;
  const july = { cell: "E2", value: 4 };
  expect((await edit(july))[0]).toContain('B2 of "Costs" will leave out a new column');
  // When the total is extended in the same edit, the warning goes and one message remains.
  expect(await edit(july, { cell: "B2", value: "=SUM(C2:E2)" })).toHaveLength(1);
});

test("a total is not read where the model thinks that it has moved", async () => {
  const water = { after_row: 5, cells: ["Wasser", 12, 45.5] };
  // With a row added above it, the total ends in row 7, but the file has no row 7 and a change has
  // to name it as D6. The formula is refused, and the next one, written as D6, is moved on to D7.
  await expect(change(water, { cell: "E2", value: "=D7/12" })).rejects.toThrow("row 7 of");
  const { lines } = await change(water, { cell: "E2", value: "=D6/12" });
  expect(lines[0]).toContain("E2: =D7/12");
  // The new row is row 7, so B7 is its own cell and B8 the empty one below. Reading an empty cell
  // there is allowed: B8 is not above 0, and the result is 1.
  const last = { after_row: 6, cells: ["Kurs", 1.5, "=IF(B8>0,B8-B7,1)"] };
  expect((await change(last)).lines.at(-1)).toContain("C7: =IF(B8>0,B8-B7,1) -> 1");
});
