// A running balance adds something of its row to another one of its column, as =D8+B9-C9 does. These stay a chain when an
// entry is added, moved or removed. All other formulas are what they are in other spreadsheet programs.
import { type CellPosition, isInRange } from "./addresses.ts";
import { formulasOfRow } from "./affected-cells.ts";
import { changeReferences, constantOf, hasFigure, isFormula } from "./cell-values.ts";
import type { Span } from "./moves.ts";
import { findInputs, type Reference, rewriteReferences, shiftReference } from "./references.ts";
import {
  cellAt,
  formulaIn,
  type Grid,
  type PlacedCell,
  placeCells,
  type SheetCell,
} from "./sheet.ts";

/** The columns that the formula of a row reads there, as =B9 in row 9, or SUM(B$2:B9). */
export const columnsRead = (formula: string, row: number): number[] =>
  findInputs(formula).references.flatMap(({ sheet, range: { minRow, maxRow, minCol, maxCol } }) =>
    sheet === null && minRow <= row && maxRow >= row && (minRow === row || maxRow === row)
      ? Array.from({ length: maxCol - minCol + 1 }, (_, at) => minCol + at)
      : [],
  );

const isFilled = (grid: Grid, at: CellPosition) => cellAt(grid, at).text !== "";

/** The next row, up or down, that has something in one of these columns. */
export function nextFilled(
  grid: Grid,
  row: number,
  cols: number[],
  step: number,
): number | undefined {
  let at = row + step;
  while (grid[at] && !cols.some((col) => isFilled(grid, { row: at, col }))) at += step;
  return grid[at] && at;
}

export const isSame = (cell: SheetCell, other: SheetCell): boolean =>
  formulaIn(cell) === formulaIn(other);

/** The row of a cell that is named alone, and without a "$". */
const rowOf = ({ prefix, from, to }: Reference): number | undefined =>
  !prefix && !to && from.col && !from.row?.mark ? from.row?.at : undefined;

function namedCells(cell: SheetCell): CellPosition[] {
  const cells: CellPosition[] = [];
  rewriteReferences(isFormula(cell) ? formulaIn(cell) : "", (reference) => {
    const row = rowOf(reference);
    if (row !== undefined) cells.push({ row, col: reference.from.col!.at });
    return reference;
  });
  return cells;
}

/** The row of the one other cell of its column that a formula names, as =D8 and =D8+B9 do. */
function rowNamed(grid: Grid, at: CellPosition): number | undefined {
  const others = namedCells(cellAt(grid, at)).flatMap(({ row, col }) =>
    col === at.col && row !== at.row ? row : [],
  );
  return others.every((row) => row === others[0]) ? others[0] : undefined;
}

/** The row whose cell is repeated in its column, as by =D8. */
const repeatedRow = (grid: Grid, at: CellPosition): number | undefined =>
  /^=\$?[A-Z]+\d+$/i.test(formulaIn(cellAt(grid, at))) ? rowNamed(grid, at) : undefined;

const names = (cell: SheetCell, { row, col }: CellPosition): boolean =>
  namedCells(cell).some((each) => each.row === row && each.col === col);

/** The formula with another row in place of one whose cells it names. All else is shifted by so many rows. */
const goOnFrom = (cell: SheetCell, row: number, at: number, by = 0): SheetCell =>
  changeReferences(cell, (formula) =>
    rewriteReferences(formula, (reference) =>
      rowOf(reference) === row
        ? { ...reference, from: { ...reference.from, row: { at, mark: "" } } }
        : shiftReference(reference, by, 0),
    ),
  );

/**
 * The formulas of an entry that go on from a balance, with another row in place of its own. What else they read there
 * follows, such as the average price of a stock.
 */
const entryAfter = (grid: Grid, row: number, balance: CellPosition, now: number): PlacedCell[] =>
  formulasOfRow(grid[row] ?? []).flatMap(({ col }) => {
    const cell = cellAt(grid, { row, col });
    return names(cell, balance) ? { row, col, cell: goOnFrom(cell, balance.row, now) } : [];
  });

/** Up or down, where a formula adds up all rows so far, as SUM(B$2:B9) in row 9. */
function summedStep(formula: string, row: number): number | undefined {
  const own = `[A-Z]${row + 1}(?!\\d)`;
  const [sum] =
    new RegExp(`\\$\\d+:\\$?[A-Z]*${own}|${own}:\\$?[A-Z]+\\$`, "i").exec(formula) ?? [];
  return sum === undefined ? undefined : sum.startsWith("$") ? -1 : 1;
}

/** The row of the balance that a running balance goes on from. */
export function balanceBefore(grid: Grid, at: CellPosition): number | undefined {
  const { row, col } = at;
  const formula = formulaIn(cellAt(grid, at));
  if (!isFormula(cellAt(grid, at)) || !/[^=(,][+-]|SUM\(/i.test(formula)) return undefined;
  if (columnsRead(formula, row).length === 0) return undefined;
  const named = rowNamed(grid, at);
  const step = named === undefined ? summedStep(formula, row) : undefined;
  if (step === undefined) return named;
  const before = nextFilled(grid, row, [col], step) ?? -1;
  // Above the first entry is a heading.
  return hasFigure(cellAt(grid, { row: before, col })) ? before : undefined;
}

/** Whether a running balance goes on from the next one of its column, or adds up all rows so far. */
export function isInChain(grid: Grid, at: CellPosition): boolean {
  const before = balanceBefore(grid, at);
  return before === undefined
    ? summedStep(formulaIn(cellAt(grid, at)), at.row) !== undefined
    : nextFilled(grid, at.row, [at.col], Math.sign(before - at.row)) === before;
}

/** The balance before its entry that a formula reads: that of the entry does so, and the interest on it. */
export const balanceRead = (grid: Grid, at: CellPosition): CellPosition | undefined =>
  namedCells(cellAt(grid, at)).find(({ row, col }) => {
    const balance = { row: at.row, col };
    return row !== at.row && rowNamed(grid, balance) === row && isInChain(grid, balance);
  });

/** Whether a formula reads something else of another row, as the use between two readings does. */
export const readsOtherRow = (grid: Grid, at: CellPosition): boolean =>
  !balanceRead(grid, at) && namedCells(cellAt(grid, at)).some(({ row }) => row !== at.row);

/**
 * A formula as another row would have it, perhaps one of another sheet: a running balance goes on from the one before that
 * row, also beyond the name of a month. What would read a heading is no formula of that row.
 */
export function copyToRow(
  grid: Grid,
  at: CellPosition,
  to: number,
  target = grid,
): SheetCell | undefined {
  const cell = cellAt(grid, at);
  if (!isFormula(cell)) return undefined;
  const from = balanceRead(grid, at);
  const before = from && nextFilled(target, to, [from.col], Math.sign(from.row - at.row));
  if (from && before === undefined) return undefined;
  const copied = goOnFrom(cell, from?.row ?? at.row, before ?? to, to - at.row);
  const read = namedCells(cell);
  const isHeading = (each: CellPosition, index: number) =>
    each.row !== to && !hasFigure(cellAt(target, each)) && hasFigure(cellAt(grid, read[index]!));
  return copied.text.includes("#REF!") || namedCells(copied).some(isHeading) ? undefined : copied;
}

/** A sum so far as that of the first entry, so many rows further down: it has nothing before it in the named row. */
const beginSum = (cell: SheetCell, named: number, rows: number): SheetCell =>
  changeReferences(cell, (formula) =>
    rewriteReferences(formula, (reference) =>
      rowOf(reference) === named ? undefined : shiftReference(reference, rows, 0),
    )
      .replaceAll("#REF!", "0")
      .replace(/([=(,])0\+/g, "$1"),
  );

/**
 * Whether the first sum so far only adds a part of what the next one does, as =B2 before =D2+B3-C3. It may be typed, where it is
 * an amount of its row. =500+B2 has more in it, and =D2+B3*10% is no sum: it may go on from the goal of a first year.
 */
function isPartOf(
  grid: Grid,
  { row, col }: CellPosition,
  next: SheetCell,
  nextRow: number,
): boolean {
  const first = cellAt(grid, { row, col });
  const read = columnsRead(formulaIn(next), nextRow);
  const valueAt = (each: number) => constantOf(cellAt(grid, { row, col: each }));
  const added = isFormula(first)
    ? columnsRead(formulaIn(first), row)
    : read.filter((each) => valueAt(each) === constantOf(first));
  const others = rewriteReferences(isFormula(first) ? formulaIn(first) : "", (reference) =>
    rowOf(reference) === row ? undefined : reference,
  );
  const isSum = !/\d/.test(others) && !/[*/^%]/.test(formulaIn(next));
  return isSum && added.length > 0 && added.every((each) => read.includes(each));
}

/**
 * An entry that is put before the first one of its list, whose balance has none before it, as =B2, begins the list. Where that
 * has an opening balance or another formula, a moved one goes on from it, and the others from the moved one, as in other
 * spreadsheet programs. The new ones are only in `placed`.
 */
export function beginChain(
  grid: Grid,
  at: CellPosition,
  row: number,
  target: Grid,
  placed: Grid,
): PlacedCell[] {
  const balance = balanceRead(grid, at);
  if (!balance) return [];
  const { col } = balance;
  const step = Math.sign(at.row - balance.row);
  const before = (from: number) => balanceBefore(target, { row: from, col }) ?? -1;
  const hasBefore = hasFigure(
    cellAt(target, { row: nextFilled(target, row, [col], -step) ?? -1, col }),
  );
  const first = nextFilled(target, row, [col], step) ?? -1;
  const last = first - step;
  // Further down may be the total of a list without entries.
  if (hasBefore || (last !== row && !isFilled(placed, { row: last, col }))) return [];
  const following = [...target.keys()].filter((each) => before(each) === first);
  const second = step > 0 ? following[0] : following.at(-1);
  const former = cellAt(target, { row: first, col });
  if (former !== cellAt(grid, balance) && second === undefined) return [];
  const [cell, sum] = [cellAt(grid, at), cellAt(grid, { row: at.row, col })];
  const [read, added] = [
    columnsRead(formulaIn(sum), at.row),
    columnsRead(formulaIn(former), first),
  ];
  const isAlike = String([...new Set(read)]) === String([...new Set(added)]);
  const isFirst = !hasFigure(cellAt(target, { row: before(first), col }));
  if (!isFirst || !(isAlike || isPartOf(target, { row: first, col }, sum, at.row))) {
    if (isFilled(target, at)) return [];
    const begun = goOnFrom(cell, balance.row, first, row - at.row);
    const isRead = at.col === col && second !== undefined;
    const joined = isRead ? entryAfter(target, second, { row: first, col }, last) : [];
    return [{ row, col: at.col, cell: begun }, ...joined];
  }
  const begun = isAlike ? goOnFrom(former, first, row) : beginSum(sum, balance.row, row - at.row);
  const own = at.col === col ? begun : beginSum(cell, balance.row, row - at.row);
  const kept = cellAt(target, { row: first, col: at.col });
  const next = copyToRow(grid, at, first, placeCells(placed, [{ row, col, cell: begun }]));
  return [
    { row, col: at.col, cell: own },
    { row: first, col: at.col, cell: { ...(next ?? kept), style: kept.style } },
  ];
}

/** Lets running balances go on through new entries, and without those that are gone. No row has moved since `before`. */
export function connectBalances(grid: Grid, before: Grid): Grid {
  const changes = grid.flatMap((cells, row) =>
    cells === before[row]
      ? []
      : [...cells.keys()].flatMap((col) => readersOfChanged(grid, before, { row, col })),
  );
  return changes.length > 0 ? placeCells(grid, changes) : grid;
}

/** What goes on from a balance that is new or gone, as it does so now. */
function readersOfChanged(grid: Grid, before: Grid, at: CellPosition): PlacedCell[] {
  const { row, col } = at;
  const isNew = isFilled(grid, at);
  if (isNew === isFilled(before, at)) return [];
  const [having, other] = isNew ? [grid, before] : [before, grid];
  const from = balanceBefore(having, at);
  if (from === undefined) return [];
  const step = Math.sign(row - from);
  // Several may be new or gone at once: the last one tells.
  if (!isFilled(other, { row: nextFilled(having, row, [col], step) ?? -1, col })) return [];
  // Whoever clears only a balance still has the entry.
  const isLeft = columnsRead(formulaIn(cellAt(having, at)), row).some((each) =>
    isFilled(grid, { row, col: each }),
  );
  if (!isNew && isLeft) return [];
  const isFigure = (each: number) => hasFigure(cellAt(other, { row: each, col }));
  const former = isFilled(other, { row: from, col })
    ? from
    : [nextFilled(other, row, [col], -step) ?? -1].find(isFigure);
  if (former === undefined) return [];
  const [named, now] = isNew ? [former, row] : [row, former];
  const readers = [...grid.keys()].filter(
    (each) => (each - row) * step > 0 && rowNamed(grid, { row: each, col }) === named,
  );
  return (isNew ? readersOfNew(grid, at, named, readers) : readers).flatMap((reader) =>
    entryAfter(grid, reader, { row: named, col }, now),
  );
}

/** Which of those that go on from the balance before a new one go on from this. */
function readersOfNew(grid: Grid, at: CellPosition, named: number, readers: number[]): number[] {
  const { row, col } = at;
  const added = columnsRead(formulaIn(cellAt(grid, at)), row).map((each) => ({ row, col: each }));
  const isBalance = (each: number) => balanceBefore(grid, { row: each, col }) !== undefined;
  const [next, another] = readers.filter(
    (each) => isBalance(each) && !isCounted(grid, { row: each, col }, added),
  );
  const step = Math.sign(row - named);
  if (next !== undefined) {
    const alike = goOnFrom(cellAt(grid, at), balanceBefore(grid, at) ?? named, named, next - row);
    const isList =
      isSame(alike, cellAt(grid, { row: next, col })) ||
      [named, nextFilled(grid, next, [col], step) ?? -1].some(isBalance);
    // Several prices with a surcharge on the first one are no chain, and neither are two steps of an invoice.
    return isList && another === undefined ? [next] : [];
  }
  // What repeats the last balance repeats the new last one, but not below that of an earlier month.
  const repeats: number[] = [];
  for (let each = row + step; grid[each]; each += step) {
    const repeated = repeatedRow(grid, { row: each, col });
    if (repeated === named) repeats.push(each);
    else if (repeated !== undefined) break;
  }
  return repeats;
}

/** Whether a closing balance, as =D2+B9-C9 with the totals of a list, has these cells in it already. */
const isCounted = (grid: Grid, closing: CellPosition, cells: CellPosition[]): boolean =>
  [closing, ...namedCells(cellAt(grid, closing))].some(({ row, col }) =>
    formulasOfRow(grid[row] ?? []).some(
      (formula) =>
        formula.col === col &&
        formula.references.some(({ range }) => cells.some((cell) => isInRange(range, cell))),
    ),
  );

/** Whether a row repeats the last balance of a cash book, as =D8 does. */
export const isClosingRow = (grid: Grid, row: number): boolean =>
  formulasOfRow(grid[row] ?? []).some(({ col }) => {
    const last = repeatedRow(grid, { row, col }) ?? -1;
    return balanceBefore(grid, { row: last, col }) !== undefined;
  });

/** Whether the balances of a cash book begin with this row, and it is no entry: the opening balance has none before. */
export const isOpeningRow = (grid: Grid, row: number, step: number): boolean =>
  (grid[row] ?? []).some((cell, col) => {
    if (cell.text === "" || columnsRead(formulaIn(cell), row).length > 0) return false;
    const next = { row: nextFilled(grid, row, [col], step) ?? -1, col };
    return balanceBefore(grid, next) === row;
  });

/** When entries have changed places, each running balance goes on from the one that is now before it. */
export const sortBalances = (
  before: Grid,
  sorted: Grid,
  [first, last]: Span,
  cols: Span,
): PlacedCell[] =>
  Array.from({ length: cols[1] - cols[0] + 1 }, (_, at) => cols[0] + at).flatMap((col) => {
    // An entry without an amount may have none, and stand elsewhere now.
    const [was, now] = [before, sorted].map((grid) =>
      Array.from({ length: last - first + 1 }, (_row, index) => first + index).filter((row) =>
        isFilled(grid, { row, col }),
      ),
    ) as [number[], number[]];
    const read = was.flatMap((row) => balanceBefore(before, { row, col }) ?? []);
    if (read.length === 0 || read.length < was.length - 1) return [];
    const step = Math.sign(read[0]! - was[0]!);
    const beforeFirst = read.at(step < 0 ? 0 : -1)!;
    const readBy = (row: number) => balanceBefore(before, { row, col });
    const start = was.find((row) => readBy(row) === undefined);
    const second = was.find((row) => readBy(row) === start) ?? -1;
    const kept = was.flatMap((row, index) => {
      const place = { row: now[index]!, col };
      if (read.length === was.length) {
        const named = rowNamed(sorted, place);
        const next = now[index + step] ?? beforeFirst;
        return named === undefined || next === place.row
          ? []
          : entryAfter(sorted, place.row, { row: named, col }, next);
      }
      // The first one has none before it. So they stay in their places.
      const cell = cellAt(before, { row, col });
      const following = cellAt(before, { row: second, col });
      const copied =
        row === start && isPartOf(before, { row, col }, following, second)
          ? beginSum(following, row, place.row - second)
          : (copyToRow(before, { row, col }, place.row, sorted) ?? cell);
      return { ...place, cell: { ...copied, style: cellAt(sorted, place).style } };
    });
    // The closing balance repeats the last one.
    const end = { row: was.at(-1)!, col };
    const closing = [...before.keys()].flatMap((row) =>
      row > last && rowNamed(before, { row, col }) === end.row
        ? entryAfter(before, row, end, now.at(-1)!)
        : [],
    );
    return [...kept, ...closing];
  });
