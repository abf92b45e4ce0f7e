import {
  changeReferences,
  constantOf,
  hasFigure,
  isFormula,
  readTypedCell,
} from "#bridge/shared/office/formula/cell-values.ts";
import { orderOf } from "#bridge/shared/office/formula/compare.ts";
import { formatKind } from "#bridge/shared/office/formula/number-formats.ts";
import type { ValueGrid } from "#bridge/shared/office/formula/recalculate.ts";
import {
  type Reference,
  rewriteReferences,
  shiftReference,
} from "#bridge/shared/office/formula/references.ts";
import type {
  CellPosition,
  CellRange,
  SheetRange,
} from "#bridge/shared/office/formula/addresses.ts";
import { formulasOfRow } from "#bridge/shared/office/formula/affected-cells.ts";
import { isClosingRow, isOpeningRow, sortBalances } from "#bridge/shared/office/formula/chains.ts";
import { isTotalRow } from "#bridge/shared/office/formula/column-formulas.ts";
import { moveSpan, type Span } from "#bridge/shared/office/formula/moves.ts";
import {
  blankCell,
  cellAt,
  formulaIn,
  type Grid,
  placeCells,
  type SheetCell,
  type SheetModel,
  sliceRange,
  type Workbook,
} from "#bridge/shared/office/formula/sheet.ts";
import { regionAround } from "#bridge/shared/office/sheets/region.ts";
import { FormulaError, type FormulaValue } from "#bridge/shared/office/formula/values.ts";

/** The rows to sort. What stands beside their columns stays where it is. */
interface TableRows {
  from: number;
  to: number;
  cols: Span;
}

const isFilled = (cell: SheetCell) => cell.text !== "";
const filledCells = (cells: readonly SheetCell[] = []) => cells.filter(isFilled).length;

const holdsTexts = (cells: readonly SheetCell[]) =>
  cells.every(
    (cell) => !isFilled(cell) || (!isFormula(cell) && typeof constantOf(cell) === "string"),
  );

/** A title stands alone in its row. More may stand above the header, such as a date and its label. */
function findHeader(rows: Grid): number {
  let header = Math.max(
    0,
    rows.findIndex((cells) => filledCells(cells) > 1),
  );
  for (let next; (next = rows[header + 1]) && holdsTexts(next); header++) {
    const cells = rows[header] ?? [];
    // The days or years of a plan. A date and its label have fewer figures.
    const isHeader = holdsTexts(cells) || cells.filter(hasFigure).length > 2;
    if (isHeader && filledCells(next) <= filledCells(cells)) break;
  }
  return header;
}

const isDay = (cell: SheetCell) =>
  !isFormula(cell) &&
  typeof constantOf(cell) === "number" &&
  formatKind(cell.style?.numberFormat ?? readTypedCell(cell.text).format).startsWith("date");

/** Below the name of a month or group, and in many exports, the first entry has no header above it. */
function isEntry(grid: Grid, row: number, [first, last]: Span): boolean {
  const columns = Array.from({ length: last - first + 1 }, (_, at) => first + at);
  const isDayAt = (at: number, col: number) => isDay(cellAt(grid, { row: at, col }));
  if (columns.some((col) => isDayAt(row, col) && isDayAt(row + 1, col))) return true;
  const added = new Set(columns.filter((col) => hasFigure(cellAt(grid, { row, col }))));
  const beginsHere = ({ sheet, range }: SheetRange) =>
    sheet === null &&
    range.minRow === row &&
    range.maxRow > row &&
    range.minCol === range.maxCol &&
    added.has(range.minCol);
  return (
    added.size > 0 &&
    grid.some((cells) => formulasOfRow(cells).some(({ references }) => references.some(beginsHere)))
  );
}

/** The list around a cell, or the largest one of its column for a cell outside of any. */
function findList(grid: Grid, { row, col }: CellPosition): CellRange | undefined {
  const around = regionAround(grid, { row, col });
  if (around.maxRow > around.minRow + 1) return around;
  let largest: CellRange | undefined;
  let most = 0;
  for (let at = 0; at < grid.length; at++) {
    if (!isFilled(cellAt(grid, { row: at, col }))) continue;
    const list = regionAround(grid, { row: at, col });
    const column = grid.slice(list.minRow, list.maxRow + 1).map((cells) => cells[col] ?? blankCell);
    if (filledCells(column) > most) [largest, most] = [list, filledCells(column)];
    at = list.maxRow;
  }
  return largest;
}

/** What formulas of other sheets read of this one. */
export const readElsewhere = (workbook: Workbook, { id, name }: SheetModel): CellRange[] =>
  workbook
    .filter((other) => other.id !== id)
    .flatMap(({ grid }) => grid.flatMap(formulasOfRow))
    .flatMap(({ references }) => references)
    .flatMap(({ sheet, range }) => (sheet?.toLowerCase() === name.toLowerCase() ? range : []));

/**
 * A total goes on to read the same rows, so what it leaves out must not change places with what it adds up: the name of a
 * group above the first entry, or a deposit below the last one, as in =SUM(B2:B5)-B6.
 */
function keepTotals(
  grid: Grid,
  { from, to, cols }: TableRows,
  firstEntry: number,
  elsewhere: readonly CellRange[],
): TableRows {
  const isOwn = ({ minCol, maxCol }: CellRange) => minCol <= cols[1] && maxCol >= cols[0];
  const formulas = (cells: Grid[number]) =>
    formulasOfRow(cells).map(({ col, references }) => {
      const own = references.flatMap(({ sheet, range }) => (sheet === null ? range : []));
      return { col, ranges: own.filter(isOwn), text: formulaIn(cells[col]!) };
    });
  const total = grid.slice(to + 1).find((row) => filledCells(row) > 0) ?? [];
  const ends = formulas(total).flatMap(({ col, ranges, text }) => {
    const read = ranges.filter(({ minRow, maxRow }) => minRow <= to && maxRow >= from);
    if (col < cols[0] || col > cols[1] || !read.some(({ minRow }) => minRow <= firstEntry))
      return [];
    // In =SUM(B2:B4)+B5 all are alike, but not in =SUM(B2:B4)*1.2+B5.
    const list = /[-*/]/.test(text)
      ? read.find(({ minRow, maxRow }) => minRow <= firstEntry && maxRow > firstEntry)
      : undefined;
    const end = list?.maxRow ?? Math.max(...read.map(({ maxRow }) => maxRow));
    return end > firstEntry ? end : [];
  });
  const last = Math.min(to, ...ends);

  const others = [...grid.slice(0, from), ...grid.slice(to + 1)].flatMap(formulas);
  const first = [...others.flatMap(({ ranges }) => ranges), ...elsewhere.filter(isOwn)]
    .filter(({ minRow, maxRow }) => minRow > from && minRow < maxRow && maxRow >= last)
    .reduce((least, { minRow }) => Math.min(least, minRow), last + 1);
  const hasNames = first <= firstEntry && firstEntry <= last;
  return { from: hasNames ? first : from, to: last, cols };
}

/** The rows to sort of a list, without its title, header, totals, and opening and closing balances. */
function rowsOfList(
  grid: Grid,
  { minRow, maxRow, minCol, maxCol }: CellRange,
  elsewhere: readonly CellRange[] = [],
): TableRows {
  const own = grid.map((cells) => cells.slice(minCol, maxCol + 1));
  const header = minRow + findHeader(own.slice(minRow, maxRow + 1));
  const top = isEntry(grid, header, [minCol, maxCol]) ? header : header + 1;
  let firstEntry = top;
  const isAbove = (row: number) => holdsTexts(own[row] ?? []) || isOpeningRow(grid, row, 1);
  while (firstEntry <= maxRow && isAbove(firstEntry)) firstEntry++;
  let end = top - 1;
  const isEnd = (row: number) => isTotalRow(grid, row, [minCol, maxCol]) || isClosingRow(grid, row);
  while (end < maxRow && !(end >= top && isEnd(end + 1))) end++;
  // The cell right below a list, where the next entry is typed, counts as a part of it.
  while (end > top && filledCells(own[end]) === 0) end--;
  const rows = { from: top, to: end, cols: [minCol, maxCol] } as const;
  let { from, to } = keepTotals(grid, rows, firstEntry, elsewhere);
  if (isOpeningRow(grid, from, 1)) from++;
  if (isOpeningRow(grid, to, -1)) to--;
  return { from, to, cols: [minCol, maxCol] };
}

/** What comes next beside a list, behind its empty columns. */
function findBeside(grid: Grid, list: CellRange, step: 1 | -1): CellRange | undefined {
  const width = grid[0]?.length ?? 0;
  for (
    let col = (step < 0 ? list.minCol : list.maxCol) + step;
    col >= 0 && col < width;
    col += step
  )
    for (let row = list.minRow; row <= list.maxRow; row++)
      if (isFilled(cellAt(grid, { row, col }))) return regionAround(grid, { row, col });
  return undefined;
}

/** Whether cells that end with a sum of their own are another list, such as the expenses beside the income. */
function hasOtherTotal(grid: Grid, part: CellRange, last: number): boolean {
  const { to } = rowsOfList(grid, part);
  const total = (grid[to + 1] ?? []).slice(part.minCol, part.maxCol + 1);
  return to !== last && to < part.maxRow && total.some(isFormula);
}

/**
 * An empty column, such as a new one, does not end a list whose rows all go on behind it: a sort would give
 * the amounts there to other entries.
 */
function acrossEmptyColumns(grid: Grid, list: CellRange): CellRange {
  for (const step of [-1, 1] as const) {
    const beside = findBeside(grid, list, step);
    if (!beside) continue;
    const whole = {
      minRow: Math.min(list.minRow, beside.minRow),
      maxRow: Math.max(list.maxRow, beside.maxRow),
      minCol: Math.min(list.minCol, beside.minCol),
      maxCol: Math.max(list.maxCol, beside.maxCol),
    };
    const { from, to } = rowsOfList(grid, whole);
    const firstData = Math.max(from, whole.minRow + 1);
    const isPart = (part: CellRange) =>
      part.minRow < firstData && part.maxRow >= to && !hasOtherTotal(grid, part, to);
    if ([list, beside].every(isPart)) return acrossEmptyColumns(grid, whole);
  }
  return list;
}

/** Whether a row has the sum of the rows right above it, and of none before the first one. */
const addsUp = (grid: Grid, row: number, [first, last]: Span) =>
  formulasOfRow(grid[row] ?? []).some(({ references }) =>
    references.some(
      ({ sheet, range: { minRow, maxRow } }) =>
        sheet === null && minRow >= first && minRow < maxRow && maxRow === last,
    ),
  );

/** The rows to sort of the list around a cell. */
export function findTableRows(
  grid: Grid,
  at: CellPosition,
  elsewhere?: readonly CellRange[],
): TableRows {
  const list = findList(grid, at);
  if (!list) return { from: 0, to: -1, cols: [0, -1] };
  const whole = acrossEmptyColumns(grid, list);
  const rows = rowsOfList(grid, whole, elsewhere);
  // Below its total may stand the next group, with or without a name, and the cell be in that.
  for (let above = Math.min(at.row, whole.maxRow); above > rows.to; above--) {
    const isName = holdsTexts((grid[above] ?? []).slice(whole.minCol, whole.maxCol + 1));
    if (isName ? above === rows.to + 1 : !addsUp(grid, above, [0, above - 1])) continue;
    const minRow = isName ? above - 1 : above;
    const group = rowsOfList(grid, { ...whole, minRow }, elsewhere);
    if (isName) return group.to > group.from ? group : rows;
    const isGroup = group.from > above && group.to > group.from;
    if (isGroup && addsUp(grid, group.to + 1, [group.from, group.to])) return group;
  }
  return rows;
}

/** A merged cell whose text is for several of the rows. Sorted, they would stand among those of another. */
export function findSharedCell(
  { grid, merged = [], moves = [] }: SheetModel,
  { from, to, cols }: TableRows,
): CellPosition | undefined {
  for (const { minRow, maxRow, minCol, maxCol } of merged) {
    const [top, bottom] = moveSpan([minRow, maxRow], "row", moves) ?? [0, 0];
    const [left, right] = moveSpan([minCol, maxCol], "col", moves) ?? [0, 0];
    const isSorted = bottom >= from && top <= to && right >= cols[0] && left <= cols[1];
    const range = { minRow: top, maxRow: bottom, minCol: left, maxCol: right };
    const areFilled = sliceRange(grid, range).map((cells) => filledCells(cells) > 0);
    if (isSorted && new Set(areFilled).size > 1) return { row: top, col: left };
  }
  return undefined;
}

/** Empty cells come last, whatever the direction. */
function compareForSort(a: FormulaValue, b: FormulaValue, direction: 1 | -1): number {
  const rank = (value: FormulaValue) =>
    value === null || value === "" ? 2 : Number(value instanceof FormulaError);
  if (rank(a) + rank(b) > 0) return rank(a) - rank(b);
  return orderOf(a, b) * direction;
}

/** For each place, which of the rows belongs there. */
export function orderOfRows(
  values: ValueGrid,
  { from, to }: TableRows,
  col: number,
  direction: 1 | -1,
): number[] {
  return Array.from({ length: to - from + 1 }, (_, index) => ({
    index,
    value: values[from + index]?.[col] ?? null,
  }))
    .toSorted((a, b) => compareForSort(a.value, b.value, direction))
    .map(({ index }) => index);
}

export function sortRows(grid: Grid, rows: TableRows, order: readonly number[]): Grid {
  const { from, cols } = rows;
  const sorted = order.map((row, index) => {
    const cells = grid[from + index] ?? [];
    if (row === index) return cells;
    const moved = (grid[from + row] ?? []).slice(cols[0], cols[1] + 1);
    return cells.toSpliced(
      cols[0],
      moved.length,
      ...moved.map((cell) => moveWithin(cell, index - row, rows)),
    );
  });
  const placed = grid.toSpliced(from, sorted.length, ...sorted);
  return placeCells(placed, sortBalances(grid, placed, [from, rows.to], cols));
}

/** A formula goes on reading its own row, and what stands outside of the sorted cells. */
function moveWithin(cell: SheetCell, distance: number, { from, to, cols }: TableRows): SheetCell {
  if (!isFormula(cell)) return cell;
  const isSorted = ({ row, col }: Reference["from"]) =>
    (!row || (row.at >= from && row.at <= to)) &&
    (!col || (col.at >= cols[0] && col.at <= cols[1]));
  return changeReferences(cell, (formula) =>
    rewriteReferences(formula, (reference) => {
      const { prefix, from: first, to: last = first } = reference;
      const corners = [first, last];
      // A sum of all rows up to its own may begin outside, as SUM(B$2:B9) does.
      const isWithin =
        corners.some(isSorted) && corners.every((one) => isSorted(one) || one.row?.mark);
      return !prefix && isWithin ? shiftReference(reference, distance, 0) : reference;
    }),
  );
}
