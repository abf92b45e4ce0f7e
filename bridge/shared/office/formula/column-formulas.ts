// A new entry of a list gets the formulas that the entries beside it have, as in other spreadsheet programs: else a
// total would leave it out.
import { isTotalLabel } from "../total-label.ts";
import type { CellPosition } from "./addresses.ts";
import { formulasOfRow, type RowFormula } from "./affected-cells.ts";
import { hasFigure, shiftCell } from "./cell-values.ts";
import {
  balanceBefore,
  columnsRead,
  copyToRow,
  isClosingRow,
  isSame,
  nextFilled,
  readsOtherRow,
} from "./chains.ts";
import type { Span } from "./moves.ts";
import { cellAt, formulaIn, type Grid, type PlacedCell, type SheetCell } from "./sheet.ts";

/** Whether a row adds up several others above it in its columns, and not as the entry before does, or is called a total. */
export const isTotalRow = (grid: Grid, row: number, cols?: Span): boolean => {
  const isOwn = (col: number) => !cols || (col >= cols[0] && col <= cols[1]);
  const isSum = ({ col, references }: RowFormula) => {
    const above = references.flatMap(({ sheet, range }) =>
      sheet === null && range.minCol === col && range.maxRow < row
        ? [range.minRow, range.maxRow]
        : [],
    );
    const cell = cellAt(grid, { row, col });
    return (
      new Set(above).size > 1 &&
      !isSame(shiftCell(cell, -1, 0), cellAt(grid, { row: row - 1, col }))
    );
  };
  return (
    isTotalLabel(
      (grid[row] ?? []).find(({ text }, col) => text !== "" && isOwn(col))?.text ?? "",
    ) || formulasOfRow(grid[row] ?? []).some((formula) => isOwn(formula.col) && isSum(formula))
  );
};

/** The entries within five rows, up (-1) or down, to a total. Between them may be free rows, or the name of a month. */
function entriesBeside(grid: Grid, row: number, step: number): number[] {
  const entries: number[] = [];
  for (let at = row + step; grid[at] && (at - row) * step <= 5; at += step) {
    if (isTotalRow(grid, at)) break;
    if (grid[at]!.some(hasFigure) && !isClosingRow(grid, at)) entries.push(at);
  }
  return entries;
}

/**
 * The formula that most entries above have in a column, or most of those around it, and at least two: else it may be an
 * exception, such as a tax that was typed. In a table, one is enough.
 */
function commonFormula(
  grid: Grid,
  { row, col }: CellPosition,
  entries: number[],
  isTable = false,
): SheetCell | undefined {
  const before = (at: number) => balanceBefore(grid, { row: at, col });
  const [nearest, another] = entries
    .filter((at) => before(at) !== undefined)
    .toSorted((a, b) => Math.abs(a - row) - Math.abs(b - row));
  // An entry in a list of balances surely has one.
  if (nearest !== undefined && another !== undefined && !isTotalRow(grid, before(nearest)!))
    return copyToRow(grid, { row: nearest, col }, row);
  const isWithin = entries.some((at) => at < row) && entries.some((at) => at > row);
  const copyOf = (at: number) => {
    const beside = nextFilled(grid, row, [col], Math.sign(at - row)) ?? at;
    // Beyond a heading is another list.
    const isPart = hasFigure(cellAt(grid, { row: beside, col }));
    // The use between two readings would be counted in the next one as well.
    const isShared = isWithin && readsOtherRow(grid, { row: at, col });
    return isPart && !isShared ? copyToRow(grid, { row: at, col }, row) : undefined;
  };
  for (const rows of isTable ? [entries] : [entries.filter((at) => at < row), entries]) {
    const copies = rows.flatMap((at) => copyOf(at) ?? []);
    const common = copies.find((copy) => {
      const count = copies.filter((other) => isSame(other, copy)).length;
      // An amount may have been calculated once, as =2*4.
      const isSure = count > 1 || (isTable && columnsRead(formulaIn(copy), row).length > 0);
      return isSure && count > rows.length / 2;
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
