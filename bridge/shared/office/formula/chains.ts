// Each entry of a cash book goes on from the one before it, as do running numbers and meter readings: they are a chain.
// A new entry takes its place in the chain, and one that is gone leaves it.
import { cellAddress, type CellPosition } from "./addresses.ts";
import { formulasOfRow } from "./affected-cells.ts";
import { changeReferences, hasFigure, isFormula } from "./cell-values.ts";
import { isTotalAt, type Span } from "./moves.ts";
import {
  findInputs,
  readsCell,
  type Reference,
  rewriteReferences,
  shiftReference,
} from "./references.ts";
import {
  cellAt,
  formulaIn,
  type Grid,
  type PlacedCell,
  placeCells,
  type SheetCell,
} from "./sheet.ts";

/** Cells of one row. */
interface RowCells {
  row: number;
  cols: number[];
}

/** The end of a chain was in one row, and is in another. */
export interface MovedEnd {
  col: number;
  from: number;
  to: number;
}

/** The row of a cell that is named alone, and without a "$". */
const namedRow = ({ prefix, from, to }: Reference): number | undefined =>
  !prefix && !to && from.col && !from.row?.mark ? from.row?.at : undefined;

function namedCells(formula: string): CellPosition[] {
  const cells: CellPosition[] = [];
  rewriteReferences(formula, (reference) => {
    const row = namedRow(reference);
    if (row !== undefined) cells.push({ row, col: reference.from.col!.at });
    return reference;
  });
  return cells;
}

/** The columns that the formula of a row reads there, as =B9 in row 9, or SUM(B$2:B9). */
export const columnsRead = (formula: string, row: number): number[] =>
  findInputs(formula).references.flatMap(({ sheet, range: { minRow, maxRow, minCol, maxCol } }) =>
    sheet === null && minRow <= row && maxRow >= row && (minRow === row || maxRow === row)
      ? Array.from({ length: maxCol - minCol + 1 }, (_, at) => minCol + at)
      : [],
  );

/** What a formula goes on from: it names cells of one other row. */
export function readBefore(formula: string, row: number): RowCells | undefined {
  const cells = namedCells(formula).filter((cell) => cell.row !== row);
  const [first] = cells;
  return first && cells.every((cell) => cell.row === first.row)
    ? { row: first.row, cols: cells.map(({ col }) => col) }
    : undefined;
}

/** The formula of an entry as another row has it, which goes on from the row `before`. */
export function copyEntry(cell: SheetCell, from: number, to: number, before?: number): SheetCell {
  if (!isFormula(cell)) return cell;
  const read = before === undefined ? undefined : readBefore(formulaIn(cell), from)?.row;
  return changeReferences(cell, (formula) =>
    rewriteReferences(formula, (reference) =>
      read !== undefined && namedRow(reference) === read
        ? { ...reference, from: { ...reference.from, row: { at: before!, mark: "" } } }
        : shiftReference(reference, to - from, 0),
    ),
  );
}

export const isSame = (cell: SheetCell, other: SheetCell): boolean =>
  formulaIn(cell) === formulaIn(other);

/** Whether a cell only repeats another one, as =D8 does. */
const isReference = (cell: SheetCell) => /^=\$?[A-Z]+\$?\d+$/i.test(formulaIn(cell));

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

export const areBlankBetween = (grid: Grid, row: number, other: number): boolean =>
  grid
    .slice(Math.min(row, other) + 1, Math.max(row, other))
    .every((cells) => cells.every(({ text }) => text === ""));

/** From which side a cell adds up all rows up to its own, as SUM(B$2:B9) does; undefined for any other. */
export function sideOfSum(formula: string, row: number): number | undefined {
  let side: number | undefined;
  rewriteReferences(formula, (reference) => {
    const { prefix, from, to } = reference;
    const [first, last] = [from.row, to?.row];
    const isOwn = (corner: typeof first) => corner?.at === row && !corner.mark;
    if (!prefix && first?.mark && isOwn(last)) side = -1;
    if (!prefix && last?.mark && isOwn(first)) side = 1;
    return reference;
  });
  return side;
}

/**
 * What a cell goes on from, where that is the entry right before or after it, also beyond a total or a heading. The sales of
 * a day may be compared with those of a week ago.
 */
export function findBefore(grid: Grid, { row, col }: CellPosition): RowCells | undefined {
  const cell = cellAt(grid, { row, col });
  const read = isFormula(cell) ? readBefore(formulaIn(cell), row) : undefined;
  if (!read) return undefined;
  const step = Math.sign(read.row - row);
  const isEntryAt = (at: number) =>
    read.cols.some((each) => {
      const between = cellAt(grid, { row: at, col: each });
      return (
        hasFigure(between) && !isReference(between) && !isTotalAt(formulaIn(between), "row", at)
      );
    });
  let at = row + step;
  while (at !== read.row && !isEntryAt(at)) at += step;
  return at === read.row ? read : undefined;
}

/** Which formula of a row goes on from another one in this column, and from which row. */
function findLink(grid: Grid, { row, col }: CellPosition): { row: number; by: number } | undefined {
  const cell = cellAt(grid, { row, col });
  for (const { col: by, references } of formulasOfRow(grid[row] ?? [])) {
    if (!references.some(({ range }) => range.minCol === col && range.maxCol === col)) continue;
    const read = findBefore(grid, { row, col: by });
    const isOwn = by === col || !isFormula(cell) || columnsRead(formulaIn(cell), row).includes(by);
    if (isOwn && read?.cols.includes(col)) return { row: read.row, by };
  }
  return undefined;
}

/** The row that a cell goes on from: a balance reads that before, and a sum of all rows has it beside it. */
export function behind(grid: Grid, at: CellPosition): number | undefined {
  const link = findLink(grid, at);
  if (link) return link.row;
  const cell = cellAt(grid, at);
  const side = isFormula(cell) ? sideOfSum(formulaIn(cell), at.row) : undefined;
  const next = side && nextFilled(grid, at.row, [at.col], side);
  const isLike = (row: number) =>
    isSame(copyEntry(cellAt(grid, { ...at, row }), row, at.row), cell);
  return next !== undefined && isLike(next) ? next : undefined;
}

/** The first entry of a chain as another row has it: what it begins with, such as =May!F9, stays. */
export const copyFirst = (cell: SheetCell, from: number, to: number): SheetCell =>
  isFormula(cell)
    ? changeReferences(cell, (formula) =>
        rewriteReferences(formula, (reference) =>
          namedRow(reference) === from
            ? { ...reference, from: { ...reference.from, row: { at: to, mark: "" } } }
            : reference,
        ),
      )
    : cell;

const readsSameColumns = (cell: SheetCell, row: number, other: SheetCell, otherRow: number) =>
  columnsRead(formulaIn(cell), row).join() === columnsRead(formulaIn(other), otherRow).join();

/**
 * Whether a cell only counts on from the one before, as the dates of a diary and the numbers of invoices do. Those belong to
 * their entries, and not to their places: with another one between them, all later entries would have other dates. Only
 * running numbers from 1 are those of their places.
 */
export function countsOn(grid: Grid, { row, col }: CellPosition): boolean {
  const rowBefore = (at: number) => {
    const cell = cellAt(grid, { row: at, col });
    const read = isFormula(cell) && !isReference(cell) && readBefore(formulaIn(cell), at);
    const isCount = read && read.cols.every((each) => each === col);
    return isCount && columnsRead(formulaIn(cell), at).length === 0 ? read.row : undefined;
  };
  let before = rowBefore(row);
  if (before === undefined) return false;
  const step = Math.sign(before - row);
  let first = row;
  while (before !== undefined && (before - first) * step > 0) {
    first = before;
    before = rowBefore(first);
  }
  return cellAt(grid, { row: first, col }).text !== "1";
}

/**
 * Whether a cell adds something of its row to another one of its column, which does so as well, or is an opening balance.
 * What is only calculated from a balance, such as its tax, is none.
 */
export function isBalance(grid: Grid, { row, col }: CellPosition): boolean {
  const cell = cellAt(grid, { row, col });
  const formula = formulaIn(cell);
  const read = isFormula(cell) ? readBefore(formula, row) : undefined;
  if (!read?.cols.includes(col) || /[*/]/.test(formula)) return false;
  const before = cellAt(grid, { row: read.row, col });
  const isOpening = !isFormula(before) || /^=[^-+*/(]+$/.test(formulaIn(before));
  return (
    columnsRead(formula, row).length > 0 &&
    (isOpening || readsSameColumns(cell, row, before, read.row))
  );
}

/**
 * The entry after the first one of a chain, up or down; undefined where this is no first one. That may be the number 1, or
 * a balance that another column goes on with.
 */
export function secondEntry(grid: Grid, { row, col }: CellPosition, step: number) {
  const [first, at] = [cellAt(grid, { row, col }), nextFilled(grid, row, [col], step)];
  if (at === undefined || (isFormula(first) && readBefore(formulaIn(first), row))) return undefined;
  const second = cellAt(grid, { row: at, col });
  const read = isFormula(second) ? readBefore(formulaIn(second), at) : undefined;
  if (read?.row !== row || !readsSameColumns(first, row, second, at)) return undefined;
  const isBalanceHere = isFormula(first) && isBalance(grid, { row: at, col });
  const isCount = first.text === "1" && findInputs(formulaIn(second)).references.length === 1;
  const isCarried = !read.cols.includes(col) && hasFigure(first);
  return isBalanceHere || isCount || isCarried ? { row: at, col } : undefined;
}

interface Change {
  cells: PlacedCell[];
  ends: MovedEnd[];
}

/** The cell with the formula of another, and its own look. */
const withFormulaOf = (cell: SheetCell, { text, plain }: SheetCell): SheetCell => ({
  ...cell,
  text,
  plain,
});

/**
 * Lets the next entry go on from another row; `like` is one beside it. Behind the last one, what repeats it in its
 * column does so: the closing balance, the opening one of the next month, or the current one above the list.
 */
function redirect(
  grid: Grid,
  { col, from, to }: MovedEnd,
  step: number,
  like?: PlacedCell,
): Change {
  const cells: PlacedCell[] = [];
  const isRead = ({ from: { col: column, row } }: Reference) =>
    column?.at === col && row?.at === from;
  const change = (cell: SheetCell) =>
    withFormulaOf(
      cell,
      changeReferences(cell, (formula) =>
        rewriteReferences(formula, (reference) =>
          !reference.prefix && !reference.to && isRead(reference)
            ? { ...reference, from: { ...reference.from, row: { ...reference.from.row!, at: to } } }
            : reference,
        ),
      ),
    );
  const readersIn = (row: number) =>
    formulasOfRow(grid[row] ?? [])
      .filter(({ references }) =>
        references.some(
          ({ sheet, range: { minRow, maxRow, minCol, maxCol } }) =>
            sheet === null &&
            minRow === from &&
            maxRow === from &&
            minCol === col &&
            maxCol === col,
        ),
      )
      .map((reader) => ({ row, col: reader.col, cell: cellAt(grid, { row, col: reader.col }) }));
  const begin = (to - from) * step > 0 ? to : from;
  const isJoined = begin === to;
  // What repeats a typed figure, such as the members in March, still does so when that of April is added.
  const meansLast = ({ row, col: own }: PlacedCell) => {
    if (!isJoined || isFormula(cellAt(grid, { row: to, col }))) return true;
    // The next list begins with it.
    const next = nextFilled(grid, row, [own], step);
    return next !== undefined && behind(grid, { row: next, col: own }) === row;
  };
  const repeats = (reader: PlacedCell) =>
    (reader.col === col || reader.col === like?.col) &&
    ((isReference(reader.cell) && meansLast(reader)) ||
      (reader.col === col && isBalance(grid, reader)));
  for (let row = begin + step; grid[row]; row += step) {
    const readers = readersIn(row);
    const isNext = readers.some(
      (reader) =>
        like?.col === reader.col && isSame(copyEntry(like.cell, like.row, row, from), reader.cell),
    );
    const other = isNext && isJoined ? nextFilled(grid, row, [like!.col], step) : undefined;
    const isShared = (at: CellPosition) =>
      readBefore(formulaIn(cellAt(grid, at)), at.row)?.row === from;
    // All are compared with that one, and none goes on from the one before it.
    if (other !== undefined && isShared({ row: other, col: like!.col }))
      return { cells: [], ends: [] };
    for (const reader of readers)
      if (isNext || repeats(reader)) cells.push({ ...reader, cell: change(reader.cell) });
    if (isNext) return { cells, ends: [] };
  }
  // Before both ends: between them are the new entries, which go on from it.
  for (let row = (isJoined ? from : to) - step; grid[row]; row -= step)
    for (const reader of readersIn(row))
      if (repeats(reader)) cells.push({ ...reader, cell: change(reader.cell) });
  return { cells, ends: [{ col, from, to }] };
}

/**
 * Whether a row surely is an entry: it adds something to the one before, or is like one beside it. What is only calculated
 * from a balance, such as its tax, is none.
 */
function isEntry(grid: Grid, { row, col }: CellPosition, by: number): boolean {
  const cell = cellAt(grid, { row, col: by });
  const formula = formulaIn(cell);
  const before = readBefore(formula, row)?.row ?? row;
  const next = nextFilled(grid, row, [by], Math.sign(row - before));
  const isLike = (other = before) =>
    isSame(copyEntry(cellAt(grid, { row: other, col: by }), other, row, before), cell);
  return (by === col && isBalance(grid, { row, col })) || isLike() || isLike(next);
}

const isFilled = (grid: Grid, at: CellPosition) => cellAt(grid, at).text !== "";

function applyAll(grid: Grid, changes: Iterable<(current: Grid) => Change | undefined>) {
  let current = grid;
  const ends: MovedEnd[] = [];
  for (const find of changes) {
    const change = find(current);
    if (!change) continue;
    if (change.cells.length > 0) current = placeCells(current, change.cells);
    ends.push(...change.ends);
  }
  return { grid: current, ends };
}

interface Chained {
  grid: Grid;
  ends: MovedEnd[];
}

/**
 * The cells that are filled in one of two grids alone. Of many rows, only the first and the last one: those between go on
 * from each other.
 */
function filledOnlyIn(grid: Grid, other: Grid): CellPosition[] {
  const isOnlyHere = (row: number, col: number) =>
    grid[row] !== other[row] && isFilled(grid, { row, col }) && !isFilled(other, { row, col });
  return grid.flatMap((cells, row) =>
    cells === other[row]
      ? []
      : [...cells.keys()].flatMap((col) =>
          isOnlyHere(row, col) && !(isOnlyHere(row - 1, col) && isOnlyHere(row + 1, col))
            ? [{ row, col }]
            : [],
        ),
  );
}

/** New entries take their place: whoever went on from the one before them goes on from them. */
export function joinChains(grid: Grid, before: Grid): Chained {
  const isNew = (at: CellPosition) => isFilled(grid, at) && !isFilled(before, at);
  return applyAll(
    grid,
    filledOnlyIn(grid, before).map((at) => (current: Grid) => {
      if (countsOn(current, at)) return undefined;
      const { row, col } = at;
      const from = behind(current, at);
      if (from === undefined) return joinBeforeFirst(current, at, isNew);
      if (isNew({ row: from, col }) || !isFilled(current, { row: from, col })) return undefined;
      const step = Math.sign(row - from);
      let to = row;
      for (;;) {
        const next = nextFilled(current, to, [col], step);
        if (next === undefined || !isNew({ row: next, col })) break;
        if (behind(current, { row: next, col }) !== to) break;
        to = next;
      }
      const next = nextFilled(current, to, [col], step);
      // Only its own formula is new.
      if (next !== undefined && behind(current, { row: next, col }) === to) return undefined;
      const by = findLink(current, at)?.by;
      if (by === undefined) return redirect(current, { col, from, to }, step);
      if (!isEntry(current, at, by)) return undefined;
      const cell = cellAt(current, { row, col: by });
      return redirect(current, { col, from, to }, step, { row, col: by, cell });
    }),
  );
}

/** Before the first entry of a chain, a new one is the first. */
function joinBeforeFirst(
  grid: Grid,
  { row, col }: CellPosition,
  isNew: (at: CellPosition) => boolean,
): Change | undefined {
  const cell = cellAt(grid, { row, col });
  for (const step of [1, -1]) {
    const first = { row: nextFilled(grid, row, [col], step) ?? -1, col };
    const second = isNew(first) ? undefined : secondEntry(grid, first, step);
    // Between them may stand other new rows, which are still to be filled.
    if (!second || !areBlankBetween(grid, row, first.row)) continue;
    if (!isSame(copyFirst(cellAt(grid, first), first.row, row), cell)) continue;
    const next = copyEntry(cellAt(grid, second), second.row, first.row, row);
    return { cells: [{ ...first, cell: withFormulaOf(cellAt(grid, first), next) }], ends: [] };
  }
  return undefined;
}

/** Whoever went on from an entry that is gone goes on from the one before it. `before` has it still. */
export function leaveChains(grid: Grid, before: Grid): Chained {
  const isGone = (at: CellPosition) => {
    const { row, col } = at;
    if (!isFilled(before, at) || isFilled(grid, at)) return false;
    const by = findLink(before, at)?.by ?? col;
    const read = [col, by].flatMap((each) =>
      columnsRead(formulaIn(cellAt(before, { row, col: each })), row),
    );
    const entry = read.length > 0 ? [by, ...read] : [...(grid[row] ?? []).keys()];
    return entry.every((each) => !isFilled(grid, { row, col: each }));
  };
  return applyAll(
    grid,
    filledOnlyIn(before, grid).map((at) => (current: Grid) => {
      const { row, col } = at;
      if (!isGone(at) || countsOn(before, at)) return undefined;
      const isNext = (step: number) => {
        const next = nextFilled(before, row, [col], step);
        return next !== undefined && behind(before, { row: next, col }) === row ? next : undefined;
      };
      const next = isNext(1) ?? isNext(-1);
      if (next !== undefined && isGone({ row: next, col })) return undefined;
      const step = Math.sign(row - (behind(before, at) ?? row));
      let to = row;
      for (let from; isGone({ row: to, col }); to = from) {
        from = behind(before, { row: to, col });
        if (from === undefined)
          return next === undefined ? undefined : becomeFirst(current, before, to, at, next);
        // They go round in circles.
        if (Math.sign(to - from) !== step) return undefined;
      }
      const by = findLink(before, at)?.by;
      const like =
        by === undefined ? undefined : { row, col: by, cell: cellAt(before, { row, col: by }) };
      // The next sum of all rows has no need of this one.
      if (!like && next !== undefined && !findLink(before, { row: next, col })) return undefined;
      if (like && !isEntry(before, at, like.col)) return undefined;
      return redirect(current, { col, from: row, to }, step, like);
    }),
  );
}

/** The next entry is the first one now. What follows an opening balance has lost it. */
function becomeFirst(
  grid: Grid,
  before: Grid,
  first: number,
  { row: gone, col }: CellPosition,
  row: number,
): Change | undefined {
  const by = findLink(before, { row, col })?.by;
  if (by === undefined) return undefined;
  const [cell, former] = [cellAt(grid, { row, col: by }), cellAt(before, { row: first, col: by })];
  if (!secondEntry(before, { row: first, col: by }, Math.sign(row - first))) return undefined;
  if (readBefore(formulaIn(cell), row)?.row !== gone) return undefined;
  const text = withFormulaOf(cell, copyFirst(former, first, row));
  return { cells: [{ row, col: by, cell: text }], ends: [] };
}

/** Whether a row holds the closing balance of a cash book, such as =D8, which repeats the last one. */
export const isClosingRow = (grid: Grid, row: number): boolean =>
  formulasOfRow(grid[row] ?? []).some(({ col }) => {
    const last = /^=[A-Z]+(\d+)$/.exec(cellAt(grid, { row, col }).text);
    const at = { row: Number(last?.[1]) - 1, col };
    return last?.[0] === `=${cellAddress(at)}` && behind(grid, at) !== undefined;
  });

/** Whether the balances of a cash book begin with this row, and it is no entry: the opening balance has none before. */
export const isOpeningRow = (grid: Grid, row: number, step: number): boolean =>
  (grid[row] ?? []).some((cell, col) => {
    if (cell.text === "" || columnsRead(formulaIn(cell), row).length > 0) return false;
    const next = nextFilled(grid, row, [col], step);
    if (next === undefined) return false;
    const formula = formulaIn(cellAt(grid, { row: next, col }));
    const goesOn = behind(grid, { row: next, col }) === row || readsCell(formula, { row, col });
    return goesOn && columnsRead(formula, next).length > 0;
  });

/**
 * What goes on from row to row belongs to its place, not to its entry: when rows have changed places, it stays. With
 * their rows, the first balance would go on from a heading, and be an error as all others.
 */
export const keepChains = (
  before: Grid,
  sorted: Grid,
  [first, last]: Span,
  [firstCol, lastCol]: Span,
): PlacedCell[] =>
  (before[first] ?? []).flatMap((_, col) => {
    const [was, now] = [before, sorted].map((grid) =>
      Array.from({ length: last - first + 1 }, (_row, index) => first + index).filter((row) =>
        isFilled(grid, { row, col }),
      ),
    ) as [number[], number[]];
    const goesOn = (rows: number[], step: number) =>
      rows.length > 0 &&
      rows.every((row) => {
        const cell = cellAt(before, { row, col });
        const read = isFormula(cell) ? readBefore(formulaIn(cell), row) : undefined;
        const isOwn = read?.cols.every((each) => each >= firstCol && each <= lastCol);
        return isOwn && nextFilled(before, row, read!.cols, -step) === read!.row;
      });
    if ([was[0], was.at(-1)].some((row) => countsOn(before, { row: row ?? -1, col }))) return [];
    if (now.length === 0 || (!goesOn(was.slice(1), 1) && !goesOn(was.slice(0, -1), -1))) return [];
    const places = new Map(was.map((row, index) => [row, now[index] ?? now.at(-1)!]));
    const follow = (corner: Reference["from"]) => {
      const at = places.get(corner.row?.at ?? -1);
      return at === undefined ? corner : { ...corner, row: { ...corner.row!, at } };
    };
    const followAll = ({ prefix, from, to }: Reference): Reference =>
      prefix ? { prefix, from, to } : { prefix, from: follow(from), to: to && follow(to) };
    return was.slice(0, now.length).map((row) => {
      const place = { row: places.get(row)!, col };
      const cell = cellAt(before, { row, col });
      const { text, plain, loaded } = isFormula(cell)
        ? changeReferences(cell, (formula) => rewriteReferences(formula, followAll))
        : cell;
      return { ...place, cell: { text, plain, loaded, style: cellAt(sorted, place).style } };
    });
  });
