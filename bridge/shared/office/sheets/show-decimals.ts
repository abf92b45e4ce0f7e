import { formulasOfRow } from "../formula/affected-cells.ts";
import { showing } from "../formula/number-formats.ts";
import type { ComputedWorkbook, WorkbookValues } from "../formula/recalculate.ts";
import { blankCell, type PlacedCell, placeCells } from "../formula/sheet.ts";
import { withFormat } from "./follow-currency.ts";

/**
 * Once a list of whole amounts has one with cents, its total would be rounded, and nobody would see that. A result that
 * had a fraction before is rounded on purpose. `before` are the results before the edit, in the same places.
 */
export function showDecimals(before: WorkbookValues, computed: ComputedWorkbook): ComputedWorkbook {
  const workbook = computed.workbook.map((sheet) => {
    const [former, values] = [before, computed.values].map((each) => each.get(sheet.id));
    const cells = sheet.grid.flatMap((entry, row) =>
      formulasOfRow(entry).flatMap(({ col }): PlacedCell[] => {
        const cell = entry[col] ?? blankCell;
        const code = cell.style?.numberFormat;
        if (!code || !Number.isInteger(former?.[row]?.[col])) return [];
        const format = showing(code, values?.[row]?.[col]);
        return format === code ? [] : [{ row, col, cell: withFormat(cell, format) }];
      }),
    );
    return cells.length > 0 ? { ...sheet, grid: placeCells(sheet.grid, cells) } : sheet;
  });
  const isSame = workbook.every((sheet, index) => sheet === computed.workbook[index]);
  return isSame ? computed : { ...computed, workbook };
}
