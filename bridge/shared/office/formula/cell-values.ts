// What a cell holds, and what it shows.
import type { SheetCell as XlsxCell } from "../workbook-tree.ts";
import { msPerDay, readTypedText, serialEpoch, type TypedText } from "../typed-text.ts";
import { localDateFormat, userForms } from "../local-forms.ts";
import {
  formatKind,
  formatWithCode,
  general,
  hasBuddhistYear,
  textFormat,
} from "./number-formats.ts";
import { shiftFormulaReferences } from "./references.ts";
import { formulaIn, isFormulaText, type SheetCell, uneditedOrigin } from "./sheet.ts";
import {
  errorNamed,
  FormulaError,
  formulaErrors,
  type FormulaValue,
  valueToLocalText,
} from "./values.ts";

const dateKinds = new Set(["date", "datetime"]);

/** In a date, "/" stands for the sign of the country, as in "yyyy/ mmmm d/" in Hungary. */
function asShownHere(code: string): string {
  if (code.startsWith(localDateFormat)) return code.replace(localDateFormat, userForms.dateFormat);
  if (!code.includes("/") || !dateKinds.has(formatKind(code))) return code;
  return code.replaceAll(/"[^"]*"|\\.|\[[^\]]*\]|\//g, (part) =>
    part === "/" ? userForms.dateSign : part,
  );
}

/** Before a text that would be something else, as in '0049 and '=x. */
export const textMark = "'";

/**
 * What spreadsheet programs take for a formula, unlike the phone number "+27 (0)82 555 0101" and the entry "- egg(s)"
 * of a list. "+cmd|'/C calc'!A0" starts a program.
 */
export const isLikeFormula = (text: string): boolean =>
  /^(?:=|[+@-].*\p{L}(?:\((?!\p{L}*\))|\|'))/su.test(text);

/** The one reading of what a user types, for the screen, the calculation and the file. */
export function readTypedCell(text: string): TypedText {
  const marked = text.startsWith(textMark) ? text.slice(1) : "";
  const isMarked =
    isLikeFormula(marked) ||
    (marked !== "" && !/\p{L}/u.test(marked)) ||
    typeof (readTypedText(marked).value ?? "") !== "string";
  return isMarked ? { value: marked } : readTypedText(text);
}

/** A text from a file that begins with "=" is no formula. */
export function isFormula(cell: SheetCell): boolean {
  const record = uneditedOrigin(cell)?.record;
  return isFormulaText(cell.text) && (!record || record.formula !== undefined);
}

/** A cell's value, or the result that the file stores for its formula. */
export function storedValue({ value, error }: XlsxCell): FormulaValue {
  if (error) return errorNamed(error) ?? formulaErrors.value;
  if (value instanceof Date) return (value.getTime() - serialEpoch) / msPerDay;
  if (typeof value !== "object") return value ?? null;
  return value && (value.text ?? value.runs?.map(({ text }) => text).join("") ?? "");
}

/** The value of a cell without a formula. */
export function constantOf(cell: SheetCell): FormulaValue {
  const record = uneditedOrigin(cell)?.record;
  if (record) return storedValue(record);
  if (cell.text === "") return null;
  return cell.style?.numberFormat === textFormat ? cell.text : readTypedCell(cell.text).value;
}

export const hasFigure = (cell: SheetCell): boolean =>
  isFormula(cell) || typeof constantOf(cell) === "number";

/** The text to edit, which reads as the same value again. */
export function editTextOf(value: FormulaValue, code: string | undefined): string {
  if (typeof value === "string" && value !== "" && code !== textFormat)
    return !isFormulaText(value) && readTypedCell(value).value === value ? value : textMark + value;
  if (typeof value !== "number") return valueToLocalText(value);
  const kind = formatKind(code);
  if (kind === "percent") return `${valueToLocalText(value * 100)}%`;
  // Hours of five digits are not read as a time.
  if (kind === "time" && value >= 0 && value < 416) return formatWithCode("[h]:mm:ss", value);
  if (!dateKinds.has(kind) || value < 61) return valueToLocalText(value);
  const time = Math.round(value * 86_400) % 60 ? " hh:mm:ss" : " hh:mm";
  const hasTime = value % 1 !== 0 || kind === "datetime";
  const write = (format: string) => formatWithCode(hasTime ? format + time : format, value);
  const { dateFormat, buddhistFormat } = userForms;
  if (!buddhistFormat) return write(dateFormat);
  // In years that would be read in the other calendar, only the last is clear.
  const day = Math.floor(value);
  const formats = [hasBuddhistYear(code ?? "") ? buddhistFormat : dateFormat, dateFormat];
  const clear = formats.find((each) => readTypedText(formatWithCode(each, day)).value === day);
  return write(clear ?? "yyyy-mm-dd");
}

/** As `formatWithCode`, with the signs and the names of months of the user's country. */
export const formatForUser = (code: string, value: number | string): string =>
  formatWithCode(code, value, userForms);

/** The value in its number format. A number that was typed without one is shown as it was typed. */
export function shownText(cell: SheetCell, value: FormulaValue): string {
  const code = cell.style?.numberFormat;
  if (typeof value === "string" && !code) return value;
  // The noise of binary fractions, as in -146.149999999994, is no result.
  if (!code && typeof value === "number" && !Number.isInteger(value) && isFormula(cell))
    return formatForUser(general, value);
  if (!code || typeof value === "boolean" || value instanceof FormulaError || value === null)
    return isFormula(cell) || value instanceof FormulaError ? valueToLocalText(value) : cell.text;
  try {
    const shown = (number: typeof value) => formatForUser(asShownHere(code), number).trim();
    const text = shown(value);
    // Without a minus, "#,##0;[Red]#,##0" tells a loss from a profit by its colour alone.
    const hasLostSign =
      typeof value === "number" &&
      value < 0 &&
      colour.test(code) &&
      text === shown(-value) &&
      text !== shown(0);
    return hasLostSign ? `-${text}` : text;
  } catch {
    return valueToLocalText(value);
  }
}

const colour = /\[(?:red|blue|green|magenta|cyan|yellow|black|white|color *\d+)\]/i;

/** Changes the references of a cell's formula. It still counts as the file's own. */
export function changeReferences(cell: SheetCell, change: (formula: string) => string): SheetCell {
  const [text, formula] = [change(cell.text), change(formulaIn(cell))];
  if (text === cell.text && formula === formulaIn(cell)) return cell;
  const changed = { ...cell, text, ...(formula !== text && { plain: { text, formula } }) };
  const origin = uneditedOrigin(cell);
  if (!origin?.record) return changed;
  const record = { ...origin.record, formula: text.slice(1) };
  return { ...changed, loaded: { ...origin, text, record } };
}

/** A cell as it reads after copying it by so many rows and columns, or with all that it reads. */
export const shiftCell = (
  cell: SheetCell,
  rows: number,
  cols: number,
  haveMoved?: boolean,
): SheetCell =>
  isFormula(cell)
    ? changeReferences(cell, (formula) => shiftFormulaReferences(formula, rows, cols, haveMoved))
    : cell;
