import type { CellValue, SheetCell as XlsxCell } from "#bridge/shared/office/workbook-tree.ts";
import { parseCellDate } from "../formula/number-formats.ts";
import { type CellStyle, isFormulaText, type SheetCell, uneditedOrigin } from "../formula/sheet.ts";
import { type FormulaValue, isErrorText, valueToText } from "../formula/values.ts";
import { writeCellStyle } from "./styles.ts";

/** A cell's value, or the result that the file stores for its formula. */
export function storedValue({ value, error }: XlsxCell): FormulaValue {
  if (value === undefined || value === null) return error ?? "";
  if (value instanceof Date) return value.toJSON()?.slice(0, 10) ?? "";
  if (typeof value !== "object") return value;
  return value.text ?? value.runs?.map(({ text }) => text).join("") ?? "";
}

export function readCell(record: XlsxCell, styles: CellStyle[]): SheetCell {
  const formula = typeof record.formula === "object" ? record.formula.formula : record.formula;
  const text = formula ? `=${formula}` : valueToText(storedValue(record));
  const style = typeof record.style === "number" ? styles[record.style] : undefined;
  // A text that only looks like a formula is not evaluated.
  const keptValue = !formula && isFormulaText(text) ? text : undefined;
  return { text, style, loaded: { text, style, record, keptValue } };
}

function textToXlsxValue({ text, style }: SheetCell): CellValue {
  if (text === "") return null;
  if (text === "TRUE" || text === "FALSE") return text === "TRUE";
  // Postcodes and account numbers would lose their leading zeros or their last digits.
  if (/^-?(0|[1-9]\d*)(\.\d+)?$/.test(text) && text.replace(/\D/g, "").length <= 15)
    return Number(text);
  return (style?.numberFormat === "date" ? parseCellDate(text) : undefined) ?? text;
}

function formulaResult(value: FormulaValue, { style }: SheetCell): XlsxCell {
  const text = valueToText(value);
  if (isErrorText(text)) return { value: null, error: text };
  // To the engine a plain cell is a text, so =A1 or a lookup gives the number 5 as "5".
  return { value: typeof value === "string" && value ? textToXlsxValue({ text, style }) : value };
}

function writeContent(cell: SheetCell, value: FormulaValue): XlsxCell {
  const origin = uneditedOrigin(cell);
  if (!isFormulaText(cell.text)) return origin?.record ?? { value: textToXlsxValue(cell) };
  if (origin?.record && Object.is(origin.firstValue, value)) return origin.record;
  return { formula: origin?.record?.formula ?? cell.text.slice(1), ...formulaResult(value, cell) };
}

/** Returns nothing for a cell that the file need not hold. */
export function writeCell(cell: SheetCell, value: FormulaValue): XlsxCell | undefined {
  const style = cell.style || cell.loaded ? writeCellStyle(cell) : undefined;
  if (style !== undefined) return { ...writeContent(cell, value), style };
  return cell.text !== "" || uneditedOrigin(cell) ? writeContent(cell, value) : undefined;
}
