import type { SheetCell as XlsxCell } from "../workbook-tree.ts";
import { constantOf, isFormula, storedValue } from "../formula/cell-values.ts";
import { type CellStyle, type SheetCell, uneditedOrigin } from "../formula/sheet.ts";
import { valueRecord } from "../formula/tree-results.ts";
import type { FormulaValue } from "../formula/values.ts";
import { writeCellStyle } from "./styles.ts";

function writeContent(cell: SheetCell, value: FormulaValue): XlsxCell {
  const record = uneditedOrigin(cell)?.record;
  const code = cell.style?.numberFormat;
  if (!isFormula(cell)) return record ?? valueRecord(constantOf(cell), code);
  if (record && storedValue(record) === value) return record;
  // A formula with a mistake would make the file unreadable.
  if (value === cell.text) return { value };
  const formula = record?.formula ?? cell.text.slice(1);
  const array = record?.arrayRange && { arrayRange: record.arrayRange };
  return { formula, ...array, ...valueRecord(value, code) };
}

/** Empty cells that only look like their column, until they change. */
const columnCells = new WeakSet<SheetCell>();

export function createColumnCell(style: CellStyle, index: number): SheetCell {
  const cell = { text: "", style, loaded: { text: "", style, record: { style: index } } };
  columnCells.add(cell);
  return cell;
}

/** Returns nothing for a cell that the file need not hold. */
export function writeCell(cell: SheetCell, value: FormulaValue): XlsxCell | undefined {
  if (columnCells.has(cell)) return undefined;
  const style = cell.style || cell.loaded ? writeCellStyle(cell) : undefined;
  if (style !== undefined) return { ...writeContent(cell, value), style };
  return cell.text !== "" || uneditedOrigin(cell) ? writeContent(cell, value) : undefined;
}
