import {
  changeReferences,
  constantOf,
  isFormula,
} from "#bridge/shared/office/formula/cell-values.ts";
import { orderOf } from "#bridge/shared/office/formula/compare.ts";
import type { ValueGrid } from "#bridge/shared/office/formula/recalculate.ts";
import {
  findInputs,
  rewriteReferences,
  shiftReference,
} from "#bridge/shared/office/formula/references.ts";
import type { CellPosition } from "#bridge/shared/office/formula/addresses.ts";
import type { Grid, SheetCell } from "#bridge/shared/office/formula/sheet.ts";
import { FormulaError, type FormulaValue } from "#bridge/shared/office/formula/values.ts";

type Rows = { from: number; to: number };

const isFilled = (cell: SheetCell) => cell.text !== "";
const filledCells = (cells: readonly SheetCell[] = []) => cells.filter(isFilled).length;

/** The runs of rows without an empty one between them. */
function findBlocks(grid: Grid): Rows[] {
  const blocks: Rows[] = [];
  for (const [row, cells] of grid.entries()) {
    if (!cells.some(isFilled)) continue;
    const last = blocks.at(-1);
    if (last?.to === row - 1) last.to = row;
    else blocks.push({ from: row, to: row });
  }
  return blocks;
}

const totalLabel =
  /^(?:(?:grand |sub-?)?totals?|summe|gesamt(?:summe)?|suma|somme|soma|合计|总计|합계):?$/i;

/** A row that sums up the rows above it. */
function isTotal(grid: Grid, row: number, firstRow: number): boolean {
  const cells = grid[row] ?? [];
  const readsAbove = (cell: SheetCell) =>
    isFormula(cell) &&
    findInputs(cell.text).references.some(
      ({ sheet, range }) =>
        sheet === null &&
        range.maxRow < row &&
        range.minRow <= firstRow &&
        range.maxRow >= firstRow &&
        range.minCol === range.maxCol,
    );
  return totalLabel.test(cells.find(isFilled)?.text.trim() ?? "") || cells.some(readsAbove);
}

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
    if (filledCells(next) <= filledCells(cells) && holdsTexts(cells)) break;
  }
  return header;
}

/** What stands behind an empty column says nothing of the table's header and totals. */
function withoutNeighbours(grid: Grid, { from, to }: Rows, col: number): Grid {
  const rows = grid.slice(from, to + 1);
  const isUsed = (at: number) => rows.some((cells) => cells[at] && isFilled(cells[at]));
  if (!isUsed(col)) return grid;
  let [first, last] = [col, col];
  while (isUsed(first - 1)) first--;
  while (isUsed(last + 1)) last++;
  return grid.map((cells) => cells.slice(first, last + 1));
}

/**
 * The rows to sort of the table around a cell, without its title, header and totals. A cell outside of
 * any table means the largest one of its column.
 */
export function findTableRows(grid: Grid, { row, col }: CellPosition): Rows {
  const blocks = findBlocks(grid);
  const filledIn = ({ from, to }: Rows) =>
    grid.slice(from, to + 1).filter((cells) => isFilled(cells[col] ?? { text: "" })).length;
  const around = blocks.find(({ from, to }) => row >= from && row <= to && to > from + 1);
  const table = around ?? blocks.toSorted((a, b) => filledIn(b) - filledIn(a))[0];
  if (!table) return { from: 0, to: -1 };
  const own = withoutNeighbours(grid, table, col);
  const from = table.from + findHeader(own.slice(table.from, table.to + 1)) + 1;
  let to = from - 1;
  while (to < table.to && !(to >= from && isTotal(own, to + 1, from))) to++;
  return { from, to };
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
  { from, to }: Rows,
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

export function sortRows(grid: Grid, { from, to }: Rows, order: readonly number[]): Grid {
  const sorted = order.map((row, index) => {
    const cells = grid[from + row] ?? [];
    return row === index ? cells : cells.map((cell) => moveWithin(cell, index - row, { from, to }));
  });
  return grid.toSpliced(from, sorted.length, ...sorted);
}

/** A formula goes on reading its own row, and what stands outside of the sorted ones. */
function moveWithin(cell: SheetCell, distance: number, { from, to }: Rows): SheetCell {
  if (!isFormula(cell)) return cell;
  return changeReferences(cell, (formula) =>
    rewriteReferences(formula, (reference) => {
      const rows = [reference.from, reference.to].map((corner) => corner?.row?.at ?? from);
      const isInside = !reference.prefix && rows.every((row) => row >= from && row <= to);
      return isInside ? shiftReference(reference, distance, 0) : reference;
    }),
  );
}
