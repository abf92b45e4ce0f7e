/*
 * Grows a rectangle from one cell, a row or column at a time, until no text touches it.
 */
import type { CellPosition, CellRange } from "../formula/addresses.ts";
import type { Grid } from "../formula/sheet.ts";

/** The list around a cell, as spreadsheet programs find it: up to the next empty row and column. */
export function regionAround(grid: Grid, { row, col }: CellPosition): CellRange {
  const range = { minRow: row, maxRow: row, minCol: col, maxCol: col };
  // Places outside the grid, such as row -1, count as empty, so growth stops at its edges.
  const isFilled = (at: number, column: number) => (grid[at]?.[column]?.text ?? "") !== "";
  function hasRow(at: number): boolean {
    // Looks one column past both sides, so corners count: from B2, text in C3 adds row 3, then
    // column C.
    for (let column = range.minCol - 1; column <= range.maxCol + 1; column++)
      if (isFilled(at, column)) return true;
    return false;
  }
  function hasColumn(column: number): boolean {
    for (let at = range.minRow - 1; at <= range.maxRow + 1; at++)
      if (isFilled(at, column)) return true;
    return false;
  }
  // Each step lengthens the sides, which may then touch more text, so all four are tried again.
  for (;;) {
    if (hasRow(range.minRow - 1)) range.minRow--;
    else if (hasRow(range.maxRow + 1)) range.maxRow++;
    else if (hasColumn(range.minCol - 1)) range.minCol--;
    else if (hasColumn(range.maxCol + 1)) range.maxCol++;
    else return range;
  }
}
