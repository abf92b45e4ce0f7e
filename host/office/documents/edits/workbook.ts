// Single changes of a workbook, as its editor makes them. All else stays as the file has it.
import { parseCellAddress } from "#bridge/shared/office/formula/addresses.ts";
import { shiftCell } from "#bridge/shared/office/formula/cell-values.ts";
import { moveWorkbook } from "#bridge/shared/office/formula/move-workbook.ts";
import { isTotalAt } from "#bridge/shared/office/formula/moves.ts";
import {
  type ComputedWorkbook,
  computeWorkbook,
  openWorkbook,
} from "#bridge/shared/office/formula/recalculate.ts";
import {
  blankCell,
  cellAt,
  isFormulaText,
  type PlacedCell,
  placeCells,
  type SheetCell,
  type SheetModel,
  type Workbook,
} from "#bridge/shared/office/formula/sheet.ts";
import { valueRecord } from "#bridge/shared/office/formula/tree-results.ts";
import { withTypedText } from "#bridge/shared/office/sheets/typed-cell.ts";
import { readSheets, writeSheets } from "#bridge/shared/office/sheets/workbook.ts";
import { findDecimalSign, readTypedText } from "#bridge/shared/office/typed-text.ts";
import type { WorkbookTree } from "#bridge/shared/office/workbook-tree.ts";

type Value = string | number | boolean | null;

export interface WorkbookChange {
  sheet?: string;
  cell?: string;
  value?: Value;
  after_row?: number;
  delete_row?: number;
  cells?: Value[];
}

export function changeWorkbook(tree: WorkbookTree, changes: WorkbookChange[]): WorkbookTree {
  const loaded = readSheets(tree);
  const { workbook, values } = changes.reduce(changeOnce, openWorkbook(loaded));
  return writeSheets(tree, loaded, workbook, values);
}

function changeOnce(computed: ComputedWorkbook, change: WorkbookChange): ComputedWorkbook {
  const { workbook } = computed;
  const sheet = findSheet(workbook, change.sheet);
  const index = workbook.indexOf(sheet);
  const { cell, value, after_row: afterRow, delete_row: deletedRow, cells } = change;
  if (deletedRow !== undefined) {
    const at = rowIn(sheet, deletedRow);
    return moveWorkbook(computed, index, { axis: "row", at, count: -1 }, at);
  }
  if (afterRow !== undefined && cells) return insertRow(computed, index, afterRow, cells);
  const position = parseCellAddress(cell ?? "");
  if (!position || value === undefined)
    throw new Error(
      'A change is { "cell": "C4", "value" }, { "after_row", "cells" } or { "delete_row" }.',
    );
  const written = withValue(cellAt(sheet.grid, position), value, sheet);
  return place(computed, index, [{ ...position, cell: written }]);
}

function findSheet(workbook: Workbook, name: string | undefined): SheetModel {
  const isNamed = (sheet: SheetModel) => sheet.name.toLowerCase() === name?.trim().toLowerCase();
  const found = name === undefined ? workbook[0] : workbook.find(isNamed);
  if (found) return found;
  const names = workbook.map((sheet) => JSON.stringify(sheet.name)).join(", ");
  throw new Error(`There is no sheet ${JSON.stringify(name)}. Those of the file: ${names}.`);
}

function rowIn({ grid }: SheetModel, row: number): number {
  if (Number.isInteger(row) && row >= 1 && row <= grid.length) return row - 1;
  throw new Error(`There is no row ${row}.`);
}

function place({ workbook, values }: ComputedWorkbook, index: number, cells: PlacedCell[]) {
  const edited = workbook.map((sheet, position) =>
    position === index ? { ...sheet, grid: placeCells(sheet.grid, cells) } : sheet,
  );
  return computeWorkbook(edited, { workbook, values });
}

/** A cell that is left out goes on with the formula above it. */
function insertRow(computed: ComputedWorkbook, index: number, row: number, cells: Value[]) {
  const above = row - 1;
  const sheet = computed.workbook[index];
  if (!sheet) return computed;
  const hasNumber = (at: number) =>
    computed.values.get(sheet.id)?.[at]?.some((value) => typeof value === "number");
  // The first row below a header is no header.
  const isFirst = !hasNumber(above) && hasNumber(row);
  const like = isFirst ? row : rowIn(sheet, row);
  const isTotal = cells.some(
    (value) => typeof value === "string" && isFormulaText(value) && isTotalAt(value, "row", row),
  );
  const joins = isFirst || isTotal ? undefined : "before";
  const moved = moveWorkbook(computed, index, { axis: "row", at: row, count: 1, joins }, like);
  const grid = moved.workbook[index]?.grid ?? [];
  const placed = (grid[row] ?? []).flatMap((cell, col): PlacedCell[] => {
    const value = cells[col] ?? null;
    const model = grid[above]?.[col] ?? blankCell;
    if (value === null && isFormulaText(model.text))
      return [{ row, col, cell: { ...shiftCell(model, 1, 0), style: cell.style } }];
    return value === null ? [] : [{ row, col, cell: withValue(cell, value, sheet) }];
  });
  return place(moved, index, placed);
}

/** The value as the file stores it, whatever the number settings of this machine. */
function withValue(cell: SheetCell, value: Value, sheet: SheetModel): SheetCell {
  if (typeof value === "string" && isFormulaText(value))
    return withTypedText(cell, value, sheet.grid);
  const texts = sheet.grid.flatMap((cells) => cells.map(({ text }) => text));
  const typed =
    typeof value === "string"
      ? readTypedText(value, { decimalSign: findDecimalSign([value]) ?? findDecimalSign(texts) })
      : { value };
  const code = cell.style?.numberFormat ?? typed.format;
  const style = code ? { ...cell.style, numberFormat: code } : cell.style;
  const text = String(typed.value ?? "");
  const record = { style: cell.loaded?.record?.style, ...valueRecord(typed.value, code) };
  return { text, style, loaded: { text, style: cell.loaded?.style, record } };
}
