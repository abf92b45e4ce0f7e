import {
  type CellPosition,
  type CellRange,
  positionsIn,
} from "#bridge/shared/office/formula/addresses.ts";
import {
  blankCell,
  cellAt,
  type Grid,
  type PlacedCell,
  type SheetCell,
} from "#bridge/shared/office/formula/sheet.ts";
import {
  constantOf,
  editTextOf,
  isFormula,
  shiftCell,
} from "#bridge/shared/office/formula/cell-values.ts";
import { formatKind } from "#bridge/shared/office/formula/number-formats.ts";

/** "row" fills down, "col" to the right. */
type Direction = "row" | "col";

const withoutNoise = (number: number) => Math.round(number * 1e10) / 1e10;

/** Undefined for a text, a formula and an empty cell. */
function numberIn(cell: SheetCell): number | undefined {
  const value = isFormula(cell) ? null : constantOf(cell);
  return typeof value === "number" ? value : undefined;
}

const withNumber = (cell: SheetCell, number: number): SheetCell => ({
  ...cell,
  text: editTextOf(withoutNoise(number), cell.style?.numberFormat),
});

/** The next number, percentage or day, or the text with the next number at its end. */
function continueCell(cell: SheetCell, step: number): SheetCell {
  const number = numberIn(cell);
  if (number !== undefined)
    return withNumber(
      cell,
      number + (formatKind(cell.style?.numberFormat) === "percent" ? step / 100 : step),
    );
  const text = cell.text.replace(/(?<!\d)\d+$/, (digits) =>
    String(BigInt(digits) + BigInt(step)).padStart(digits.length, "0"),
  );
  return { ...cell, text };
}

/** The cell that stands `step` places beyond the last of a series. */
export function fillSeriesCell(
  sources: SheetCell[],
  step: number,
  direction: Direction,
): SheetCell {
  const last = sources.at(-1) ?? blankCell;
  if (sources.length === 1) {
    if (!isFormula(last)) return continueCell(last, step);
    return direction === "row" ? shiftCell(last, step, 0) : shiftCell(last, 0, step);
  }
  const numbers = sources.map(numberIn);
  const [from, to] = [numbers[0], numbers.at(-1)];
  if (from === undefined || to === undefined || numbers.includes(undefined))
    return sources[(step - 1) % sources.length] ?? blankCell;
  return withNumber(last, to + ((to - from) / (sources.length - 1)) * step);
}

/** Grows a range down or to the right, whichever the pointer is further in. */
export function extendFillRange(source: CellRange, pointer: CellPosition): CellRange {
  const [down, right] = [pointer.row - source.maxRow, pointer.col - source.maxCol];
  if (down <= 0 && right <= 0) return source;
  return down >= right ? { ...source, maxRow: pointer.row } : { ...source, maxCol: pointer.col };
}

export function fillRangeCells(source: CellRange, target: CellRange, grid: Grid): PlacedCell[] {
  const cellsIn = (range: CellRange) => positionsIn(range).map((at) => cellAt(grid, at));
  if (target.maxRow > source.maxRow)
    return positionsIn({ ...target, minRow: source.maxRow + 1 }).map(({ row, col }) => {
      const series = cellsIn({ ...source, minCol: col, maxCol: col });
      return { row, col, cell: fillSeriesCell(series, row - source.maxRow, "row") };
    });
  return positionsIn({ ...target, minCol: source.maxCol + 1 }).map(({ row, col }) => {
    const series = cellsIn({ ...source, minRow: row, maxRow: row });
    return { row, col, cell: fillSeriesCell(series, col - source.maxCol, "col") };
  });
}
