import { getFormatFromId } from "numfmt";
import { columnFromOne } from "../cell-references.ts";
import { msPerDay, serialEpoch } from "../typed-text.ts";
import type { SheetCell as XlsxCell, WorkbookTree, Worksheet } from "../workbook-tree.ts";
import { editTextOf, storedValue } from "./cell-values.ts";
import { withPlainFormula } from "./names.ts";
import { formatKind } from "./number-formats.ts";
import { openWorkbook, type ValueGrid } from "./recalculate.ts";
import { readsClock } from "./references.ts";
import {
  type CellStyle,
  createGrid,
  isTooLarge,
  type PlacedCell,
  placeCells,
  type SheetCell,
  sizeFor,
} from "./sheet.ts";
import { FormulaError, type FormulaValue, isCalculated } from "./values.ts";

export const formulaOf = ({ formula, style }: XlsxCell): string | undefined =>
  (typeof formula === "object" ? formula.formula : formula) ||
  (typeof style === "object" ? style.formula : undefined);

export function readCell(record: XlsxCell, style?: CellStyle): SheetCell {
  const formula = formulaOf(record);
  const text = formula ? `=${formula}` : editTextOf(storedValue(record), style?.numberFormat);
  return { text, style, loaded: { text, style, record } };
}

/** A value as the file stores it. What only other programs can calculate has none. */
export function valueRecord(value: FormulaValue, code?: string): Pick<XlsxCell, "value" | "error"> {
  if (!isCalculated(value)) return { value: null };
  if (value instanceof FormulaError) return { value: null, error: value.message };
  const kind = typeof value === "number" && value > 60 ? formatKind(code) : undefined;
  // The codec counts the days in the way of the file.
  return kind === "date" || kind === "datetime"
    ? { value: new Date(serialEpoch + Math.round(Number(value) * msPerDay)) }
    : { value };
}

/** The code of a number format that a parsed workbook's style table refers to. */
export function numberFormatCode({ numFmts }: WorkbookTree, id: number): string | undefined {
  const custom = numFmts?.find(({ numFmtId }) => numFmtId === id)?.formatCode;
  const code = custom ?? getFormatFromId(id) ?? "General";
  return /^(general)?$/i.test(code) ? undefined : code;
}

/** The code of a cell's number format. */
export function cellFormat(tree: WorkbookTree, { style }: XlsxCell): string | undefined {
  if (typeof style === "object") return style.numFmt ?? undefined;
  return numberFormatCode(tree, tree.cellXfs?.[style ?? 0]?.numFmtId ?? 0);
}

/**
 * Calculates the formulas that have no result yet, and those whose result is from an earlier day, as that of how long
 * a bill is overdue. Not where a sheet is too large for that.
 */
export function withFormulaResults(tree: WorkbookTree): WorkbookTree {
  const isOpen = (record: XlsxCell) => {
    const formula = formulaOf(record);
    return formula && (!hasResult(record) || readsClock(formula));
  };
  if (!tree.worksheets.some(({ rows }) => rows.some(({ cells }) => cells.some(isOpen))))
    return tree;
  const placed = tree.worksheets.map((sheet) => placeRecords(sheet, tree));
  if (placed.some((cells) => isTooLarge(sizeFor(cells)))) return tree;
  const workbook = tree.worksheets.map(({ name, rows }, index) => ({
    id: String(index),
    name,
    grid: placeCells(createGrid(1, 1), placed[index] ?? []),
    hasHiddenRows: rows.some(({ hidden }) => hidden),
  }));
  const { values } = openWorkbook(workbook);
  const worksheets = tree.worksheets.map((sheet, index) =>
    withResults(sheet, tree, values.get(String(index)) ?? []),
  );
  return { ...tree, worksheets };
}

function positionsOf(rows: Worksheet["rows"]) {
  let rowNumber = 0;
  return rows.map((row) => {
    rowNumber = row.rowNumber ?? rowNumber + 1;
    let column = 0;
    return row.cells.map((record) => {
      column = columnFromOne(record.reference ?? "") || column + 1;
      return { record, row: rowNumber - 1, col: column - 1 };
    });
  });
}

const hasResult = ({ value, error }: XlsxCell) => (value ?? null) !== null || Boolean(error);

const placeRecords = ({ name, rows }: Worksheet, { source, names }: WorkbookTree): PlacedCell[] =>
  positionsOf(rows)
    .flat()
    .map(({ record, row, col }) => {
      // Only the formulas of a file are known to be without mistakes.
      const isTyped = !source && formulaOf(record) && !hasResult(record);
      const cell = isTyped ? { text: `=${formulaOf(record)}` } : readCell(record);
      return { row, col, cell: withPlainFormula(cell, names, { sheet: name, row }) };
    })
    .filter(({ cell }) => cell.text !== "");

function withResults(sheet: Worksheet, tree: WorkbookTree, values: ValueGrid): Worksheet {
  const positions = positionsOf(sheet.rows);
  const rows = sheet.rows.map((row, index) => ({
    ...row,
    cells: (positions[index] ?? []).map(({ record, row: at, col }) => {
      if (!formulaOf(record)) return record;
      const value = values[at]?.[col] ?? null;
      if (hasResult(record) && value === storedValue(record)) return record;
      // With a mistake it is a text.
      if (value === `=${formulaOf(record)}`) return { ...record, formula: undefined, value };
      return { ...record, error: undefined, ...valueRecord(value, cellFormat(tree, record)) };
    }),
  }));
  return { ...sheet, rows };
}
