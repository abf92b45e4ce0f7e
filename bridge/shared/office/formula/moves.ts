import type { CellPosition } from "./addresses.ts";
import {
  rangeOf,
  readReference,
  type Reference,
  rewriteReferences,
  sheetOfPrefix,
  shiftReference,
} from "./references.ts";

/** Rows or columns that were inserted, or deleted when the count is negative. They count from 0. */
export interface SheetMove {
  axis: "row" | "col";
  at: number;
  count: number;
  /**
   * Set when the rows of a table were sorted, with a count of 0: for each place, which row stands there
   * now, in these columns. Notes, links and the hiding of rows go with them; the editor moves the cells,
   * and ranges stay.
   */
  sorted?: { order: readonly number[]; cols: Span };
  /**
   * The list that the inserted lines belong to ends right before them, or begins right after them.
   * Ranges that end or begin there take them in. A new total belongs to none.
   */
  joins?: "before" | "after" | "none";
  /**
   * Nothing stood there or below. So the new lines are as if typed into empty ones, and whoever reads a cell of those
   * goes on reading it.
   */
  isAtEnd?: boolean;
  /**
   * Set when a table has taken in rows that were written right below it, with a count of 0: no cell moves, and
   * only ranges in its columns grow.
   */
  grown?: { rows: number; cols: Span };
}

/** First and last of some rows or columns. */
export type Span = readonly [from: number, to: number];

function moveSpanOnce([from, to]: Span, { at, count }: SheetMove): Span | undefined {
  if (count > 0) return [from < at ? from : from + count, to < at ? to : to + count];
  const end = at - count;
  const movedFrom = from < at ? from : Math.max(at, from + count);
  const movedTo = to < end ? Math.min(to, at - 1) : to + count;
  return movedFrom > movedTo ? undefined : [movedFrom, movedTo];
}

/** Where they are now; undefined when all of them were deleted. */
export const moveSpan = (
  span: Span,
  axis: SheetMove["axis"],
  moves: readonly SheetMove[],
): Span | undefined =>
  moves.reduce<Span | undefined>(
    (moved, move) => (moved && move.axis === axis ? moveSpanOnce(moved, move) : moved),
    span,
  );

/** Where the cell of a note or link is now, also after a sort; undefined when it was deleted. */
export const moveOwnCell = (
  cell: CellPosition,
  moves: readonly SheetMove[],
): CellPosition | undefined =>
  moves.reduce<CellPosition | undefined>((at, move) => {
    if (!at) return undefined;
    const { axis, sorted } = move;
    const isSorted = sorted && at.col >= sorted.cols[0] && at.col <= sorted.cols[1];
    const place = isSorted ? sorted.order.indexOf(at.row - move.at) : -1;
    if (place >= 0) return { ...at, row: move.at + place };
    const line = moveSpan([at[axis], at[axis]], axis, [move])?.[0];
    return line === undefined ? undefined : { ...at, [axis]: line };
  }, cell);

/** Whether it lies in one row, where rows move, or in one column where columns do. */
function runsAcross({ from, to = from }: Reference, axis: SheetMove["axis"]): boolean {
  const [start, end] = axis === "row" ? [from.col, to.col] : [from.row, to.row];
  const isOneCell = start !== undefined && start.at === end?.at;
  return from[axis]?.at === to[axis]?.at && !isOneCell;
}

/** Whether the range has a last line, and this one is right after it, as a total is. */
const endsBefore = (reference: Reference, axis: SheetMove["axis"], at: number): boolean =>
  reference.to !== undefined &&
  Math.max(reference.from[axis]?.at ?? 0, reference.to[axis]?.at ?? Infinity) === at - 1 &&
  !runsAcross(reference, axis);

/** Whether the formula adds up a list that ends right before this line. */
export function isTotalAt(formula: string, axis: SheetMove["axis"], at: number): boolean {
  let isTotal = false;
  rewriteReferences(formula, (reference) => {
    isTotal ||= reference.prefix === "" && endsBefore(reference, axis, at);
    return reference;
  });
  return isTotal;
}

/** A sum of a list, or the largest of its figures, is no part of it, but a discount on that sum is. */
export const isOnlyResult = (formula: string): boolean => /^=[^-+*/]+$/.test(formula);

/**
 * Whether the range takes in what is inserted at its edge. One in the last line of a list that ends with this line is a
 * running total, and stays one, as does one in the first line that begins with that. `own` is the place of the formula
 * itself, which never reads itself.
 */
function takesIn(reference: Reference, move: SheetMove, own?: CellPosition): boolean {
  const { axis, at, joins, grown } = move;
  const { from, to } = reference;
  const isIn = ([first, last]: Span) =>
    [from, to].every((end) => end?.col && end.col.at >= first && end.col.at <= last);
  if (grown && !isIn(grown.cols)) return false;
  const isNew = grown && own && own.row >= at && own.row < at + grown.rows;
  if (isNew && isIn([own.col, own.col])) return false;
  if (joins === "before")
    return endsBefore(reference, axis, at) && (own?.[axis] !== at - 1 || to?.[axis]?.mark === "$");
  const first = Math.min(from[axis]?.at ?? 0, to?.[axis]?.at ?? 0);
  if (joins !== "after" || !to || first !== at || runsAcross(reference, axis)) return false;
  return own?.[axis] !== at || from[axis]?.mark === "$";
}

export function moveReference(
  reference: Reference,
  move: SheetMove,
  own?: CellPosition,
): Reference | undefined {
  const { axis, count, grown, isAtEnd } = move;
  const { from, to } = reference;
  const [first, last] = [from[axis], (to ?? from)[axis]];
  if (!first || !last || (isAtEnd && !to)) return reference;
  const isReversed = first.at > last.at;
  const span: Span = isReversed ? [last.at, first.at] : [first.at, last.at];
  const moved = takesIn(reference, move, own)
    ? ([span[0], span[1] + (grown?.rows ?? count)] as const)
    : moveSpanOnce(span, move);
  if (!moved) return undefined;
  if (moved[0] === span[0] && moved[1] === span[1]) return reference;
  const [newFirst, newLast] = isReversed ? [moved[1], moved[0]] : moved;
  return {
    ...reference,
    from: { ...from, [axis]: { ...first, at: newFirst } },
    ...(to && { to: { ...to, [axis]: { ...last, at: newLast } } }),
  };
}

/** `isMoved` tells whether a name is that of the changed sheet; null stands for the formula's own. */
export function moveFormula(
  formula: string,
  moves: readonly SheetMove[],
  isMoved: (sheet: string | null) => boolean,
  own?: CellPosition,
): string {
  return rewriteReferences(formula, (reference) =>
    isMoved(sheetOfPrefix(reference.prefix))
      ? moves.reduce<Reference | undefined>(
          (moved, move) => moved && moveReference(moved, move, own),
          reference,
        )
      : reference,
  );
}

/** Cells and ranges, separated by blanks. Those that were deleted are left out. */
export function moveRanges(ranges: string, moves: readonly SheetMove[]): string {
  return ranges
    .split(/\s+/)
    .map((range) => moveFormula(range, moves, () => true))
    .filter((range) => !range.includes("#REF!"))
    .join(" ");
}

/** From the first to the last line of all the ranges. */
function linesOf(ranges: string, axis: SheetMove["axis"]): Span {
  const all = ranges.split(/\s+/).map((text) => rangeOf(readReference(undefined, text)));
  return axis === "row"
    ? [Math.min(...all.map(({ minRow }) => minRow)), Math.max(...all.map(({ maxRow }) => maxRow))]
    : [Math.min(...all.map(({ minCol }) => minCol)), Math.max(...all.map(({ maxCol }) => maxCol))];
}

/**
 * The formula of a rule for a list is written for its first row. Without a "$", a row is another one for each cell,
 * always as far away. So only the others follow a move, and the rule holds also where the list has a new first row.
 */
function moveInList(
  reference: Reference,
  move: SheetMove,
  { last, by }: { last: number; by: number },
): Reference | undefined {
  const { axis } = move;
  const { from, to = from } = reference;
  const isRelative = (corner: Reference["from"]) => corner[axis]?.mark === "";
  const [rows, cols] = axis === "row" ? [by, 0] : [0, by];
  const shifted = by === 0 ? reference : shiftReference(reference, rows, cols);
  if (isRelative(from) && isRelative(to)) return shifted;
  // Such as all rows above: as the last cell reads it.
  const asLast = (corner: Reference["from"]) =>
    isRelative(corner) ? { ...corner, [axis]: { at: last, mark: "" } } : corner;
  const moved = moveReference(
    { ...reference, from: asLast(from), ...(reference.to && { to: asLast(to) }) },
    move,
  );
  return (
    moved && {
      ...moved,
      from: isRelative(from) ? shifted.from : moved.from,
      ...(shifted.to && { to: isRelative(to) ? shifted.to : moved.to }),
    }
  );
}

/** Moves the formula of a rule for these cells of a moved sheet. */
export function moveRule(
  formula: string,
  cells: string,
  moves: readonly SheetMove[],
  isMoved: (sheet: string | null) => boolean,
): string {
  let ranges = cells;
  return moves.reduce((text, move) => {
    const [first, last] = linesOf(ranges, move.axis);
    ranges = moveRanges(ranges, [move]);
    if (!ranges || first === last) return moveFormula(text, [move], isMoved);
    const by = linesOf(ranges, move.axis)[0] - first;
    return rewriteReferences(text, (reference) =>
      isMoved(sheetOfPrefix(reference.prefix))
        ? moveInList(reference, move, { last, by })
        : reference,
    );
  }, formula);
}
