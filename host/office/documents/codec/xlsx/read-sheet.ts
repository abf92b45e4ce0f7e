/*
 * Turns the XML of one sheet into rows, cells, column widths and validations of the workbook tree.
 * A row reader is made once per sheet and called for its rows from top to bottom, because row
 * numbers, shared formulas and filled ranges depend on what came before. For each cell it works
 * out the position, reads the value, adds the formula and counts the text. The context is handed
 * in from outside and carries the shared strings, the date styles and a running text count that
 * the reader increases.
 */
import {
  columnFromOne,
  columnLettersFromOne,
  maxSheetColumns,
  maxSheetRows,
} from "#bridge/shared/office/cell-references.ts";
import { type CellRange, isInRange } from "#bridge/shared/office/formula/addresses.ts";
import { rangeOf, readReference } from "#bridge/shared/office/formula/references.ts";
import type {
  CellValue,
  ColumnWidth,
  DataValidation,
  RichText,
  SheetCell,
  SheetRow,
} from "#bridge/shared/office/workbook-tree.ts";
import { assertReadable } from "../refuse-endless.ts";
import { withoutUndefined } from "../values.ts";
import { child, childrenNamed, isTrue, toNumber, type XmlElement } from "../xml-reader.ts";
import { decodeCellText, readStringItem, textOfValue } from "./cell-text.ts";
import { serialToDate } from "./dates.ts";
import { readFunctionNames, shiftSharedFormula } from "./formulas.ts";

/** What the cells of all sheets refer to. */
export interface CellContext {
  sharedStrings: (string | RichText)[];
  /** By style index. */
  isDateStyle: boolean[];
  epoch: number;
  /**
   * Libraries that don't calculate store 0 or an earlier result, and ask the next program to calculate.
   * We ask so too, but say that our results are complete.
   */
  hasOldResults: boolean;
  /** The length of the texts and formulas that were read so far. */
  characterCount: number;
}

/**
 * Keeps the XML next to what was read from it. A cell and its element have the same index in their
 * lists, so neither list may be filtered alone.
 */
export interface ParsedRow {
  element: XmlElement;
  /** One for each of the row's cells. */
  cellElements: XmlElement[];
  row: SheetRow & { rowNumber: number };
}

/** A few bytes repeat a shared text or formula, so a small file could otherwise fill the memory. */
const maxCharacters = 100_000_000;

/**
 * Throws for a row that is zero, negative or a fraction, and for a position beyond the sheet's
 * limits. The lower bound of the column is left to the caller, which starts at 1.
 */
export function assertInsideSheet(row: number, column: number): void {
  if (!Number.isInteger(row) || row < 1 || row > maxSheetRows || column > maxSheetColumns)
    throw new Error(`Row ${row}, column ${column} is outside of a sheet`);
}

export const readRows = (sheet: XmlElement, context: CellContext): ParsedRow[] =>
  childrenNamed(child(sheet, "sheetData"), "row").map(createRowReader(context));

/** Reads the rows of one sheet, in their order. */
export function createRowReader(context: CellContext): (element: XmlElement) => ParsedRow {
  const readFormula = createFormulaReader();
  let rowNumber = 0;
  return (element) => {
    // A row may leave out its number and then follows the one before: after row 5 it is row 6.
    rowNumber = toNumber(element.attributes.r) ?? rowNumber + 1;
    assertInsideSheet(rowNumber, 1);
    const cellElements = childrenNamed(element, "c");
    let column = 0;
    const cells = cellElements.map((cellElement) => {
      // The same holds for cells. One without a reference after C5 is taken as D5.
      column = columnFromOne(cellElement.attributes.r ?? "") || column + 1;
      assertInsideSheet(rowNumber, column);
      const cell = readCell(cellElement, columnLettersFromOne(column) + rowNumber, context);
      // This is called for cells without a formula element too, as they may lie in a range that an
      // earlier cell fills.
      const { formula, arrayRange } = readFormula(child(cellElement, "f"), rowNumber, column);
      if (formula) cell.formula = readFunctionNames(formula);
      if (arrayRange) cell.arrayRange = arrayRange;
      // An old result next to a formula is dropped together with its error. Cells without a
      // formula keep their value.
      if (formula && context.hasOldResults) {
        cell.value = null;
        delete cell.error;
      }
      const { length } = textOfValue(cell.value);
      assertReadable(length);
      // The count runs on over rows and, with a shared context, over sheets. Formulas count at
      // their full length in each cell that repeats them.
      context.characterCount += length + (formula?.length ?? 0);
      if (context.characterCount > maxCharacters) throw new Error("It holds too much text");
      return cell;
    });
    const height = toNumber(element.attributes.ht);
    const row = {
      rowNumber,
      ...(height !== undefined && { height }),
      ...(isTrue(element.attributes.hidden) && { hidden: true }),
      cells,
    };
    return { element, cellElements, row };
  };
}

interface FilledRange {
  text: string;
  ref: string;
  range: CellRange;
}

/** A formula that fills a range is stored in its first cell only. */
function createFormulaReader() {
  // Keyed by the index of the group, with the place of the cell that holds the text, since later
  // cells are shifted relative to it.
  const shared = new Map<string | undefined, { text: string; row: number; column: number }>();
  let filled: FilledRange[] = [];
  return (
    element: XmlElement | undefined,
    row: number,
    column: number,
  ): { formula?: string; arrayRange?: string } => {
    if (!element) {
      // Ranges that end above this row can't be met again, because the rows come in order.
      // Dropping them keeps the search short.
      filled = filled.filter(({ range }) => range.maxRow >= row - 1);
      const around = filled.find(({ range }) =>
        isInRange(range, { row: row - 1, col: column - 1 }),
      );
      // With an array formula in A1 for A1:A3, the cell A2 has no formula element but gets the
      // same text and range.
      return around ? { formula: around.text, arrayRange: around.ref } : {};
    }
    const { text, attributes } = element;
    const { t: type, ref } = attributes;
    if ((type === "array" || type === "dataTable") && ref) {
      const range = rangeOf(readReference("", ref));
      // The file says of a data table's formula only where its inputs are.
      const formula = text || "TABLE()";
      filled.push({ text: formula, ref, range });
      return { formula, arrayRange: ref };
    }
    if (type !== "shared") return { formula: text };
    // Only a cell with text starts a group. If B2 holds A2*2, an empty member in B4 is shifted by
    // two rows and no columns and reads A4*2. A member that comes before any text gets no formula.
    if (text) shared.set(attributes.si, { text, row, column });
    const first = shared.get(attributes.si);
    if (!first) return {};
    return { formula: shiftSharedFormula(first.text, row - first.row, column - first.column) };
  };
}

function readCell(element: XmlElement, reference: string, context: CellContext): SheetCell {
  const style = toNumber(element.attributes.s) ?? 0;
  const cell: SheetCell = { reference, value: readValue(element, style, context) };
  if (style) cell.style = style;
  if (element.attributes.t === "e") cell.error = child(element, "v")?.text;
  return cell;
}

function readValue(element: XmlElement, style: number, context: CellContext): CellValue {
  // An inline text is complete in itself, so it is taken before the stored value is looked at.
  const inline = child(element, "is");
  if (inline) return readStringItem(inline);
  const text = child(element, "v")?.text;
  if (text === undefined) return null;
  switch (element.attributes.t) {
    case "s":
      return context.sharedStrings[Number(text)] ?? "";
    case "str":
      return decodeCellText(text);
    case "b":
      return isTrue(text);
    case "d": {
      // A time without a zone would be read as local time, while a date alone is read as UTC. The
      // added Z makes both UTC, so the result doesn't depend on the machine. What can't be parsed
      // stays a text.
      const time = Date.parse(/T[\d:.]+$/.test(text) ? `${text}Z` : text);
      return Number.isNaN(time) ? text : new Date(time);
    }
    default: {
      const number = toNumber(text);
      if (number === undefined) return null;
      // A number becomes a date only if its style says so, and stays a number when the conversion
      // gives nothing.
      return (context.isDateStyle[style] && serialToDate(number, context.epoch)) || number;
    }
  }
}

export function readColumns(sheet: XmlElement): ColumnWidth[] {
  return childrenNamed(child(sheet, "cols"), "col").flatMap(({ attributes }) => {
    const [min, max, width] = [attributes.min, attributes.max, attributes.width].map(toNumber);
    const style = toNumber(attributes.style);
    // Columns count from 1, so a missing or zero bound drops the entry. A width of 0 is a real
    // value and is kept.
    return min && max && width !== undefined
      ? [{ min, max, width, ...(style !== undefined && { style }) }]
      : [];
  });
}

/**
 * The sourceId is the place in the file's list, counted from zero, so the order of the elements
 * matters here.
 */
export function readValidations(sheet: XmlElement): DataValidation[] {
  return childrenNamed(child(sheet, "dataValidations"), "dataValidation").map((element, index) =>
    withoutUndefined({
      type: element.attributes.type,
      sqref: element.attributes.sqref ?? "",
      formula1: child(element, "formula1")?.text,
      allowBlank: isTrue(element.attributes.allowBlank),
      sourceId: String(index),
    }),
  );
}
