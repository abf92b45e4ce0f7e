import { isTotalLabel } from "../total-label.ts";
import { cellAddress, type CellPosition, type CellRange, positionsIn } from "./addresses.ts";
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

/** The next row, up or down, that has something in one of these columns. */
function nextFilled(grid: Grid, row: number, cols: number[], step: number): number | undefined {
  let at = row + step;
  const isEmpty = (col: number) => cellAt(grid, { row: at, col }).text === "";
  while (grid[at] && cols.every(isEmpty)) at += step;
  return grid[at] && at;
}

/**
 * Changes the row, above or below its own, that a formula goes on from. It names cells of that row alone, without a "$".
 * `change` gets the row and the columns that are read there.
 */
function changeRead(
  formula: string,
  row: number,
  step: number,
  change: (read: number, cols: number[]) => number | undefined,
): string {
  const rowOf = ({ prefix, from, to }: Reference) =>
    !prefix && !to && from.col && !from.row?.mark && from.row && (from.row.at - row) * step > 0
      ? from.row.at
      : undefined;
  const cells: CellPosition[] = [];
  rewriteReferences(formula, (reference) => {
    const at = rowOf(reference);
    if (at !== undefined) cells.push({ row: at, col: reference.from.col!.at });
    return reference;
  });
  const [read] = cells.map((cell) => cell.row).toSorted((a, b) => (a - b) * step);
  if (read === undefined) return formula;
  const cols = cells.flatMap((cell) => (cell.row === read ? cell.col : []));
  const at = change(read, cols) ?? read;
  if (at === read) return formula;
  return rewriteReferences(formula, (reference) =>
    rowOf(reference) === read
      ? { ...reference, from: { ...reference.from, row: { at, mark: "" } } }
      : reference,
  );
}

/** Below the heading of a month, a balance goes on from the last one above it: as it would without the heading. */
const withoutGap = (grid: Grid, formula: string, row: number, step: number) =>
  changeRead(formula, row, step, (read, cols) => {
    const filled = nextFilled(grid, row, cols, step) ?? read;
    return (filled - read) * step < 0 ? undefined : row + step;
  });

const acrossGap = (grid: Grid, formula: string, row: number, step: number) =>
  changeRead(formula, row, step, (read, cols) =>
    read === row + step ? nextFilled(grid, row, cols, step) : undefined,
  );

/** A cell as it would be in another row, next to the ones that it goes on from. */
function copyTo(row: number, grid: Grid, from: CellPosition): SheetCell {
  const cell = cellAt(grid, from);
  if (!isFormula(cell)) return cell;
  const joined = changeReferences(cell, (formula) =>
    [-1, 1].reduce((text, step) => withoutGap(grid, text, from.row, step), formula),
  );
  return shiftCell(joined, row - from.row, 0);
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
    const besideAt = (distance: number) => ({ row: row + distance, col });
    const isBeside = [-1, 1].some((distance) => isFormula(cellAt(grid, besideAt(distance))));
    if (cell.text !== "" || !isBeside) return [];
    // A year that is typed above a list is a heading.
    if (nextFilled(grid, row, [col], -1) === undefined) return [];
    const others = [-1, 1, -2, 2, 3].map((distance) => copyTo(row, grid, besideAt(distance)));
    const like = others.find(
      (other, index) =>
        isFormula(other) && others.slice(index + 1).some(({ text }) => text === other.text),
    );
    if (!like) return [];
    // Before the first entry of a cash book, the new one is the first.
    const behind = readsCell(like.text, besideAt(-1)) ? -1 : 1;
    const next = others[behind === -1 ? 1 : 0]!;
    const model = isFirstEntry(next.text, like.text, besideAt(behind)) ? next : like;
    const { text, plain, style } = changeReferences(model, (formula) =>
      acrossGap(grid, formula, row, behind),
    );
    const inputs = findInputs(formulaIn(model)).references.filter(({ sheet }) => sheet === null);
    const own = inputs.filter(({ range }) => range.minRow === row && range.maxRow === row);
    const columns = own.flatMap(({ range }) => positionsIn(range).map((each) => each.col));
    const isNew = columns.every((each) => (entry[each]?.text ?? "") === "");
    if (!isNew || !columns.some((each) => known.has(each))) return [];
    known.add(col);
    return [{ row, col, cell: { text, plain, style: cell.style ?? style, loaded: cell.loaded } }];
  });
}

/** Whether a cell is a balance: it adds something of its row to the one behind it. */
function isBalanceAt(grid: Grid, { row, col }: CellPosition, step: number): boolean {
  const { text } = cellAt(grid, { row, col });
  const behind = nextFilled(grid, row, [col], -step);
  return behind !== undefined && readsCell(text, { row: behind, col }) && readsRow(text, row);
}

/** The balances that go on from a row that is to be deleted, as they go on from the one behind it. */
export const withoutRow = (grid: Grid, row: number): PlacedCell[] =>
  (grid[row] ?? []).flatMap((deleted, col) =>
    [1, -1].flatMap((step) => {
      const at = isFormula(deleted) ? nextFilled(grid, row, [col], step) : undefined;
      if (at === undefined) return [];
      const cell = cellAt(grid, { row: at, col });
      const isClosing =
        cell.text === `=${cellAddress({ row, col })}` && isBalanceAt(grid, { row, col }, step);
      const isNext =
        isFormulaText(cell.text) &&
        readsCell(cell.text, { row, col }) &&
        copyTo(at, grid, { row, col }).text === copyTo(at, grid, { row: at, col }).text;
      const text = changeRead(cell.text, at, -step, (_, cols) =>
        nextFilled(grid, row, cols, -step),
      );
      return isClosing || isNext
        ? [{ row: at, col, cell: { ...cell, text, plain: undefined } }]
        : [];
    }),
  );

/** Whether a new cell is a balance that the formula can go on from, and not the subtotal of a month. */
function isBalanceFor(joined: string, cell: SheetCell, row: number): boolean {
  const shared = inputsOf(joined);
  const others = findInputs(formulaIn(cell)).references.filter(
    (reference) =>
      reference.sheet === null &&
      [reference.range.minRow, reference.range.maxRow].some((line) => line !== row) &&
      !shared.includes(JSON.stringify(reference)),
  );
  const goesOn = ({ minRow, maxRow, minCol: col }: CellRange) =>
    minRow === maxRow && readsCell(joined, { row, col });
  return !isFormula(cell) || others.length === 0 || others.some(({ range }) => goesOn(range));
}

/**
 * The balances beside a new row, as they go on through it: in other programs they pass it over, and so the closing
 * balance leaves out what was paid. A column that only repeats a rate of the row before stays: another one may hold for
 * the new row alone. `before` has no new rows.
 */
export const joinBalances = (
  grid: Grid,
  row: number,
  before: Grid = grid.map((cells, at) => (at === row ? [] : cells)),
): PlacedCell[] =>
  (grid[row] ?? []).flatMap((added, col) =>
    [1, -1].flatMap((step) => {
      // The row of a heading has no balance.
      const at = added.text === "" ? undefined : nextFilled(grid, row, [col], step);
      if (at === undefined) return [];
      const cell = cellAt(grid, { row: at, col });
      if (!isFormulaText(cell.text)) return [];
      const change = (text: string) => [
        { row: at, col, cell: { ...cell, text, plain: undefined } },
      ];
      // The closing balance =D8 below a cash book repeats the last one.
      const last = nextFilled(before, row, [col], -step);
      const isClosing = last !== undefined && cell.text === `=${cellAddress({ row: last, col })}`;
      if (isClosing && isBalanceAt(grid, { row, col }, step))
        return change(`=${cellAddress({ row, col })}`);
      const further = copyTo(at, before, { row: at + step, col }).text;
      const isFirst = at === row + step && isFirstEntry(cell.text, further, { row, col });
      const next = isFirst ? further : withoutGap(before, cell.text, at, -step);
      if (![further, copyTo(at, grid, { row, col }).text].includes(next)) return [];
      const text = acrossGap(grid, next, at, -step);
      const isJoined =
        text !== cell.text &&
        readsRow(text, row) &&
        readsRow(text, at) &&
        isBalanceFor(text, added, row);
      return isJoined ? change(text) : [];
    }),
  );

/** The first receipt of a month passes over its heading, and so its copy would pass over the last balance. */
function joinCopied(grid: Grid, rows: ReadonlySet<number>, copied: PlacedCell): PlacedCell {
  const { row, col, cell } = copied;
  const joined = [-1, 1].flatMap((step) => {
    if (rows.has(row + step)) return [];
    const text = changeRead(cell.text, row, step, () => row + step);
    return copyTo(row, grid, { row: row + step, col }).text === text ? text : [];
  });
  const [text = cell.text] = joined;
  return text === cell.text ? copied : { row, col, cell: { ...cell, text, plain: undefined } };
}

/** The grid with the cells that a user has typed or pasted. Where one is the balance of a new entry, the next one reads it. */
export function withNewBalances(grid: Grid, cells: readonly PlacedCell[]): Grid {
  const pasted = placeCells(grid, cells);
  const added = cells.filter((each) => isFormula(each.cell) && cellAt(grid, each).text === "");
  if (added.length === 0) return pasted;
  const rows = new Set(cells.map(({ row }) => row));
  // What is typed alone means what it says.
  const copied = cells.length > 1 ? added.map((each) => joinCopied(pasted, rows, each)) : [];
  const placed = placeCells(pasted, copied);
  const before = placed.map((entry, row) => (rows.has(row) ? [] : entry));
  const edges = [...rows].filter((row) => !rows.has(row - 1) || !rows.has(row + 1));
  const addresses = new Set(added.map(cellAddress));
  const joined = edges.flatMap((row) =>
    joinBalances(placed, row, before).filter(
      (next) => !rows.has(next.row) && addresses.has(cellAddress({ ...next, row })),
    ),
  );
  return placeCells(placed, joined);
}
