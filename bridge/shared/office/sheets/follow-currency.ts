import { type WorkbookPosition, withDependents } from "../formula/affected-cells.ts";
import { decimalsOf, withDecimals } from "../formula/number-formats.ts";
import { findInputs } from "../formula/references.ts";
import {
  cellAt,
  placeCells,
  type SheetCell,
  sheetIndexes,
  sliceRange,
  type Workbook,
} from "../formula/sheet.ts";
import { areOthers, currenciesOf } from "../currency-names.ts";

export const withFormat = (cell: SheetCell, numberFormat: string): SheetCell => ({
  ...cell,
  style: { ...cell.style, numberFormat },
});

/** One that picks cells, as SUMIFS does, may have those of one currency. */
const isSum = (formula: string) => /^=(?:SUM\([^()]*\)|[^()*/^&<>=]*)$/i.test(formula);

/** More are in a long list, where each may read all rows. */
const mostFollowers = 1000;

/**
 * Once the price of an invoice is in euros, its amount and total are as well: they would show as many drams. What adds
 * up both has no sign. `before` is the former format of the changed cell.
 */
export function followCurrency(
  edited: Workbook,
  { sheet: changedSheet, ...place }: WorkbookPosition,
  before: string | undefined,
): Workbook {
  const now = cellAt(edited[changedSheet]?.grid ?? [], place).style?.numberFormat ?? "";
  const known = new Map<string, string[]>();
  const currenciesAt = ({ style: { numberFormat: code = "" } = {} }: SheetCell): string[] => {
    const codes = known.get(code) ?? currenciesOf(code);
    known.set(code, codes);
    return codes;
  };
  const [current, old] = [now, before].map(currenciesOf) as [string[], string[]];
  if (current.length === 0 || (old.length > 0 && !areOthers(old, current))) return edited;
  const changed = { ...place, sheet: changedSheet };
  const [, ...followers] = withDependents(edited, [changed], () => false);
  if (followers.length > mostFollowers) return edited;

  const indexes = sheetIndexes(edited);
  const isNow = (cell: SheetCell) => currenciesAt(cell).some((code) => current.includes(code));
  const isOld = (cell: SheetCell) => currenciesAt(cell).some((code) => old.includes(code));
  let workbook = edited;
  const formatOf = (cell: SheetCell, own: number): string | undefined => {
    const format = cell.style?.numberFormat;
    const read = findInputs(cell.text).references.flatMap(({ sheet, range }) => {
      const index = sheet === null ? own : (indexes.get(sheet.toLowerCase()) ?? -1);
      return sliceRange(workbook[index]?.grid ?? [], range).flat();
    });
    const isOther = areOthers(currenciesAt(cell), current);
    const follows = isSum(cell.text) ? isOther : isOld(cell) && !read.some(isOld);
    const isWhole = isSum(cell.text)
      ? read.every((each) => each.text === "" || isNow(each))
      : follows && read.some(isNow);
    if (!isWhole && !follows) return format;
    return withDecimals(isWhole ? now : "#,##0", decimalsOf(format));
  };
  // One may read another that follows later.
  for (let last: Workbook | undefined; last !== workbook;) {
    last = workbook;
    for (const { sheet: index, ...at } of followers) {
      const { grid } = workbook[index]!;
      const cell = cellAt(grid, at);
      const format = isNow(cell) ? undefined : formatOf(cell, index);
      if (!format || format === cell.style?.numberFormat) continue;
      const followed = placeCells(grid, [{ ...at, cell: withFormat(cell, format) }]);
      workbook = workbook.with(index, { ...workbook[index]!, grid: followed });
    }
  }
  return workbook;
}
