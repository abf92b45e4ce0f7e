// A new entry of a list gets the formulas that the entries beside it have, as in other spreadsheet programs: else a
// total would leave it out.
import { isTotalLabel } from "../total-label.ts";
import type { CellPosition } from "./addresses.ts";
import { formulasOfRow } from "./affected-cells.ts";
import { hasFigure, isFormula } from "./cell-values.ts";
import {
  balanceBefore,
  columnsRead,
  copyToRow,
  isClosingRow,
  isSame,
  nextFilled,
} from "./chains.ts";
import { isTotalAt } from "./moves.ts";
import { cellAt, formulaIn, type Grid, type PlacedCell, type SheetCell } from "./sheet.ts";

const isTotalRow = (grid: Grid, row: number) =>
  (grid[row] ?? []).some(
    (cell) => isTotalLabel(cell.text) || isTotalAt(formulaIn(cell), "row", row),
  );

/** Free rows that a running balance passes over are for more entries of its list. */
function isPassedOver(grid: Grid, row: number): boolean {
  const passes = (step: number) => {
    let at = row + step;
    while (grid[at] && formulasOfRow(grid[at]!).length === 0) at += step;
    return (
      formulasOfRow(grid[at] ?? []).some(({ col }) => {
        const before = balanceBefore(grid, { row: at, col });
        return before !== undefined && before < row !== at < row;
      }) ||
      (step > 0 && isClosingRow(grid, at))
    );
  };
  return passes(1) || passes(-1);
}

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
    if (cells.some(hasFigure)) entries.push(at);
  }
  return entries;
}

type Entries = readonly [above: number[], below: number[]];

const entriesAround = (grid: Grid, row: number): Entries => [
  entriesBeside(grid, row, -1),
  entriesBeside(grid, row, 1),
];

/**
 * The formula that the two entries beside a new one have in a column, or all of the nearest five but one: that is an
 * exception, such as a tax that was typed. In a table, one entry is enough.
 */
function commonFormula(
  grid: Grid,
  { row, col }: CellPosition,
  [above, below]: Entries,
  least = 2,
): SheetCell | undefined {
  const distance = (at: number) => Math.abs(at - row);
  const nearest = [...above, ...below].toSorted((a, b) => distance(a) - distance(b)).slice(0, 5);
  if (!nearest.some((at) => isFormula(cellAt(grid, { row: at, col })))) return undefined;
  const copies = new Map(
    [...above, ...below].map((at) => [at, copyToRow(grid, { row: at, col }, row)]),
  );
  const pairs = [
    above.slice(0, 2),
    [...above.slice(0, 1), ...below.slice(0, 1)],
    below.slice(0, 2),
  ];
  for (const rows of least > 1 ? [...pairs, nearest] : [nearest]) {
    const found = rows.map((at) => copies.get(at));
    const common = found.find((copy) => {
      if (!copy) return false;
      const count = found.filter((other) => other && isSame(other, copy)).length;
      // An amount may have been calculated once, as =2*4.
      const isSure = count > 1 || columnsRead(formulaIn(copy), row).length > 0;
      return isSure && count >= least && found.length - count < Math.min(2, count);
    });
    if (common) return common;
  }
  return undefined;
}

/** What a new row has in a column of a table; at its end, there may be other new ones below. */
export const continueColumn = (
  grid: Grid,
  at: CellPosition,
  isAtEnd = false,
): SheetCell | undefined => {
  const [above, below] = entriesAround(grid, at.row);
  return commonFormula(grid, at, [above, isAtEnd ? [] : below], 1);
};

/**
 * The formulas of a list for a new entry, once a figure is typed that they read: those that the entries beside it have.
 */
export function formulasOfEntry(grid: Grid, typed: CellPosition): PlacedCell[] {
  const { row } = typed;
  const entry = grid[row] ?? [];
  if (entry.some(({ text }) => isTotalLabel(text))) return [];
  const entries = entriesAround(grid, row);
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
