import { parseCsvRows } from "#bridge/shared/csv.ts";
import { joinFields } from "../delimited-text.ts";
import { recalculateWorkbook } from "../formula/recalculate.ts";
import {
  blankCell,
  gridSizeFor,
  isFormulaText,
  type SheetCell,
  type SheetModel,
  uneditedOrigin,
} from "../formula/sheet.ts";
import { valueToText } from "../formula/values.ts";

/** How a file is written, so that saving changes only what was edited. */
export interface CsvDialect {
  delimiter: string;
  byteOrderMark: string;
  lineEnd: string;
}

export const csvDialect = (filePath: string, text: string): CsvDialect => ({
  delimiter: /\.tsv$/i.test(filePath) ? "\t" : ",",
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
  const { rows, cols } = gridSizeFor(lines.length, longest);
  const grid = Array.from({ length: rows }, (_row, row) =>
    Array.from({ length: cols }, (_cell, col) => toCell(lines[row]?.[col])),
  );
  return { id: "csv", name: "Sheet1", grid };
}

/** A formula typed in the editor is written as its value; one that the file held stays as it was. */
export function writeCsvSheet(sheet: SheetModel, dialect: CsvDialect): string {
  const values = recalculateWorkbook([sheet]).get(sheet.id);
  const lines = sheet.grid.map((cells, row) =>
    cells.map((cell, col) => uneditedOrigin(cell)?.text ?? valueToText(values?.[row]?.[col] ?? "")),
  );
  const lengths = lines.map((fields) => fields.findLastIndex((field) => field.trim() !== "") + 1);
  const cols = lengths.reduce((most, length) => Math.max(most, length), 1);
  const rows = Math.max(lengths.findLastIndex(Boolean) + 1, 1);
  const written = lines
    .slice(0, rows)
    .map((fields) => joinFields(fields.slice(0, cols), dialect.delimiter) + dialect.lineEnd);
  return dialect.byteOrderMark + written.join("");
}
