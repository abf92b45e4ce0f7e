import { type CellPosition, isInRange, type SheetRange } from "./addresses.ts";
import { formulasOfRow } from "./affected-cells.ts";
import { constantOf, isFormula } from "./cell-values.ts";
import { findInputs } from "./references.ts";
import { cellAt, type SheetCell, sheetIndexes, sliceRange, type Workbook } from "./sheet.ts";

/** The cells that a formula adds up, and not those of the conditions. */
export function findSummed(formula: string): SheetRange[] {
  const [, name] = /^=(SUM|AVERAGE|SUMIFS?|AVERAGEIFS?)\(/i.exec(formula) ?? [];
  const { references } = name ? findInputs(formula) : { references: [] };
  if (/IF$/i.test(name ?? "")) return references.slice(-1);
  return /IFS$/i.test(name ?? "") ? references.slice(0, 1) : references;
}

const isTextWithDigit = (cell: SheetCell) =>
  !isFormula(cell) && /\d/.test(cell.text) && typeof constantOf(cell) === "string";

/**
 * Among the changed cells of a sheet, or those that a changed total adds up, a text that may be meant as an amount, such
 * as "12.50" where people write 12,50. The total leaves it out.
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
        (each) => isFormula(each) || typeof constantOf(each) === "number",
      );
      const found = first < 0 ? undefined : summed.slice(first).find(isTextWithDigit);
      if (found) return found.text;
    }
  const texts = cells.filter(({ cell }) => isTextWithDigit(cell));
  if (texts.length === 0) return undefined;
  for (const [own, { grid }] of workbook.entries())
    for (const row of grid)
      for (const { col } of formulasOfRow(row))
        for (const { index, range } of summedBy(row[col]!, own)) {
          const found = index === sheet && texts.find(({ at }) => isInRange(range, at));
          if (found) return found.cell.text;
        }
  return undefined;
}
