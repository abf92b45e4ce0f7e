/*
 * Turns the worksheets of a parsed workbook into grids for the editor, and edited grids back into
 * worksheets. Reading lays the loaded cells over blank ones, then adds the lists of options;
 * formatted cells beyond the grid are set aside. Each sheet keeps its parsed record, which writing
 * finds again by the sheet's id, shifts by the moves made since, and fills with the current cells,
 * results and validations. A sheet without such a record is written from its grid alone.
 */
import { clamp } from "../../clamp.ts";
import type {
  SheetCell as XlsxCell,
  SheetRow,
  WorkbookNames,
  WorkbookTree,
  Worksheet,
} from "../workbook-tree.ts";
import { withPlainFormula } from "../formula/names.ts";
import { cellAddress, columnIndex } from "../formula/addresses.ts";
import type { ValueGrid, WorkbookValues } from "../formula/recalculate.ts";
import {
  blankCell,
  type CellStyle,
  gridSizeFor,
  placeCells,
  type SheetCell,
  gridWidth,
  type SheetModel,
  sizeFor,
  type Workbook,
} from "../formula/sheet.ts";
import { moveItems } from "../formula/move-workbook.ts";
import { moveSpan, type SheetMove } from "../formula/moves.ts";
import { readCell } from "../formula/tree-results.ts";
import { createColumnCell, writeCell } from "./cells.ts";
import { readCellStyles } from "./styles.ts";
import { applyValidations, followMoves, writeValidations } from "./validations.ts";

export interface LoadedSheet extends SheetModel {
  /**
   * As it was parsed, with the positions of that time. Moves are applied to a copy when the sheet
   * is written.
   */
  record: Worksheet;
  /** Empty but formatted cells beyond the grid. */
  outside: { row: number; col: number; cell: SheetCell }[];
}

function xlsxSheetToGrid(
  record: Worksheet,
  styles: CellStyle[],
  id: string,
  names?: WorkbookNames,
): LoadedSheet {
  // Rows count from 1 in the file and from 0 here. A row without a number becomes -1 and is
  // dropped below.
  const cells = record.rows.flatMap(({ rowNumber = 0, cells: records }) =>
    records.map((cell) => ({
      row: rowNumber - 1,
      col: columnIndex(cell.reference ?? ""),
      cell: withPlainFormula(
        readCell(cell, typeof cell.style === "number" ? styles[cell.style] : undefined),
        names,
        { sheet: record.name, row: rowNumber - 1 },
      ),
    })),
  );
  // Only cells with text count, so formatting in the last row does not make a huge grid. A value
  // too far out is refused here, before rows are created.
  const { rows, cols } = gridSizeFor(sizeFor(cells.filter(({ cell }) => cell.text !== "")));
  // A group without cells is missing from the result, hence the defaults.
  const { inside = [], outside = [] } = Object.groupBy(
    cells.filter(({ row, col }) => row >= 0 && col >= 0),
    ({ row, col }) => (row < rows && col < cols ? "inside" : "outside"),
  );
  // The order matters: loaded cells replace blank ones, and the options are then added to the
  // style of whichever cell is there. Placed earlier, they would be lost under the loaded cells.
  const blank = createBlankGrid(rows, cols, record, styles);
  const grid = applyValidations(placeCells(blank, inside), record.dataValidations);
  // Not translated: the file may hold it.
  const name = record.name || "Sheet";
  const hasHiddenRows = record.rows.some(({ hidden }) => hidden);
  const { merged } = record;
  return { id, name, loadedName: name, grid, names, hasHiddenRows, merged, record, outside };
}

/** What is typed below a list gets the number format of its column, such as Text. */
function createBlankGrid(
  rows: number,
  cols: number,
  { columns = [] }: Worksheet,
  styles: CellStyle[],
) {
  // All rows are this one array, and its blank cells are shared too. An edit has to replace rows
  // and cells, not change them in place.
  const row = Array.from({ length: cols }, () => blankCell);
  // Columns count from 1 and include max: 1 to 2 fills the indexes 0 and 1. What lies beyond the
  // grid is ignored by fill.
  for (const { min, max, style } of columns) {
    const look = style === undefined ? undefined : styles[style];
    if (look?.numberFormat) row.fill(createColumnCell(look, style ?? 0), min - 1, max);
  }
  return Array.from({ length: rows }, () => row);
}

/** In pixels. The file counts in digits of its standard font; ours are wider, and so is our padding. */
export function columnWidthsOf({ record, grid }: LoadedSheet): number[] {
  // Columns without a width stay empty in this array. A width of 9 gives 9 × 7.6 + 8 = 76.4, so 76
  // pixels.
  const widths: number[] = [];
  for (const { min, max, width } of record.columns ?? record.cols ?? [])
    for (let column = min; column <= Math.min(max, gridWidth(grid)); column++)
      if (width) widths[column - 1] = clamp(Math.round(width * 7.6 + 8), 24, 600);
  return widths;
}

export function readSheets(tree: WorkbookTree): LoadedSheet[] {
  const styles = readCellStyles(tree);
  // A workbook without worksheets still opens, with one empty sheet.
  const records = tree.worksheets.length > 0 ? tree.worksheets : [{ name: "Sheet1", rows: [] }];
  // The id comes from the place in the file and stays with the sheet, so saving finds its record
  // even after it was renamed or reordered.
  return records.map((record, index) =>
    xlsxSheetToGrid(record, styles, `sheet-${index}`, tree.names),
  );
}

function gridToXlsxSheet(
  workbook: Workbook,
  sheet: SheetModel,
  values: ValueGrid,
  loaded?: LoadedSheet,
): Worksheet {
  const { name, grid, moves = [] } = sheet;
  // Moved first, so that rows can be looked up below by the numbers they have now.
  const record = loaded && moveRecord(loaded.record, moves);
  const cellsByRow = new Map<number, XlsxCell[]>();
  // Cells are stored at the index of their column. The first one written to a place stays, so the
  // grid has to be added before the cells outside it.
  function add(row: number, col: number, cell: SheetCell) {
    const written = writeCell(cell, values[row]?.[col] ?? null);
    if (!written) return;
    const cells = cellsByRow.get(row + 1) ?? [];
    // The address is made anew, as the cell may have moved since it was loaded.
    cells[col] ??= { ...written, reference: cellAddress({ row, col }) };
    cellsByRow.set(row + 1, cells);
  }
  for (const [row, cells] of grid.entries())
    for (const [col, cell] of cells.entries()) add(row, col, cell);
  // These still have their loaded positions, so the moves are applied here. A cell whose row or
  // column was deleted has no place and is left out.
  for (const { row, col, cell } of loaded?.outside ?? []) {
    const place = [
      moveSpan([row, row], "row", moves)?.[0],
      moveSpan([col, col], "col", moves)?.[0],
    ];
    // Compared with undefined, since 0 is the first row or column.
    if (place[0] !== undefined && place[1] !== undefined) add(place[0], place[1], cell);
  }

  const loadedRows = new Map(record?.rows.map((row) => [row.rowNumber, row]));
  // A row without cells may still have a height or be hidden, so it is kept.
  for (const { rowNumber } of loadedRows.values())
    if (rowNumber && !cellsByRow.has(rowNumber)) cellsByRow.set(rowNumber, []);
  // Rows from outside the grid and those without cells were added last, so the order is restored.
  // Object.values skips the gaps between columns.
  const rows = [...cellsByRow]
    .toSorted(([a], [b]) => a - b)
    .map(([rowNumber, cells]): SheetRow => ({
      ...loadedRows.get(rowNumber),
      rowNumber,
      cells: Object.values(cells),
    }));
  // With the same moves applied, a list that was only shifted has equal addresses in both grids
  // and does not count as edited.
  const loadedGrid = moves.reduce(
    (moved, move) => moveItems(moved, move, () => blankCell),
    loaded?.grid ?? [],
  );
  // The validations are passed as loaded, because lists are matched to them by object identity;
  // followMoves shifts them afterwards.
  const dataValidations = writeValidations(
    grid,
    loadedGrid,
    loaded?.record.dataValidations,
    followMoves(workbook, sheet),
  );
  // The later entries win over the record. If no validations are left, undefined replaces the
  // loaded ones.
  return { ...record, name, rows, dataValidations, ...(moves.length > 0 && { moves }) };
}

/** What a sheet had beside its cells, where it is now. */
function moveRecord(record: Worksheet, moves: readonly SheetMove[]): Worksheet {
  if (moves.length === 0) return record;
  // A deleted row has no new span, and its height and other properties go with it.
  const rows = record.rows.flatMap((row) => {
    const at = (row.rowNumber ?? 0) - 1;
    const moved = moveSpan([at, at], "row", moves);
    return moved ? [{ ...row, rowNumber: moved[0] + 1 }] : [];
  });
  // Spans count from 1 here and from 0 in moveSpan, so both ends are converted there and back.
  const columns = record.columns?.flatMap(({ min, max, ...look }) => {
    const moved = moveSpan([min - 1, max - 1], "col", moves);
    return moved ? [{ min: moved[0] + 1, max: moved[1] + 1, ...look }] : [];
  });
  return { ...record, rows, columns };
}

/** The loaded tree with the editor's sheets. Whatever was not edited goes back as it was read. */
export function writeSheets(
  tree: WorkbookTree,
  loaded: LoadedSheet[],
  workbook: Workbook,
  values: WorkbookValues,
): WorkbookTree {
  // The editor's sheets decide what is written and in which order: a deleted one is simply absent,
  // and a new one finds no loaded sheet.
  const worksheets = workbook.map((sheet) =>
    gridToXlsxSheet(
      workbook,
      sheet,
      values.get(sheet.id) ?? [],
      loaded.find(({ id }) => id === sheet.id),
    ),
  );
  return { ...tree, worksheets };
}
