import { isTotalLabel } from "../total-label.ts";
import { cellAddress, type CellPosition, positionsIn } from "./addresses.ts";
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
  type PlacedCell,
  placeCells,
  type SheetCell,
  type SheetModel,
} from "./sheet.ts";

/** Whether a formula names cells of this row of its sheet, and of no other with them. */
const readsRow = (formula: string, row: number): boolean =>
  findInputs(formula).references.some(
    ({ sheet, range }) => sheet === null && range.minRow === row && range.maxRow === row,
  );

/** Whether the formula is one of a column, which each row of the list has, and no total. */
export function isOfColumn(grid: Grid, { row, col }: CellPosition): boolean {
  const cell = cellAt(grid, { row, col });
  const isLike = (distance: number) =>
    shiftCell(cellAt(grid, { row: row + distance, col }), -distance, 0).text === cell.text;
  return isFormula(cell) && (readsRow(formulaIn(cell), row) || isLike(-1) || isLike(1));
}

const inputsOf = (formula: string) =>
  findInputs(formula).references.map((reference) => JSON.stringify(reference));

/**
 * Whether a formula goes on from no other row, as =B2 above =C2+B3. The other one is that of a further row, as it would
 * be in its place: it reads the same cells, and the one before.
 */
function isFirstEntry(formula: string, other: string, before: CellPosition): boolean {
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

/**
 * The formulas that a list has for a new entry, once its first figure is typed that they read: other spreadsheet
 * programs go on with what two rows beside it have as well, and else a total would leave the entry out.
 */
export function formulasOfEntry(grid: Grid, typed: CellPosition): PlacedCell[] {
  const { row } = typed;
  const entry = grid[row] ?? [];
  if (entry.some(({ text }) => isTotalLabel(text))) return [];
  const known = new Set([typed.col]);
  return entry.flatMap((cell, col) => {
    const besideAt = (distance: number) => cellAt(grid, { row: row + distance, col });
    if (cell.text !== "" || ![-1, 1].some((distance) => isFormula(besideAt(distance)))) return [];
    // The next balance still passes the entry over, and the first one of a list goes on from no other.
    const others = [-1, 1, -2, 2, 3].map((distance) => shiftCell(besideAt(distance), -distance, 0));
    const model = others.find(
      (other, index) =>
        isFormula(other) && others.slice(index + 1).some(({ text }) => text === other.text),
    );
    if (!model) return [];
    const { text, plain, style } = model;
    const inputs = findInputs(formulaIn(model)).references.filter(({ sheet }) => sheet === null);
    const own = inputs.filter(({ range }) => range.minRow === row && range.maxRow === row);
    const columns = own.flatMap(({ range }) => positionsIn(range).map((each) => each.col));
    const isNew = columns.every((each) => (entry[each]?.text ?? "") === "");
    if (!isNew || !columns.some((each) => known.has(each))) return [];
    known.add(col);
    return [{ row, col, cell: { text, plain, style: cell.style ?? style, loaded: cell.loaded } }];
  });
}

const readOtherRow = (formula: string, read: number, next: number) =>
  rewriteReferences(formula, (reference) => {
    const { prefix, from: cell, to: end } = reference;
    const isRead = !prefix && !end && cell.row?.at === read && !cell.row.mark;
    return isRead ? { ...reference, from: { ...cell, row: { at: next, mark: "" } } } : reference;
  });

/** The balances that go on from a row that is to be deleted, as they go on from the one behind it. */
export const withoutRow = (grid: Grid, row: number): PlacedCell[] =>
  [1, -1].flatMap((step) =>
    (grid[row + step] ?? []).flatMap((cell, col) => {
      const { text } = cell;
      const isBalance =
        isFormulaText(text) &&
        readsCell(text, { row, col }) &&
        shiftCell(cellAt(grid, { row, col }), step, 0).text === text;
      const joined = { ...cell, text: readOtherRow(text, row, row - step), plain: undefined };
      return isBalance ? [{ row: row + step, col, cell: joined }] : [];
    }),
  );

/** The row next to `next` on the other side that the formula reads; several may have been inserted between. */
function findRead(formula: string, row: number, next: number): number | undefined {
  const behind = findInputs(formula).references.flatMap(({ sheet, range }) =>
    sheet === null && (range.minRow - next) * (next - row) > 0 ? range.minRow : [],
  );
  return behind.toSorted((a, b) => Math.abs(a - next) - Math.abs(b - next))[0];
}

/** Returns the formulas of a row that the others of their column would have with the new row, which is `next` to it. */
const findPassing = (grid: Grid, row: number, next: number) =>
  (grid[row] ?? []).flatMap(({ text }, col) => {
    if (!isFormulaText(text)) return [];
    const [further, ...rest] = [2 * row - next, next].map(
      (other) => shiftCell(cellAt(grid, { row: other, col }), row - other, 0).text,
    );
    const read = findRead(text, row, next);
    const moved = read === undefined ? text : readOtherRow(text, read, next);
    if (moved !== text && [further, ...rest].includes(moved))
      return { at: { row, col }, joined: moved };
    const joined = further ?? "";
    const before = { row: next, col };
    return isFirstEntry(text, joined, before) && cellAt(grid, before).text !== ""
      ? { at: { row, col }, joined }
      : [];
  });

/**
 * The balances beside a new row, as they go on through it: in other programs they pass it over, and so the closing
 * balance leaves out what was paid. A column that only repeats a rate of the row before stays: another one may hold for
 * the new row alone.
 */
export const joinBalances = (grid: Grid, row: number): PlacedCell[] =>
  [...findPassing(grid, row + 1, row), ...findPassing(grid, row - 1, row)].flatMap(
    ({ at, joined }) =>
      // The row of a heading has no balance.
      readsRow(joined, at.row) && cellAt(grid, { ...at, row }).text !== ""
        ? [{ ...at, cell: { ...cellAt(grid, at), text: joined, plain: undefined } }]
        : [],
  );

/** The grid with the cells that a user has typed or pasted. Where one is the balance of a new entry, the next one reads it. */
export function withNewBalances(grid: Grid, cells: readonly PlacedCell[]): Grid {
  const placed = placeCells(grid, cells);
  const isNew = (place: CellPosition, cell: SheetCell) =>
    isFormula(cell) && cellAt(grid, place).text === "";
  const added = new Set(cells.flatMap((each) => (isNew(each, each.cell) ? cellAddress(each) : [])));
  if (added.size === 0) return placed;
  const rows = new Set(cells.map(({ row }) => row));
  const edges = [...rows].filter((row) => !rows.has(row - 1) || !rows.has(row + 1));
  const joined = edges.flatMap((row) =>
    joinBalances(placed, row).filter(
      (next) => !rows.has(next.row) && added.has(cellAddress({ ...next, row })),
    ),
  );
  return placeCells(placed, joined);
}
