import type { SheetCell as XlsxCell, WorkbookNames } from "../workbook-tree.ts";
import { cellAddress, type CellPosition, type CellRange } from "./addresses.ts";
import type { SheetMove } from "./moves.ts";

export interface CellStyle {
  bold?: boolean;
  italic?: boolean;
  underline?: boolean;
  strike?: boolean;
  color?: string;
  fill?: string;
  align?: "left" | "center" | "right";
  /** A format code such as "#,##0.00". */
  numberFormat?: string;
  /** The entries of a dropdown list. */
  options?: readonly string[];
}

/** A cell as its file had it. It moves with the cell, so that what was not edited is saved as read. */
export interface LoadedCell {
  text: string;
  style?: CellStyle;
  record?: XlsxCell;
  /** How a text file writes it, where the user writes numbers in another way. */
  written?: string;
}

export interface SheetCell {
  readonly text: string;
  /**
   * A formula with addresses in place of names and tables, or only "=" for one with a mistake. It counts while
   * its text stays.
   */
  readonly plain?: { text: string; formula: string };
  readonly style?: CellStyle;
  readonly loaded?: LoadedCell;
}

/** Rectangular. Never changed in place: snapshots share their unchanged rows. */
export type Grid = readonly (readonly SheetCell[])[];

export interface SheetModel {
  id: string;
  name: string;
  /** Formulas from the file still use this name after a rename; saving rewrites them. */
  loadedName?: string;
  grid: Grid;
  /** What was inserted and deleted since the file was read. */
  moves?: readonly SheetMove[];
  hasHiddenRows?: boolean;
  /** The merged cells of the file, before its moves. */
  merged?: readonly CellRange[];
  /** What formulas could call by a name when the file was read. */
  names?: WorkbookNames;
}

export type Workbook = readonly SheetModel[];
export type PlacedCell = CellPosition & { cell: SheetCell };

export const blankCell: SheetCell = { text: "" };
const minGridSize = { rows: 100, cols: 26 };

export const isFormulaText = (text: string): boolean => text.length > 1 && text[0] === "=";
export const gridWidth = (grid: Grid): number => grid[0]?.length ?? 0;
export const cellAt = (grid: Grid, { row, col }: CellPosition): SheetCell =>
  grid[row]?.[col] ?? blankCell;

/** What is calculated for a cell with a formula. */
export const formulaIn = ({ text, plain }: SheetCell): string =>
  plain?.text === text ? plain.formula : text;

/** The origin of a cell whose text is still the one from the file. */
export const uneditedOrigin = ({ text, loaded }: SheetCell): LoadedCell | undefined =>
  loaded?.text === text ? loaded : undefined;

/** The part of a table that a range covers. */
export const sliceRange = <Item>(rows: readonly (readonly Item[])[], range: CellRange): Item[][] =>
  rows
    .slice(range.minRow, range.maxRow + 1)
    .map((row) => row.slice(range.minCol, range.maxCol + 1));

/** The positions of the sheets by their names in lower case. Of two namesakes the later one counts. */
export function sheetIndexes(workbook: Workbook): Map<string, number> {
  const indexes = new Map<string, number>();
  for (const key of ["loadedName", "name"] as const)
    for (const [index, sheet] of workbook.entries())
      if (sheet[key]) indexes.set(sheet[key].toLowerCase(), index);
  return indexes;
}

const blankRow = (cols: number): SheetCell[] => Array.from({ length: cols }, () => blankCell);

export function createGrid(rows: number, cols: number): Grid {
  const row = blankRow(Math.max(cols, 1));
  return Array.from({ length: Math.max(rows, 1) }, () => row);
}

export function ensureGridSize(grid: Grid, rows: number, cols: number): Grid {
  const missingCols = cols - gridWidth(grid);
  const wide = missingCols > 0 ? grid.map((row) => row.concat(blankRow(missingCols))) : grid;
  if (rows <= grid.length) return wide;
  return wide.concat(createGrid(rows - grid.length, Math.max(cols, gridWidth(grid))));
}

const isFilled = (cell: SheetCell | undefined) => cell !== undefined && cell.text !== "";

/**
 * Below the last filled row is another, and beside the last filled column. Who types a list and looks at his papers
 * would else replace its last entry again and again.
 */
export function padGrid(grid: Grid): Grid {
  const rows = grid.length + (grid.at(-1)?.some(isFilled) ? 1 : 0);
  const cols = gridWidth(grid) + (grid.some((row) => isFilled(row.at(-1))) ? 1 : 0);
  return ensureGridSize(grid, Math.max(rows, minGridSize.rows), Math.max(cols, minGridSize.cols));
}

export function padWorkbook(workbook: Workbook): Workbook {
  const padded = workbook.map((sheet) => {
    const grid = padGrid(sheet.grid);
    return grid === sheet.grid ? sheet : { ...sheet, grid };
  });
  return padded.every((sheet, index) => sheet === workbook[index]) ? workbook : padded;
}

export type GridSize = { rows: number; cols: number };

export const sizeFor = (cells: readonly PlacedCell[]): GridSize => ({
  rows: cells.reduce((most, { row }) => Math.max(most, row + 1), 0),
  cols: cells.reduce((most, { col }) => Math.max(most, col + 1), 0),
});

/** Writes cells, growing the grid as needed. Only the rows that change are copied. */
export function placeCells(grid: Grid, cells: readonly PlacedCell[]): Grid {
  const { rows, cols } = sizeFor(cells);
  const result = [...ensureGridSize(grid, rows, cols)];
  for (const [index, placed] of Map.groupBy(cells, ({ row }) => row)) {
    const row = [...(result[index] ?? [])];
    for (const { col, cell } of placed) row[col] = cell;
    result[index] = row;
  }
  return result;
}

let sheetCount = 0;

export function createSheet(name: string): SheetModel {
  return { id: `sheet-${++sheetCount}-${Date.now().toString(36)}`, name, grid: padGrid([]) };
}

const maxLoadedCells = 5_000_000;

/** Whether a grid would take too much memory. */
export const isTooLarge = ({ rows, cols }: GridSize): boolean => rows * cols > maxLoadedCells;

/** The size of the grid for a file's content. Throws when a window could not hold that grid. */
export function gridSizeFor(used: GridSize): GridSize {
  // With the empty row and column of `padGrid`, which would else make each row another one than was read.
  const size = {
    rows: Math.max(used.rows + 1, minGridSize.rows),
    cols: Math.max(used.cols + 1, minGridSize.cols),
  };
  if (isTooLarge(size))
    throw new Error(
      `This sheet is too large to edit here: it reaches ${cellAddress({ row: used.rows - 1, col: used.cols - 1 })}.`,
    );
  return size;
}
