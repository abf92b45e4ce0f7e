import type { CellPosition } from "../formula/addresses.ts";
import { keyOf, type WorkbookPosition, withDependents } from "../formula/affected-cells.ts";
import { decimalsOf, formatKind, withDecimals } from "../formula/number-formats.ts";
import { findInputs } from "../formula/references.ts";
import { resultFormat } from "../formula/result-format.ts";
import {
  cellAt,
  type Grid,
  placeCells,
  type SheetCell,
  sheetIndexes,
  sliceRange,
  type Workbook,
} from "../formula/sheet.ts";
import { areOthers, currenciesOf } from "../currency-names.ts";
import { labelsOf } from "./typed-cell.ts";

export const withFormat = (cell: SheetCell, numberFormat: string): SheetCell => ({
  ...cell,
  style: { ...cell.style, numberFormat },
});

/** One that picks cells, as SUMIFS does, may have those of one currency. */
const isSum = (formula: string) => /^=(?:SUM\([^()]*\)|[^()*/^&<>=]*)$/i.test(formula);

/** More are in a long list, where each may read all rows. */
const mostFollowers = 1000;

/**
 * Once the prices of an invoice are in euros, its amounts and total are as well: they would show as many drams. What
 * adds up both has no sign. `places` are the cells of a sheet that were typed or pasted over those of `former`.
 */
export function followCurrency(
  edited: Workbook,
  sheet: number,
  former: Grid,
  places: readonly CellPosition[],
): Workbook {
  const changed = places.map(({ row, col }) => ({ sheet, row, col }));
  const keys = new Set(changed.map(keyOf));
  const formatsOf = (at: CellPosition) =>
    [former, edited[sheet]?.grid ?? []].map((grid) => cellAt(grid, at).style?.numberFormat ?? "");
  const alike = Map.groupBy(changed, (at) => formatsOf(at).join("\n"));
  return [...alike.values()].reduce(
    (workbook, cells) =>
      followFormat(workbook, cells, formatsOf(cells[0]!), (at) => !keys.has(keyOf(at))),
    edited,
  );
}

/** Follows cells that all had the same format, and now have another. */
function followFormat(
  edited: Workbook,
  changed: WorkbookPosition[],
  [before = "", now = ""]: string[],
  mayFollow: (at: WorkbookPosition) => boolean,
): Workbook {
  const known = new Map<string, string[]>();
  const currenciesAt = ({ style: { numberFormat: code = "" } = {} }: SheetCell): string[] => {
    const codes = known.get(code) ?? currenciesOf(code);
    known.set(code, codes);
    return codes;
  };
  const [current, old] = [now, before].map(currenciesOf) as [string[], string[]];
  if (current.length === 0 || (old.length > 0 && !areOthers(old, current))) return edited;
  const followers = withDependents(edited, changed, () => false).filter(mayFollow);
  if (followers.length > mostFollowers) return edited;

  const indexes = sheetIndexes(edited);
  const isNow = (cell: SheetCell) => currenciesAt(cell).some((code) => current.includes(code));
  const isOld = (cell: SheetCell) => currenciesAt(cell).some((code) => old.includes(code));
  let workbook = edited;
  const gridOf = (name: string | null, own: number) =>
    workbook[name === null ? own : (indexes.get(name.toLowerCase()) ?? -1)]?.grid ?? [];
  const followed = new Set<SheetCell>();
  /** While only some prices are in the new currency, their total has no sign, and neither has the tax on that. */
  const getsSignAgain = ({ text, style }: SheetCell, at: WorkbookPosition, read: SheetCell[]) => {
    if (formatKind(style?.numberFormat) !== "grouped" || !read.some((each) => followed.has(each)))
      return false;
    const formatAt = (name: string | null, position: CellPosition) =>
      cellAt(gridOf(name, at.sheet), position).style?.numberFormat;
    const format = resultFormat(text, formatAt, labelsOf(gridOf(null, at.sheet), at));
    return currenciesOf(format).some((code) => current.includes(code));
  };
  const formatOf = (cell: SheetCell, at: WorkbookPosition): string | undefined => {
    const format = cell.style?.numberFormat;
    const read = findInputs(cell.text).references.flatMap(({ sheet, range }) =>
      sliceRange(gridOf(sheet, at.sheet), range).flat(),
    );
    const isOther = areOthers(currenciesAt(cell), current);
    const follows = isSum(cell.text) ? isOther : isOld(cell) && !read.some(isOld);
    const isWhole = isSum(cell.text)
      ? read.every((each) => each.text === "" || isNow(each))
      : (follows && read.some(isNow)) || getsSignAgain(cell, at, read);
    if (!isWhole && !follows) return format;
    return withDecimals(isWhole ? now : "#,##0", Math.max(decimalsOf(format), decimalsOf(now)));
  };
  // One may read another that follows later.
  for (let last: Workbook | undefined; last !== workbook;) {
    last = workbook;
    for (const at of followers) {
      const sheet = workbook[at.sheet]!;
      const cell = cellAt(sheet.grid, at);
      const format = isNow(cell) ? undefined : formatOf(cell, at);
      if (!format || format === cell.style?.numberFormat) continue;
      const changedCell = withFormat(cell, format);
      if (isNow(changedCell)) followed.add(changedCell);
      const grid = placeCells(sheet.grid, [{ ...at, cell: changedCell }]);
      workbook = workbook.with(at.sheet, { ...sheet, grid });
    }
  }
  return workbook;
}
