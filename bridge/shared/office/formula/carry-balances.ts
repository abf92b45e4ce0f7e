// Each month of a cash book may have a sheet of its own, which begins with the last balance of the month before.
import type { CellPosition, SheetRange } from "./addresses.ts";
import { formulasOfRow } from "./affected-cells.ts";
import { changeReferences, isFormula, shiftCell } from "./cell-values.ts";
import { isBalanceAt, isFirstBalance, isLastBalance, nextFilled } from "./column-formulas.ts";
import { type ComputedWorkbook, computeWorkbook } from "./recalculate.ts";
import { rangeOf, rewriteReferences, sheetOfPrefix } from "./references.ts";
import {
  cellAt,
  type Grid,
  placeCells,
  type SheetCell,
  sheetIndexes,
  type Workbook,
} from "./sheet.ts";

/** The last balance of a column was in one row, and is in another. */
interface MovedBalance {
  col: number;
  from: number;
  to: number;
}

/** The headings that a sheet has in common with another one; empty for a row with less than two words. */
const headingsIn = (row: readonly SheetCell[] = []): string => {
  const words = row.filter((cell) => !isFormula(cell) && /\p{L}/u.test(cell.text));
  return words.length > 1 ? words.map(({ text }) => text.trim()).join("\t") : "";
};

/**
 * Where another sheet begins with the last balance, all that read it there mean the end of the month. Else the list may
 * go on with the next month, and an overview reads the balance of that day.
 */
function follow(workbook: Workbook, index: number, balances: readonly MovedBalance[]): Workbook {
  if (balances.length === 0) return workbook;
  const indexes = sheetIndexes(workbook);
  const findMoved = ({ sheet, range }: SheetRange) =>
    sheet !== null && indexes.get(sheet.toLowerCase()) === index
      ? balances.find(
          ({ col, from }) =>
            [range.minRow, range.maxRow].every((row) => row === from) &&
            [range.minCol, range.maxCol].every((each) => each === col),
        )
      : undefined;
  const change = (formula: string) =>
    rewriteReferences(formula, (reference) => {
      const sheet = sheetOfPrefix(reference.prefix);
      const balance = findMoved({ sheet, range: rangeOf(reference) });
      const { row } = reference.from;
      if (!balance || !row) return reference;
      const from = { ...reference.from, row: { ...row, at: balance.to } };
      return { prefix: reference.prefix, from };
    });
  const own = workbook[index]?.grid ?? [];
  const headings = new Set(own.map(headingsIn));
  // A forecast may begin with the balance of a day, and has other headings.
  const isMonth = (grid: Grid, at: CellPosition) => {
    const isAlike = (row?: readonly SheetCell[]) =>
      headingsIn(row) !== "" && headings.has(headingsIn(row));
    return isAlike(grid[at.row - 1]) || (isFirstBalance(grid, at) && grid.some(isAlike));
  };
  const readers = workbook.flatMap(({ grid }, sheet) =>
    grid.flatMap((entry, row) =>
      formulasOfRow(entry).flatMap(({ col, references }) => {
        const moved = references.map(findMoved).find((balance) => balance !== undefined);
        if (!moved) return [];
        const at = { row, col };
        const cell = cellAt(grid, at);
        // A copy of the list reads it row by row.
        const isCopied = [-1, 1].some((distance) => {
          const beside = cellAt(grid, { row: row + distance, col });
          return shiftCell(beside, -distance, 0).text === cell.text;
        });
        const begins = isMonth(grid, at);
        // Before the first entry, others may read the opening balance, which stays where it is.
        const isOpening = !isBalanceAt(own, { row: moved.from, col: moved.col }, 1);
        if (isCopied || (isOpening && !begins)) return [];
        return [{ sheet, begins, ...at, cell: changeReferences(cell, change) }];
      }),
    ),
  );
  if (!readers.some(({ begins }) => begins)) return workbook;
  return [...Map.groupBy(readers, ({ sheet }) => sheet)].reduce((edited, [at, cells]) => {
    const sheet = edited[at]!;
    return edited.with(at, { ...sheet, grid: placeCells(sheet.grid, cells) });
  }, workbook);
}

/**
 * After a late receipt, the months after go on from the new last balance: else it would be missing in all of them, and
 * nobody would see that. `before` are the cells of the sheet before the edit.
 */
export function carryNewBalances(
  computed: ComputedWorkbook,
  index: number,
  before: Grid,
): ComputedWorkbook {
  const grid = computed.workbook[index]?.grid ?? [];
  const wasEmpty = (row: number, col: number) => cellAt(before, { row, col }).text === "";
  const moved = grid.flatMap((entry, row) =>
    entry === before[row]
      ? []
      : entry.flatMap((cell, col): MovedBalance[] => {
          if (!isFormula(cell) || !wasEmpty(row, col) || !isLastBalance(grid, { row, col }))
            return [];
          let from = nextFilled(grid, row, [col], -1);
          // The cash book of another account, pasted below, goes on from none of these balances.
          while (from !== undefined && wasEmpty(from, col))
            from = isBalanceAt(grid, { row: from, col }, 1)
              ? nextFilled(grid, from, [col], -1)
              : undefined;
          return from === undefined ? [] : [{ col, from, to: row }];
        }),
  );
  const followed = follow(computed.workbook, index, moved);
  return followed === computed.workbook ? computed : computeWorkbook(followed, computed);
}

/**
 * Before the last entry of a month is deleted, the next one goes on from the entry before: else it would be an error.
 * `rest` is the sheet without what is deleted.
 */
export function carryWithoutRow(
  workbook: Workbook,
  index: number,
  row: number,
  rest?: Grid,
): Workbook {
  const grid = workbook[index]?.grid ?? [];
  const moved = (grid[row] ?? []).flatMap((_, col): MovedBalance[] => {
    const isBalance = isBalanceAt(grid, { row, col }, 1);
    const to = isBalance ? nextFilled(rest ?? grid, row, [col], -1) : undefined;
    return to === undefined ? [] : [{ col, from: row, to }];
  });
  return follow(workbook, index, moved);
}
