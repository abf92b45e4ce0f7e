/*
 * Turns cell addresses such as "B3" into numeric positions and back, and builds, tests and walks
 * rectangles of cells. Both bounds of a range belong to it, and the tests and loops here rely on
 * each minimum being no larger than its maximum.
 */
import { columnFromOne, columnLettersFromOne } from "../cell-references.ts";

/** Rows and columns count from 0. */
export type CellPosition = { row: number; col: number };
export type CellRange = { minRow: number; maxRow: number; minCol: number; maxCol: number };
/** A null sheet is the formula's own. */
export type SheetRange = { sheet: string | null; range: CellRange };

/**
 * The imported helpers count columns from 1, hence the shift by one here and in `columnIndex`.
 */
export const columnLetters = (col: number): string => columnLettersFromOne(col + 1);
export const columnIndex = (letters: string): number => columnFromOne(letters) - 1;
export const cellAddress = ({ row, col }: CellPosition): string => columnLetters(col) + (row + 1);

export function parseCellAddress(text: string): CellPosition | undefined {
  // Dollar signs are dropped: "$B$3" gives row 2, column 1. A range or a sheet name before the
  // address fails the match and gives undefined.
  const [, letters, digits] = /^\$?([a-z]+)\$?(\d+)$/i.exec(text) ?? [];
  return letters ? { row: Number(digits) - 1, col: columnIndex(letters) } : undefined;
}

const isSamePosition = (a: CellPosition, b: CellPosition): boolean =>
  a.row === b.row && a.col === b.col;

/**
 * The corners stay in the order given; only `rangeBetween` sorts them.
 */
export const rangeLabel = (from: CellPosition, to: CellPosition): string =>
  isSamePosition(from, to) ? cellAddress(from) : `${cellAddress(from)}:${cellAddress(to)}`;

/**
 * Takes any two opposite corners: C5 and A9 give rows 4 to 8 and columns 0 to 2.
 */
export const rangeBetween = (a: CellPosition, b: CellPosition): CellRange => ({
  minRow: Math.min(a.row, b.row),
  maxRow: Math.max(a.row, b.row),
  minCol: Math.min(a.col, b.col),
  maxCol: Math.max(a.col, b.col),
});

export const firstOfRange = (range: CellRange): CellPosition => ({
  row: range.minRow,
  col: range.minCol,
});

export const lastOfRange = (range: CellRange): CellPosition => ({
  row: range.maxRow,
  col: range.maxCol,
});

export const isInRange = (range: CellRange, { row, col }: CellPosition): boolean =>
  row >= range.minRow && row <= range.maxRow && col >= range.minCol && col <= range.maxCol;

/** Row by row, left to right. */
export function positionsIn(range: CellRange): CellPosition[] {
  // Holds an object for every cell, so its size grows with the area.
  const positions = [];
  for (let row = range.minRow; row <= range.maxRow; row++)
    for (let col = range.minCol; col <= range.maxCol; col++) positions.push({ row, col });
  return positions;
}
