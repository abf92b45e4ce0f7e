import { formulasOfRow } from "../formula/affected-cells.ts";
import { decimalsOf, general, isFraction, showing } from "../formula/number-formats.ts";
import type { ComputedWorkbook, WorkbookValues } from "../formula/recalculate.ts";
import {
  blankCell,
  cellAt,
  formulaIn,
  placeCells,
  type SheetCell,
  sheetIndexes,
  sliceRange,
} from "../formula/sheet.ts";
import { withFormat } from "./follow-currency.ts";

/** From whole numbers, these get a whole one. A share, an average or a forecast may be rounded on purpose. */
const staysWhole = (formula: string) =>
  /^=(?:(?:SUM|SUMIFS?|SUMPRODUCT|SUBTOTAL)\(|[^(/^&<>=%.])*$/i.test(
    formula.replaceAll(/"[^"]*"/g, ""),
  );

const showsDecimals = ({ style }: SheetCell) =>
  (style?.numberFormat ?? general) === general || decimalsOf(style?.numberFormat) > 0;

/**
 * Once a list of whole amounts has one that is shown with cents, its total would be rounded, and nobody would see that.
 * `before` are the results before the edit, in the same places.
 */
export function showDecimals(before: WorkbookValues, computed: ComputedWorkbook): ComputedWorkbook {
  const { values } = computed;
  let { workbook } = computed;
  const indexes = sheetIndexes(workbook);
  let rounded = workbook.flatMap(({ id, grid }, index) =>
    grid.flatMap((cells, row) =>
      formulasOfRow(cells).flatMap(({ col, references }) => {
        const cell = cells[col] ?? blankCell;
        const code = cell.style?.numberFormat;
        const value = values.get(id)?.[row]?.[col];
        if (!code || !isFraction(value) || !Number.isInteger(before.get(id)?.[row]?.[col]))
          return [];
        const format = showing(code, value);
        if (format === code || !staysWhole(formulaIn(cell))) return [];
        return { index, row, col, cell: withFormat(cell, format), references };
      }),
    ),
  );
  const readsDecimals = ({ index, references }: (typeof rounded)[number]) =>
    references.some(({ sheet: name, range }) => {
      const sheet = workbook[name === null ? index : (indexes.get(name.toLowerCase()) ?? -1)];
      const former = before.get(sheet?.id ?? "") ?? [];
      return sliceRange(values.get(sheet?.id ?? "") ?? [], range).some((cells, rowInRange) =>
        cells.some((value, colInRange) => {
          const [row, col] = [range.minRow + rowInRange, range.minCol + colInRange];
          const isNew = isFraction(value) && !isFraction(former[row]?.[col]);
          return isNew && showsDecimals(cellAt(sheet?.grid ?? [], { row, col }));
        }),
      );
    });
  // A total of the year follows once those of its months do.
  for (let found; (found = rounded.filter(readsDecimals)).length > 0;) {
    const followers = found;
    rounded = rounded.filter((each) => !followers.includes(each));
    workbook = workbook.map((sheet, index) => {
      const cells = followers.filter((each) => each.index === index);
      return cells.length > 0 ? { ...sheet, grid: placeCells(sheet.grid, cells) } : sheet;
    });
  }
  return workbook === computed.workbook ? computed : { ...computed, workbook };
}
