import { expect, onTestFinished, test, vi } from "vitest";
import { constantOf, shownText } from "#bridge/shared/office/formula/cell-values.ts";
import { cellAt, createSheet, placeCells } from "#bridge/shared/office/formula/sheet.ts";
import { writeCell } from "#bridge/shared/office/sheets/cells.ts";
import { textToEdit } from "#bridge/shared/office/sheets/typed-cell.ts";
import { csvDialect, readCsvSheet, writeCsvSheet } from "../csv/csv-sheet.ts";
import { chooseOption, clearSelection, copy, paste, replaceAll, setStyle } from "./commands.ts";
import { findCells } from "./grid-operations.ts";
import { SpreadsheetSession } from "./session.ts";

vi.mock("#bridge/shared/office/local-forms.ts", async (load) => {
  const forms = await load<typeof import("#bridge/shared/office/local-forms.ts")>();
  return { ...forms, userForms: forms.formsOfLocale("de-DE") };
});

function openSheet() {
  return new SpreadsheetSession({
    initialSheets: [createSheet("Kosten")],
    allowFormatting: true,
    allowMultipleSheets: true,
    onSave: async () => undefined,
  });
}

test.each([
  ["-1.500", -1500, "-1.500"],
  ["1,234", 1.234, "1,234"],
  ["1.450,5", 1450.5, "1.450,50"],
  ["0,125", 0.125, "0,125"],
  ["7,5 %", 0.075, "7,5%"],
  ["15.03.2026", 46_096, "15.03.2026"],
  ["3,5 €", 3.5, "3,50 €"],
])("%j is typed as %j and shown as %j", (text, value, shown) => {
  const session = openSheet();
  const first = { row: 0, col: 0 };
  session.setText(first, text);
  const cell = cellAt(session.grid, first);
  expect([constantOf(cell), shownText(cell, value)]).toEqual([value, shown]);
});

test.each([
  ["=A1*1,5", "=A1*1.5"],
  ["=(A1+1,5)*,5", "=(A1+1.5)*0.5"],
  ['=IF(A1>1,5;"a;1,5";ROUND(A1;2))', '=IF(A1>1.5,"a;1,5",ROUND(A1,2))'],
  ["=SUM(A1*1,2)", "=SUM(A1*1.2)"],
  ["=ROUND(A1,2)", "=ROUND(A1,2)"],
  ["=ROUND(A1*1.19,2)", "=ROUND(A1*1.19,2)"],
  ["=ROUND(A1*1.19;2)", "=ROUND(A1*1.19,2)"],
  ["=[1]Preise!B2*1,5", "=[1]Preise!B2*1.5"],
  ["=1.500*2", "=1500*2"],
  ["=SUM(1.500;2,5)", "=SUM(1500,2.5)"],
  ["=SUM({1,2;3,4})", "=SUM({1.2;3.4})"],
  ["=SUMME (A1:A2)*WENN(A1>1;2;3)", "=SUM(A1:A2)*IF(A1>1,2,3)"],
  ['=Zählenwenn(A1:A9;">20,5")', '=COUNTIF(A1:A9,">20,5")'],
  ["=Somma.più.se(A1:A9;B1:B9;VERO)", "=SUMIFS(A1:A9,B1:B9,TRUE)"],
  ['=SVERWEIS("Wahr";Falsch!A1:B9;2;FALSCH)', '=VLOOKUP("Wahr",Falsch!A1:B9,2,FALSE)'],
])("the formula %s is stored as %s", (typed, stored) => {
  const session = openSheet();
  session.setText({ row: 1, col: 0 }, typed);
  expect(cellAt(session.grid, { row: 1, col: 0 }).text).toBe(stored);
});

/** Other programs there refuse them as well. With the signs of files they would have results: 100 and 85. */
test.each(["=ROUND(A1*1,19)", "=SUMME(12,50,3,20)", "=WENN(A1>1,5,2)", "=ROUND(2,5,0)", "=1,5+"])(
  "%s is a mistake, and stays as it was typed",
  (typed) => {
    const session = openSheet();
    const at = { row: 1, col: 0 };
    session.setText(at, typed);
    const cell = cellAt(session.grid, at);
    const value = session.values[1]?.[0] ?? null;
    expect([shownText(cell, value), textToEdit(cell)]).toEqual([typed, typed]);
    expect(writeCell(cell, value)).toEqual({ value: typed });
  },
);

test("a formula is calculated once its mistake is corrected", () => {
  const session = openSheet();
  const at = { row: 1, col: 0 };
  session.setText(at, "=ROUND(4,6)");
  session.setText(at, "=ROUND(4;6)");
  expect(session.values[1]?.[0]).toBe(4);
  session.setText(at, "=ROUND(4,6)");
  expect(session.values[1]?.[0]).toBe("=ROUND(4,6)");
});

test.each([
  ["=MAX(0,1500-A1)", "=MAX(0;1500-A1)"],
  ['=IF(A1=.5,"1,5",Data2!B1*1.19)', '=IF(A1=0,5;"1,5";Data2!B1*1,19)'],
  [
    "=SUM({1.5,2;3,4},Costs[[#This Row],[Net 1,5]])",
    "=SUM({1,5.2;3.4};Costs[[#This Row],[Net 1,5]])",
  ],
])("the formula %s of a file is edited as %s, and means the same afterwards", (stored, shown) => {
  const session = openSheet();
  const first = { row: 0, col: 0 };
  session.updateGrid(placeCells(session.grid, [{ ...first, cell: { text: stored } }]));
  const { workbook } = session;
  session.edit();
  expect(session.state.edit?.value).toBe(shown);
  session.commitEdit();
  expect(session.workbook).toBe(workbook);
  session.setText({ row: 0, col: 1 }, shown);
  expect(cellAt(session.grid, { row: 0, col: 1 }).text).toBe(stored.replace("=.5", "=0.5"));
  replaceAll(session, "=", "=1+");
  expect(cellAt(session.grid, first).text).toBe(
    stored.replace("=.5", "=0.5").replaceAll("=", "=1+"),
  );
});

test("conditions, formats and marks count as the user writes them", () => {
  const session = openSheet();
  for (const [row, text] of ["20", "21,5", "'0049", "'12", '=COUNTIF(A1:A4;">20,5")'].entries())
    session.setText({ row, col: 0 }, text);
  expect(session.values.slice(2, 5).map(([value]) => value)).toEqual(["0049", "12", 1]);
  const isText = { text: "", style: { numberFormat: "@" } };
  const column = ["80333", "1.10"].map((text) => session.typed(isText, text, { row: 0, col: 0 }));
  expect(column.map((cell) => shownText(cell, constantOf(cell)))).toEqual(["80333", "1.10"]);
});

/** As LibreOffice calculates them with German settings. */
test.each([
  ['=SUMMEWENN(A1:A2;">="&A2)', 21.5],
  ['=A2&" €"', "21,5 €"],
  ['=TEXT(A1;"#.##0,00")', "1.020,50"],
  ['=TEXT(A1;"#,##0.0")', "1.020,5"],
  ['=TEXT(46096;"TT.MM.JJJJ")', "15.03.2026"],
  ['=TEXT(46096;"d. mmmm yyyy")', "15. März 2026"],
])("%s puts numbers into texts as the user writes them", (formula, value) => {
  const session = openSheet();
  for (const [row, text] of ["-1.020,5", "21,5", formula.replace("A1;", "-A1;")].entries())
    session.setText({ row, col: 0 }, text);
  expect(session.values[2]?.[0]).toBe(value);
});

test.each([
  ["0.0%", "0.075", 0.075],
  ["0.0%", "7.5%", 0.075],
  ["0.000", "1.125", 1.125],
  [undefined, "0.075", "0.075"],
])("below the format %s, %j chosen from a file's list is %j", (numberFormat, text, value) => {
  const session = openSheet();
  session.setText({ row: 0, col: 0 }, "1");
  setStyle(session, { numberFormat });
  session.select({ row: 1, col: 0 });
  setStyle(session, { options: ["0.075", "7.5%", "1.125"] });
  chooseOption(session, text);
  expect(session.values[1]?.[0]).toBe(value);
});

test("an amount is found and replaced as it is shown", () => {
  const session = openSheet();
  for (const [row, text] of ["1.450,50", "=A1+A1", "7"].entries())
    session.setText({ row, col: 0 }, text);
  const amount = { text: "1450", style: { numberFormat: "#,##0.00" } };
  session.updateGrid(placeCells(session.grid, [{ row: 3, col: 0, cell: amount }]));
  expect(findCells(session.grid, session.values, "2.901,00")).toEqual([{ row: 1, col: 0 }]);
  session.setText({ row: 4, col: 0 }, "12\u00A0500 kg");
  expect(findCells(session.grid, session.values, "12 500 KG")).toEqual([{ row: 4, col: 0 }]);
  replaceAll(session, "12 500", "13");
  expect(session.values[4]?.[0]).toBe("13 kg");
  replaceAll(session, "1.450,00", "1.500,25");
  replaceAll(session, "2.901", "1");
  expect(session.values.slice(0, 4).map(([value]) => value)).toEqual([1450.5, 2901, 7, 1500.25]);
});

test.each([
  ["dd/mm/yyyy", "31.12.2026"],
  ['d/\\ mmmm "A/B"', "31. Dezember A/B"],
  ["#,##0\\ [$€-1]", "46.387 €"],
  ["[$$-409]#,##0.00", "$46.387,00"],
])("a value in the format %s is shown with the signs of the country", (numberFormat, shown) => {
  expect(shownText({ text: "46387", style: { numberFormat } }, 46_387)).toBe(shown);
});

test.each([
  ["#,##0.00;[Red]#,##0.00", -1450.5, "-1.450,50"],
  ["#,##0.00;[Red]#,##0.00", 1450.5, "1.450,50"],
  ["#,##0;[Red](#,##0)", -1450, "(1.450)"],
  // Whoever chose this wants no sign.
  ["#,##0;#,##0", -1450, "1.450"],
])("in the format %s, %s is shown as %s", (numberFormat, value, shown) => {
  expect(shownText({ text: "", style: { numberFormat } }, value)).toBe(shown);
});

test("a result without a format is shown without the noise of binary fractions", () => {
  expect(shownText({ text: "=A1-A2" }, -146.149999999994)).toBe("-146,15");
});

test("a total shows the cents of all that it adds, with the signs of the country", () => {
  const session = openSheet();
  for (const [row, text] of ["1.000", "800,50", "=SUM(A1:A2)"].entries())
    session.setText({ row, col: 0 }, text);
  expect(shownText(cellAt(session.grid, { row: 2, col: 0 }), session.values[2]?.[0] ?? null)).toBe(
    "1.800,50",
  );
});

test("the result of a pasted formula looks like the cells that come with it", async () => {
  const text = "01.05.2026\t=A1+30\t1.200,50 €\t=SUMME(C1;1,5)";
  vi.stubGlobal("navigator", { clipboard: { readText: async () => text } });
  onTestFinished(() => void vi.unstubAllGlobals());
  const session = openSheet();
  await paste(session);
  const shown = session.grid[0]!.map((cell, col) => shownText(cell, session.values[0]![col]!));
  expect(shown.slice(0, 4)).toEqual(["01.05.2026", "31.05.2026", "1.200,50 €", "1.202,00 €"]);
});

test("a pasted table is read as its own country writes numbers and dates", async () => {
  const clipboard = { readText: async () => "12/31/2026\t1,234.50\t€1,371.67\t$1,500.00" };
  vi.stubGlobal("navigator", { clipboard });
  onTestFinished(() => void vi.unstubAllGlobals());
  const session = openSheet();
  await paste(session);
  expect(session.values[0]!.slice(0, 4)).toEqual([46_387, 1234.5, 1371.67, 1500]);
});

test("the amounts of a file are numbers in any currency", () => {
  const text = 'Item,Price\nA,€12.50\nB,"$1,250.00"\nC,5 €/kg\n';
  const { grid } = readCsvSheet(text, csvDialect("a.csv", text));
  const values = grid.slice(1, 4).map((cells) => constantOf(cells[1]!));
  expect(values).toEqual([12.5, 1250, "5 €/kg"]);
});

test("a number typed where a date was is no day of 1900", () => {
  const session = openSheet();
  const first = { row: 0, col: 0 };
  const shown = () => shownText(cellAt(session.grid, first), session.values[0]![0]!);
  session.setText(first, "31.12.2026");
  clearSelection(session);
  session.setText(first, "12,5");
  expect(shown()).toBe("12,5");
  session.setText(first, "01.01.2027");
  session.setText(first, "46500");
  expect(shown()).toBe("23.04.2027");
});

test("with Shift, the results of formulas are pasted in their place, with all decimals", async () => {
  const clipboard = { writeText: async () => {}, readText: async () => "" };
  vi.stubGlobal("navigator", { clipboard });
  onTestFinished(() => void vi.unstubAllGlobals());
  const session = openSheet();
  for (const [col, text] of ["82,80 €", "=A1*1,045"].entries())
    session.setText({ row: 0, col }, text);
  session.select({ row: 0, col: 1 });
  copy(session);
  session.select({ row: 0, col: 0 });
  await paste(session, true);
  expect(session.grid[0]![0]).toMatchObject({ text: "86,526" });
  expect(session.values[0]!.slice(0, 2)).toEqual([86.526, 90.41967]);
  session.setText({ row: 1, col: 0 }, '="=1+"&1');
  session.select({ row: 1, col: 0 });
  copy(session);
  await paste(session, true);
  expect(session.values[1]![0]).toBe("=1+1");
});

test("a cell that is emptied, or that a text is pasted into, keeps its look", async () => {
  vi.stubGlobal("navigator", { clipboard: { readText: async () => "7\t31.12.2026" } });
  onTestFinished(() => void vi.unstubAllGlobals());
  const session = openSheet();
  for (const [col, text] of ["21%", "1.250,00 €"].entries()) session.setText({ row: 0, col }, text);
  setStyle(session, { fill: "#ffff00" });
  const first = () => session.grid[0]!.slice(0, 2);
  clearSelection(session);
  session.setText({ row: 0, col: 0 }, "9,5");
  expect(session.values[0]![0]).toBe(0.095);
  await paste(session);
  expect(session.values[0]!.slice(0, 2)).toEqual([0.07, 46_387]);
  expect(first()).toMatchObject([
    { style: { fill: "#ffff00", numberFormat: "0.0%" } },
    { style: { numberFormat: "m/d/yyyy" } },
  ]);
});

test.each([
  ["2,5", "a;b\n1,5;x\n", "a;b\n1,5;2,5\n2,5;\n"],
  ["2,5", "a,b\n1.5,x\n", "a,b\n1.5,2.5\n2.5,\n"],
  // As web shops write amounts.
  ["2,5", "a;b\n980;x\n1;\n63500.5;\n", "a;b\n980;2.5\n2.5;\n63500.5;\n"],
  // As Dutch banks write amounts.
  ["2,5", 'a,b\n"45,60",x\n"-1,05",\n', 'a,b\n"45,60","2,5"\n"2,5",\n'],
  ["1 1/2", "a,b\n1.5,x\n", "a,b\n1.5,1 1/2\n1.5,\n"],
  // As the French write amounts.
  ["1.250", "a;b\n1 500;x\n", "a;b\n1 500;1250\n1250;\n"],
  ["2,5", "", ";\n;2,5\n2,5;\n"],
  ["2,5", "a;b\n", "a;b\n;2,5\n2,5;\n"],
  ["=A2+1", "a,b\n12/31/2026,x\n", "a,b\n12/31/2026,1/1/2027\n1/1/2027,\n"],
])(
  "%s that is typed into %j is written as the file writes its values",
  async (typed, text, expected) => {
    const dialect = csvDialect("a.csv", text);
    const session = new SpreadsheetSession({
      initialSheets: [readCsvSheet(text, dialect)],
      allowFormatting: false,
      allowMultipleSheets: false,
      onSave: async ([sheet], values) => {
        written = writeCsvSheet(sheet!, values.get(sheet!.id) ?? [], dialect);
      },
    });
    let written = "";
    session.setText({ row: 1, col: 1 }, typed);
    session.setText({ row: 2, col: 0 }, "=B2");
    await session.save();
    expect(written).toBe(expected);
  },
);

test.each([
  ["a.csv", "Due\n12/31/2026\n1/5/2027\n", "Due\n12/31/2026\n1/5/2027\n2/1/2027\n"],
  ["a.csv", "Due\n2026-12-31\n", "Due\n2026-12-31\n2027-02-01\n"],
  ["a.csv", "Due\n31-12-2026\n", "Due\n31-12-2026\n01-02-2027\n"],
  ["a.csv", "Due\n31-Dec-2026\n", "Due\n31-Dec-2026\n01-Feb-2027\n"],
  ["a.csv", "Due\n31.12.2026\n", "Due\n31.12.2026\n1.2.2027\n"],
])(
  "a date that is typed into %s with %j is written as the file writes dates",
  (path, text, expected) => {
    const dialect = csvDialect(path, text);
    const sheet = readCsvSheet(text, dialect);
    const row = text.split("\n").length - 1;
    const grid = placeCells(sheet.grid, [{ row, col: 0, cell: { text: "1.2.2027" } }]);
    expect(constantOf(cellAt(grid, { row: 1, col: 0 }))).toBe(46_387);
    expect(writeCsvSheet({ ...sheet, grid }, [], dialect)).toBe(expected);
  },
);
