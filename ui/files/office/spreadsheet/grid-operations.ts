import { escapeRegExp } from "#bridge/shared/escaping.ts";
import { lettersOf, patternOfLetter } from "#bridge/shared/letter-forms.ts";
import type { CellPosition, CellRange } from "#bridge/shared/office/formula/addresses.ts";
import { isFormula, readTypedCell, shownText } from "#bridge/shared/office/formula/cell-values.ts";
import { hasDotlessI } from "#bridge/shared/office/formula/letter-case.ts";
import { formatKind } from "#bridge/shared/office/formula/number-formats.ts";
import { nameSigns } from "#bridge/shared/office/formula/references.ts";
import type { ValueGrid } from "#bridge/shared/office/formula/recalculate.ts";
import { type Grid, type SheetCell, sliceRange } from "#bridge/shared/office/formula/sheet.ts";
import { textToEdit } from "#bridge/shared/office/sheets/typed-cell.ts";
import type { FormulaValue } from "#bridge/shared/office/formula/values.ts";

export function mapRange(
  grid: Grid,
  range: CellRange,
  change: (cell: SheetCell) => SheetCell,
): Grid {
  return grid.map((cells, row) =>
    row < range.minRow || row > range.maxRow
      ? cells
      : cells.map((cell, col) => (col < range.minCol || col > range.maxCol ? cell : change(cell))),
  );
}

/** A pattern for any case knows neither "İ" as an "i" nor "ı" as an "I". */
function formsOfTurks(letter: string): string {
  const forms = ["en", "tr"].flatMap((language) => [
    letter.toLocaleLowerCase(language),
    letter.toLocaleUpperCase(language),
  ]);
  return `(?:${[...new Set([letter, ...forms])].map(escapeRegExp).join("|")})`;
}

/**
 * In any case, and with any blanks: those between thousands are others than a keyboard has. A letter may be one character
 * or several, as "ồ" in many Vietnamese files, where "o" alone is another letter.
 */
function searchPattern(text: string, flags = ""): RegExp {
  const isTurkish = hasDotlessI();
  const source = lettersOf(text)
    .map(isTurkish ? formsOfTurks : patternOfLetter)
    .join("");
  const letters = source.replaceAll(/\s/g, "\\s") + String.raw`(?![\u0300-\u036f])`;
  return new RegExp(letters, isTurkish ? flags : `${flags}i`);
}

const addressBefore = String.raw`(?<![${nameSigns}$])\$?[a-z]{1,3}\$?\d*`;

/**
 * For what a formula is written with. There, a number is no part of an address or a function: whoever wants 15 in
 * place of 14 does not mean the cell D14. Of a sheet such as '2026'!B2 it is one: the new year reads the last.
 */
function formulaPattern(text: string, flags = ""): RegExp {
  if (!/^[\d\s.,]+$/.test(text)) return searchPattern(text, flags);
  const { source } = searchPattern(text);
  const number = String.raw`(?<!${addressBefore})${source}(?!\d*\()`;
  return new RegExp(String.raw`${number}|${source}(?=[${nameSigns}]*'?!)`, `${flags}iu`);
}

/** Searches what was typed, and numbers also as they are shown. */
export function findCells(grid: Grid, values: ValueGrid, text: string): CellPosition[] {
  const found: CellPosition[] = [];
  if (text === "") return found;
  const [pattern, inFormula] = [searchPattern(text), formulaPattern(text)];
  for (const [row, cells] of grid.entries())
    for (const [col, cell] of cells.entries()) {
      const value = values[row]?.[col] ?? null;
      const isWritten = (isFormula(cell) ? inFormula : pattern).test(textToEdit(cell));
      if (isWritten || (typeof value === "number" && pattern.test(shownText(cell, value))))
        found.push({ row, col });
    }
  return found;
}

/**
 * The text that the cell gets. A result is not replaced: its formula stays. Nor is what only the number format
 * shows, as the unit of "9.93 m", or a price of 4.1255 shown as 4.13 would be rounded.
 */
export function replaceInCell(
  cell: SheetCell,
  value: FormulaValue,
  find: string,
  replacement: string,
): string {
  const text = textToEdit(cell);
  if (isFormula(cell)) return text.replace(formulaPattern(find, "g"), () => replacement);
  const pattern = searchPattern(find, "g");
  if (text.search(pattern) >= 0) return text.replace(pattern, () => replacement);
  const shown = shownText(cell, value);
  return readTypedCell(shown).value === value ? shown.replace(pattern, () => replacement) : text;
}

/** The figures of the status bar by their labels; none for a single text. */
export function aggregate(values: ValueGrid, range: CellRange): Record<string, number> {
  const filled = sliceRange(values, range)
    .flat()
    .filter((value) => value !== null && value !== "");
  const numbers = filled.filter((value) => typeof value === "number");
  if (numbers.length === 0) return filled.length > 1 ? { COUNT: filled.length } : {};
  const sum = numbers.reduce((a, b) => a + b);
  return {
    SUM: sum,
    AVG: sum / numbers.length,
    MIN: numbers.reduce((a, b) => Math.min(a, b)),
    MAX: numbers.reduce((a, b) => Math.max(a, b)),
    COUNT: filled.length,
  };
}

/** The number format of a range that holds only times, or only percentages. */
export function commonFormat(grid: Grid, values: ValueGrid, range: CellRange): string | undefined {
  const formats = sliceRange(grid, range).flatMap((cells, row) =>
    cells.flatMap(({ style }, col) =>
      typeof values[range.minRow + row]?.[range.minCol + col] === "number"
        ? [style?.numberFormat]
        : [],
    ),
  );
  const kind = formatKind(formats[0]);
  const isCommon = kind === "date" || kind === "time" || kind === "percent";
  return isCommon && formats.every((one) => formatKind(one) === kind) ? formats[0] : undefined;
}
