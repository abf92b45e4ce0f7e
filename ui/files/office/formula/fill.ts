/*
 * Works out the cells that appear when a selection is dragged larger. extendFillRange turns the
 * pointer into a target that has grown in one direction, and fillRangeCells makes a cell for each
 * new position, continuing the source cells of its column or row. The grid is only read; the
 * caller gets the cells to place.
 */
import { type CellPosition, type CellRange, positionsIn } from "./addresses.ts";
import {
  blankCell,
  cellAt,
  type Grid,
  isFormulaText,
  type PlacedCell,
  type SheetCell,
} from "./sheet.ts";
import { shiftCell } from "./shift.ts";
import { parseLooseNumber } from "./values.ts";

/** "row" fills down, "col" to the right. */
type Direction = "row" | "col";

/**
 * Cuts off the error of binary fractions: 0.1 + 0.2 gives "0.3".
 */
const withoutNoise = (number: number) => String(Math.round(number * 1e10) / 1e10);

function continueText(text: string, step: number): string {
  const number = parseLooseNumber(text);
  if (number !== undefined) return withoutNoise(number + step);
  // Counts on the digits at the end and keeps their width: "A09" becomes "A10". BigInt keeps long
  // ones exact.
  return text.replace(/(?<!\d)\d+$/, (digits) =>
    String(BigInt(digits) + BigInt(step)).padStart(digits.length, "0"),
  );
}

/** The cell that stands `step` places beyond the last of a series. */
export function fillSeriesCell(
  sources: SheetCell[],
  step: number,
  direction: Direction,
): SheetCell {
  const last = sources.at(-1) ?? blankCell;
  if (sources.length === 1) {
    if (!isFormulaText(last.text)) return { ...last, text: continueText(last.text, step) };
    return direction === "row" ? shiftCell(last, step, 0) : shiftCell(last, 0, step);
  }
  const numbers = sources.map(({ text }) => parseLooseNumber(text));
  const [from, to] = [numbers[0], numbers.at(-1)];
  // One text among the sources makes them repeat: after a, b, c, step 4 takes index 3 % 3 = 0, "a"
  // again.
  if (from === undefined || to === undefined || numbers.includes(undefined))
    return sources[(step - 1) % sources.length] ?? blankCell;
  // Goes on by the average distance: 1, 2, 6 has 2.5, so 8.5 follows.
  return { ...last, text: withoutNoise(to + ((to - from) / (sources.length - 1)) * step) };
}

/** Grows a range down or to the right, whichever the pointer is further in. */
export function extendFillRange(source: CellRange, pointer: CellPosition): CellRange {
  // Not positive while the pointer is inside, above or left of the source, which then stays as it
  // is. A tie goes down.
  const [down, right] = [pointer.row - source.maxRow, pointer.col - source.maxCol];
  if (down <= 0 && right <= 0) return source;
  return down >= right ? { ...source, maxRow: pointer.row } : { ...source, maxCol: pointer.col };
}

export function fillRangeCells(source: CellRange, target: CellRange, grid: Grid): PlacedCell[] {
  const cellsIn = (range: CellRange) => positionsIn(range).map((at) => cellAt(grid, at));
  // Expects a target that has grown one way only, as extendFillRange returns it.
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
