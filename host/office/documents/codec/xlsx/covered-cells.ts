/*
 * Lists the filled cells that lie under a merge without being its first cell, merge by merge.
 * Cells without a readable reference are passed over.
 */
import {
  cellAddress,
  type CellRange,
  firstOfRange,
  isInRange,
  parseCellAddress,
} from "#bridge/shared/office/formula/addresses.ts";
import type { SheetRow } from "#bridge/shared/office/workbook-tree.ts";
import { isFilled } from "./write-merges.ts";

/** Merged cells show only the first of them. The others may still hold what sums count. */
export function findCoveredCells(merged: CellRange[], rows: readonly SheetRow[]): string[] {
  const byNumber = new Map(rows.map((row) => [row.rowNumber, row]));
  const lastRow = rows.at(-1)?.rowNumber ?? 0;
  return merged.flatMap((range) => {
    const first = cellAddress(firstOfRange(range));
    const covered: string[] = [];
    // Ranges count rows from zero, rowNumber from one. With 20 as the last row number, a merge
    // down a whole column stops at index 19. This relies on the last entry having the highest
    // number.
    for (let row = range.minRow; row <= Math.min(range.maxRow, lastRow - 1); row++)
      for (const cell of byNumber.get(row + 1)?.cells ?? []) {
        const { reference = "" } = cell;
        const place = parseCellAddress(reference);
        if (place && isInRange(range, place) && reference !== first && isFilled(cell))
          covered.push(reference);
      }
    return covered;
  });
}
