import { formulasOfRow, withDependents, type WorkbookPosition } from "./affected-cells.ts";
import { isTotalAt, moveFormula, type SheetMove } from "./moves.ts";
import { deletedColumns, moveNames, namesOf, withoutColumns } from "./names.ts";
import {
  type ComputedWorkbook,
  computeWorkbook,
  recompute,
  type WorkbookValues,
} from "./recalculate.ts";
import { findInputs } from "./references.ts";
import { maxSheetColumns, maxSheetRows } from "../cell-references.ts";
import {
  type CellPosition,
  type CellRange,
  isInRange,
  parseCellAddress,
  rangeBetween,
} from "./addresses.ts";
import { changeReferences, isFormula } from "./cell-values.ts";
import { connectBalances, isOpeningRow, nextFilled } from "./chains.ts";
import { continueColumn } from "./column-formulas.ts";
import {
  blankCell,
  cellAt,
  formulaIn,
  type Grid,
  type PlacedCell,
  placeCells,
  type SheetCell,
  sheetIndexes,
  type SheetModel,
  type Workbook,
} from "./sheet.ts";
import type { FormulaValue } from "./values.ts";

/** Inserts rows or columns of one item into a table, or deletes them. */
export function moveItems<Item>(
  rows: readonly (readonly Item[])[],
  { axis, at, count }: SheetMove,
  filler: (row: number, col: number) => Item,
): (readonly Item[])[] {
  const [inserted, deleted] = [Math.max(0, count), Math.max(0, -count)];
  const width = rows[0]?.length ?? 0;
  if (axis === "col")
    return rows.map((cells, row) =>
      cells.toSpliced(at, deleted, ...Array.from({ length: inserted }, () => filler(row, at))),
    );
  const newRows = Array.from({ length: inserted }, () =>
    Array.from({ length: width }, (_, col) => filler(at, col)),
  );
  return rows.toSpliced(at, deleted, ...newRows);
}

/** Rows without a change stay the same. */
export const mapFormulas = (
  grid: Grid,
  change: (cell: SheetCell, position: CellPosition) => SheetCell,
): Grid =>
  grid.map((cells, row) => {
    const result = [...cells];
    for (const { col } of formulasOfRow(cells))
      result[col] = change(cells[col] ?? blankCell, { row, col });
    return result.every((cell, col) => cell === cells[col]) ? cells : result;
  });

/** How many rows and columns each range of a formula has. */
const sizesOf = (formula: string) =>
  findInputs(formula)
    .references.map(({ range }) => [range.maxRow - range.minRow, range.maxCol - range.minCol])
    .join(" ");

/** What stands between the header and the totals of each table. */
const entriesOfTables = ({ names, loadedName }: Pick<SheetModel, "names" | "loadedName">) =>
  (names?.tables ?? []).flatMap(({ sheet, ref, headerRows, totalsRows }) => {
    const [from, to = from] = ref.split(":").map(parseCellAddress);
    if (sheet !== loadedName || !from || !to) return [];
    const range = rangeBetween(from, to);
    const [minRow, maxRow] = [from.row + headerRows, to.row - totalsRows];
    return { ...range, minRow, maxRow, hasHeader: headerRows > 0 };
  });

/** Whether a total below a list adds it up from this row on: what stands above may be a header with years. */
function isFirstOfTotal(grid: Grid, first: number): boolean {
  const isFilledRow = (grid[first - 1] ?? []).some(({ text }) => text !== "");
  return grid.some((cells, row) =>
    formulasOfRow(cells).some(({ col, references }) =>
      references.some(
        ({ sheet, range: { minRow, maxRow, minCol } }) =>
          sheet === null &&
          minRow === first &&
          maxRow < row &&
          // Above all lists, it may be a heading.
          (isFilledRow || nextFilled(grid, first, [minCol], -1) !== undefined) &&
          // The opening balance of the next month reads one cell, and is no total.
          (minRow < maxRow || isTotalAt(formulaIn(cells[col]!), "row", maxRow + 1)) &&
          // Between them may be free rows.
          (nextFilled(grid, row, [minCol], -1) ?? -1) <= maxRow,
      ),
    ),
  );
}

/**
 * Whether the row comes right after the header of a table, whatever it and the header's row hold, or after the opening
 * balance of a cash book.
 */
export const isFirstOfList = (sheet: SheetModel, row: number): boolean =>
  isOpeningRow(sheet.grid, row - 1, 1) ||
  isFirstOfTotal(sheet.grid, row) ||
  entriesOfTables(sheet).some(({ minRow, hasHeader }) => hasHeader && row === minRow);

/**
 * Which list the inserted lines belong to: that of the total after them, that of the header before, or
 * that of the line after which they were asked for.
 */
function findList(
  sheet: SheetModel | undefined,
  values: WorkbookValues,
  { axis, at, count }: SheetMove,
  like: number,
): SheetMove["joins"] {
  if (!sheet || count <= 0) return undefined;
  const isTotal = sheet.grid.some((cells, row) =>
    formulasOfRow(cells).some(
      ({ col }) =>
        (axis === "row" ? row : col) === at &&
        isTotalAt(formulaIn(cells[col] ?? blankCell), axis, at),
    ),
  );
  if (isTotal) return "before";
  // Between the names of entries and their first figures may come what is none, such as numbers of accounts.
  if (axis === "col") return like === at - 1 ? "before" : undefined;
  if (isOpeningRow(sheet.grid, at, -1)) return "before";
  if (isFirstOfList(sheet, at)) return "after";
  const grid = values.get(sheet.id) ?? [];
  const lineAt = (row: number) => grid[row] ?? [];
  // The lines before may have been inserted, too, and are still to be filled.
  let next = at;
  while (next < grid.length && lineAt(next).every((value) => value === null)) next++;
  const header = lineAt(at - 1);
  const isNumber = (value: FormulaValue) => typeof value === "number";
  // The names of columns may be years. An entry of 2000 has others above it.
  const isFirst = at < 2 || !lineAt(at - 2).some(isNumber);
  const isYear = (value: FormulaValue) =>
    typeof value === "number" && Number.isInteger(value) && value > 1900 && value < 2100;
  const isHeader =
    header.some((value) => typeof value === "string" && value !== "") &&
    header.every((value) => !isNumber(value) || (isFirst && isYear(value)));
  if (isHeader && lineAt(next).some(isNumber)) return "after";
  return like === at - 1 ? "before" : undefined;
}

/**
 * A table has to have a row: a file with an empty one counts as damaged. So the last one is emptied where it should
 * be deleted. Its formulas stay for the next entry.
 */
function emptyLastRow(
  computed: ComputedWorkbook,
  index: number,
  { axis, at, count }: SheetMove,
): ComputedWorkbook | undefined {
  const sheet = computed.workbook[index];
  const isLast =
    sheet &&
    entriesOfTables(sheet).some(({ minRow, maxRow }) => at === minRow && maxRow < at - count);
  if (!sheet || !isLast || axis !== "row") return undefined;
  if (count < -1) {
    const others = moveWorkbook(computed, index, { axis, at: at + 1, count: count + 1 }, at);
    return moveWorkbook(others, index, { axis, at, count: -1 }, at);
  }
  const emptied = sheet.grid.map((cells, row) =>
    row === at ? cells.map((cell) => (isFormula(cell) ? cell : { ...cell, text: "" })) : cells,
  );
  return computeWorkbook(computed.workbook.with(index, { ...sheet, grid: emptied }), computed);
}

/** Else the next balance would be an error, and so would all after it. */
function withoutRows(
  computed: ComputedWorkbook,
  index: number,
  { axis, at, count }: SheetMove,
): ComputedWorkbook {
  const sheet = computed.workbook[index];
  if (!sheet || axis !== "row" || count >= 0) return computed;
  const deleted = sheet.grid.slice(at, at - count);
  const rest = sheet.grid.toSpliced(
    at,
    deleted.length,
    ...deleted.map((cells) => cells.map(() => blankCell)),
  );
  const left = connectBalances(rest, sheet.grid);
  if (left === rest) return computed;
  const grid = left.toSpliced(at, deleted.length, ...deleted);
  return computeWorkbook(computed.workbook.with(index, { ...sheet, grid }), computed);
}

/**
 * Inserts or deletes rows or columns of a sheet. All formulas follow, and keep their results unless
 * their ranges grew or shrank. New cells look like those of their list, or else of the row or column `like`.
 */
export function moveWorkbook(
  computed: ComputedWorkbook,
  index: number,
  asked: SheetMove,
  like: number,
): ComputedWorkbook {
  const emptied = emptyLastRow(computed, index, asked);
  if (emptied) return emptied;
  const { workbook, values } = withoutRows(computed, index, asked);
  const indexes = sheetIndexes(workbook);
  const found = asked.joins ? undefined : findList(workbook[index], values, asked, like);
  const joins = asked.joins ?? found;
  // Beside a total or a header, they look like the list that they belong to.
  const model = found === "before" ? asked.at - 1 : found === "after" ? asked.at : like;
  const move = joins ? { ...asked, joins } : asked;
  const resized = new Set<SheetCell>();
  const isMovedSheet = (name: string | null, own: number) =>
    (name === null ? own : indexes.get(name.toLowerCase())) === index;
  const oldNames = namesOf(workbook);
  const names = oldNames && moveNames(oldNames, workbook[index]?.loadedName ?? "", move);
  const deleted = deletedColumns(oldNames?.tables ?? [], names?.tables ?? []);
  // Another column may get the name, and without its header a table is none: only addresses still tell what was meant.
  const withAddresses = (cell: SheetCell) =>
    deleted.size > 0 && cell.plain && withoutColumns(cell.text, deleted) !== cell.text
      ? { ...cell, text: formulaIn(cell), plain: undefined }
      : cell;
  const moved = workbook.map((sheet, position) => {
    const isOwn = position === index;
    const isMoved = (name: string | null) => isMovedSheet(name, position);
    const grid = mapFormulas(sheet.grid, (cell, own) => {
      const newCell = withAddresses(
        changeReferences(cell, (formula) =>
          moveFormula(formula, [move], isMoved, isOwn ? own : undefined),
        ),
      );
      if (newCell !== cell && sizesOf(formulaIn(newCell)) !== sizesOf(formulaIn(cell)))
        resized.add(newCell);
      return newCell;
    });
    if (!isOwn) return { ...sheet, names, grid };
    const fillerAt = (row: number, col: number) => {
      const { text, ...look } = cellAt(grid, { row, col, [move.axis]: model });
      // A new order below one that was cancelled is not cancelled.
      const style = look.style && { ...look.style, strike: undefined };
      // Numbers of receipts beside their dates are none, and shelves beside units are not chosen from the list of these.
      if (style && move.axis === "col")
        for (const name of ["numberFormat", "options"] as const) {
          const [before, after] = [col - 1, col].map((at) => cellAt(grid, { row, col: at }).style);
          if (before?.[name] !== after?.[name]) style[name] = undefined;
        }
      return text === "" && !look.loaded ? blankCell : { ...look, text: "", style };
    };
    const moves = [...(sheet.moves ?? []), move];
    return { ...sheet, names, moves, grid: moveItems(grid, move, fillerAt) };
  });
  const positions = moved.flatMap(({ grid }, sheet) =>
    grid.flatMap((cells, row) =>
      formulasOfRow(cells).flatMap(({ col }): WorkbookPosition[] =>
        resized.has(cells[col] ?? blankCell) ? [{ sheet, row, col }] : [],
      ),
    ),
  );
  const id = workbook[index]?.id ?? "";
  const earlier = new Map(values).set(
    id,
    moveItems(values.get(id) ?? [], move, () => null),
  );
  // B:B stays as large as it was, with other cells in it.
  const isWhole = ({ minRow, maxRow, minCol, maxCol }: CellRange) =>
    move.axis === "row"
      ? maxRow - minRow === maxSheetRows - 1
      : maxCol - minCol === maxSheetColumns - 1;
  const affected = withDependents(
    moved,
    positions,
    ({ readsClock, readsPlaces, readsUnknown, references }, own) =>
      readsClock ||
      readsPlaces ||
      readsUnknown ||
      references.some(({ sheet, range }) => isWhole(range) && isMovedSheet(sheet, own)),
  );
  const result = recompute(moved, earlier, affected);
  const isRow = move.axis === "row" && move.count === 1;
  const filled = isRow ? fillRowOfTable(moved, index, move.at) : moved;
  return filled === moved ? result : computeWorkbook(filled, result);
}

/**
 * Where a column of a table has a formula, each new entry gets it, as in other spreadsheet programs: else the totals would
 * leave it out.
 */
function fillRowOfTable(workbook: Workbook, index: number, row: number): Workbook {
  const sheet = workbook[index]!;
  const { grid } = sheet;
  const cells = entriesOfTables(sheet).flatMap((entries) =>
    (grid[row] ?? []).flatMap((cell, col): PlacedCell[] => {
      const isInTable = (each: number) => isInRange(entries, { row: each, col });
      const hasEntry = [row - 1, row + 1].some(isInTable);
      const formula = isInTable(row) && hasEntry ? continueColumn(grid, { row, col }) : undefined;
      return formula ? [{ row, col, cell: { ...formula, style: cell.style } }] : [];
    }),
  );
  if (cells.length === 0) return workbook;
  const filled = connectBalances(placeCells(grid, cells), grid);
  return workbook.with(index, { ...sheet, grid: filled });
}
