import { regionAround } from "../sheets/region.ts";
import { isTotalLabel } from "../total-label.ts";
import {
  cellAddress,
  type CellPosition,
  type CellRange,
  positionsIn,
  type SheetRange,
} from "./addresses.ts";
import { changeReferences, constantOf, hasFigure, isFormula, shiftCell } from "./cell-values.ts";
import { moveReference, type SheetMove, type Span } from "./moves.ts";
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
  type PlacedCell,
  placeCells,
  type SheetCell,
  type SheetModel,
} from "./sheet.ts";
import type { FormulaValue } from "./values.ts";

/** Whether a formula names cells of this row of its sheet, and of no other with them. */
const readsRow = (formula: string, row: number): boolean =>
  findInputs(formula).references.some(
    ({ sheet, range }) => sheet === null && range.minRow === row && range.maxRow === row,
  );

/** Whether a formula is only a reference, as =B8. */
const repeatsCell = (formula: string): boolean => /^=\$?[A-Z]+\$?\d+$/i.test(formula.trim());

/** The columns that the formula of a row reads there, as =B9 in row 9, or SUM(B$2:B9). */
export const columnsRead = (formula: string, row: number): number[] =>
  findInputs(formula).references.flatMap(({ sheet, range }) =>
    sheet === null && range.minRow <= row && range.maxRow === row
      ? positionsIn({ ...range, minRow: row }).map(({ col }) => col)
      : [],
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
function isFirstEntry(cell: SheetCell, other: SheetCell, before: CellPosition): boolean {
  const [formula, next] = [cell, other].map(formulaIn) as [string, string];
  const [inputs, others] = [formula, next].map(inputsOf) as [string[], string[]];
  const readsSame = inputs.length > 0 && inputs.every((input) => others.includes(input));
  return isFormula(cell) && readsSame && readsCell(next, before) && !readsCell(formula, before);
}

/** The next row, up or down, that has something in one of these columns. */
export function nextFilled(
  grid: Grid,
  row: number,
  cols: number[],
  step: number,
): number | undefined {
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

/** A formula as it would be without the headings that it passes over. */
const withoutGaps = (grid: Grid, formula: string, row: number) =>
  [-1, 1].reduce((text, step) => withoutGap(grid, text, row, step), formula);

const isSame = (cell: SheetCell, other: SheetCell) => formulaIn(cell) === formulaIn(other);

/** The cell with the formula of another, and its own look. */
const withFormulaOf = (cell: SheetCell, { text, plain }: SheetCell): SheetCell => ({
  ...cell,
  text,
  plain,
});

/** A cell as it would be in another row, next to the ones that it goes on from. */
function copyTo(row: number, grid: Grid, from: CellPosition): SheetCell {
  const cell = cellAt(grid, from);
  if (!isFormula(cell)) return cell;
  const joined = changeReferences(cell, (formula) => withoutGaps(grid, formula, from.row));
  return shiftCell(joined, row - from.row, 0);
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
  const next = { ...model, row: nextFilled(grid, model.row, [model.col], 1) ?? model.row };
  const [beside, further] = [model, next].map((from) => copyTo(place.row, grid, from));
  const source = isFirstEntry(beside!, further!, model) ? next : model;
  const continueReference = (reference: Reference): Reference => {
    const sheet = sheetOfPrefix(reference.prefix) ?? name;
    const isOwn = sheet.toLowerCase() === name.toLowerCase();
    const fixed = (isOwn && moveReference(reference, move, source)) || reference;
    const { from, to } = shiftReference(reference, place.row - source.row, 0);
    return {
      ...reference,
      from: from.row?.mark ? fixed.from : from,
      ...(to && { to: to.row?.mark ? fixed.to! : to }),
    };
  };
  const change = (formula: string) => {
    const joined = withoutGaps(grid, formula, source.row);
    return acrossGap(grid, rewriteReferences(joined, continueReference), place.row, -1);
  };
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
    if (cell.text !== "") return [];
    const besideAt = (distance: number) => ({ row: row + distance, col });
    const nextTo = (at: number, step: number) => nextFilled(grid, at, [col], step) ?? Infinity;
    const [above, below] = [nextTo(row, -1), nextTo(row, 1)];
    const isBeside = (at: number) => {
      if (!isFormula(cellAt(grid, { row: at, col }))) return false;
      if (Math.abs(at - row) === 1) return true;
      // The name of a month may stand between them, or an entry without an amount. Below an average, the list has ended.
      const between = grid.slice(Math.min(at, row) + 1, Math.max(at, row));
      const hasEnded = between.some((cells) => hasFigure(cells[typed.col]!));
      const { minRow, maxRow } = regionAround(grid, { row: at, col });
      return !hasEnded && row >= minRow - 1 && row <= maxRow + 1;
    };
    // A year that is typed above a list is a heading.
    if (above === Infinity || ![above, below].some(isBeside)) return [];
    const further = [nextTo(above, -1), nextTo(below, 1), nextTo(nextTo(below, 1), 1)];
    const others = [above, below, ...further].map((at) => copyTo(row, grid, { row: at, col }));
    // Of two entries in a cash book, the first goes on from no other.
    const isLike = (other: SheetCell, one: SheetCell) =>
      isSame(one, other) || [-1, 1].some((step) => isFirstEntry(one, other, besideAt(step)));
    const like = others.find(
      (other, index) =>
        isFormula(other) && others.some((one, at) => at !== index && isLike(other, one)),
    );
    if (!like) return [];
    // Before the first entry of a cash book, the new one is the first.
    const behind = readsCell(formulaIn(like), besideAt(-1)) ? -1 : 1;
    const next = others[behind === -1 ? 1 : 0]!;
    const model = isFirstEntry(next, like, besideAt(behind)) ? next : like;
    const { text, plain, style } = changeReferences(model, (formula) =>
      acrossGap(grid, formula, row, behind),
    );
    const columns = columnsRead(formulaIn(model), row);
    const isNew = columns.every((each) => (entry[each]?.text ?? "") === "");
    if (!isNew || !columns.some((each) => known.has(each))) return [];
    known.add(col);
    return [{ row, col, cell: { text, plain, style: cell.style ?? style, loaded: cell.loaded } }];
  });
}

/** Whether a cell goes on from the one behind it, as a balance and a running number do. */
function readsBehind(grid: Grid, { row, col }: CellPosition, step: number): boolean {
  const behind = nextFilled(grid, row, [col], -step);
  const cell = cellAt(grid, { row, col });
  return (
    isFormula(cell) && behind !== undefined && readsCell(formulaIn(cell), { row: behind, col })
  );
}

/** Whether a cell is a balance: it adds something of its row to the one behind it, or all rows up to its own. */
export function isBalanceAt(grid: Grid, at: CellPosition, step: number): boolean {
  const cell = cellAt(grid, at);
  const addsAll = ({ sheet, range }: SheetRange) =>
    sheet === null && range.minRow < at.row && range.maxRow === at.row;
  return (
    (readsBehind(grid, at, step) && readsRow(formulaIn(cell), at.row)) ||
    (isFormula(cell) && findInputs(formulaIn(cell)).references.some(addsAll))
  );
}

/** The next cell of a column that is neither empty nor a heading. */
function nextFigure(grid: Grid, row: number, col: number, step: number): number | undefined {
  const isText = (cell: SheetCell) => !isFormula(cell) && !hasFigure(cell);
  let at = nextFilled(grid, row, [col], step);
  while (at !== undefined && isText(cellAt(grid, { row: at, col })))
    at = nextFilled(grid, at, [col], step);
  return at;
}

/**
 * The cell that repeats the last balance of a cash book, such as =D8: the closing balance, or the opening one of the next
 * month. Between them may stand a heading.
 */
function findRepeated(
  grid: Grid,
  { row, col }: CellPosition,
  step: number,
  last: number,
): CellPosition | undefined {
  const at = { row: nextFigure(grid, row, col, step) ?? -1, col };
  const isRepeated = cellAt(grid, at).text === `=${cellAddress({ row: last, col })}`;
  return isRepeated && isBalanceAt(grid, { row, col }, step) ? at : undefined;
}

/** Whether a row holds the closing balance of a cash book, such as =D8, which repeats the last one. */
export const isClosingRow = (grid: Grid, row: number): boolean =>
  (grid[row] ?? []).some((cell, col) => {
    if (!isFormula(cell)) return false;
    const last = { row: nextFilled(grid, row, [col], -1) ?? -1, col };
    return cell.text === `=${cellAddress(last)}` && isBalanceAt(grid, last, 1);
  });

/** Whether the next balance goes on from this cell. */
function isContinued(grid: Grid, { row, col }: CellPosition, step: number): boolean {
  const next = { row: nextFilled(grid, row, [col], step) ?? -1, col };
  return readsBehind(grid, next, step) && isBalanceAt(grid, next, step);
}

/** Whether the balances of a cash book begin with this row, and it is no entry: the opening balance has none before. */
export const isOpeningRow = (grid: Grid, row: number, step: number): boolean =>
  (grid[row] ?? []).some(
    (cell, col) =>
      cell.text !== "" &&
      columnsRead(formulaIn(cell), row).length === 0 &&
      isContinued(grid, { row, col }, step),
  );

/** Whether a cell is the first balance of a cash book, with or without an entry. */
export const isFirstBalance = (grid: Grid, at: CellPosition): boolean =>
  !readsBehind(grid, at, 1) && isContinued(grid, at, 1);

/** Whether a cell is the last balance of a cash book, from which the next month may go on. */
export const isLastBalance = (grid: Grid, at: CellPosition): boolean =>
  isBalanceAt(grid, at, 1) && !isContinued(grid, at, 1);

/**
 * The formulas that were emptied together with what they read in their row, as they go on from each other: of many such
 * rows, only the first and the last one. `before` are the cells before the edit.
 */
export function findEmptied(grid: Grid, before: Grid): PlacedCell[] {
  const emptied = grid.flatMap((cells, row) => {
    if (cells === before[row]) return [];
    const isEmpty = (col: number) => (cells[col]?.text ?? "") === "";
    return cells.flatMap((_, col) => {
      const cell = cellAt(before, { row, col });
      if (!isFormula(cell) || !isEmpty(col)) return [];
      const read = columnsRead(formulaIn(cell), row);
      const entry = read.length > 0 ? read : [...cells.keys()];
      return entry.every(isEmpty) ? [{ row, col, cell }] : [];
    });
  });
  const rows = new Set(emptied.map(({ row }) => row));
  const edges = emptied.filter(({ row }) => !rows.has(row - 1) || !rows.has(row + 1));
  const returned = placeCells(grid, edges);
  return edges.map(({ row, col, cell }) => {
    const joined = changeReferences(cell, (formula) =>
      [-1, 1].reduce((text, step) => acrossGap(returned, text, row, step), formula),
    );
    return { row, col, cell: joined };
  });
}

/** Whether a row is calculated from itself and the one behind it, as the interest on the last balance, and so are others. */
function isInterestAt(grid: Grid, at: CellPosition, step: number): boolean {
  const { row, col } = at;
  const formula = formulaIn(cellAt(grid, at));
  let behind = -1;
  changeRead(formula, row, -step, (read) => (behind = read));
  const isLike = (beside: number) =>
    isSame(copyTo(row, grid, { row: beside, col }), copyTo(row, grid, at));
  return behind === row - step && readsRow(formula, row) && [row - 1, row + 1].some(isLike);
}

/**
 * The balances and running numbers of rows that have changed places, which go on from row to row as they did before.
 * With their rows, the first one would go on from a heading, and be an error as all others.
 */
export const keepBalances = (before: Grid, sorted: Grid, [first, last]: Span): PlacedCell[] =>
  (before[first] ?? []).flatMap((_, col) => {
    const [was, now] = [before, sorted].map((grid) =>
      Array.from({ length: last - first + 1 }, (_row, index) => first + index).filter(
        (row) => cellAt(grid, { row, col }).text !== "",
      ),
    ) as [number[], number[]];
    const goesOn = (rows: number[], step: number) =>
      rows.length > 0 &&
      rows.every((row) =>
        [readsBehind, isBalanceAt, isInterestAt].some((test) => test(before, { row, col }, step)),
      );
    if (now.length === 0) return [];
    if (!goesOn(was.slice(1), 1) && !goesOn(was.slice(0, -1), -1)) return [];
    // A row that was moved within a table leaves one without a balance.
    const places = new Map(was.map((row, index) => [row, now[index] ?? now.at(-1)!]));
    const follow = (corner: Reference["from"]) => {
      const at = places.get(corner.row?.at ?? -1);
      return at === undefined ? corner : { ...corner, row: { ...corner.row!, at } };
    };
    const followAll = ({ prefix, from, to }: Reference): Reference =>
      prefix ? { prefix, from, to } : { prefix, from: follow(from), to: to && follow(to) };
    // Below them may stand the closing balance.
    const beside = [nextFigure(before, first, col, -1), nextFigure(before, last, col, 1)];
    const kept = was.slice(0, now.length);
    return [...kept, ...beside.filter((row) => row !== undefined)].map((row) => {
      const place = { row: places.get(row) ?? row, col };
      const cell = cellAt(before, { row, col });
      const { text, plain, loaded } = isFormula(cell)
        ? changeReferences(cell, (formula) => rewriteReferences(formula, followAll))
        : cell;
      return { ...place, cell: { text, plain, loaded, style: cellAt(sorted, place).style } };
    });
  });

/** The balances that go on from a row that is to be deleted, as they go on from the one behind it. */
export const withoutRow = (grid: Grid, row: number): PlacedCell[] =>
  (grid[row] ?? []).flatMap((deleted, col) =>
    [1, -1].flatMap((step) => {
      const at = isFormula(deleted) ? nextFilled(grid, row, [col], step) : undefined;
      if (at === undefined) return [];
      const repeated = findRepeated(grid, { row, col }, step, row);
      if (repeated) {
        const last = nextFilled(grid, row, [col], -step);
        const cell = cellAt(grid, repeated);
        const text = last === undefined ? cell.text : `=${cellAddress({ row: last, col })}`;
        return [{ ...repeated, cell: withFormulaOf(cell, { text }) }];
      }
      const cell = cellAt(grid, { row: at, col });
      const isNext = isFormula(cell) && readsRow(formulaIn(cell), row);
      const [like, own] = [row, at].map((from) => copyTo(at, grid, { row: from, col })) as [
        SheetCell,
        SheetCell,
      ];
      // The next one is the first entry now.
      if (isNext && isFirstEntry(like, own, { row: at - step, col }))
        return [{ row: at, col, cell: withFormulaOf(cell, like) }];
      const joined = changeReferences(cell, (formula) =>
        changeRead(formula, at, -step, (_, cols) => nextFilled(grid, row, cols, -step)),
      );
      return isNext && isSame(like, own)
        ? [{ row: at, col, cell: withFormulaOf(cell, joined) }]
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
      const last = nextFilled(before, row, [col], -step);
      const repeated = last !== undefined && findRepeated(grid, { row, col }, step, last);
      if (repeated) {
        const text = `=${cellAddress({ row, col })}`;
        return [{ ...repeated, cell: withFormulaOf(cellAt(grid, repeated), { text }) }];
      }
      const cell = cellAt(grid, { row: at, col });
      if (!isFormula(cell)) return [];
      const change = (next: SheetCell) => [{ row: at, col, cell: withFormulaOf(cell, next) }];
      const beyond = nextFilled(before, at, [col], step) ?? -1;
      const further = copyTo(at, before, { row: beyond, col });
      const isFirst = at === row + step && isFirstEntry(cell, further, { row, col });
      const next = isFirst
        ? further
        : changeReferences(cell, (formula) => withoutGap(before, formula, at, -step));
      const isLike = (other: SheetCell) => isSame(next, other);
      if (![further, copyTo(at, grid, { row, col })].some(isLike)) return [];
      const joined = changeReferences(next, (formula) => acrossGap(grid, formula, at, -step));
      const formula = formulaIn(joined);
      const isJoined =
        !isSame(joined, cell) &&
        readsRow(formula, row) &&
        (readsRow(formula, at) || !repeatsCell(formula)) &&
        isBalanceFor(formula, added, row);
      return isJoined ? change(joined) : [];
    }),
  );

/**
 * Whoever types the number that the next entry has so far writes an entry before it. The running numbers then go on from
 * the new one: else there would be two with the same number.
 */
export const countOn = (
  grid: Grid,
  values: readonly (readonly FormulaValue[])[],
  { cell, ...typed }: PlacedCell,
): PlacedCell[] =>
  joinBalances(placeCells(grid, [{ ...typed, cell }]), typed.row, grid).filter(
    ({ row, col, cell: next }) =>
      col === typed.col &&
      !readsRow(formulaIn(next), row) &&
      values[row]?.[col] === constantOf(cell),
  );

/**
 * The first receipt of a month passes over its heading, and so its copy would pass over the last balance. That of the
 * first receipt of all would begin again at 0. `before` has no new rows, and `rowsBeside` are those around all of them.
 */
function joinCopied(
  before: Grid,
  pasted: Grid,
  copied: PlacedCell,
  rowsBeside: readonly number[],
): PlacedCell {
  const { row, col, cell } = copied;
  const [above, below] = rowsBeside.map((beside) => copyTo(row, before, { row: beside, col })) as [
    SheetCell,
    SheetCell,
  ];
  const besides = [above, below].filter(isFormula);
  if (besides.length === 0) return copied;
  const next = changeReferences(cell, (formula) =>
    [-1, 1].reduce((text, step) => changeRead(text, row, step, () => row + step), formula),
  );
  const isFirst = (one: SheetCell, other: SheetCell, steps = [-1, 1]) =>
    steps.some((step) => isFirstEntry(one, other, { row: row + step, col }));
  const isNext =
    besides.some((beside) => isSame(beside, next)) ||
    isFirst(above, next, [-1]) ||
    isFirst(below, next, [1]) ||
    // Of several new receipts, only one can be the first.
    [-1, 1].some(
      (step) =>
        !rowsBeside.includes(row + step) && besides.some((beside) => isFirst(beside, next, [step])),
    );
  const like =
    besides.find((beside) => isFirst(next, beside)) ??
    (isNext ? next : besides.find((beside) => isFirst(beside, next)));
  const joined = like && changeReferences(like, (formula) => acrossGap(pasted, formula, row, -1));
  return joined ? { row, col, cell: withFormulaOf(cell, joined) } : copied;
}

/** The grid with the cells that a user has typed or pasted. Where one is the balance of a new entry, the next one reads it. */
export function withNewBalances(grid: Grid, cells: readonly PlacedCell[]): Grid {
  const pasted = placeCells(grid, cells);
  const formulas = cells.filter(({ cell }) => isFormula(cell));
  if (formulas.length === 0) return pasted;
  const rows = new Set(cells.map(({ row }) => row));
  const edges = [...rows].filter((row) => !rows.has(row - 1) || !rows.has(row + 1));
  const before = pasted.map((entry, row) => (rows.has(row) ? [] : entry));
  const added = formulas.filter((each) => cellAt(grid, each).text === "");
  // What is typed alone means what it says. A row that was inserted into a table has its balance already.
  const copied = (cells.length > 1 ? formulas : [])
    .map((each) => {
      const top = edges.findLast((row) => row <= each.row && !rows.has(row - 1))!;
      const bottom = edges.find((row) => row >= each.row && !rows.has(row + 1))!;
      return joinCopied(before, pasted, each, [top - 1, bottom + 1]);
    })
    .filter((each) => {
      const old = cellAt(grid, each);
      return old.text === "" || isSame(each.cell, old);
    });
  const placed = placeCells(pasted, copied);
  const addresses = new Set(added.map(cellAddress));
  const joined = edges.flatMap((row) =>
    joinBalances(placed, row, before).filter(
      (next) => !rows.has(next.row) && addresses.has(cellAddress({ ...next, row })),
    ),
  );
  return placeCells(placed, joined);
}
