// The currencies that cells show after an edit by a model, which passes figures and cannot set formats.
import {
  type WorkbookPosition,
  withDependents,
} from "#bridge/shared/office/formula/affected-cells.ts";
import { decimalsOf, withDecimals } from "#bridge/shared/office/formula/number-formats.ts";
import type { ComputedWorkbook } from "#bridge/shared/office/formula/recalculate.ts";
import { findInputs } from "#bridge/shared/office/formula/references.ts";
import {
  cellAt,
  type Grid,
  placeCells,
  type SheetCell,
  sheetIndexes,
  sliceRange,
  type Workbook,
} from "#bridge/shared/office/formula/sheet.ts";
import { areOthers, currenciesOf } from "#bridge/shared/office/currency-names.ts";

const withFormat = (cell: SheetCell, numberFormat: string): SheetCell => ({
  ...cell,
  style: { ...cell.style, numberFormat },
});

/**
 * Where invoices are in several currencies, a new one in euros may stand below one in dollars. Its amounts look like
 * the others in euros.
 */
export function inCurrency(cell: SheetCell, named: string[], grid: Grid, col: number): SheetCell {
  const shown = currenciesOf(cell.style?.numberFormat);
  if (!areOthers(shown, named)) return cell;
  const formats = new Set(grid.map((cells) => cells[col]?.style?.numberFormat));
  const numberFormat = [...formats].find((code) =>
    currenciesOf(code).some((each) => named.includes(each)),
  );
  return numberFormat ? withFormat(cell, numberFormat) : cell;
}

/**
 * Once the price of an invoice is in euros, its amount and total are as well: they would show as many drams. A total
 * of several follows when none of them is left in the old currency.
 */
export function followCurrency(
  computed: ComputedWorkbook,
  changed: WorkbookPosition,
  before: string | undefined,
): ComputedWorkbook {
  const formatAt = (workbook: Workbook, { sheet, ...at }: WorkbookPosition) =>
    cellAt(workbook[sheet]?.grid ?? [], at).style?.numberFormat;
  const now = formatAt(computed.workbook, changed);
  const old = currenciesOf(before);
  if (now === undefined || !areOthers(old, currenciesOf(now))) return computed;

  const isOld = (format: string | undefined) =>
    currenciesOf(format).some((each) => old.includes(each));
  const readsOld = (workbook: Workbook, { sheet: own, ...at }: WorkbookPosition) =>
    findInputs(cellAt(workbook[own]?.grid ?? [], at).text).references.some(({ sheet, range }) => {
      const index = sheet === null ? own : (sheetIndexes(workbook).get(sheet.toLowerCase()) ?? -1);
      const cells = sliceRange(workbook[index]?.grid ?? [], range).flat();
      return cells.some(({ style }) => isOld(style?.numberFormat));
    });
  const [, ...dependents] = withDependents(computed.workbook, [changed], () => false);
  let { workbook } = computed;
  // One may read another that follows later.
  for (let last: Workbook | undefined; last !== workbook;) {
    last = workbook;
    for (const each of dependents) {
      const format = formatAt(workbook, each);
      if (!isOld(format) || readsOld(workbook, each)) continue;
      const { sheet: index, ...at } = each;
      workbook = workbook.map((sheet, position) => {
        if (position !== index) return sheet;
        const cell = withFormat(cellAt(sheet.grid, at), withDecimals(now, decimalsOf(format)));
        return { ...sheet, grid: placeCells(sheet.grid, [{ ...at, cell }]) };
      });
    }
  }
  return { ...computed, workbook };
}
