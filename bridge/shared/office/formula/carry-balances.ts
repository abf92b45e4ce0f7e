// Each month of a cash book may have a sheet of its own, which begins with the last balance of the month before.
import type { CellPosition, SheetRange } from "./addresses.ts";
import { formulasOfRow } from "./affected-cells.ts";
import { changeReferences, isFormula, shiftCell } from "./cell-values.ts";
import {
  behind,
  columnsRead,
  joinChains,
  leaveChains,
  type MovedEnd,
  secondEntry,
} from "./chains.ts";
import { rangeOf, readsCell, rewriteReferences, sheetOfPrefix } from "./references.ts";
import {
  cellAt,
  formulaIn,
  type Grid,
  placeCells,
  type SheetCell,
  sheetIndexes,
  type Workbook,
} from "./sheet.ts";

/** The headings that a sheet has in common with another one; empty for a row with less than two words. */
const headingsIn = (row: readonly SheetCell[] = []): string => {
  const words = row.filter((cell) => !isFormula(cell) && /\p{L}/u.test(cell.text));
  return words.length > 1 ? words.map(({ text }) => text.trim()).join("\t") : "";
};

/**
 * Where another sheet begins with the last balance, all that read it there mean the end of the month. Else the list may
 * go on with the next month, and an overview reads the balance of that day.
 */
function follow(workbook: Workbook, index: number, moved: MovedEnd, isOpening: boolean): Workbook {
  const indexes = sheetIndexes(workbook);
  const isMoved = ({ sheet, range: { minRow, maxRow, minCol, maxCol } }: SheetRange) =>
    sheet !== null &&
    indexes.get(sheet.toLowerCase()) === index &&
    [minRow, maxRow].every((row) => row === moved.from) &&
    [minCol, maxCol].every((col) => col === moved.col);
  const change = (formula: string) =>
    rewriteReferences(formula, (reference) => {
      const sheet = sheetOfPrefix(reference.prefix);
      const { row } = reference.from;
      if (!row || !isMoved({ sheet, range: rangeOf(reference) })) return reference;
      const from = { ...reference.from, row: { ...row, at: moved.to } };
      return { prefix: reference.prefix, from };
    });
  const own = workbook[index]?.grid ?? [];
  const headings = new Set(own.map(headingsIn));
  // Its header may stand between an opening balance and the first entry.
  const isGoneOnFrom = (grid: Grid, at: CellPosition) =>
    grid.some((cells, row) =>
      formulasOfRow(cells).some(({ col }) => {
        const formula = formulaIn(cells[col]!);
        return readsCell(formula, at) && columnsRead(formula, row).length > 0;
      }),
    );
  const isFirst = (grid: Grid, at: CellPosition) =>
    isGoneOnFrom(grid, at) || [1, -1].some((step) => secondEntry(grid, at, step));
  // A forecast may begin with the balance of a day, and has other headings.
  const isMonth = (grid: Grid, at: CellPosition) => {
    const isAlike = (row?: readonly SheetCell[]) =>
      headingsIn(row) !== "" && headings.has(headingsIn(row));
    const isBesideHeader = [-1, 1].some((distance) => isAlike(grid[at.row + distance]));
    return isBesideHeader || (isFirst(grid, at) && grid.some(isAlike));
  };
  const readers = workbook.flatMap(({ grid }, sheet) =>
    grid.flatMap((entry, row) =>
      formulasOfRow(entry).flatMap(({ col, references }) => {
        if (!references.some(isMoved)) return [];
        const at = { row, col };
        const cell = cellAt(grid, at);
        // A copy of the list reads it row by row.
        const isCopied = [-1, 1].some((distance) => {
          const beside = cellAt(grid, { row: row + distance, col });
          return shiftCell(beside, -distance, 0).text === cell.text;
        });
        const begins = isMonth(grid, at);
        // Before the first entry, others may read the opening balance, which stays where it is.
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

/** Takes new entries of a sheet into its chains, and emptied ones out of them. `before` are its cells before the edit. */
export function connectEntries(workbook: Workbook, index: number, before: Grid): Workbook {
  const sheet = workbook[index];
  if (!sheet) return workbook;
  const left = leaveChains(sheet.grid, before);
  const { grid, ends } = joinChains(left.grid, before);
  if (grid === sheet.grid && left.ends.length + ends.length === 0) return workbook;
  const edited = workbook.with(index, { ...sheet, grid });
  const without = left.ends.reduce<Workbook>((all, end) => follow(all, index, end, false), edited);
  return ends.reduce<Workbook>(
    (all, end) => follow(all, index, end, behind(grid, { ...end, row: end.from }) === undefined),
    without,
  );
}
