import { cellAddress, parseCellAddress } from "#bridge/shared/office/formula/addresses.ts";
import { shiftCell } from "#bridge/shared/office/formula/cell-values.ts";
import { findPassing } from "#bridge/shared/office/formula/column-formulas.ts";
import { moveSpan } from "#bridge/shared/office/formula/moves.ts";
import { findInputs } from "#bridge/shared/office/formula/references.ts";
import {
  cellAt,
  type Grid,
  isFormulaText,
  sheetIndexes,
  type Workbook,
} from "#bridge/shared/office/formula/sheet.ts";

interface AddedRows {
  sheet: number;
  /** So many rows stood above them before. */
  row: number;
  rows: readonly unknown[];
}

/**
 * In a cash book, each balance goes on from that of the row above, or below where the newest comes first. Beside new
 * rows of a list that is no table, it goes on reading the row that it has read, as in all spreadsheet programs, and so
 * passes over them. Whether it should, only the model knows: another tax rate may hold for the new row alone.
 */
export function describePassedRows(added: AddedRows[], workbook: Workbook): string[] {
  return added.flatMap(({ sheet: index, row, rows }) => {
    const { name = "", grid = [], moves = [] } = workbook[index] ?? {};
    const [above] = moveSpan([row - 1, row - 1], "row", moves) ?? [];
    if (above === undefined) return [];
    const below = above + rows.length + 1;
    const passing = [
      ...findPassing(grid, { row: below, read: above, next: below - 1 }, [below + 1, above]),
      ...findPassing(grid, { row: above, read: below, next: above + 1 }, [above - 1, below]),
    ].map(
      ({ at, text, joined }) =>
        `${cellAddress(at)} of ${JSON.stringify(name)} is ${text}, which passes over the new row. If it has to go on from there, write ${joined}.`,
    );
    return [...passing, ...findClosing(workbook, index, above)];
  });
}

/** A closing balance, as =F9, goes on reading the row that was the last one. */
function findClosing(workbook: Workbook, changed: number, last: number): string[] {
  const indexes = sheetIndexes(workbook);
  const isRepeated = (grid: Grid, row: number, col: number) =>
    [row - 1, row + 1].some((other) => {
      const { text } = cellAt(grid, { row, col });
      const copied = shiftCell(cellAt(grid, { row: other, col }), row - other, 0);
      return isFormulaText(text) && copied.text === text;
    });
  return workbook.flatMap(({ name, grid }, own) =>
    grid.flatMap((cells, row) =>
      cells.flatMap(({ text }, col) => {
        const [, read = ""] = /^=(?:.+!)?(\$?[A-Z]+\$?\d+)$/i.exec(text) ?? [];
        const from = parseCellAddress(read.replaceAll("$", ""));
        const isClosing =
          from?.row === last &&
          isRepeated(workbook[changed]!.grid, last, from.col) &&
          !isRepeated(grid, row, col);
        if (!isClosing) return [];
        const [sheet = null] = findInputs(text).references.map((each) => each.sheet);
        const index = sheet === null ? own : indexes.get(sheet.toLowerCase());
        return index === changed
          ? `${cellAddress({ row, col })} of ${JSON.stringify(name)} is still ${text}, from the row above the new one.`
          : [];
      }),
    ),
  );
}
