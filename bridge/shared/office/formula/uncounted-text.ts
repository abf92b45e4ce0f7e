import { isInRange, type SheetRange } from "./addresses.ts";
import { type WorkbookPosition, withDependents } from "./affected-cells.ts";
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
 * Among the changed cells, or those that a changed total adds up, a text that may be meant as an amount, such as "12.50"
 * where people write 12,50. The total leaves it out.
 */
export function findUncountedText(
  workbook: Workbook,
  changed: readonly WorkbookPosition[],
): string | undefined {
  const indexes = sheetIndexes(workbook);
  const cellOf = (at: WorkbookPosition) => cellAt(workbook[at.sheet]?.grid ?? [], at);
  const texts = changed.filter((at) => isTextWithDigit(cellOf(at)));
  const isNew = new Set(changed);
  const formulas = [
    ...changed.filter((at) => isFormula(cellOf(at))),
    ...withDependents(workbook, texts, () => false).slice(texts.length),
  ];
  for (const at of formulas)
    for (const { sheet, range } of findSummed(cellOf(at).text)) {
      const index = sheet === null ? at.sheet : (indexes.get(sheet.toLowerCase()) ?? -1);
      const typed = texts.find((text) => text.sheet === index && isInRange(range, text));
      if (typed) return cellOf(typed).text;
      if (!isNew.has(at)) continue;
      // Above the first figure stand headings.
      const cells = sliceRange(workbook[index]?.grid ?? [], range).flat();
      const first = cells.findIndex(
        (cell) => isFormula(cell) || typeof constantOf(cell) === "number",
      );
      const found = first < 0 ? undefined : cells.slice(first).find(isTextWithDigit);
      if (found) return found.text;
    }
  return undefined;
}
