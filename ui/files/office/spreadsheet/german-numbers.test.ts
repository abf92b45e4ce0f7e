import { expect, test, vi } from "vitest";
import { constantOf, shownText } from "#bridge/shared/office/formula/cell-values.ts";
import { cellAt, createSheet } from "#bridge/shared/office/formula/sheet.ts";
import { csvDialect, readCsvSheet, writeCsvSheet } from "../csv/csv-sheet.ts";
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
  ["=(A1+1,5)*2", "=(A1+1.5)*2"],
  ['=IF(A1>1,5;"a;1,5";ROUND(A1;2))', '=IF(A1>1.5,"a;1,5",ROUND(A1,2))'],
  ["=SUM(1,5)", "=SUM(1,5)"],
  ["=SUM({1,2;3,4})", "=SUM({1,2;3,4})"],
])("the formula %s is stored as %s", (typed, stored) => {
  const session = openSheet();
  session.setText({ row: 1, col: 0 }, typed);
  expect(cellAt(session.grid, { row: 1, col: 0 }).text).toBe(stored);
});

test("a total shows the cents of all that it adds, with the signs of the country", () => {
  const session = openSheet();
  for (const [row, text] of ["1.000", "800,50", "=SUM(A1:A2)"].entries())
    session.setText({ row, col: 0 }, text);
  expect(shownText(cellAt(session.grid, { row: 2, col: 0 }), session.values[2]?.[0] ?? null)).toBe(
    "1.800,50",
  );
});

test.each([
  ["a;b\n1,5;x\n", "a;b\n1,5;2,5\n2,5;\n"],
  ["a,b\n1.5,x\n", "a,b\n1.5,2.5\n2.5,\n"],
  ["", ";\n;2,5\n2,5;\n"],
  ["a;b\n", "a;b\n;2,5\n2,5;\n"],
])("what is typed into %j is written as the file writes numbers", async (text, expected) => {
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
  session.setText({ row: 1, col: 1 }, "2,5");
  session.setText({ row: 2, col: 0 }, "=B2");
  await session.save();
  expect(written).toBe(expected);
});
