// A table of Excel has its own name and rows, which formulas such as SUM(Costs[Price]) read.
import { isTotalLabel } from "../total-label.ts";
import { type CellRange, parseCellAddress, positionsIn, rangeBetween } from "./addresses.ts";
import { constantOf, isFormula, shiftCell } from "./cell-values.ts";
import { connectBalances } from "./chains.ts";
import { continueColumn } from "./column-formulas.ts";
import { findGrownLists } from "./grow-lists.ts";
import { moveWorkbook } from "./move-workbook.ts";
import { isTotalAt, moveOwnCell, type SheetMove } from "./moves.ts";
import { type ComputedWorkbook, computeWorkbook } from "./recalculate.ts";
import {
  cellAt,
  formulaIn,
  type Grid,
  placeCells,
  type SheetCell,
  type Workbook,
} from "./sheet.ts";

/** Whether a row of cells holds an amount or a date, no total, and nothing that the file had in this row. */
const isNewEntry = (cells: readonly SheetCell[], row: number, moves: readonly SheetMove[]) =>
  cells.some((cell) => !isFormula(cell) && typeof constantOf(cell) === "number") &&
  !cells.some((cell) => {
    const { text = "", record } = cell.loaded ?? {};
    const loadedAt = text ? parseCellAddress(record?.reference ?? "") : undefined;
    return (
      (loadedAt && moveOwnCell(loadedAt, moves)?.row === row) ||
      isTotalLabel(cell.text) ||
      isTotalAt(formulaIn(cell), "row", row)
    );
  });

/** The new entries get the formulas of the table's columns, where they have nothing. */
function withColumnFormulas(
  computed: ComputedWorkbook,
  index: number,
  entries: CellRange,
): ComputedWorkbook {
  const { workbook } = computed;
  const sheet = workbook[index]!;
  const { minRow, minCol, maxCol } = entries;
  const formulas = Array.from({ length: maxCol - minCol + 1 }, (_, at) =>
    continueColumn(sheet.grid, { row: minRow, col: minCol + at }, true),
  );
  const added = positionsIn(entries).flatMap(({ row, col }) => {
    const next = formulas[col - minCol];
    const isEmpty = cellAt(sheet.grid, { row, col }).text === "";
    return next && isEmpty ? { row, col, cell: shiftCell(next, row - minRow, 0) } : [];
  });
  if (added.length === 0) return computed;
  const filled = { ...sheet, grid: placeCells(sheet.grid, added) };
  return computeWorkbook(workbook.with(index, filled), computed);
}

const connect = (workbook: Workbook, index: number, before: Grid): Workbook => {
  const sheet = workbook[index];
  const grid = sheet && connectBalances(sheet.grid, before);
  return !sheet || grid === sheet.grid ? workbook : workbook.with(index, { ...sheet, grid: grid! });
};

/**
 * Computes a workbook after an edit of one sheet, with what follows from it in other rows.
 *
 * People add an entry to a table by writing it right below. Spreadsheet programs then take the row into the
 * table: else what adds up the table would leave it out, and nobody would see that. So do lists with a total below.
 * `before` are the cells of the sheet before the edit.
 */
export function computeEdited(
  edited: Workbook,
  index: number,
  before: Grid,
  earlier: ComputedWorkbook,
): ComputedWorkbook {
  const { names, loadedName } = edited[index] ?? {};
  const tables = names?.tables.filter(
    ({ sheet, totalsRows }) => sheet === loadedName && !totalsRows,
  );
  // Sorted balances are in their places, and no entry is new or gone.
  const isSorted = edited[index]?.moves !== earlier.workbook[index]?.moves;
  // A long cash book takes its time: its balances are calculated once, when they are joined.
  const joined = computeWorkbook(isSorted ? edited : connect(edited, index, before), earlier);
  const withTables = (tables ?? []).reduce((current, table) => {
    const { grid = [], moves = [] } = current.workbook[index] ?? {};
    const [from, to] = table.ref.split(":").map(parseCellAddress);
    if (!from || !to) return current;
    const at = to.row + 1;
    const isAdded = (row: number) =>
      grid[row] !== before[row] &&
      isNewEntry((grid[row] ?? []).slice(from.col, to.col + 1), row, moves);
    let end = at;
    while (isAdded(end)) end++;
    const rows = end - at;
    if (rows === 0) return current;
    const grown = { rows, cols: [from.col, to.col] as const };
    const move = { axis: "row", at, count: 0, joins: "before", grown } as const;
    return withColumnFormulas(moveWorkbook(current, index, move, to.row), index, {
      ...rangeBetween(from, to),
      minRow: at,
      maxRow: end - 1,
    });
  }, joined);
  const grown = findGrownLists(withTables.workbook, index, before, earlier.workbook).reduce(
    (current, move) => moveWorkbook(current, index, move, move.at - 1),
    withTables,
  );
  if (withTables === joined) return grown;
  // Those of a table have their formulas now.
  return computeWorkbook(connect(grown.workbook, index, before), grown);
}
