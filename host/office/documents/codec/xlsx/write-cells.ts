/*
 * Writes the rows of the tree as sheet markup and reuses the old markup where the content is still
 * the same. `placeRows` settles the row and column numbers, then `writeRows` walks through new and
 * old rows together. It copies a row whole or passes its cells to `writeCell`, which again copies
 * or rebuilds. Rebuilding a cell registers its style with the shared `StyleSheet` and may call
 * `markArray`, so both are complete only after all rows are written.
 */
import { columnFromOne, columnLettersFromOne } from "#bridge/shared/office/cell-references.ts";
import { isArrayFormula as isArrayNode } from "#bridge/shared/office/formula/array-formulas.ts";
import { parseFormula } from "#bridge/shared/office/formula/parser.ts";
import { FormulaError } from "#bridge/shared/office/formula/values.ts";
import type { SheetCell, SheetRow } from "#bridge/shared/office/workbook-tree.ts";
import { isSameData } from "../values.ts";
import { child, type XmlElement } from "../xml-reader.ts";
import { escapeXml, outerXml, tag } from "../xml-writer.ts";
import { encodeCellText, textOfValue } from "./cell-text.ts";
import { dateToSerial } from "./dates.ts";
import { type RenamedColumn, writeFunctionNames } from "./formulas.ts";
import { assertInsideSheet, type CellContext, type ParsedRow } from "./read-sheet.ts";
import type { StyleSheet } from "./style-sheet.ts";

export interface WriteContext extends CellContext {
  styleSheet: StyleSheet;
  /** Those of tables, whose formulas have to follow. */
  renamedColumns: RenamedColumn[];
  /** Returns the number by which a cell tells that its array formula may fill the cells around. */
  markArray(): number | undefined;
}

export interface PlacedRow {
  row: SheetRow;
  /** By column, from 1. */
  cells: Map<number, SheetCell>;
}

interface OldCell {
  element: XmlElement;
  cell: SheetCell;
}

/**
 * The most that a cell can hold in Excel.
 */
const maxTextLength = 32_767;
const dateStyle = { numFmt: "yyyy-mm-dd" };
/** Spreadsheet programs refuse a file with any other error value. */
const storedErrors = /^#(NULL!|DIV\/0!|VALUE!|REF!|NAME\?|NUM!|N\/A)$/;

/** By row number. */
export function placeRows(rows: SheetRow[]): Map<number, PlacedRow> {
  const placed = new Map<number, PlacedRow>();
  let rowNumber = 0;
  for (const row of rows) {
    // A row without a number follows the one before: after row 5 comes 6. If two rows end up with
    // one number, the later replaces the earlier.
    rowNumber = row.rowNumber ?? rowNumber + 1;
    const cells = new Map<number, SheetCell>();
    let column = 0;
    assertInsideSheet(rowNumber, 1);
    for (const cell of row.cells) {
      // Only the column of the reference counts, as the row is already known. After a cell in C,
      // one without a reference lands in D.
      column = columnFromOne(cell.reference ?? "") || column + 1;
      assertInsideSheet(rowNumber, column);
      cells.set(column, cell);
    }
    placed.set(rowNumber, { row, cells });
  }
  return placed;
}

const ascending = (numbers: Iterable<number>) => [...numbers].toSorted((a, b) => a - b);

/** Each cell of a shared formula gets its own copy, since the one that holds it may have changed. */
const hasSharedFormula = (cell: XmlElement | undefined) =>
  child(cell, "f")?.attributes.t === "shared";

/**
 * A row is copied only if it states its own number, as its place would otherwise hang on the row
 * before. Shared formulas and results that may be outdated also force a rewrite, even where the
 * tree shows no change.
 */
const canBeCopied = ({ element, cellElements, row }: ParsedRow, { hasOldResults }: WriteContext) =>
  element.attributes.r &&
  !cellElements.some(hasSharedFormula) &&
  !(hasOldResults && row.cells.some(({ formula }) => formula));

/** Old rows that are left out lose their cells, but keep their height, format and outline level. */
export function writeRows(
  rows: Map<number, PlacedRow>,
  oldRows: ParsedRow[],
  context: WriteContext,
): string[] {
  const oldByNumber = new Map(oldRows.map((old) => [old.row.rowNumber, old]));
  // Joins both sets of numbers, because the format wants rows in ascending order: new rows 2 and 7
  // with old rows 1 and 2 give 1, 2, 7.
  return ascending(new Set([...rows.keys(), ...oldByNumber.keys()])).map((rowNumber) => {
    const old = oldByNumber.get(rowNumber);
    const { row, cells = [] } = rows.get(rowNumber) ?? {};
    if (old && canBeCopied(old, context) && isSameData(row, old.row)) return outerXml(old.element);

    const oldCells = new Map<string | undefined, OldCell>();
    // `cellElements` runs parallel to the row's cells, so one index finds both.
    old?.row.cells.forEach((cell, index) => {
      const element = old.cellElements[index];
      if (element) oldCells.set(cell.reference, { element, cell });
    });
    const content = [...cells]
      .toSorted(([a], [b]) => a - b)
      .map(([column, cell]) => {
        const reference = columnLettersFromOne(column) + rowNumber;
        return writeCell(cell, reference, oldCells.get(reference), context);
      });
    const height = row?.height;
    // Only a changed height is marked as custom. An unchanged one stays with the old attributes,
    // so a row that fits its height to the text goes on doing so.
    const newHeight = height !== undefined && height !== old?.row.height;
    // `spans` is dropped because the cells may now reach other columns.
    const attributes = {
      ...old?.element.attributes,
      r: rowNumber,
      spans: undefined,
      ...(newHeight && { ht: height, customHeight: true }),
    };
    return tag("row", attributes, content);
  });
}

function writeCell(
  cell: SheetCell,
  reference: string,
  old: OldCell | undefined,
  context: WriteContext,
): string {
  const oldFormula = child(old?.element, "f");
  const isShared = hasSharedFormula(old?.element);
  const hasOldResult = context.hasOldResults && old?.cell.formula;
  if (old?.element.attributes.r && !isShared && !hasOldResult && isSameData(cell, old.cell))
    return outerXml(old.element);

  // Only the first cell of a range has the formula that fills it.
  const formula = cell.arrayRange && !oldFormula ? undefined : formulaOf(cell);
  // The old markup knows whether the formula is an array formula, and over which range.
  const keepsFormula = oldFormula && formula && !isShared && formula === old?.cell.formula;
  const [type, value] = writeValue(cell, Boolean(formula), context);
  // Without a format, a date would show as its bare serial number.
  const style = cell.style ?? (cell.value instanceof Date ? dateStyle : undefined);
  // A kept formula brings its own markup and `cm`, so only a new or changed one is parsed.
  const isArray = formula && !keepsFormula && isArrayFormula(formula);
  // Style 0 is the default, so `s` is left out for it.
  const attributes = {
    r: reference,
    s: context.styleSheet.indexOf(style) || undefined,
    t: type,
    cm: keepsFormula ? old?.element.attributes.cm : isArray ? context.markArray() : undefined,
  };
  const formulaMarkup = keepsFormula
    ? outerXml(oldFormula)
    : formula &&
      tag(
        "f",
        isArray ? { t: "array", ref: reference } : {},
        escapeXml(writeFunctionNames(formula)),
      );
  return tag("c", attributes, formulaMarkup, value);
}

function isArrayFormula(formula: string): boolean {
  // The parser wants the equals sign that `formulaOf` took off. A formula that can't be parsed is
  // written as an ordinary one.
  const node = parseFormula({ text: `=${formula}` });
  return !(node instanceof FormulaError) && isArrayNode(node);
}

function formulaOf({ formula, style }: SheetCell): string | undefined {
  // The cell's own formula goes before the one in its style. Even an empty one does, and then no
  // formula is written.
  const inStyle = typeof style === "object" ? style?.formula : undefined;
  const text = typeof formula === "object" ? formula?.formula : formula;
  return (text ?? inStyle)?.replace(/^=/, "");
}

/**
 * Returns the cell's type attribute and its value markup. The order of the tests matters: an error
 * hides whatever value stands beside it.
 */
function writeValue(
  { value, error }: SheetCell,
  hasFormula: boolean,
  { epoch, sharedStrings }: CellContext,
): [type?: string, markup?: string] {
  // An error outside the list, such as #SPILL!, is stored as #VALUE!.
  if (error) return ["e", `<v>${storedErrors.test(error) ? error : "#VALUE!"}</v>`];
  if (typeof value === "boolean") return ["b", `<v>${Number(value)}</v>`];
  if (typeof value === "number" || value instanceof Date) {
    const number = value instanceof Date ? dateToSerial(value, epoch) : value;
    // Infinity and NaN have no form in the file, so they become an error.
    return Number.isFinite(number) ? [undefined, `<v>${number}</v>`] : ["e", "<v>#NUM!</v>"];
  }
  const text = textOfValue(value);
  if (text.length > maxTextLength)
    throw new Error(`A cell holds more than ${maxTextLength} characters`);
  // Comes before the test for empty text, so a formula that results in "" keeps that result.
  // Anything but a string here is left without a stored value.
  if (hasFormula) return typeof value === "string" ? ["str", `<v>${encodeCellText(text)}</v>`] : [];
  if (!text) return [];
  // Only objects carry a `sourceId`. For the rest the index is NaN and finds no shared string.
  const sharedIndex = typeof value === "object" ? Number(value?.sourceId) : Number.NaN;
  // Pointing at the old entry keeps the formatting of its runs, which the inline form below would
  // lose. If the value was edited, the two differ and the text goes inline.
  if (isSameData(value, sharedStrings[sharedIndex])) return ["s", `<v>${sharedIndex}</v>`];
  // Without the attribute, programs may drop blanks at the ends of the text.
  const space = /^\s|\s$|\n/.test(text) ? ' xml:space="preserve"' : "";
  return ["inlineStr", `<is><t${space}>${encodeCellText(text)}</t></is>`];
}
