// The styles and rows that worksheets are composed of, in the template palette.
import { columnLettersFromOne } from "#bridge/shared/office/cell-references.ts";
import { isRightToLeft } from "#bridge/shared/office/direction.ts";
import { userForms } from "#bridge/shared/office/local-forms.ts";
import { collectOfficeText } from "#bridge/shared/office/text.ts";
import type {
  CellAlignment,
  CellStyle,
  CellValue,
  ColumnWidth,
  SheetCell,
  SheetRow,
} from "#bridge/shared/office/workbook-tree.ts";
import { templatePalette } from "./color-schemes.ts";
import "../user-country.ts";

const { primary, primaryText, surface, muted, border } = templatePalette;
const thinLine = { style: "thin", color: border };

/** An invoice to a customer in Bern is in francs. */
export const currencyFormat = userForms.currencyFormat;
export const percentFormat = "0.0%";
export const integerFormat = "#,##0";

const emphasized: CellStyle = {
  font: { bold: true, color: primary, size: 10 },
  fill: { type: "solid", color: surface },
};

export const headerCellStyle: CellStyle = {
  font: { bold: true, color: primaryText, size: 10 },
  fill: { type: "solid", color: primary },
  alignment: { vertical: "center" },
};
export const sectionCellStyle: CellStyle = { ...emphasized, border: { bottom: thinLine } };
export const totalCellStyle: CellStyle = { ...emphasized, border: { top: thinLine } };
export const labelCellStyle: CellStyle = { font: { bold: true, color: muted, size: 9 } };
export const noteCellStyle: CellStyle = { font: { color: muted, italic: true, size: 9 } };
const borderedCellStyle: CellStyle = { border: { bottom: thinLine } };
const sheetTitleStyle: CellStyle = { font: { bold: true, color: primary, size: 16 } };
const sheetSubtitleStyle: CellStyle = { font: { color: muted, italic: true, size: 10 } };

/** Column and rows count from 1. */
export function sumFormula(column: number, firstRow: number, lastRow: number): string {
  const letters = columnLettersFromOne(column);
  return `SUM(${letters}${firstRow}:${letters}${lastRow})`;
}

export const spreadsheetCell = (value: CellValue, style?: CellStyle): SheetCell =>
  style ? { value, style } : { value };

export const spreadsheetRow = (...cells: SheetCell[]): SheetRow => ({ cells });

export const emptyRow = spreadsheetRow(spreadsheetCell(""));

export function spreadsheetHeaderRow(values: string[]): SheetRow {
  return { cells: values.map((value) => spreadsheetCell(value, headerCellStyle)) };
}

/** `styles` add to the border, by position. */
export function spreadsheetRowWithBorder(
  values: CellValue[],
  styles: (CellStyle | undefined)[] = [],
): SheetRow {
  return {
    cells: values.map((value, index) =>
      spreadsheetCell(value, { ...borderedCellStyle, ...styles[index] }),
    ),
  };
}

/**
 * Numbers stand at the right of their cells. For the rows of a table, header first, this moves their
 * headers there too, and indents the text in the column after them, which would touch them. In an Arabic
 * table that column stands at their left, and its text at the right of its cells.
 */
export function alignWithNumbers(rows: SheetRow[]): SheetRow[] {
  const hasNumbers = (rows[0]?.cells ?? []).map((_, column) =>
    rows.slice(1).some(({ cells }) => typeof cells[column]?.value === "number"),
  );
  const align = (cell: SheetCell, alignment: CellAlignment): SheetCell =>
    typeof cell.style === "object"
      ? { ...cell, style: { ...cell.style, alignment: { ...cell.style.alignment, ...alignment } } }
      : cell;
  const isMirrored = isRightToLeft(collectOfficeText(rows[0]).join(" "));
  return rows.map((row, index) => ({
    ...row,
    cells: row.cells.map((cell, column) => {
      if (hasNumbers[column]) return index === 0 ? align(cell, { horizontal: "right" }) : cell;
      if (hasNumbers[column - 1] && !isMirrored)
        return align(cell, { horizontal: "left", indent: 1 });
      // A day, above the texts of a timetable.
      const isDay = typeof cell.value === "number";
      return isDay ? align(cell, { horizontal: isMirrored ? "right" : "left" }) : cell;
    }),
  }));
}

export function spreadsheetColumnWidths(widths: number[]): ColumnWidth[] {
  return widths.map((width, index) => ({ min: index + 1, max: index + 1, width }));
}

export function spreadsheetTitleRows(title: string, subtitle: string): SheetRow[] {
  return [
    spreadsheetRow(spreadsheetCell(title, sheetTitleStyle)),
    spreadsheetRow(spreadsheetCell(subtitle, sheetSubtitleStyle)),
    emptyRow,
  ];
}

export function spreadsheetLabelValueRow(...pairs: [label: string, value: CellValue][]): SheetRow {
  return {
    cells: pairs.flatMap(([label, value]) => [
      spreadsheetCell(label, labelCellStyle),
      spreadsheetCell(value),
    ]),
  };
}
