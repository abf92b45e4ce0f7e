/*
 * Builds sheets from plain rows of text for tests, and takes texts back out of a grid to compare
 * them.
 */
import { type Grid, padGrid, type SheetModel } from "../formula/sheet.ts";

export function sheetOf(rows: string[][], name = "Sheet1"): SheetModel {
  const width = rows.reduce((most, row) => Math.max(most, row.length), 0);
  // Short rows are filled with empty texts: [["a"], ["b", "c"]] gives two cells in both rows.
  const toCells = (row: string[]) =>
    Array.from({ length: width }, (_, col) => ({ text: row[col] ?? "" }));
  return { id: name, name, grid: padGrid(rows.map(toCells)) };
}

/** The texts of the upper left corner of a grid. */
export const textsOf = (grid: Grid, rows: number, cols: number): string[][] =>
  grid.slice(0, rows).map((row) => row.slice(0, cols).map(({ text }) => text));
