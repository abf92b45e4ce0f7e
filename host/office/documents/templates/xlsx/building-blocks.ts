// Rows are numbered by their position, and the formulas rely on that: the title takes rows 1 to 3.
import type { CellStyle, SheetCell, SheetRow } from "#bridge/shared/office/workbook-tree.ts";
import {
  alignWithNumbers,
  currencyFormat,
  headerCellStyle,
  noteCellStyle,
  spreadsheetCell,
  spreadsheetColumnWidths,
  spreadsheetRow,
  spreadsheetRowWithBorder,
  totalCellStyle,
} from "../../model/xlsx-elements.ts";
import { standardTemplateColorMap, type TemplateLabel, type XlsxTemplate } from "../template.ts";

type Entry = string | number | { formula: string; result: number };
/** The number format of each column, "" for none. It applies to numbers and formulas only. */
type Formats = string[];

/** With its result on the sample values, for readers that do not calculate. */
export const formula = (text: string, result: number): Entry => ({ formula: text, result });

/** For sheets whose numbers are all amounts. */
export const amounts: Formats = Array<string>(5).fill(currencyFormat);

function numberStyle(entry: Entry, numFmt: string | undefined): CellStyle {
  if (typeof entry === "string") return {};
  return {
    ...(numFmt && { numFmt }),
    ...(typeof entry === "object" && { formula: entry.formula }),
  };
}

const valueOf = (entry: Entry) => (typeof entry === "object" ? entry.result : entry);

export function styledCell(entry: Entry, style: CellStyle, numFmt?: string): SheetCell {
  return spreadsheetCell(valueOf(entry), { ...style, ...numberStyle(entry, numFmt) });
}

export function dataRows(formats: Formats, ...rows: Entry[][]): SheetRow[] {
  return rows.map((entries) =>
    spreadsheetRowWithBorder(
      entries.map(valueOf),
      entries.map((entry, column) => numberStyle(entry, formats[column])),
    ),
  );
}

/** Null is an empty cell without the style of the row. */
export function totalRow(formats: Formats, entries: (Entry | null)[]): SheetRow {
  const cells = entries.map((entry, column) =>
    entry === null ? spreadsheetCell("") : styledCell(entry, totalCellStyle, formats[column]),
  );
  return { cells };
}

export const noteRow = (text: string): SheetRow =>
  spreadsheetRow(spreadsheetCell(text, noteCellStyle));

export function sheetTemplate(
  label: TemplateLabel,
  name: string,
  widths: number[],
  rows: (SheetRow | SheetRow[])[],
): XlsxTemplate {
  const all = rows.flat();
  const header = all.findIndex(({ cells }) => cells[0]?.style === headerCellStyle);
  const aligned = [...all.slice(0, header), ...alignWithNumbers(all.slice(header))];
  const sheet = { name, columns: spreadsheetColumnWidths(widths), rows: aligned };
  return { ...label, colorMap: standardTemplateColorMap, worksheets: [sheet] };
}
