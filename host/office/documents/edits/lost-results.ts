import { type CellRange, cellAddress, isInRange } from "#bridge/shared/office/formula/addresses.ts";
import { isFormula } from "#bridge/shared/office/formula/cell-values.ts";
import { isOnlyResult, moveOwnCell } from "#bridge/shared/office/formula/moves.ts";
import { findUnknownColumn } from "#bridge/shared/office/formula/names.ts";
import type { ComputedWorkbook } from "#bridge/shared/office/formula/recalculate.ts";
import { findInputs } from "#bridge/shared/office/formula/references.ts";
import {
  cellAt,
  isFormulaText,
  type SheetCell,
  type SheetModel,
  sheetIndexes,
  sliceRange,
  uneditedOrigin,
  type Workbook,
} from "#bridge/shared/office/formula/sheet.ts";
import {
  findSummed,
  mayBeAmount,
  textAmountIn,
} from "#bridge/shared/office/formula/uncounted-text.ts";
import {
  circular,
  FormulaError,
  type FormulaValue,
  uncalculated,
  valueToText,
} from "#bridge/shared/office/formula/values.ts";

const mostLines = 5;

/**
 * The formulas that an edit has left without a result, with what they show, such as those that read a
 * deleted row. Throws for one that reads itself, which no program calculates.
 */
export function findLostResults(before: ComputedWorkbook, after: ComputedWorkbook): string[] {
  const tables = after.workbook.find(({ names }) => names)?.names?.tables ?? [];
  const reasonFor = (formula: string) => {
    const unknown = findUnknownColumn(formula, tables);
    return unknown
      ? `The table ${unknown.table.name} has no column ${JSON.stringify(unknown.column)}: write the addresses of its cells instead.`
      : "The names of functions have to be English.";
  };
  // IFERROR and COUNTIF make 0 of a deleted cell.
  const isLost = (value: FormulaValue, { text }: SheetCell) =>
    value instanceof FormulaError || (isFormulaText(text) && text.includes("#REF!"));
  const lost = after.workbook.flatMap(({ id, name, grid, moves = [] }) => {
    const old = before.workbook.find((sheet) => sheet.id === id)?.grid ?? [];
    const hadError = new Set(
      (before.values.get(id) ?? []).flatMap((values, row) =>
        values.flatMap((value, col) => {
          const at = { row, col };
          const moved = isLost(value, cellAt(old, at)) && moveOwnCell(at, moves);
          return moved ? cellAddress(moved) : [];
        }),
      ),
    );
    return (after.values.get(id) ?? []).flatMap((values, row) =>
      values.flatMap((value, col) => {
        const isText = typeof value === "string" && isFormulaText(value);
        const cell = cellAt(grid, { row, col });
        if (!isText && !isLost(value, cell)) return [];
        const address = cellAddress({ row, col });
        const place = `${address} of ${JSON.stringify(name)}`;
        if (isText)
          return value === cell.text && !uneditedOrigin(cell)
            ? `${place} is a text now, since this formula has a mistake: ${value}`
            : [];
        // What the file had already is calculated by the program that it is from.
        const isForOthers = value === uncalculated && uneditedOrigin(cell);
        if (!isFormula(cell) || hadError.has(address) || isForOthers) return [];
        if (value === circular)
          throw new Error(
            `Nothing was changed: in ${address} of ${JSON.stringify(name)}, ${cell.text} would read itself. Rows count as in the file that you have read, and a sum of a list takes in its new rows by itself. To read one in another way, add it first, and write this formula once you have read the file again.`,
          );
        return value === uncalculated
          ? `${place} is not calculated here: ${cell.text}. ${reasonFor(cell.text)}`
          : `${place} has lost its result: ${cell.text} -> ${valueToText(value)}`;
      }),
    );
  });
  const more = lost.length - mostLines;
  return more > 0 ? [...lost.slice(0, mostLines), `So have ${more} more formulas.`] : lost;
}

/**
 * Many programs export amounts as texts. A model reads them as numbers, but its =SUM(D2:D5) would leave them out.
 * Formulas count that were edited, those of new sheets, and all that would add up what was written since `before`.
 */
export function findUncountedTexts(
  { workbook, values }: ComputedWorkbook,
  { newSheets = [], before }: { newSheets?: readonly string[]; before?: ComputedWorkbook },
): string[] {
  const indexes = sheetIndexes(workbook);
  // The hundreds of formulas of a summary mostly add up the same cells.
  const known = new Map<string, (string | undefined)[]>();
  const cellsOf = (sheets: readonly SheetModel[]) => sheets.flatMap(({ grid }) => grid.flat());
  const written = new Set(before && cellsOf(workbook).filter(textAmountIn));
  for (const cell of before ? cellsOf(before.workbook) : []) written.delete(cell);
  const findTexts = ({ id, grid }: SheetModel, range: CellRange, isEdited: boolean) => {
    const key = JSON.stringify([id, range, isEdited]);
    const earlier = known.get(key);
    if (earlier) return earlier;
    // The first row of a sheet has headings, which may be years.
    const below = { ...range, minRow: Math.max(1, range.minRow) };
    const texts = isEdited
      ? sliceRange(values.get(id) ?? [], below)
          .flat()
          .filter(mayBeAmount)
      : sliceRange(grid, below)
          .flat()
          .filter((cell) => written.has(cell))
          .map(textAmountIn);
    known.set(key, texts);
    return texts;
  };
  const found = workbook.flatMap(({ name, grid }, own) =>
    grid.flatMap((cells, row) =>
      cells.flatMap((cell, col) => {
        const isEdited = !uneditedOrigin(cell) || newSheets.includes(name);
        if (!isEdited && written.size === 0) return [];
        const texts = findSummed(cell.text).flatMap(({ sheet, range }) => {
          const read = workbook[sheet === null ? own : (indexes.get(sheet.toLowerCase()) ?? -1)];
          return read ? findTexts(read, range, isEdited) : [];
        });
        if (texts.length === 0) return [];
        return `${cellAddress({ row, col })} of ${JSON.stringify(name)} leaves out ${texts.length} texts such as ${JSON.stringify(texts[0])}. Write these amounts as numbers.`;
      }),
    ),
  );
  return found.slice(0, mostLines);
}

/** A total that takes in subtotals beside what these add up, such as that of a year after its quarters were added. */
export function findCountedTwice(workbook: Workbook, newSheets: readonly string[] = []): string[] {
  const indexes = sheetIndexes(workbook);
  const sums = workbook.flatMap(({ name, grid }, own) =>
    grid.flatMap((cells, row) =>
      cells.flatMap((cell, col) => {
        const { text } = cell;
        const isSubtotal = /^=SUBTOTAL\((?:10)?9,/i.test(text);
        if (!(isSubtotal || /^=SUM\(/i.test(text)) || !isOnlyResult(text)) return [];
        const ranges = findInputs(text).references.map(({ sheet, range }) => ({
          range,
          index: sheet === null ? own : indexes.get(sheet.toLowerCase()),
        }));
        const isEdited = !uneditedOrigin(cell) || newSheets.includes(name);
        return { name, own, row, col, text, ranges, isSubtotal, isEdited };
      }),
    ),
  );
  if (!sums.some(({ isEdited }) => isEdited)) return [];
  // A total of one column takes in only what adds up cells of the same one: in long lists, few of all.
  const lineOf = (sheet: number | undefined, { minRow, maxRow, minCol, maxCol }: CellRange) =>
    minCol === maxCol
      ? `${sheet} column ${minCol}`
      : minRow === maxRow
        ? `${sheet} row ${minRow}`
        : undefined;
  const byLine = Object.groupBy(sums, ({ own, row, col, ranges }): string => {
    const isColumn = ranges.some(({ range }) => range.minCol === col && range.maxCol === col);
    return isColumn ? `${own} column ${col}` : `${own} row ${row}`;
  });
  const isWithin = (whole: CellRange, { minRow, maxRow, minCol, maxCol }: CellRange) =>
    isInRange(whole, { row: minRow, col: minCol }) &&
    isInRange(whole, { row: maxRow, col: maxCol });
  const found = sums.flatMap(({ name, text, ranges, isSubtotal, isEdited, ...at }) => {
    const [part] = ranges.flatMap(({ range, index }) => {
      const line = lineOf(index, range);
      return (line === undefined ? sums : (byLine[line] ?? [])).filter(
        (other) =>
          index === other.own &&
          (isEdited || other.isEdited) &&
          isInRange(range, other) &&
          // These leave each other out.
          !(isSubtotal && other.isSubtotal) &&
          other.ranges.some((each) => each.index === index && isWithin(range, each.range)),
      );
    });
    return part
      ? `${cellAddress(at)} of ${JSON.stringify(name)} counts amounts twice: ${text} takes in ${part.text} as well.`
      : [];
  });
  return found.slice(0, mostLines);
}
