import { parseCsvRows } from "#bridge/shared/csv.ts";
import { joinFields } from "../delimited-text.ts";
import type { ValueGrid } from "#bridge/shared/office/formula/recalculate.ts";
import {
  blankCell,
  gridSizeFor,
  isFormulaText,
  type SheetCell,
  type SheetModel,
  uneditedOrigin,
} from "#bridge/shared/office/formula/sheet.ts";
import { isFormula } from "#bridge/shared/office/formula/cell-values.ts";
import {
  type FormulaValue,
  isCalculated,
  valueToText,
} from "#bridge/shared/office/formula/values.ts";

/** How a file is written, so that saving changes only what was edited. */
export interface CsvDialect {
  delimiter: string;
  byteOrderMark: string;
  lineEnd: string;
}

/** Spreadsheet programs write semicolons where the comma is the decimal sign. */
function hasSemicolons(text: string): boolean {
  const header = /^[^\r\n]*/.exec(text)?.[0].replaceAll(/"[^"]*"/g, "") ?? "";
  return header.includes(";") && !header.includes(",");
}

export const csvDialect = (filePath: string, text: string): CsvDialect => ({
  delimiter: /\.tsv$/i.test(filePath) ? "\t" : hasSemicolons(text) ? ";" : ",",
  byteOrderMark: text.startsWith("\uFEFF") ? "\uFEFF" : "",
  lineEnd: /\r?\n/.exec(text)?.[0] ?? "\n",
});

function toCell(text: string | undefined): SheetCell {
  if (!text) return blankCell;
  return isFormulaText(text) ? { text, loaded: { text } } : { text };
}

export function readCsvSheet(text: string, { delimiter }: CsvDialect): SheetModel {
  const lines = parseCsvRows(text, { delimiter, keepBlankLines: true });
  const longest = lines.reduce((most, fields) => Math.max(most, fields.length), 0);
  const { rows, cols } = gridSizeFor({ rows: lines.length, cols: longest });
  const grid = Array.from({ length: rows }, (_row, row) =>
    Array.from({ length: cols }, (_cell, col) => toCell(lines[row]?.[col])),
  );
  return { id: "csv", name: "Sheet1", grid };
}

/** A file of plain text cannot say that a result is missing. */
const resultText = (value: FormulaValue) => (isCalculated(value) ? valueToText(value) : "");

/** A formula typed in the editor is written as its value; one that the file held stays as it was. */
export function writeCsvSheet(sheet: SheetModel, values: ValueGrid, dialect: CsvDialect): string {
  const lines = sheet.grid.map((cells, row) =>
    cells.map((cell, col) =>
      uneditedOrigin(cell) || !isFormula(cell) ? cell.text : resultText(values[row]?.[col] ?? null),
    ),
  );
  const lengths = lines.map((fields) => fields.findLastIndex((field) => field.trim() !== "") + 1);
  const cols = lengths.reduce((most, length) => Math.max(most, length), 1);
  const rows = Math.max(lengths.findLastIndex(Boolean) + 1, 1);
  const written = lines
    .slice(0, rows)
    .map((fields) => joinFields(fields.slice(0, cols), dialect.delimiter) + dialect.lineEnd);
  return dialect.byteOrderMark + written.join("");
}
