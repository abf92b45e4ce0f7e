import type { CellPosition } from "./addresses.ts";
import { changeReferences, isFormula, shiftCell } from "./cell-values.ts";
import { moveReference, type SheetMove } from "./moves.ts";
import {
  findInputs,
  readsCell,
  type Reference,
  rewriteReferences,
  sheetOfPrefix,
  shiftReference,
} from "./references.ts";
import {
  cellAt,
  formulaIn,
  type Grid,
  isFormulaText,
  type SheetCell,
  type SheetModel,
} from "./sheet.ts";

/** Whether the formula is one of a column, which each row of the list has, and no total. */
export function isOfColumn(grid: Grid, { row, col }: CellPosition): boolean {
  const cell = cellAt(grid, { row, col });
  const readsOwnRow = findInputs(formulaIn(cell)).references.some(
    ({ sheet, range }) => sheet === null && range.minRow === row && range.maxRow === row,
  );
  const isLike = (distance: number) =>
    shiftCell(cellAt(grid, { row: row + distance, col }), -distance, 0).text === cell.text;
  return isFormula(cell) && (readsOwnRow || isLike(-1) || isLike(1));
}

const inputsOf = (formula: string) =>
  findInputs(formula).references.map((reference) => JSON.stringify(reference));

/**
 * Whether a formula goes on from no other row, as =B2 above =C2+B3. The other one is that of a further row, as it would
 * be in its place: it reads the same cells, and the one before.
 */
export function isFirstEntry(formula: string, other: string, before: CellPosition): boolean {
  const [inputs, others] = [formula, other].map(inputsOf) as [string[], string[]];
  const readsSame = inputs.length > 0 && inputs.every((input) => others.includes(input));
  return (
    isFormulaText(formula) && readsSame && readsCell(other, before) && !readsCell(formula, before)
  );
}

/**
 * What a new row has in a column of formulas, of which `model` is the one beside it; `sheet` is as it was before. As
 * in each other row, a balance reads the one next to it, and a rate of all rows is where that is now.
 */
export function continueColumn(
  { grid, name }: SheetModel,
  move: SheetMove,
  model: CellPosition,
): SheetCell | undefined {
  if (!isOfColumn(grid, model)) return undefined;
  const place = { ...model, row: move.at };
  // Below the first entry of a cash book, the second one shows how balances go on.
  const next = shiftCell(cellAt(grid, model), place.row - model.row, 0).text;
  const source = isFirstEntry(next, cellAt(grid, place).text, model) ? place : model;
  const continueReference = (reference: Reference): Reference => {
    const sheet = sheetOfPrefix(reference.prefix) ?? name;
    const isOwn = sheet.toLowerCase() === name.toLowerCase();
    const fixed = (isOwn && moveReference(reference, move, source.row)) || reference;
    const { from, to } = shiftReference(reference, place.row - source.row, 0);
    return {
      ...reference,
      from: from.row?.mark ? fixed.from : from,
      ...(to && { to: to.row?.mark ? fixed.to! : to }),
    };
  };
  const change = (formula: string) => rewriteReferences(formula, continueReference);
  return { ...changeReferences(cellAt(grid, source), change) };
}
