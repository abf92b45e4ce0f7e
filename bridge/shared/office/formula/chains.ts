// A running balance goes on from the entry before it. When one is inserted, emptied or deleted, only the next one changes:
// it would leave out the new one, or read an empty cell. All other formulas are what they are in other spreadsheet programs.
import { cellAddress, type CellPosition } from "./addresses.ts";
import { formulasOfRow } from "./affected-cells.ts";
import { changeReferences, hasFigure, isFormula, shiftCell } from "./cell-values.ts";
import type { Span } from "./moves.ts";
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

/** The row of a cell that is named alone, and without a "$". */
export const namedRow = ({ prefix, from, to }: Reference): number | undefined =>
  !prefix && !to && from.col && !from.row?.mark ? from.row?.at : undefined;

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

/** What a cell reads of the entry right before or after it, if it reads no other one. */
function entryRead(grid: Grid, { row, col }: CellPosition): RowCells | undefined {
  const cell = cellAt(grid, { row, col });
  if (!isFormula(cell)) return undefined;
  const cells: CellPosition[] = [];
  rewriteReferences(formulaIn(cell), (reference) => {
    const named = namedRow(reference);
    if (named !== undefined && named !== row)
      cells.push({ row: named, col: reference.from.col!.at });
    return reference;
  });
  const [first] = cells;
  if (!first || cells.some((other) => other.row !== first.row)) return undefined;
  const cols = cells.map((one) => one.col);
  const isBeside = nextFilled(grid, row, cols, Math.sign(first.row - row)) === first.row;
  return isBeside ? { row: first.row, cols } : undefined;
}

/** The formula with other rows: `from` was its own, and `read` that of the entry before it. */
const copyEntry = (cell: SheetCell, from: number, to: number, read: number, before: number) =>
  changeReferences(cell, (formula) =>
    rewriteReferences(formula, (reference) =>
      namedRow(reference) === read
        ? { ...reference, from: { ...reference.from, row: { at: before, mark: "" } } }
        : shiftReference(reference, to - from, 0),
    ),
  );

export const isSame = (cell: SheetCell, other: SheetCell): boolean =>
  formulaIn(cell) === formulaIn(other);

/**
 * The formula of a cell as another row would have it. What reads the entry before it does so there, also beyond the name
 * of a month; without one, there is no such formula.
 *
 * The copy may be of a cell in an earlier grid. It goes on only beyond rows where nothing was typed: below the name of
 * another list, the opening balance of that may still be missing.
 */
export function copyToRow(
  grid: Grid,
  { row, col }: CellPosition,
  to: number,
  copied?: Grid,
): SheetCell | undefined {
  const earlier = copied ?? grid;
  const cell = cellAt(earlier, { row, col });
  if (!isFormula(cell)) return undefined;
  const read = entryRead(earlier, { row, col });
  if (!read) return shiftCell(cell, to - row, 0);
  const isTyped = (each: number) => !isFormula(cellAt(earlier, { row, col: each }));
  const typed = copied ? [...copied[row]!.keys()].filter(isTyped) : [];
  const before = nextFilled(grid, to, [...read.cols, ...typed], Math.sign(read.row - row));
  const hasBefore =
    before !== undefined &&
    read.cols.some((each) => hasFigure(cellAt(grid, { row: before, col: each })));
  return hasBefore ? copyEntry(cell, row, to, read.row, before) : undefined;
}

/** Where a range begins that ends with the row of its formula, as in SUM(B$2:B9): each entry has one, with all before it. */
export function firstUpTo(row: number, { prefix, from, to }: Reference): number | undefined {
  const rows = [from.row, to?.row];
  const isOwn = !prefix && rows.some((each) => each?.at === row && !each.mark);
  return isOwn ? rows.find((each) => each?.mark === "$")?.at : undefined;
}

/**
 * The row that a running balance goes on from: it adds something of its own row to the cell before it. So does what is
 * calculated from the row before in each entry, such as the use between two readings. Dates that count on are none.
 */
export function balanceBefore(grid: Grid, { row, col }: CellPosition): number | undefined {
  const read = entryRead(grid, { row, col });
  const cell = cellAt(grid, { row, col });
  if (!read) {
    let first: number | undefined;
    rewriteReferences(formulaIn(cell), (reference) => {
      first ??= firstUpTo(row, reference);
      return reference;
    });
    if (first === undefined) return undefined;
    const before = nextFilled(grid, row, [col], first > row ? 1 : -1);
    // Above the first entry is a heading.
    const isEntry = before !== undefined && hasFigure(cellAt(grid, { row: before, col }));
    return isEntry ? before : undefined;
  }
  if (read.cols.includes(col))
    return columnsRead(formulaIn(cell), row).length > 0 ? read.row : undefined;
  const step = Math.sign(row - read.row);
  const next = nextFilled(grid, row, [col], step) ?? -1;
  const isLike = (other: number) => {
    const from = entryRead(grid, { row: other, col })?.row;
    const like = from !== undefined && copyEntry(cell, row, other, read.row, from);
    return like && isSame(like, cellAt(grid, { row: other, col }));
  };
  return [read.row, nextFilled(grid, next, [col], step) ?? -1].some(isLike) ? read.row : undefined;
}

/** Lets running balances go on through new entries, and without those that are gone. No row has moved since `before`. */
export function connectEntries(grid: Grid, before: Grid): Grid {
  const changes = grid.flatMap((cells, row) =>
    cells === before[row]
      ? []
      : [...cells.keys()].flatMap((col) => nextOfChanged(grid, before, { row, col }) ?? []),
  );
  return changes.length > 0 ? placeCells(grid, changes) : grid;
}

/** The entry after one that is new or gone, as it goes on now. */
function nextOfChanged(grid: Grid, before: Grid, at: CellPosition): PlacedCell | undefined {
  const { row, col } = at;
  const isNew = isFilled(grid, at);
  if (isNew === isFilled(before, at)) return undefined;
  const [having, other] = isNew ? [grid, before] : [before, grid];
  const cell = cellAt(having, at);
  let origin = balanceBefore(having, at);
  if (origin === undefined) return undefined;
  const read = origin;
  // Whoever clears only a balance still has the entry.
  const isLeft = columnsRead(formulaIn(cell), row).some((each) =>
    isFilled(grid, { row, col: each }),
  );
  if (!isNew && isLeft) return undefined;
  const step = Math.sign(row - read);
  const next = nextFilled(having, row, [col], step);
  if (next === undefined || !isFilled(other, { row: next, col })) return undefined;
  // Several may be new or gone at once.
  const isChanged = (each: number) =>
    isFilled(having, { row: each, col }) && !isFilled(other, { row: each, col });
  while (isChanged(origin)) {
    const further = balanceBefore(having, { row: origin, col });
    // They may read each other.
    if (further === undefined || Math.sign(origin - further) !== step) return undefined;
    origin = further;
  }
  const [from, to] = isNew ? [origin, row] : [row, origin];
  const reader = cellAt(grid, { row: next, col });
  const isBalance = isSame(reader, copyEntry(cell, row, next, read, from));
  // The closing balance below a list repeats the last one.
  const isClosing = formulaIn(reader) === `=${cellAddress({ row: from, col })}`;
  if (!isFormula(reader) || !(isBalance || isClosing)) return undefined;
  const follow = (reference: Reference) =>
    namedRow(reference) === from
      ? { ...reference, from: { ...reference.from, row: { at: to, mark: "" } } }
      : reference;
  const changed = changeReferences(reader, (formula) => rewriteReferences(formula, follow));
  return { row: next, col, cell: changed };
}

/** Whether a row holds the closing balance of a cash book, such as =D8, which repeats the last one. */
export const isClosingRow = (grid: Grid, row: number): boolean =>
  formulasOfRow(grid[row] ?? []).some(({ col }) => {
    const last = /^=[A-Z]+(\d+)$/.exec(cellAt(grid, { row, col }).text);
    const at = { row: Number(last?.[1]) - 1, col };
    return last?.[0] === `=${cellAddress(at)}` && balanceBefore(grid, at) !== undefined;
  });

/** Whether the balances of a cash book begin with this row, and it is no entry: the opening balance has none before. */
export const isOpeningRow = (grid: Grid, row: number, step: number): boolean =>
  (grid[row] ?? []).some((cell, col) => {
    if (cell.text === "" || columnsRead(formulaIn(cell), row).length > 0) return false;
    const next = nextFilled(grid, row, [col], step);
    if (next === undefined) return false;
    const formula = formulaIn(cellAt(grid, { row: next, col }));
    return readsCell(formula, { row, col }) && columnsRead(formula, next).length > 0;
  });

/** Whether a cell goes on from itself, or from what is calculated of it in the entry before, as "brought forward" does. */
function isRunning(grid: Grid, at: CellPosition): boolean {
  const read = entryRead(grid, at);
  const readsOwn = (row: number, col: number, own: (cols: number[]) => boolean) =>
    own(columnsRead(formulaIn(cellAt(grid, { row, col })), row));
  if (!read) return false;
  return read.cols.includes(at.col)
    ? readsOwn(at.row, at.col, (cols) => cols.length > 0)
    : read.cols.some((col) => readsOwn(read.row, col, (cols) => cols.includes(at.col)));
}

/**
 * When rows have changed places, running balances stay in theirs. With their rows, the first one would go on from a
 * heading, and be an error as all others. The use between two readings is none: sorted by anything but their days, it
 * would be wrong, and look right.
 */
export const keepBalances = (
  before: Grid,
  sorted: Grid,
  [first, last]: Span,
  cols: Span,
): PlacedCell[] =>
  Array.from({ length: cols[1] - cols[0] + 1 }, (_, at) => cols[0] + at).flatMap((col) => {
    const [was, now] = [before, sorted].map((grid) =>
      Array.from({ length: last - first + 1 }, (_row, index) => first + index).filter((row) =>
        isFilled(grid, { row, col }),
      ),
    ) as [number[], number[]];
    if (was.length === 0) return [];
    const goOn = (rows: number[]) =>
      rows.length > 0 && rows.every((row) => isRunning(before, { row, col }));
    const kept = [was, was.slice(1), was.slice(0, -1)].some(goOn) ? was : [];
    const places = new Map(was.map((row, index) => [row, now[index]!]));
    const follow = (corner: Reference["from"]) => {
      const at = places.get(corner.row?.at ?? -1);
      return at === undefined ? corner : { ...corner, row: { ...corner.row!, at } };
    };
    const followAll = ({ prefix, from, to }: Reference): Reference =>
      prefix ? { prefix, from, to } : { prefix, from: follow(from), to: to && follow(to) };
    // What goes on from them beside the list, such as the closing balance: there may be free rows between them now.
    const beside = [-1, 1].flatMap((step) => {
      const end = was.at(step < 0 ? 0 : -1)!;
      const next = nextFilled(before, end, [col], step);
      return next !== undefined && entryRead(before, { row: next, col })?.row === end ? next : [];
    });
    return [...kept, ...beside].map((row) => {
      const place = { row: places.get(row) ?? row, col };
      const cell = cellAt(before, { row, col });
      const { text, plain, loaded } = isFormula(cell)
        ? changeReferences(cell, (formula) => rewriteReferences(formula, followAll))
        : cell;
      return { ...place, cell: { text, plain, loaded, style: cellAt(sorted, place).style } };
    });
  });
