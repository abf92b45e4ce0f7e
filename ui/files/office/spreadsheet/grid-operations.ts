import { escapeRegExp } from "#bridge/shared/escaping.ts";
import type { CellPosition, CellRange } from "../formula/addresses.ts";
import type { ValueGrid } from "../formula/recalculate.ts";
import { type Grid, type SheetCell, sliceRange } from "../formula/sheet.ts";
import { shiftCell } from "../formula/shift.ts";
import { numericValue, parseLooseNumber, valueToText } from "../formula/values.ts";

export function mapRange(
  grid: Grid,
  range: CellRange,
  change: (cell: SheetCell) => SheetCell,
): Grid {
  return grid.map((cells, row) =>
    row < range.minRow || row > range.maxRow
      ? cells
      : cells.map((cell, col) => (col < range.minCol || col > range.maxCol ? cell : change(cell))),
  );
}

/** Keeps the first row as the header, and rows that are blank in the column at the end. */
export function sortRows(grid: Grid, values: ValueGrid, col: number, direction: 1 | -1): Grid {
  const collator = new Intl.Collator();
  const rows = grid.map((cells, row) => {
    const value = values[row]?.[col] ?? "";
    return { cells, row, text: valueToText(value), number: numericValue(value) };
  });
  const sorted = rows.slice(1).toSorted((a, b) => {
    if (a.text === "" || b.text === "") return Number(a.text === "") - Number(b.text === "");
    if (a.number !== undefined && b.number !== undefined) return (a.number - b.number) * direction;
    return collator.compare(a.text, b.text) * direction;
  });
  return [...rows.slice(0, 1), ...sorted].map(({ cells, row }, to) =>
    row === to ? cells : cells.map((cell) => shiftCell(cell, to - row, 0)),
  );
}

/** Searches what was typed, so formulas and not their results. */
export function findCells(grid: Grid, text: string): CellPosition[] {
  const wanted = text.toLowerCase();
  const found: CellPosition[] = [];
  if (wanted === "") return found;
  for (const [row, cells] of grid.entries())
    for (const [col, cell] of cells.entries())
      if (cell.text.toLowerCase().includes(wanted)) found.push({ row, col });
  return found;
}

export function replaceInText(text: string, find: string, replacement: string): string {
  const pattern = new RegExp(escapeRegExp(find), "gi");
  return text.replace(pattern, () => replacement);
}

/** The figures of the status bar by their labels; none for a single text. */
export function aggregate(values: ValueGrid, range: CellRange): Record<string, number> {
  const texts = sliceRange(values, range)
    .flat()
    .map(valueToText)
    .filter((text) => text.trim() !== "");
  const numbers = texts.map(parseLooseNumber).filter((number) => number !== undefined);
  if (numbers.length === 0) return texts.length > 1 ? { COUNT: texts.length } : {};
  const sum = numbers.reduce((a, b) => a + b);
  return {
    SUM: sum,
    AVG: sum / numbers.length,
    MIN: numbers.reduce((a, b) => Math.min(a, b)),
    MAX: numbers.reduce((a, b) => Math.max(a, b)),
    COUNT: texts.length,
  };
}
