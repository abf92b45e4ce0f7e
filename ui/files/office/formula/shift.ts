import { columnIndex, columnLetters } from "./addresses.ts";
import { isFormulaText, type SheetCell } from "./sheet.ts";

/** Texts and the names of sheets match too, so that nothing in them is taken for a reference. */
const textOrReference = /"[^"]*"?|'[^']*'!|(?<!\w)(\$?)([a-z]{1,3})(\$?)(\d+)(?![\d(!])/gi;

/** Moves the relative references of a formula, never beyond column A or row 1. */
export function shiftFormulaReferences(formula: string, rows: number, cols: number): string {
  if (rows === 0 && cols === 0) return formula;
  return formula.replace(
    textOrReference,
    (whole, colMark: string, letters: string | undefined, rowMark: string, digits: string) => {
      if (letters === undefined) return whole;
      const col = colMark ? letters : columnLetters(Math.max(0, columnIndex(letters) + cols));
      const row = rowMark ? digits : Math.max(1, Number(digits) + rows);
      return `${colMark}${col}${rowMark}${row}`;
    },
  );
}

/** A cell as it reads after moving by so many rows and columns. */
export function shiftCell(cell: SheetCell, rows: number, cols: number): SheetCell {
  if (!isFormulaText(cell.text)) return cell;
  return { ...cell, text: shiftFormulaReferences(cell.text, rows, cols) };
}
