import { areOthers, currenciesOf } from "#bridge/shared/office/currency-names.ts";
import type { Grid, SheetCell } from "#bridge/shared/office/formula/sheet.ts";
import { withFormat } from "#bridge/shared/office/sheets/follow-currency.ts";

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
