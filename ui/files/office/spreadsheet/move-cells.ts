import {
  type CellPosition,
  firstOfRange,
  isInRange,
  lastOfRange,
  rangeBetween,
} from "#bridge/shared/office/formula/addresses.ts";
import { changeReferences, isFormula } from "#bridge/shared/office/formula/cell-values.ts";
import { mapFormulas } from "#bridge/shared/office/formula/move-workbook.ts";
import {
  rangeOf,
  type Reference,
  rewriteReferences,
  sheetOfPrefix,
  sheetPrefix,
} from "#bridge/shared/office/formula/references.ts";
import {
  type Grid,
  placeCells,
  type SheetCell,
  sheetIndexes,
  type SheetModel,
  type Workbook,
} from "#bridge/shared/office/formula/sheet.ts";

interface CutCells {
  cells: Grid;
  origin: CellPosition;
  sheet: SheetModel;
}

/**
 * Puts cut cells in their new place. Unlike copied ones, they go on to read the same cells, and other formulas
 * to read them: a total that makes room for a row still adds what it did.
 */
export function moveCells(
  workbook: Workbook,
  { cells, origin, sheet: source }: CutCells,
  target: SheetModel,
  at: CellPosition,
): Workbook {
  const indexes = sheetIndexes(workbook);
  const [rows, cols] = [at.row - origin.row, at.col - origin.col];
  const end = { row: origin.row + cells.length - 1, col: origin.col + (cells[0]?.length ?? 1) - 1 };
  const cut = rangeBetween(origin, end);
  const moveCorner = ({ row, col }: Reference["from"]): Reference["from"] => ({
    ...(row && { row: { ...row, at: row.at + rows } }),
    ...(col && { col: { ...col, at: col.at + cols } }),
  });

  /** For a formula that was written in the sheet `from`, and is in `to` now. */
  const follow = (from: SheetModel, to: SheetModel) => (reference: Reference) => {
    const name = sheetOfPrefix(reference.prefix);
    const read = name === null ? from : workbook[indexes.get(name.toLowerCase()) ?? -1];
    const range = rangeOf(reference);
    const isCut =
      read === source &&
      [firstOfRange(range), lastOfRange(range)].every((one) => isInRange(cut, one));
    const now = isCut ? target : read;
    const isSame = now === read && (name !== null || from === to);
    const prefix = isSame || !now ? reference.prefix : now === to ? "" : sheetPrefix(now.name);
    if (!isCut) return prefix === reference.prefix ? reference : { ...reference, prefix };
    const [first, last] = [reference.from, reference.to].map(
      (corner) => corner && moveCorner(corner),
    );
    return { prefix, from: first!, ...(last && { to: last }) };
  };
  const rewrite = (cell: SheetCell, from: SheetModel, to: SheetModel) =>
    changeReferences(cell, (formula) => rewriteReferences(formula, follow(from, to)));

  const placed = cells.flatMap((line, row) =>
    line.map((cell, col) => ({
      row: at.row + row,
      col: at.col + col,
      cell: isFormula(cell) ? rewrite(cell, source, target) : cell,
    })),
  );
  return workbook.map((sheet) => {
    const grid = mapFormulas(sheet.grid, (cell) => {
      const newCell = rewrite(cell, sheet, sheet);
      // The names of the file stay where they are, and so do the cells that formulas read by them.
      return newCell.text === cell.text ? cell : newCell;
    });
    return { ...sheet, grid: sheet === target ? placeCells(grid, placed) : grid };
  });
}
