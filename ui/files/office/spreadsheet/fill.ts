import { inDigitsOf, withLatinDigits } from "#bridge/shared/latin-digits.ts";
import {
  type CellPosition,
  type CellRange,
  positionsIn,
  type SheetRange,
} from "#bridge/shared/office/formula/addresses.ts";
import {
  blankCell,
  cellAt,
  formulaIn,
  type Grid,
  type PlacedCell,
  type SheetCell,
} from "#bridge/shared/office/formula/sheet.ts";
import {
  constantOf,
  editTextOf,
  isFormula,
  readTypedCell,
  shiftCell,
  shownText,
} from "#bridge/shared/office/formula/cell-values.ts";
import { findInputs, readsCell } from "#bridge/shared/office/formula/references.ts";
import { formatKind } from "#bridge/shared/office/formula/number-formats.ts";
import { addMonths, dateOf } from "#bridge/shared/office/formula/functions/dates.ts";

/** "row" fills down, "col" to the right. */
type Direction = "row" | "col";

const withoutNoise = (number: number) => Math.round(number * 1e10) / 1e10;

/** Undefined for a text, a formula and an empty cell. */
function numberIn(cell: SheetCell): number | undefined {
  const value = isFormula(cell) ? null : constantOf(cell);
  return typeof value === "number" ? value : undefined;
}

/** In a text file only what was typed tells of a date. */
const formatOf = ({ style, text }: SheetCell) => style?.numberFormat ?? readTypedCell(text).format;

function withNumber(cell: SheetCell, number: number): SheetCell {
  const [format, value] = [formatOf(cell), withoutNoise(number)];
  const text = cell.style?.numberFormat
    ? editTextOf(value, format)
    : shownText({ text: editTextOf(value, format), style: { numberFormat: format } }, value);
  return { ...cell, text };
}

/** The next number, percentage or day, or the text with the next number at its end. Hours stay. */
function continueCell(cell: SheetCell, step: number): SheetCell {
  const number = numberIn(cell);
  if (number === undefined) {
    // Below "Box 0", spreadsheet programs count up again.
    const text = cell.text.replace(/(?<!\p{Nd})\p{Nd}+$/u, (digits) => {
      const next = String(BigInt(withLatinDigits(digits)) + BigInt(step)).replace("-", "");
      return inDigitsOf(digits, next.padStart(digits.length, "0"));
    });
    return { ...cell, text };
  }
  const kind = formatKind(formatOf(cell));
  if (kind === "time") return cell;
  return withNumber(cell, number + (kind === "percent" ? step / 100 : step));
}

/** Between the numbers at the end of texts such as "Invoice 2026/009" and "Invoice 2026/010". */
function distanceBetween(sources: SheetCell[]): number | undefined {
  const ends = sources.map((cell) =>
    isFormula(cell) ? null : /^(.*?)(?<!\p{Nd})(\p{Nd}+)$/su.exec(cell.text),
  );
  const [first, last] = [ends[0], ends.at(-1)];
  if (!first || !last || ends.some((end) => end?.[1] !== first[1])) return undefined;
  const [from = 0n, to = 0n] = [first, last].map((end) => BigInt(withLatinDigits(end[2]!)));
  const distance = Number(to - from) / (sources.length - 1);
  return Number.isInteger(distance) ? distance : undefined;
}

/** The cell that stands `step` places beyond the last of a series. */
export function fillSeriesCell(
  sources: SheetCell[],
  step: number,
  direction: Direction,
): SheetCell {
  const [last = blankCell] = sources.slice(-1);
  if (sources.length === 1 && !isFormula(last)) return continueCell(last, step);
  const numbers = sources.map(numberIn).filter((number) => number !== undefined);
  const [from = 0, to = 0] = [numbers[0], numbers.at(-1)];
  if (sources.length > 1 && numbers.length === sources.length) {
    const isDate = formatKind(formatOf(last)).startsWith("date");
    const next = isDate ? continueMonths(numbers, step) : undefined;
    return withNumber(last, next ?? to + ((to - from) / (sources.length - 1)) * step);
  }
  const distanceOfTexts = distanceBetween(sources);
  if (distanceOfTexts !== undefined) return continueCell(last, distanceOfTexts * step);
  const source = sources[(step - 1) % sources.length] ?? blankCell;
  const distance = Math.ceil(step / sources.length) * sources.length;
  return direction === "row" ? shiftCell(source, distance, 0) : shiftCell(source, 0, distance);
}

function monthOf(day: number): number {
  const date = dateOf(day);
  return date.getUTCFullYear() * 12 + date.getUTCMonth();
}

/** Goes on with the same day of each month, or with its last one. Undefined for other days. */
function continueMonths(days: number[], step: number): number | undefined {
  const [first = 0, second = 0] = days;
  // A last day is the one before a first.
  for (const shift of [1, 0]) {
    const distance = monthOf(second + shift) - monthOf(first + shift);
    const dayAt = (at: number) => addMonths(first + shift, distance * at) - shift;
    if (distance !== 0 && days.every((day, at) => day === dayAt(at)))
      return dayAt(days.length - 1 + step);
  }
  return undefined;
}

/** Grows a range down or to the right, whichever the pointer is further in. */
export function extendFillRange(source: CellRange, pointer: CellPosition): CellRange {
  const [down, right] = [pointer.row - source.maxRow, pointer.col - source.maxCol];
  if (down <= 0 && right <= 0) return source;
  return down >= right ? { ...source, maxRow: pointer.row } : { ...source, maxCol: pointer.col };
}

/**
 * Whether each filled cell surely goes on from the one before: a balance, which reads something beside it as well, and
 * what begins with a number. Else the selected formulas may take turns, as net and gross amounts do.
 */
function goesOn(grid: Grid, before: CellPosition, last: CellPosition): boolean {
  const formula = formulaIn(cellAt(grid, last));
  if (!readsCell(formula, before)) return false;
  const isBeside = ({ sheet, range }: SheetRange) =>
    sheet === null &&
    (before.col === last.col ? range.minRow === last.row : range.minCol === last.col);
  return !isFormula(cellAt(grid, before)) || findInputs(formula).references.some(isBeside);
}

export function fillRangeCells(source: CellRange, target: CellRange, grid: Grid): PlacedCell[] {
  const cellsIn = (range: CellRange) => {
    const places = positionsIn(range);
    const [before, last] = places.slice(-2);
    const isSeries = before && last && goesOn(grid, before, last);
    return (isSeries ? [last] : places).map((at) => cellAt(grid, at));
  };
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
