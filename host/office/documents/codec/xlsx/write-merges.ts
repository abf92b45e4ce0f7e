import {
  cellAddress,
  firstOfRange,
  isInRange,
  parseCellAddress,
  rangeBetween,
} from "#bridge/shared/office/formula/addresses.ts";
import type { SheetCell } from "#bridge/shared/office/workbook-tree.ts";
import { child, childrenNamed, type XmlElement } from "../xml-reader.ts";
import { outerXml, rewrite } from "../xml-writer.ts";
import { textOfValue } from "./cell-text.ts";
import type { ParsedRow } from "./read-sheet.ts";
import type { PlacedRow } from "./write-cells.ts";

export const isFilled = ({ value, formula, error }: SheetCell) =>
  Boolean(formula ?? error) || textOfValue(value) !== "";

/**
 * Merged cells show only the first of them. What was written into another would be seen in no program,
 * though sums count it, so they are parted. Undefined when all stay merged.
 */
export function writeMerges(
  sheet: XmlElement,
  rows: Map<number, PlacedRow>,
  oldRows: ParsedRow[],
): string | undefined {
  const list = child(sheet, "mergeCells");
  if (!list) return undefined;
  const hadText = new Set(
    oldRows.flatMap(({ row }) => row.cells.filter(isFilled).map(({ reference }) => reference)),
  );
  const written = [...rows].flatMap(([rowNumber, { cells }]) =>
    [...cells].flatMap(([column, cell]) => {
      const position = { row: rowNumber - 1, col: column - 1 };
      return isFilled(cell) && !hadText.has(cellAddress(position)) ? position : [];
    }),
  );
  const merges = childrenNamed(list, "mergeCell");
  const kept = merges.filter(({ attributes }) => {
    const [from, to = from] = (attributes.ref ?? "").split(":").map(parseCellAddress);
    if (!from || !to) return true;
    const range = rangeBetween(from, to);
    const first = cellAddress(firstOfRange(range));
    return !written.some((cell) => isInRange(range, cell) && cellAddress(cell) !== first);
  });
  if (kept.length === merges.length) return undefined;
  // Excel refuses an empty list.
  if (kept.length === 0) return "";
  return rewrite(list, { count: kept.length }, kept.map((merge) => outerXml(merge)).join(""));
}
