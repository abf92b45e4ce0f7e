import {
  type CellPosition,
  type CellRange,
  firstOfRange,
  isInRange,
  lastOfRange,
} from "#bridge/shared/office/formula/addresses.ts";
import { changeReferences, isFormula } from "#bridge/shared/office/formula/cell-values.ts";
import { keepBalances } from "#bridge/shared/office/formula/column-formulas.ts";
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
  type Grid,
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

/** The balances of a cash book after one of its entries has got another place in it. */
function balancesAround({ cells, origin, sheet }: TakenCells, at: CellPosition, moved: Grid) {
  const returned = cells.flatMap((line, row) =>
    line.map((cell, col) => ({ row: origin.row + row, col: origin.col + col, cell })),
  );
  const [first, last] = [origin.row, at.row].toSorted((a, b) => a - b) as [number, number];
  return keepBalances(placeCells(sheet.grid, returned), moved, [first, last + cells.length - 1]);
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

  const placed = cells.flatMap((line, row) =>
    line.map((cell, col) => ({
      row: at.row + row,
      col: at.col + col,
      cell: isFormula(cell) ? rewrite(cell, followInCut) : cell,
    })),
  );
  return workbook.map((sheet) => {
    const follow = followFrom(sheet);
    const grid = mapFormulas(sheet.grid, (cell) => {
      const newCell = rewrite(cell, follow);
      // The names of the file stay where they are, and so do the cells that formulas read by them.
      return newCell.text === cell.text ? cell : newCell;
    });
    if (sheet !== target) return { ...sheet, grid };
    const moved = placeCells(grid, placed);
    const isOtherPlace = source === target && emptied?.minCol === at.col && cells[0]!.length > 1;
    const balances = isOtherPlace ? balancesAround(followCopied(taken, workbook), at, moved) : [];
    return { ...sheet, grid: placeCells(moved, balances) };
  });
}
