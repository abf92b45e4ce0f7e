/*
 * Finds values in rows and columns, and answers questions about the place and size of ranges. A
 * lookup first reduces its range to a `Line`, then gets a position from one of three searches:
 * equal, equal with wildcards, or nearest in sorted values. These searches count from 0 and return
 * -1 when nothing fits; the callers turn that into an error, a fallback, or a position from 1.
 */
import { endOtherwise, isPattern, orderOf, wildcardTest } from "../compare.ts";
import { placesLike } from "../equal-cells.ts";
import { FormulaError, formulaErrors, type FormulaValue, raise, uncalculated } from "../values.ts";
import {
  type CallArguments,
  define,
  defineForRanges,
  type FormulaFunction,
  type FunctionTable,
} from "./call.ts";

/** One row or column of a range. */
interface Line {
  /**
   * May hold the full range, not just the line: only the first column counts if `isColumn` is
   * true, else only the first row.
   */
  rows: FormulaValue[][];
  isColumn: boolean;
}

const valuesOf = ({ rows, isColumn }: Line): FormulaValue[] =>
  isColumn ? rows.map((cells) => cells[0] ?? null) : (rows[0] ?? []);

/** The position of the first equal value; -1 without one. */
function findEqual(line: Line, key: FormulaValue): number {
  // Two texts can pass `orderOf` as equal and still be told apart by `endOtherwise`, so both are
  // asked.
  const isEqual = (value: FormulaValue) =>
    isComparable(value, key) &&
    !(typeof value === "string" && typeof key === "string" && endOtherwise(value, key)) &&
    orderOf(value, key) === 0;
  const { rows, isColumn } = line;
  // An empty key is looked up as 0, in line with `isComparable`.
  const places = placesLike(rows, key ?? 0);
  // Without a list of places, each value of the line is compared in turn.
  if (!places) return valuesOf(line).findIndex(isEqual);
  const width = rows[0]?.length ?? 0;
  // Places number the cells of the range row by row, so those outside the line must be skipped.
  // With a width of 3, place 6 is the first cell of the row at index 2, and place 7 is in no first
  // column.
  const found = places.find((place) =>
    isColumn
      ? place % width === 0 && isEqual(rows[place / width]?.[0] ?? null)
      : place < width && isEqual(rows[0]?.[place] ?? null),
  );
  return found === undefined ? -1 : found / (isColumn ? width : 1);
}

/** The same, where a text may have wildcards. */
function findMatching(line: Line, key: FormulaValue): number {
  if (typeof key !== "string" || !isPattern(key)) return findEqual(line, key);
  // Only texts can fit a pattern; a number is passed over even if its digits would.
  const fits = wildcardTest(key);
  return valuesOf(line).findIndex((value) => typeof value === "string" && fits(value));
}

/** The position of the last value up to the key, in values that rise; or down to it, if they fall. */
function findNearest(line: Line, key: FormulaValue, direction: 1 | -1 = 1): number {
  let found = -1;
  for (const [index, value] of valuesOf(line).entries()) {
    // Empty cells, errors and values of another type neither match nor end the search.
    if (!isComparable(value, key)) continue;
    // Stops at the first value beyond the key, so the line must be sorted. For 10, 20, 30 and key
    // 25, it stops at 30 and returns 1. With direction -1, 30, 20, 10 and key 15 also give 1.
    // Among equal values, the last one wins.
    if (orderOf(value, key) * direction > 0) break;
    found = index;
  }
  return found;
}

const isComparable = (value: FormulaValue, key: FormulaValue) =>
  value !== null && !(value instanceof FormulaError) && typeof value === typeof (key ?? 0);

/** Looks for a value in the first column, and returns the one in another column beside it; or the same with rows. */
const lookupIn = ({ isColumn }: { isColumn: boolean }): FormulaFunction =>
  defineForRanges(3, 4, (args) => {
    const [key, rows, position] = [args.value(0), args.rows(1), Math.trunc(args.number(2))];
    // A position below 1 and one beyond the range are different errors.
    if (position < 1) raise(formulaErrors.value);
    const width = rows[0]?.length ?? 0;
    if (position > (isColumn ? width : rows.length)) raise(formulaErrors.reference);
    // Leaving out the fourth argument means the nearest value, which needs a sorted line; only
    // false asks for an equal one.
    const find = args.boolean(3, true) ? findNearest : findMatching;
    const found = find({ rows, isColumn }, key);
    if (found < 0) raise(formulaErrors.notAvailable);
    return (isColumn ? rows[found]?.[position - 1] : rows[position - 1]?.[found]) ?? null;
  });

/** The values of an argument that must be one row or one column. */
function lineOf(args: CallArguments, index: number): Line {
  const rows = args.rows(index);
  // A block with several rows and several columns has no single order to search.
  if (rows.length > 1 && (rows[0]?.length ?? 0) > 1) raise(formulaErrors.notAvailable);
  // A single cell counts as a row, which `valuesOf` reads just as well.
  return { rows, isColumn: rows.length > 1 };
}

const match = defineForRanges(2, 3, (args) => {
  const [key, line, kind] = [args.value(0), lineOf(args, 1), args.number(2, 1)];
  // Zero asks for an equal value, a positive kind for rising values, a negative one for falling
  // values. The default is 1.
  const found = kind === 0 ? findMatching(line, key) : findNearest(line, key, kind > 0 ? 1 : -1);
  return found < 0 ? raise(formulaErrors.notAvailable) : found + 1;
});

const index = defineForRanges(2, 4, (args) => {
  if (args.has(3)) raise(uncalculated);
  const rows = args.rows(0);
  // With one row and two arguments, the second is the column: INDEX(A1:D1, 3) gives the third
  // cell, not a third row.
  const isOneRow = rows.length === 1 && args.count === 2;
  const [row, col] = isOneRow ? [1, args.number(1)] : [args.number(1), args.number(2, 1)];
  const [line, place] = [Math.trunc(row), Math.trunc(col)];
  const width = rows[0]?.length ?? 0;
  if (line < 0 || place < 0 || line > rows.length || place > width) raise(formulaErrors.reference);
  // Zero takes all rows, and likewise all columns below, so the result stays a block of rows even
  // for one cell.
  const lines = line === 0 ? rows : rows.slice(line - 1, line);
  return place === 0 ? lines : lines.map((cells) => cells.slice(place - 1, place));
});

const xLookup = defineForRanges(3, 6, (args) => {
  // Only an equal match, searched from first to last, is calculated; other modes raise
  // `uncalculated` rather than give a wrong value.
  const isUsual = args.number(4, 0) === 0 && (!args.has(5) || args.number(5) === 1);
  const found = isUsual ? findEqual(lineOf(args, 1), args.value(0)) : raise(uncalculated);
  // The fourth argument is asked for only when nothing was found.
  if (found < 0) return args.has(3) ? args.value(3) : raise(formulaErrors.notAvailable);
  const results = args.rows(2);
  // One row of results is read across; otherwise the first column is read downwards.
  return (results.length === 1 ? results[0]?.[found] : results[found]?.[0]) ?? null;
});

const choose = define(2, 255, (args) => {
  // The position is itself argument 0, so choice 1 is at index 1 and needs no shift.
  const position = Math.trunc(args.number(0));
  return position > 0 && position < args.count ? args.value(position) : raise(formulaErrors.value);
});

/** The numbers of the rows or columns of the argument, or that of the cell with the formula. */
const numbersOf = (name: "row" | "col"): FormulaFunction =>
  defineForRanges(0, 1, (args) => {
    const range = args.range(0)?.range;
    // Without an argument, the formula's own cell answers; an argument that is no range is an
    // error. Stored positions count from 0, hence the 1 added.
    if (!range) return args.count === 0 ? args.position[name] + 1 : raise(formulaErrors.value);
    const { minRow, maxRow, minCol, maxCol } = args.filledPart(range);
    return name === "row"
      ? Array.from({ length: maxRow - minRow + 1 }, (_, at) => [minRow + at + 1])
      : [Array.from({ length: maxCol - minCol + 1 }, (_, at) => minCol + at + 1)];
  });

const sizeOf = (name: "Row" | "Col"): FormulaFunction =>
  defineForRanges(1, 1, (args) => {
    // Takes the bounds as written, without `filledPart`, so empty rows and columns count too.
    const range = args.range(0)?.range ?? raise(formulaErrors.value);
    return range[`max${name}`] - range[`min${name}`] + 1;
  });

export const lookupFunctions: FunctionTable = {
  VLOOKUP: lookupIn({ isColumn: true }),
  HLOOKUP: lookupIn({ isColumn: false }),
  XLOOKUP: xLookup,
  MATCH: match,
  INDEX: index,
  CHOOSE: choose,
  ROW: numbersOf("row"),
  COLUMN: numbersOf("col"),
  ROWS: sizeOf("Row"),
  COLUMNS: sizeOf("Col"),
};
