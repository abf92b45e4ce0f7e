import {
  columnFromOne,
  columnLettersFromOne,
  maxSheetColumns,
  maxSheetRows,
} from "../cell-references.ts";
import type { CellPosition, CellRange, SheetRange } from "./addresses.ts";

/** A row or a column of a reference, from 0. The mark is "$" or empty. */
interface Line {
  at: number;
  mark: string;
}

/** Without a column it is a whole row, and without a row a whole column. */
interface Corner {
  col?: Line;
  row?: Line;
}

export interface Reference {
  /** As it is written, such as "'My Sheet'!"; empty for the formula's own sheet. */
  prefix: string;
  from: Corner;
  to?: Corner;
}

const column = String.raw`\$?[a-z]{1,3}`;
const row = String.raw`\$?\d+`;
const cell = `${column}${row}`;
/** What names of sheets, cells and tables have without quotes. Many scripts write vowels as marks. */
export const nameSigns = String.raw`\p{L}\p{M}\p{N}_.·`;
// "Jan:Dec!B2" is that cell of several sheets; "A1:Dec!B2" is not.
export const plainSheets = String.raw`(?:(?![a-z]{1,3}\d+:)[${nameSigns}]+:)?[${nameSigns}]+`;
// Files have numbers for other files, as in "[1]Budget!B2".
const prefix = String.raw`'(?:[^']|'')+'!|(?:\[\d+\])?${plainSheets}!`;
const range = `${cell}:${cell}|${cell}|${column}:${column}|${row}:${row}`;
const end = String.raw`(?![${nameSigns}(!])`;

export const referenceStart = new RegExp(`(${prefix})?(${range})${end}`, "iuy");
/** An error in a formula. It follows a sheet's name where a cell of that sheet was deleted. */
export const errorLiteral = new RegExp(
  String.raw`(?:${prefix})?(#(?:[A-Z]+[!?]|DIV/0!|N/A))`,
  "uy",
);
// Texts, names of sheets before a name, and what stands in brackets hold no references.
const referencesAnywhere = new RegExp(
  String.raw`"(?:[^"]|"")*"?|(?<![${nameSigns}$!\]])(${prefix})?(${range})${end}|'(?:[^']|'')*'?!?|\[[^[\]]*\]`,
  "giu",
);

export const sheetPrefix = (name: string): string => `'${name.replaceAll("'", "''")}'!`;

/** The name in "'Bob''s'!". A prefix that names another file, or several sheets, has none here. */
export function sheetOfPrefix(text: string): string | null {
  return text === ""
    ? null
    : text
        .slice(0, -1)
        .replace(/^'(.*)'$/s, "$1")
        .replaceAll("''", "'");
}

function readCorner(text: string): Corner {
  const [, colMark = "", letters, rowMark = "", digits] =
    /^(?:(\$?)([a-z]+))?(?:(\$?)(\d+))?$/i.exec(text) ?? [];
  return {
    ...(letters && { col: { at: columnFromOne(letters) - 1, mark: colMark } }),
    ...(digits && { row: { at: Number(digits) - 1, mark: rowMark } }),
  };
}

export function readReference(prefixText: string | undefined, text: string): Reference {
  const [from = "", to] = text.split(":");
  return { prefix: prefixText ?? "", from: readCorner(from), ...(to && { to: readCorner(to) }) };
}

const writeCorner = ({ col, row: line }: Corner) =>
  (col ? col.mark + columnLettersFromOne(col.at + 1) : "") +
  (line ? `${line.mark}${line.at + 1}` : "");

const isInSheet = ({ col, row: line }: Corner) =>
  (!col || (col.at >= 0 && col.at < maxSheetColumns)) &&
  (!line || (line.at >= 0 && line.at < maxSheetRows));

/** The cells of a reference. A whole column reaches to the last row of a sheet. */
export function rangeOf({ from, to = from }: Reference): CellRange {
  const rows = [from.row?.at ?? 0, to.row?.at ?? maxSheetRows - 1];
  const cols = [from.col?.at ?? 0, to.col?.at ?? maxSheetColumns - 1];
  return {
    minRow: Math.min(...rows),
    maxRow: Math.max(...rows),
    minCol: Math.min(...cols),
    maxCol: Math.max(...cols),
  };
}

/** Replaces each reference of a formula; by "#REF!" when nothing is returned or it left the sheet. */
export function rewriteReferences(
  formula: string,
  rewrite: (reference: Reference) => Reference | undefined,
): string {
  return formula.replace(
    referencesAnywhere,
    (whole, prefixText: string | undefined, text: string | undefined) => {
      if (text === undefined) return whole;
      const reference = readReference(prefixText, text);
      const changed = rewrite(reference);
      if (changed === reference) return whole;
      const corners = changed ? [changed.from, ...(changed.to ? [changed.to] : [])] : [];
      return changed && corners.every(isInSheet)
        ? changed.prefix + corners.map(writeCorner).join(":")
        : "#REF!";
    },
  );
}

/** What a formula depends on. */
export interface FormulaInputs {
  references: SheetRange[];
  readsClock: boolean;
  /** The numbers of rows or columns. */
  readsPlaces: boolean;
  /** Names, tables, INDIRECT and all that has a colon may read any cell. */
  readsUnknown: boolean;
}

const unknownInputs = new RegExp(
  String.raw`[[:]|\b(?:INDIRECT|OFFSET)\(|[\p{L}_][${nameSigns}]*(?![${nameSigns}(])`,
  "iu",
);

/** The result is another one on each day. */
export const readsClock = (formula: string): boolean => /\b(?:TODAY|NOW)\(/i.test(formula);

export function findInputs(formula: string): FormulaInputs {
  const references: SheetRange[] = [];
  const rest = formula.replace(
    referencesAnywhere,
    (whole, prefixText: string | undefined, text: string | undefined) => {
      if (text === undefined) return whole.startsWith("[") ? "[" : " ";
      const reference = readReference(prefixText, text);
      references.push({ sheet: sheetOfPrefix(reference.prefix), range: rangeOf(reference) });
      return reference.prefix.includes(":") ? ":" : " ";
    },
  );
  return {
    references,
    readsClock: readsClock(rest),
    readsPlaces: /\b(?:ROW|COLUMN)\(/i.test(rest),
    readsUnknown: unknownInputs.test(rest.replaceAll(/\b(?:TRUE|FALSE)\b/gi, " ")),
  };
}

/** Whether a formula names this cell of its own sheet, alone. */
export const readsCell = (formula: string, at: CellPosition): boolean =>
  findInputs(formula).references.some(
    ({ sheet, range: { minRow, maxRow, minCol, maxCol } }) =>
      sheet === null &&
      [minRow, maxRow].every((line) => line === at.row) &&
      [minCol, maxCol].every((line) => line === at.col),
  );

/**
 * As copying a formula by so many rows and columns does: what is marked with "$" stays, unless the cells
 * themselves have moved.
 */
export function shiftReference(
  { prefix: sheet, from, to }: Reference,
  rows: number,
  cols: number,
  haveMoved = false,
) {
  const shift = (line: Line | undefined, by: number) =>
    line && (haveMoved || !line.mark) ? { ...line, at: line.at + by } : line;
  const shiftCorner = ({ col, row: line }: Corner): Corner => ({
    col: shift(col, cols),
    row: shift(line, rows),
  });
  return { prefix: sheet, from: shiftCorner(from), ...(to && { to: shiftCorner(to) }) };
}

export function shiftFormulaReferences(
  formula: string,
  rows: number,
  cols: number,
  haveMoved = false,
): string {
  if (rows === 0 && cols === 0) return formula;
  return rewriteReferences(formula, (reference) =>
    shiftReference(reference, rows, cols, haveMoved),
  );
}
