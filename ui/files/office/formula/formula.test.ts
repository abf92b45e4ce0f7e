/*
 * Checks formula evaluation, reference shifting, series filling and number formatting against
 * tables of expected results. The formula cases go through compute, which runs a full
 * recalculation on small grids of text. The random edits feed each computed workbook into the next
 * step and compare it with a full recalculation, while shifting, filling and formatting are called
 * directly, without a workbook.
 */
import { expect, test } from "vitest";
import { sheetOf } from "../test-support/sheets.ts";
import { fillSeriesCell } from "./fill.ts";
import { formatCellNumber } from "./number-formats.ts";
import { computeWorkbook, recalculateWorkbook, type WorkbookValues } from "./recalculate.ts";
import { createGrid, placeCells } from "./sheet.ts";
import { shiftFormulaReferences } from "./shift.ts";
import { valueToText } from "./values.ts";

/**
 * A2 is blank, D1 computes to an error, and D2 and D3 are numbers only once "%" and "," are
 * ignored. So COUNT finds 7 numbers (2 in A, 3 in C, 2 in D) and COUNTA 11 of the 12 cells.
 */
const data = [
  ["1", "a", "10", "=1/0"],
  ["", "B", "20", "7%"],
  ["3", "c", "30", "1,200"],
];

function compute(rows: string[][]) {
  const workbook = [sheetOf(rows), sheetOf([["other"]], "My Sheet")];
  return recalculateWorkbook(workbook).get("Sheet1") ?? [];
}

test.each(
  Object.entries({
    "-2^2": "-4",
    "2^3^2": "512",
    "2^-1+50%%": "0.505",
    '1+2*3&"x"="7X"': "TRUE",
    "10-2-3": "5",
    "C1>9": "TRUE",
    "TRUE=1": "FALSE",
    "A2=0": "FALSE",
    "-A2": "0",
    "AA1+1": "1",
    "C3:A1": "1",
    "'my sheet'!A1&My Sheet!$A$1": "otherother",
    "Nowhere!A1": "#REF!",
    "sum(D1:D3,TRUE)": "1207",
    "AVERAGE(A1:B3)": "2",
    "AVERAGE(B1)": "#DIV/0!",
    "COUNT(A1:D3)&COUNTA(A1:D3)": "711",
    "MIN()&MIN(C1:C3)&MAX(-A1,-A3)": "010-1",
    'COUNTIF(A1:A3,"<2")': "2",
    'COUNTIF(A1:A3,"<>")': "2",
    'COUNTIF(A1:B3,">1")': "#VALUE!",
    'SUMIF(B1:B3,"b",C1:C3)+SUMIF(C1:C3,">=20")': "70",
    'VLOOKUP("b",B1:C3,2)': "20",
    'VLOOKUP("b",B1:C3,3)': "#REF!",
    'VLOOKUP("z",B1:C3,2)': "#N/A",
    'VLOOKUP("a",B1,1)': "#VALUE!",
    'IF("yes",1/0,2)&IF(1)': "2TRUE",
    "AND()&OR(0,A2)&NOT(0)": "TRUEFALSETRUE",
    "IFERROR(1/0)": "#N/A",
    "IFERROR(D1,0)": "0",
    D1: "#DIV/0!",
    "D1+1": "#VALUE!",
    'LEFT("abc",-1)&RIGHT("abc",5)&RIGHT("abc",0)&MID("abcdef",3,2)': "ababccd",
    'CONCAT(UPPER(B1),LOWER(B2),LEN(TRIM(" a  b ")))': "Ab4",
    'TEXT(1234.5,"#,##0.00")&TEXT(0.5," 0%")&TEXT(3.6,"0.0")': "1234.5050%4",
    "ROUND(-2.5)&ROUND(1234,-2)&ROUNDUP(-1.21,1)&ROUNDDOWN(1.9)": "-21200-1.31",
    'ROUNDDOWN(19.99,2)&" "&ROUNDUP(1.1,2)&" "&ROUND(1.005,2)': "19.99 1.1 1.01",
    'ROUND(123456,-5)&" "&INT(4.35*100)': "100000 435",
    "MOD(-1,3)&INT(-1.5)&ABS(-4)": "2-24",
    "SQRT(-4)": "#NUM!",
    "POWER(-8,1/3)": "#NUM!",
    '"left open': "left open",
    "LOG10(1)": "#NAME?",
    "SUM(1,,2)": "#NAME?",
    "LEN()": "#ERROR!",
    "1+": "#ERROR!",
    "(1": "#ERROR!",
    "1 2": "#ERROR!",
  }),
)("=%s is %s", (formula, expected) => {
  // The formula lands in A4, below the data, so a range such as A1:D3 does not include it.
  expect(valueToText(compute([...data, [`=${formula}`]])[3]?.[0] ?? "")).toBe(expected);
});

test("the reference that closes a loop reads #CIRCULAR!", () => {
  // A1 is begun first and asks for B1, which finds A1 unfinished and takes "#CIRCULAR!" as its
  // value. Adding 1 to that text then gives A1 #VALUE!.
  expect(compute([["=B1+1", "=A1"]])[0]?.slice(0, 2)).toEqual(["#VALUE!", "#CIRCULAR!"]);
  // The sum meets its own cell as the text "#CIRCULAR!", which is not numeric and is skipped: 2 +
  // 3 = 5.
  expect(compute([["=SUM(A1:A3)"], ["2"], ["3"]])[0]?.[0]).toBe(5);
});

test("computing only what an edit affects gives the same values as computing everything", () => {
  let seed = 1;
  const below = (limit: number) => (seed = (seed * 48_271) % 2_147_483_647) % limit;
  const reference = () => `${["", "", "One!", "two!"][below(4)]}${"ABC"[below(3)]}${below(4) + 1}`;
  const formulas = [
    () => "=1+",
    () => `=-${reference()}%`,
    () => `=IF(${reference()}>4,${reference()},1)`,
    () => `=SUM(${reference()}:C4)`,
  ];
  let computed = computeWorkbook(
    ["One", "Two"].map((name) => ({ id: name, name, grid: createGrid(4, 3) })),
  );
  const shown = (values: WorkbookValues) => [...values.values()].join(";");
  for (let edit = 0; edit < 1000; edit++) {
    const index = below(2);
    const sheet = computed.workbook[index]!;
    // Picks 4 to 7 find no formula, so about half of the edits write a plain digit.
    const text = formulas[below(8)]?.() ?? String(below(10));
    const grid = placeCells(sheet.grid, [{ row: below(4), col: below(3), cell: { text } }]);
    computed = computeWorkbook(computed.workbook.with(index, { ...sheet, grid }), computed);
    expect(shown(computed.values)).toBe(shown(recalculateWorkbook(computed.workbook)));
  }
});

test("a chain of 20,000 references and endless brackets don't overflow the stack", () => {
  // The last formula reads a blank below the grid and gives 1, and each one above adds 1. Were
  // IFERROR to catch the error that unwinds the stack, its -1 would spoil the total.
  const chain = Array.from({ length: 20_000 }, (_, row) => [`=IFERROR(A${row + 2},-1)+1`]);
  expect(compute(chain)[0]?.[0]).toBe(20_000);
  expect(compute([[`=${"(".repeat(50_000)}`]])[0]?.[0]).toBe("#ERROR!");
});

// B2 stops at A1 instead of leaving the sheet. LOG10, the quoted text and the sheet names Q1 and
// FY24 look like references but must not move.
test.each([
  ["A1+$B$1+C$2+$D3", 1, 1, "B2+$B$1+D$2+$D4"],
  ["B2", -5, -5, "A1"],
  ['LOG10(a1)&"A1"', 1, 0, 'LOG10(A2)&"A1"'],
  ["Q1!A1+'FY24 plan'!A1", 1, 0, "Q1!A2+'FY24 plan'!A2"],
])("%s shifted by %i rows and %i columns is %s", (formula, rows, cols, expected) => {
  expect(shiftFormulaReferences(formula, rows, cols)).toBe(expected);
});

// 1, 2, 4 goes on from its last number by the average step, (4 - 1) / 2 = 1.5.
test.each([
  [["0.1"], ["1.1", "2.1", "3.1"]],
  [
    ["1", "2", "4"],
    ["5.5", "7", "8.5"],
  ],
  [
    ["a", "b"],
    ["a", "b", "a"],
  ],
  [["Box 008"], ["Box 009", "Box 010", "Box 011"]],
  [["=A1"], ["=A2", "=A3", "=A4"]],
])("filling down from %j gives %j", (texts, expected) => {
  const sources = texts.map((text) => ({ text }));
  expect([1, 2, 3].map((step) => fillSeriesCell(sources, step, "row").text)).toEqual(expected);
});

// The currency and date cases expect a US default locale, since the formatters take the runtime's
// own.
test.each([
  ["1234.5", "currency", "$1,234.50"],
  ["-0.5", "integer", "0"],
  ["0.256", "percent", "25.6%"],
  ["soon", "number", "soon"],
  ["2026-03-01", "date", "3/1/2026"],
  ["2026-02-30", "date", "2026-02-30"],
] as const)("%s as %s shows %s", (text, format, expected) => {
  expect(formatCellNumber(text, format)).toBe(expected);
});
