import {
  type CellPosition,
  type CellRange,
  firstOfRange,
  isInRange,
  lastOfRange,
} from "#bridge/shared/office/formula/addresses.ts";
import {
  changeReferences,
  isFormula,
  shiftCell,
} from "#bridge/shared/office/formula/cell-values.ts";
import {
  balanceRead,
  beginChain,
  columnsRead,
  copyToRow,
  isInChain,
  isSame,
} from "#bridge/shared/office/formula/chains.ts";
import { mapFormulas } from "#bridge/shared/office/formula/move-workbook.ts";
import {
  moveFormula,
  moveReference,
  moveSpan,
  type SheetMove,
} from "#bridge/shared/office/formula/moves.ts";
import {
  rangeOf,
  type Reference,
  rewriteReferences,
  sheetOfPrefix,
  sheetPrefix,
  shiftReference,
} from "#bridge/shared/office/formula/references.ts";
import {
  cellAt,
  formulaIn,
  type Grid,
  type PlacedCell,
  placeCells,
  type SheetCell,
  sheetIndexes,
  type SheetModel,
  type Workbook,
} from "#bridge/shared/office/formula/sheet.ts";

export interface TakenCells {
  cells: Grid;
  origin: CellPosition;
  sheet: SheetModel;
  /** The workbook that the copy or cut left: rows may have been inserted or deleted since. */
  leftBehind: Workbook;
}

function rangeOfCells({ cells, origin: { row, col } }: TakenCells): CellRange {
  const [height, width] = [cells.length, cells[0]?.length ?? 1];
  return { minRow: row, maxRow: row + height - 1, minCol: col, maxCol: col + width - 1 };
}

const movesSince = (former: Workbook, { id, moves = [] }: SheetModel) =>
  moves.slice(former.find((sheet) => sheet.id === id)?.moves?.length ?? 0);

/** Where the emptied cells are now. Undefined when they were deleted, or lie apart. */
function followRange(
  { minRow, maxRow, minCol, maxCol }: CellRange,
  moves: readonly SheetMove[],
): CellRange | undefined {
  const [top, bottom] = moveSpan([minRow, maxRow], "row", moves) ?? [0, -1];
  const [left, right] = moveSpan([minCol, maxCol], "col", moves) ?? [0, -1];
  return bottom - top === maxRow - minRow && right - left === maxCol - minCol
    ? { minRow: top, maxRow: bottom, minCol: left, maxCol: right }
    : undefined;
}

/** As they would be copied now: who copies a line then makes room for it, and only then pastes. */
export function followCopied(copied: TakenCells, workbook: Workbook): TakenCells {
  const indexes = sheetIndexes(workbook);
  const moves = workbook.flatMap((sheet, index) =>
    movesSince(copied.leftBehind, sheet).map((move) => ({ move, sheet, index })),
  );
  return moves.reduce((taken, { move, sheet, index }) => {
    const isOwn = sheet === copied.sheet;
    const range = followRange(rangeOfCells(taken), isOwn ? [move] : []);
    if (!range) return taken;
    const isMoved = (name: string | null) =>
      name === null ? isOwn : indexes.get(name.toLowerCase()) === index;
    const cells = mapFormulas(taken.cells, (cell, at) => {
      const { row, col } = taken.origin;
      const own = isOwn ? { row: row + at.row, col: col + at.col } : undefined;
      return changeReferences(cell, (formula) => moveFormula(formula, [move], isMoved, own));
    });
    return { ...taken, cells, origin: firstOfRange(range) };
  }, copied);
}

const placeAt = ({ row, col }: CellPosition, cells: Grid): PlacedCell[] =>
  cells.flatMap((line, down) =>
    line.map((cell, right) => ({ row: row + down, col: col + right, cell })),
  );

/** Running balances that are copied or moved with all that they add go on from the one before their new place. */
export function joinBalances(
  placed: PlacedCell[],
  at: CellPosition,
  { cells, origin, sheet }: TakenCells,
  target: Grid,
): PlacedCell[] {
  if (at.col !== origin.col) return placed;
  const source = placeCells(sheet.grid, placeAt(origin, cells));
  const among = placeCells(target, placed);
  const last = placed.at(-1)?.col ?? at.col;
  return placed.flatMap((one) => {
    const from = { row: origin.row + one.row - at.row, col: one.col };
    if (!balanceRead(source, from) && !isInChain(source, from)) return one;
    const read = columnsRead(formulaIn(cellAt(source, from)), from.row);
    const isWhole = read.every((col) => col >= at.col && col <= last);
    if (!isWhole) return one;
    const cell = copyToRow(source, from, one.row, among);
    return cell ? { ...one, cell } : [one, ...beginChain(source, from, one.row, target, among)];
  });
}

/**
 * Puts cut cells in their new place. Unlike copied ones, they go on to read the same cells, and other formulas
 * to read them: a total that makes room for a row still adds what it did.
 */
export function moveCells(
  workbook: Workbook,
  taken: TakenCells,
  target: SheetModel,
  at: CellPosition,
): Workbook {
  const { cells, sheet: source, leftBehind } = taken;
  const indexes = sheetIndexes(workbook);
  const cut = rangeOfCells(taken);
  const emptied = followRange(cut, movesSince(leftBehind, source));

  const readBy = ({ prefix }: Reference, from: SheetModel) => {
    const sheet = sheetOfPrefix(prefix);
    return sheet === null ? from : workbook[indexes.get(sheet.toLowerCase()) ?? -1];
  };
  /** Of a reference to cut cells, which were in the range. Undefined for any other. */
  const followCells = (reference: Reference, read: SheetModel | undefined, range?: CellRange) => {
    const corners = rangeOf(reference);
    const isCut =
      read === source &&
      range &&
      [firstOfRange(corners), lastOfRange(corners)].every((one) => isInRange(range, one));
    return isCut
      ? shiftReference(reference, at.row - range.minRow, at.col - range.minCol, true)
      : undefined;
  };

  const followInCut = (reference: Reference) => {
    const read = readBy(reference, source);
    if (!read) return reference;
    const moved = followCells(reference, read, cut);
    if (moved) return source === target ? moved : { ...moved, prefix: "" };
    const kept = movesSince(leftBehind, read).reduce<Reference | undefined>(
      (one, move) => one && moveReference(one, move),
      reference,
    );
    return kept && kept.prefix === "" && source !== target
      ? { ...kept, prefix: sheetPrefix(source.name) }
      : kept;
  };
  const followFrom = (sheet: SheetModel) => (reference: Reference) => {
    const moved = followCells(reference, readBy(reference, sheet), emptied);
    if (!moved) return reference;
    if (source === target) return moved;
    return { ...moved, prefix: sheet === target ? "" : sheetPrefix(target.name) };
  };
  const rewrite = (cell: SheetCell, follow: (reference: Reference) => Reference | undefined) =>
    changeReferences(cell, (formula) => rewriteReferences(formula, follow));

  const moved = placeAt(at, cells).map((placed) => ({
    ...placed,
    cell: isFormula(placed.cell) ? rewrite(placed.cell, followInCut) : placed.cell,
  }));
  const placed = joinBalances(moved, at, followCopied(taken, workbook), target.grid);
  const filled: CellRange = {
    minRow: at.row,
    maxRow: at.row + cut.maxRow - cut.minRow,
    minCol: at.col,
    maxCol: at.col + cut.maxCol - cut.minCol,
  };
  /**
   * Whether a formula reads the new place itself, as a balance does when a payment moves to the receipts, or another
   * line has its copy for that, as in a list. Then it stays as it is: it would count what has moved twice.
   */
  const isReadThere = (cell: SheetCell, { row, col }: CellPosition, sheet: SheetModel) => {
    if (!emptied) return false;
    const by = [at.row - emptied.minRow, at.col - emptied.minCol] as const;
    const beside = sheet === source ? target : sheet;
    const copy = shiftCell(cell, ...by);
    const hasCopy =
      (sheet === source || source === target) &&
      isSame(copy, cellAt(beside.grid, { row: row + by[0], col: col + by[1] }));
    let isRead = false;
    rewriteReferences(formulaIn(cell), (reference) => {
      const read = readBy(reference, sheet);
      const isCut = followCells(reference, read, emptied) !== undefined;
      const there = rangeOf(isCut ? shiftReference(reference, ...by) : reference);
      const isThere = [firstOfRange(there), lastOfRange(there)].every((one) =>
        isInRange(filled, one),
      );
      isRead ||= isThere && (isCut ? hasCopy : read === target);
      return reference;
    });
    return isRead;
  };
  return workbook.map((sheet) => {
    const follow = followFrom(sheet);
    const grid = mapFormulas(sheet.grid, (cell, own) => {
      const newCell = rewrite(cell, follow);
      // The names of the file stay where they are, and so do the cells that formulas read by them.
      const isKept = newCell.text === cell.text || isReadThere(cell, own, sheet);
      return isKept ? cell : newCell;
    });
    return sheet === target ? { ...sheet, grid: placeCells(grid, placed) } : { ...sheet, grid };
  });
}
