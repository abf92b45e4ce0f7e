// A new entry of a list gets the formulas that the entries beside it have, as in other spreadsheet programs: else a
// total would leave it out.
import { isTotalLabel } from "../total-label.ts";
import type { CellPosition } from "./addresses.ts";
import { formulasOfRow } from "./affected-cells.ts";
import { hasFigure } from "./cell-values.ts";
import {
  balanceBefore,
  columnsRead,
  copyToRow,
  isClosingRow,
  isSame,
  nextFilled,
  rowNamed,
} from "./chains.ts";
import { isTotalAt } from "./moves.ts";
import { formulaIn, type Grid, type PlacedCell, type SheetCell } from "./sheet.ts";

/** Whether a row adds up several rows of one of its columns, from above another row on. */
const addsUp = (grid: Grid, row: number, from = row): boolean =>
  formulasOfRow(grid[row] ?? []).some(({ col, references }) =>
    references.some(
      ({ sheet, range: { minRow, maxRow, minCol } }) =>
        sheet === null && minCol === col && minRow < maxRow && minRow < from && maxRow < row,
    ),
  );

const isTotalRow = (grid: Grid, row: number) =>
  addsUp(grid, row) ||
  (grid[row] ?? []).some(
    (cell) => isTotalLabel(cell.text) || isTotalAt(formulaIn(cell), "row", row),
  );

/** Free rows that a balance or a total passes over are for more entries of its list. */
const isPassedOver = (grid: Grid, row: number): boolean =>
  [1, -1].some((step) => {
    let at = row + step;
    while (grid[at] && formulasOfRow(grid[at]!).length === 0) at += step;
    const passes = formulasOfRow(grid[at] ?? []).some(({ col }) => {
      const own = { row: at, col };
      const before = balanceBefore(grid, own) ?? rowNamed(grid, own) ?? at;
      return (before - row) * step < 0;
    });
    return passes || (step > 0 && addsUp(grid, at, row));
  });

/**
 * The five nearest entries of a list, up (-1) or down, to an empty row or a total. The name of a month may stand between
 * them.
 */
function entriesBeside(grid: Grid, row: number, step: number): number[] {
  const entries: number[] = [];
  let goesOn = false;
  for (let at = row + step; grid[at] && entries.length < 5; at += step) {
    const cells = grid[at] ?? [];
    const isFree = cells.every(({ text }) => text === "");
    goesOn = isFree && (goesOn || isPassedOver(grid, at));
    if (isFree ? !goesOn : isTotalRow(grid, at)) break;
    if (cells.some(hasFigure) && !isClosingRow(grid, at)) entries.push(at);
  }
  return entries;
}

/**
 * The formula that most of the nearest five entries have in a column, and at least two: else it may be an exception, such
 * as a tax that was typed. In a table, one is enough.
 */
function commonFormula(
  grid: Grid,
  { row, col }: CellPosition,
  entries: number[],
  isTable = false,
): SheetCell | undefined {
  const distance = (at: number) => Math.abs(at - row);
  const nearest = entries.toSorted((a, b) => distance(a) - distance(b)).slice(0, 5);
  const before = (at: number) => balanceBefore(grid, { row: at, col }) ?? at;
  const balances = nearest.filter((at) => before(at) !== at);
  const next = balances.find((at) => (before(at) - row) * (at - row) < 0);
  // An entry in a list of balances surely has one.
  if (next !== undefined && balances.length > 1 && !isTotalRow(grid, before(next)))
    return copyToRow(grid, { row: next, col }, row);
  const copies = nearest.flatMap((at) => copyToRow(grid, { row: at, col }, row) ?? []);
  return copies.find((copy) => {
    const count = copies.filter((other) => isSame(other, copy)).length;
    // An amount may have been calculated once, as =2*4.
    const isSure = count > 1 || (isTable && columnsRead(formulaIn(copy), row).length > 0);
    return isSure && count > nearest.length / 2;
  });
}

/** What a new row has in a column of a table; at its end, there may be other new ones below. */
export const continueColumn = (
  grid: Grid,
  at: CellPosition,
  isAtEnd = false,
): SheetCell | undefined => {
  const below = isAtEnd ? [] : entriesBeside(grid, at.row, 1);
  return commonFormula(grid, at, [...entriesBeside(grid, at.row, -1), ...below], true);
};

/**
 * The formulas of a list for a new entry, once a figure is typed that they read: those that the entries beside it have.
 */
export function formulasOfEntry(grid: Grid, typed: CellPosition): PlacedCell[] {
  const { row } = typed;
  const entry = grid[row] ?? [];
  if (entry.some(({ text }) => isTotalLabel(text))) return [];
  const entries = [-1, 1].flatMap((step) => entriesBeside(grid, row, step));
  const found = entry.flatMap((cell, col) => {
    const isOpen = cell.text === "" && col !== typed.col;
    const formula = isOpen ? commonFormula(grid, { row, col }, entries) : undefined;
    // A year that is typed above a list is a heading.
    if (!formula || nextFilled(grid, row, [col], -1) === undefined) return [];
    const { text, plain, style } = formula;
    const placed = { text, plain, style: cell.style ?? style, loaded: cell.loaded };
    return [{ row, col, cell: placed, cols: [col, ...columnsRead(formulaIn(formula), row)] }];
  });
  // Beside it may be another list.
  const known = new Set([typed.col]);
  for (let size = 0; size < known.size;) {
    size = known.size;
    for (const { cols } of found)
      if (cols.some((col) => known.has(col))) for (const col of cols) known.add(col);
  }
  return found.flatMap(({ col, cell }) => (known.has(col) ? [{ row, col, cell }] : []));
}
