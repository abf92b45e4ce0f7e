import { type CellPosition, isInRange, type SheetRange } from "./addresses.ts";
import { formulasOfRow } from "./affected-cells.ts";
import { constantOf, isFormula } from "./cell-values.ts";
import { findInputs } from "./references.ts";
import { cellAt, type SheetCell, sheetIndexes, sliceRange, type Workbook } from "./sheet.ts";
import type { FormulaValue } from "./values.ts";

/** The cells of which a formula counts the numbers, and not those of the conditions, but for COUNTIF(A:A,">5"). */
export function findSummed(formula: string): SheetRange[] {
  const [, name] =
    /^=((?:SUM|AVERAGE|MAX|MIN)(?:IFS?)?|COUNTIFS?(?=\(.*"(?:>|<(?!>))))\(/i.exec(formula) ?? [];
  const { references } = name ? findInputs(formula) : { references: [] };
  if (/^(?:SUM|AVERAGE)IF$/i.test(name ?? "")) return references.slice(-1);
  return /^(?!COUNT).*IFS$/i.test(name ?? "") ? references.slice(0, 1) : references;
}

/** One figure with its decimals, beside it at most a currency or a unit. In front, a word such as "Week" counts things. */
const amount =
  /^[-+]?\s?(?:\p{L}{0,3}\p{Sc}\s?|\p{L}{1,3}\.?\s?(?=\d+[.,]\d))?(?!0\d)\d+(?:[\s.,'’]\d{3})*(?:[.,]\d+)?\s?(?:[\p{Sc}%]|\p{L}{1,7}\.?)?$/u;

/** As "12.50" where people write 12,50, and "50 tl". Days such as "24.12.", phone numbers and headings are none. */
export const mayBeAmount = (value: FormulaValue): value is string =>
  typeof value === "string" && amount.test(value);

/** The sign of a note, as in 1250¹, which headings above figures hardly have. */
const noteSign = /(?<=\d)[⁰¹²³⁴-⁹]+$/u;

/** The text of a cell that may be meant as an amount. */
export function textAmountIn(cell: SheetCell): string | undefined {
  const value = isFormula(cell) ? null : constantOf(cell);
  return typeof value === "string" && amount.test(value.replace(noteSign, "")) ? value : undefined;
}

/**
 * Among the changed cells of a sheet, or those that a changed total adds up, a text that may be meant as an amount. The
 * total leaves it out.
 */
export function findUncountedText(
  workbook: Workbook,
  sheet: number,
  changed: readonly CellPosition[],
): string | undefined {
  const indexes = sheetIndexes(workbook);
  const summedBy = ({ text }: SheetCell, own: number) =>
    findSummed(text).map(({ sheet: name, range }) => ({
      range,
      index: name === null ? own : (indexes.get(name.toLowerCase()) ?? -1),
    }));
  const gridOf = (index: number) => workbook[index]?.grid ?? [];
  const cells = changed.map((at) => ({ at, cell: cellAt(gridOf(sheet), at) }));
  for (const { cell } of cells)
    for (const { index, range } of summedBy(cell, sheet)) {
      const summed = sliceRange(gridOf(index), range).flat();
      // Above the first figure stand headings.
      const first = summed.findIndex(
        (each) =>
          isFormula(each) || typeof constantOf(each) === "number" || noteSign.test(each.text),
      );
      const found = first < 0 ? undefined : summed.slice(first).find(textAmountIn);
      if (found) return textAmountIn(found);
    }
  const texts = cells.filter(({ cell }) => textAmountIn(cell));
  if (texts.length === 0) return undefined;
  for (const [own, { grid }] of workbook.entries())
    for (const row of grid)
      for (const { col } of formulasOfRow(row))
        for (const { index, range } of summedBy(row[col]!, own)) {
          const found = index === sheet && texts.find(({ at }) => isInRange(range, at));
          if (found) return textAmountIn(found.cell);
        }
  return undefined;
}
