import type { CellPosition } from "./addresses.ts";
import { isFormula, shiftCell } from "./cell-values.ts";
import { findInputs } from "./references.ts";
import { cellAt, formulaIn, type Grid } from "./sheet.ts";

/** Whether the formula is one of a column, which each row of the list has, and no total. */
export function isOfColumn(grid: Grid, { row, col }: CellPosition): boolean {
  const cell = cellAt(grid, { row, col });
  const readsOwnRow = findInputs(formulaIn(cell)).references.some(
    ({ sheet, range }) => sheet === null && range.minRow === row && range.maxRow === row,
  );
  const isLike = (distance: number) =>
    shiftCell(cellAt(grid, { row: row + distance, col }), -distance, 0).text === cell.text;
  return isFormula(cell) && (readsOwnRow || isLike(-1) || isLike(1));
}
