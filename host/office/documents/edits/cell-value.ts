import { signsOf } from "#bridge/shared/office/currency-names.ts";
import {
  constantOf,
  editTextOf,
  isFormula,
  shownText,
} from "#bridge/shared/office/formula/cell-values.ts";
import {
  isNumberFormat,
  showing,
  textFormat,
} from "#bridge/shared/office/formula/number-formats.ts";
import type { SheetCell, SheetModel } from "#bridge/shared/office/formula/sheet.ts";
import { fitsFormat, inPercent, withoutWords } from "#bridge/shared/office/sheets/typed-cell.ts";
import { valueRecord } from "#bridge/shared/office/formula/tree-results.ts";
import { withLocalDates } from "#bridge/shared/office/local-forms.ts";
import { formsOfNumber, readTypedColumns } from "#bridge/shared/office/typed-columns.ts";
import type { TypedText } from "#bridge/shared/office/typed-text.ts";
import "../user-country.ts";

export type Value = string | number | boolean | null;

/**
 * The cell with a value that a model or a table of data gives. It is never a formula. Where `isCounted`, "1200.50" is a
 * number in any country.
 */
export function withValue(
  cell: SheetCell,
  given: Value,
  { grid }: SheetModel,
  column: number,
  isCounted = false,
): SheetCell {
  const value = typeof given === "string" ? withoutLook(given, cell) : given;
  const typed: TypedText =
    typeof value === "string" ? readText(value, cell, grid, column, isCounted) : { value };
  const own = cell.style?.numberFormat;
  const isKept = own !== undefined && fitsFormat(typed, own);
  const code = isKept ? showing(own, typed.value, constantOf(cell)) : withLocalDates(typed.format);
  const style = code ? { ...cell.style, numberFormat: code } : cell.style;
  const text = editTextOf(typed.value, code);
  const record = { style: cell.loaded?.record?.style, ...valueRecord(typed.value, code) };
  return { text, style, loaded: { text, style: cell.loaded?.style, record } };
}

/** A model that copies a row also writes what it has read beside the values, as in "0.2 (20%)", "5 €" and "~~5~~". */
function withoutLook(text: string, { style }: SheetCell): string | number {
  const plain = text.replace(/ \(hidden\)$/, "").replace(/^~~([^~]*)~~$/, "$1");
  const [, number, shown] = /^(-?\d+(?:\.\d+)?) \((.+)\)$/.exec(plain) ?? [];
  const isLook = shown && shownText({ text: "", style }, Number(number)) === shown;
  if (isLook) return Number(number);
  const [sign = ""] = signsOf(style?.numberFormat);
  const figure = plain.replace(sign, "").trim();
  return /^[-+]?\d+(?:\.\d+)?$/.test(figure) ? figure : plain;
}

const isDigits = (text: string) => /^\d+$/.test(text);
const shapeOf = (text: string) => text.replaceAll(/\d/g, "0");
const hasShapeOf = (text: string) => (other: string) => shapeOf(other) === shapeOf(text);

function readText(
  text: string,
  { style }: SheetCell,
  grid: SheetModel["grid"],
  column: number,
  isCounted: boolean,
): TypedText {
  const code = style?.numberFormat;
  const typed = inPercent(withoutWords(text.trim(), code), code);
  // The first is mostly a heading.
  const [, ...others] = grid.flatMap((cells) => {
    const cell = cells[column];
    return cell && cell.text !== "" && !isFormula(cell) ? [constantOf(cell)] : [];
  });
  const hasNumbers =
    isNumberFormat(code ?? "") || others.some((value) => typeof value === "number");
  const texts = others.filter((value) => typeof value === "string");
  const forms = hasNumbers || isCounted ? formsOfNumber(typed) : undefined;
  const [[read] = []] = readTypedColumns([[typed]], forms);
  const isText =
    code === textFormat ||
    // Among customer numbers that are texts, a number would not be found, and 181.200 would lose its end. But a form
    // has one of them above its pieces, which a total would leave out.
    (!hasNumbers &&
      (isDigits(typed)
        ? texts.filter(isDigits).length > texts.length / 2
        : texts.some(hasShapeOf(typed))));
  return isText || typeof read?.value === "string" ? { value: text } : (read ?? { value: null });
}
