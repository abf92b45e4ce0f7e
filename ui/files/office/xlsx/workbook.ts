/*
 * Turns a parsed workbook into the grids that the editor works on, and back. Reading ends with a
 * calculation over all sheets that notes the first value of each loaded cell. Writing calculates
 * again, and writeCell compares against those notes to hand back the loaded record where nothing
 * changed. Each loaded sheet also keeps its raw record, into which the edited parts are merged.
 */
import type {
  SheetCell as XlsxCell,
  SheetRow,
  WorkbookTree,
  Worksheet,
} from "#bridge/shared/office/workbook-tree.ts";
import { cellAddress, columnIndex } from "../formula/addresses.ts";
import { formulaFunctions } from "../formula/functions.ts";
import { recalculateWorkbook, type ValueGrid } from "../formula/recalculate.ts";
import {
  type CellStyle,
  createGrid,
  gridSizeFor,
  isFormulaText,
  placeCells,
  type SheetCell,
  type SheetModel,
  type Workbook,
} from "../formula/sheet.ts";
import { readCell, storedValue, writeCell } from "./cells.ts";
import { readCellStyles } from "./styles.ts";
import { applyValidations, writeValidations } from "./validations.ts";

export interface LoadedSheet extends SheetModel {
  record: Worksheet;
  /** Empty but formatted cells beyond the grid. */
  outside: { row: number; col: number; cell: SheetCell }[];
}

function xlsxSheetToGrid(record: Worksheet, styles: CellStyle[], id: string): LoadedSheet {
  // Rows in the file count from 1 and in the grid from 0. A row without a number becomes -1 and is
  // dropped below.
  const cells = record.rows.flatMap(({ rowNumber = 0, cells: records }) =>
    records.map((cell) => ({
      row: rowNumber - 1,
      col: columnIndex(cell.reference ?? ""),
      cell: readCell(cell, styles),
    })),
  );
  // Only cells with text set the size. If the last text is in C5 and Z900 is merely formatted, 5
  // rows and 3 columns are asked for, and Z900 goes to outside if the grid does not reach it.
  const filled = cells.filter(({ cell }) => cell.text !== "");
  const { rows, cols } = gridSizeFor(
    filled.reduce((most, { row }) => Math.max(most, row + 1), 0),
    filled.reduce((most, { col }) => Math.max(most, col + 1), 0),
  );
  // Object.groupBy leaves out a group that has no members, hence the defaults.
  const { inside = [], outside = [] } = Object.groupBy(
    cells.filter(({ row, col }) => row >= 0 && col >= 0),
    ({ row, col }) => (row < rows && col < cols ? "inside" : "outside"),
  );
  const grid = applyValidations(placeCells(createGrid(rows, cols), inside), record.dataValidations);
  const name = record.name || "Sheet";
  return { id, name, loadedName: name, grid, record, outside };
}

/** Inside IFERROR or an IF not taken, an unknown function raises no error that would give it away. */
const callsUnknownFunction = (formula: string) =>
  [...formula.matchAll(/"[^"]*"|'[^']*'|(?<![\w.])([a-z_][\w.]*)\s*\(/gi)].some(
    ([, name]) => name && !formulaFunctions[name.toUpperCase()],
  );

/**
 * Changes the loaded cell in place. If the file holds neither a value nor an error, the keptValue
 * from readCell stays as it was.
 */
function keepStoredValue({ loaded }: SheetCell) {
  const isStored = (loaded?.record?.value ?? loaded?.record?.error) !== undefined;
  if (loaded?.record && isStored) loaded.keptValue = storedValue(loaded.record);
  return loaded?.keptValue;
}

/** Notes what each formula gives now. One that the engine cannot evaluate keeps the file's result. */
function recordFirstValues(sheets: Workbook): void {
  // Has to come before the calculation, which would otherwise run without these kept results.
  for (const { grid } of sheets)
    for (const cells of grid)
      for (const cell of cells)
        if (isFormulaText(cell.text) && callsUnknownFunction(cell.text)) keepStoredValue(cell);
  // A formula for which the file stores an error gets nothing from this callback, so that old
  // error is not kept here.
  const values = recalculateWorkbook(sheets, (cell) =>
    cell.loaded?.record?.error ? undefined : keepStoredValue(cell),
  );
  for (const { id, grid } of sheets)
    for (const [row, cells] of grid.entries())
      for (const [col, { loaded }] of cells.entries())
        if (loaded) loaded.firstValue = values.get(id)?.[row]?.[col];
}

export function readSheets(tree: WorkbookTree): LoadedSheet[] {
  const styles = readCellStyles(tree);
  const records = tree.worksheets.length > 0 ? tree.worksheets : [{ name: "Sheet1", rows: [] }];
  const sheets = records.map((record, index) => xlsxSheetToGrid(record, styles, `sheet-${index}`));
  // Needs all sheets at once, since a formula may refer to another sheet.
  recordFirstValues(sheets);
  return sheets;
}

function gridToXlsxSheet(
  { name, grid }: SheetModel,
  values: ValueGrid,
  loaded?: LoadedSheet,
): Worksheet {
  // Keyed by the row number of the file, from 1. Each list is indexed by column and may have gaps.
  const cellsByRow = new Map<number, XlsxCell[]>();
  function add(row: number, col: number, cell: SheetCell) {
    const record = writeCell(cell, values[row]?.[col] ?? "");
    if (!record) return;
    const cells = cellsByRow.get(row + 1) ?? [];
    // The first cell at a place wins. Grid cells are added before the outside ones, so once the
    // grid has grown over such a place, its own cell counts if it has anything to write.
    cells[col] ??= { ...record, reference: cellAddress({ row, col }) };
    cellsByRow.set(row + 1, cells);
  }
  for (const [row, cells] of grid.entries())
    for (const [col, cell] of cells.entries()) add(row, col, cell);
  for (const { row, col, cell } of loaded?.outside ?? []) add(row, col, cell);

  const loadedRows = new Map(loaded?.record.rows.map((row) => [row.rowNumber, row]));
  // Rows that were loaded but have no cells to write are kept for their other properties.
  for (const { rowNumber } of loadedRows.values())
    if (rowNumber && !cellsByRow.has(rowNumber)) cellsByRow.set(rowNumber, []);
  // Outside cells and empty rows were added last, so the rows need sorting. Object.values skips
  // the gaps between columns and keeps their order: cells in A and C give a list of two.
  const rows = [...cellsByRow]
    .toSorted(([a], [b]) => a - b)
    .map(([rowNumber, cells]): SheetRow => ({
      ...loadedRows.get(rowNumber),
      rowNumber,
      cells: Object.values(cells),
    }));
  const dataValidations = writeValidations(
    grid,
    loaded?.grid ?? [],
    loaded?.record.dataValidations,
  );
  return { ...loaded?.record, name, rows, dataValidations };
}

/** The loaded tree with the editor's sheets. Whatever was not edited goes back as it was read. */
export function writeSheets(
  tree: WorkbookTree,
  loaded: LoadedSheet[],
  workbook: Workbook,
): WorkbookTree {
  // The result is looked up by sheet id, as is the loaded sheet. A sheet added in the editor finds
  // no loaded one and is written from its grid alone, and a removed one is simply not in the
  // workbook.
  const values = recalculateWorkbook(workbook);
  const worksheets = workbook.map((sheet) =>
    gridToXlsxSheet(
      sheet,
      values.get(sheet.id) ?? [],
      loaded.find(({ id }) => id === sheet.id),
    ),
  );
  return { ...tree, worksheets };
}
