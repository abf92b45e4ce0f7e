import { clamp } from "#bridge/shared/clamp.ts";
import type {
  CellStyle,
  SheetCell,
  SheetRow,
  WorkbookTree,
  Worksheet,
} from "#bridge/shared/office/workbook-tree.ts";
import {
  bodyTextColor,
  type ColorChoice,
  type OfficeColorScheme,
  resolveColorScheme,
} from "../model/color-schemes.ts";
import {
  alignWithNumbers,
  emptyRow,
  spreadsheetCell,
  spreadsheetColumnWidths,
  spreadsheetRow,
  sumFormula,
} from "../model/xlsx-elements.ts";
import {
  isFilledList,
  isFilledText,
  listOf,
  longestRow,
  type LooseRecord,
  recordOf,
  textOf,
  widthsOf,
} from "./loose-input.ts";
import { readTable, typedNumber, type TypedValue, typedValue } from "./xlsx-table.ts";

export interface WorkbookInput extends ColorChoice {
  title?: string;
  sheets?: unknown[];
  worksheets?: unknown[];
  csv?: string;
  records?: unknown[];
  /** Rows, the first being the header. */
  data?: unknown[];
}

const middle = { vertical: "center" };
const middleRight = { ...middle, horizontal: "right" };

export const hasWorkbookContent = (input: WorkbookInput): boolean =>
  sheetSpecs(input) !== undefined;

export function buildXlsxFromToolInput(input: WorkbookInput): WorkbookTree {
  const scheme = resolveColorScheme(input);
  const specs = sheetSpecs(input) ?? [sampleSheet(input.title)];
  return {
    worksheets: specs.map((spec, index) =>
      isWorksheetTree(spec) ? spec : buildStyledSheet(recordOf(spec), index, scheme),
    ),
  };
}

function sheetSpecs({ title, sheets, worksheets, csv, records, data }: WorkbookInput) {
  const given = [sheets, worksheets].find(isFilledList);
  if (given) return given;
  if (isFilledText(csv)) return [{ name: title || "Data", title, csv }];
  return [records, data].some(isFilledList)
    ? [{ name: title || "Sheet1", title, records, data }]
    : undefined;
}

function sampleSheet(title: string | undefined): LooseRecord {
  return {
    name: "Summary",
    title: title || "Financial Summary",
    headers: ["Item", "Category", "Quantity", "Unit Price", "Total"],
    rows: [
      ["Item A", "Operations", 10, "$25.00", "$250.00"],
      ["Item B", "Services", 5, "$100.00", "$500.00"],
      ["Item C", "Supplies", 2, "$50.00", "$100.00"],
    ],
    totals: true,
  };
}

function isWorksheetTree(spec: unknown): spec is Worksheet {
  return Array.isArray(recordOf(listOf(recordOf(spec).rows)[0]).cells);
}

function buildStyledSheet(
  spec: LooseRecord,
  position: number,
  scheme: OfficeColorScheme,
): Worksheet {
  const { headers, rows } = readTable(spec);
  const columns = Array.from({ length: longestRow([headers, ...rows]) }, (_, column) => column);
  const fittedWidth = (column: number) => {
    const longest = [headers, ...rows].reduce(
      (most, row) => Math.max(most, textOf(row[column]).length),
      12,
    );
    return clamp(longest + 5, 14, 45);
  };
  const values = rows.map((row) => columns.map((column) => typedValue(row[column])));

  const headerStyle: CellStyle = {
    font: { bold: true, color: scheme.primaryText, size: 10.5 },
    fill: { type: "solid", color: scheme.primary },
    alignment: middle,
  };
  const top = titleRows(spec, scheme);
  const headerRow = { cells: headers.map((header) => spreadsheetCell(header, headerStyle)) };
  const dataRows = values.map((row, index) => ({
    cells: row.map((value) => dataCell(value, index % 2 === 1, scheme)),
  }));
  const totals =
    spec.totals && values.length > 0 ? [totalsRow(values, top.length + 2, scheme)] : [];
  return {
    name: textOf(spec.name) || `Sheet${position + 1}`,
    cols: spreadsheetColumnWidths(
      widthsOf(spec.colWidths, columns.length) ?? columns.map(fittedWidth),
    ),
    rows: [...top, ...alignWithNumbers([headerRow, ...dataRows, ...totals])],
  };
}

function titleRows({ title, subtitle }: LooseRecord, scheme: OfficeColorScheme): SheetRow[] {
  if (!title) return [];
  const line = (text: unknown, font: CellStyle["font"]) =>
    spreadsheetRow(spreadsheetCell(textOf(text), { font }));
  return [
    line(title, { bold: true, color: scheme.primary, size: 15 }),
    ...(subtitle ? [line(subtitle, { color: scheme.muted, italic: true, size: 10 })] : []),
    emptyRow,
  ];
}

function dataCell({ value, numFmt }: TypedValue, isStriped: boolean, scheme: OfficeColorScheme) {
  return spreadsheetCell(value, {
    font: { size: 10, color: bodyTextColor },
    border: { bottom: { style: "thin", color: scheme.border } },
    alignment: typeof value === "number" ? middleRight : middle,
    ...(numFmt && { numFmt }),
    ...(isStriped && { fill: { type: "solid", color: scheme.surface } }),
  });
}

function totalsRow(rows: TypedValue[][], firstRow: number, scheme: OfficeColorScheme): SheetRow {
  const style: CellStyle = {
    font: { bold: true, color: scheme.primary, size: 10.5 },
    fill: { type: "solid", color: scheme.surface },
    border: {
      top: { style: "thin", color: scheme.border },
      bottom: { style: "double", color: scheme.border },
    },
    alignment: middle,
  };
  const cells = (rows[0] ?? []).map((_, column): SheetCell => {
    const numbers = rows
      .flatMap((row) => row[column] ?? [])
      .filter(({ value }) => typeof value === "number");
    if (column === 0 || numbers.length === 0)
      return spreadsheetCell(column === 0 ? "Total" : "", style);
    // Stored for previews, which do not calculate. Rounding removes the noise of binary fractions.
    const sum = Number(
      numbers.reduce((total, { value }) => total + Number(value), 0).toPrecision(15),
    );
    // A sum of amounts is an amount, and one of percentages a percentage.
    const isUniform = new Set(numbers.map(({ numFmt }) => numFmt)).size === 1;
    const numFmt = (isUniform ? numbers[0] : typedNumber(sum))?.numFmt;
    const formula = sumFormula(column + 1, firstRow, firstRow + rows.length - 1);
    return { value: sum, formula, style: { ...style, numFmt, alignment: middleRight } };
  });
  return { cells };
}
