import {
  constantOf,
  editTextOf,
  formatForUser,
  isFormula,
  readTypedCell,
  shownText,
} from "../formula/cell-values.ts";
import {
  decimalsOf,
  formatKind,
  general,
  isDateOrTime,
  isNumberFormat,
  showing,
  textFormat,
  withDecimals,
} from "../formula/number-formats.ts";
import { areOthers, currenciesOf } from "../currency-names.ts";
import { localDateFormat, userForms } from "../local-forms.ts";
import { dateSerial, readDay, type TypedText } from "../typed-text.ts";
import type { CellPosition } from "../formula/addresses.ts";
import { toLocalFormula } from "../formula/typed-formula.ts";
import { parseFormula } from "../formula/parser.ts";
import { malformed } from "../formula/tokenize.ts";
import { formatUnder, resultFormat } from "../formula/result-format.ts";
import {
  cellAt,
  type Grid,
  isFormulaText,
  type SheetCell,
  sheetIndexes,
  type Workbook,
} from "../formula/sheet.ts";

/**
 * What was typed, without what the format adds by itself: among amounts such as "1,320.00 lv.", people type
 * "1,400.00 lv.", which would be a text and missing in a total, and among postcodes "01067".
 */
export function withoutWords(typed: string, code = ""): string {
  if (!isNumberFormat(code) || typeof readTypedCell(typed).value === "number") return typed;
  if (/^0\d+$/.test(typed) && formatForUser(code, Number(typed)) === typed)
    return String(Number(typed));
  const [, before = "", one = "", after = ""] =
    /^(\D*)(\d.*\d|\d)(\D*)$/.exec(formatForUser(code, 1)) ?? [];
  const number = [before, after]
    .map((word) => word.trim().replace(/\.$/, ""))
    .filter(Boolean)
    .reduce((text, word) => text.replace(`${word}.`, "").replace(word, ""), typed)
    .trim();
  // Another format may show thousands.
  const isShownWhole = readTypedCell(one).value === 1;
  return isShownWhole && typeof readTypedCell(number).value === "number" ? number : typed;
}

type FormatOf = (cell: SheetCell) => string | undefined;
const ownFormat: FormatOf = ({ style }) => style?.numberFormat;

/** By the column, for each of its rows. A long list that is pasted asks for each of its cells. */
const formatsAbove = new WeakMap<Grid, Map<number, readonly (string | undefined)[]>>();

/** The last format above a cell. A "?" among dates has none; below a gap, it may be the heading of another list. */
export function formatAbove(grid: Grid, { row, col }: CellPosition, formatOf = ownFormat) {
  const columns = formatsAbove.get(grid) ?? new Map<number, readonly (string | undefined)[]>();
  formatsAbove.set(grid, columns);
  let format: string | undefined;
  let isBelowGap = false;
  const formats =
    columns.get(col) ??
    grid.map((cells) => {
      const above = format;
      const cell = cellAt([cells], { row: 0, col });
      const isFilled = cell.text !== "";
      if (isFilled) format = formatOf(cell) ?? (isBelowGap ? undefined : format);
      isBelowGap = !isFilled;
      return above;
    });
  columns.set(col, formats);
  return formats[Math.min(row, formats.length - 1)];
}

/**
 * The cell with the format of those above it, where only that makes a value of what is typed: "120 kg"
 * would be a text, and missing in a total.
 */
export function withFormatAbove(
  cell: SheetCell,
  typed: string,
  grid: Grid,
  position: CellPosition,
): SheetCell {
  if (cell.style?.numberFormat || typeof readTypedCell(typed).value !== "string") return cell;
  const format = formatAbove(grid, position);
  const read = withoutWords(withYear(typed, format), format);
  if (format === undefined || read === typed) return cell;
  // Below "119 kg", "12.5 kg" would be shown as 13. Behind "(5.00" is a bracket.
  const shown = asRead(read, grid, position);
  const [, decimals = ""] = shown.replace(/\D+$/, "").split(userForms.decimalSign);
  const least = shown === read ? 0 : 2;
  const numberFormat = withDecimals(format, Math.max(least, decimals.length));
  return { ...cell, style: { ...cell.style, numberFormat } };
}

const showsDays = (code: string | undefined) => ["date", "datetime"].includes(formatKind(code));

/**
 * Reads a day that is typed as a format shows it, such as 30/12/2026 where people write the year first. Elsewhere,
 * 3/4/2026 has a meaning of its own, and would be another day than its neighbours say.
 */
function readDayAsShown(typed: string, numberFormat?: string): number | undefined {
  if (!userForms.startsWithYear) return undefined;
  const [, first, , second, year] =
    /^(\d\d?)([-./])(\d\d?)\2(\d{4}|\d\d)$/.exec(typed.trim()) ?? [];
  if (!year) return undefined;
  // A year may have two digits.
  const numbersIn = (text: string) =>
    (text.match(/\d+/g) ?? []).slice(0, 3).map((number) => Number(number) % 100);
  const isShown = (day: number | undefined) =>
    day !== undefined &&
    numbersIn(shownText({ text: typed, style: { numberFormat } }, day)).join() ===
      numbersIn(typed).join();
  const dayOf = (month = "", day = "") =>
    dateSerial(Number(year.padStart(4, "20")), Number(month), Number(day));
  return [dayOf(second, first), dayOf(first, second)].find(isShown);
}

/**
 * Among dates, "15.1." is a day of this year, as spreadsheet programs complete it, and 15-1-27 is 15/1/27.
 * Anywhere else, it may be a file's number.
 */
function withYear(typed: string, code: string | undefined): string {
  if (!showsDays(code) || typeof readTypedCell(typed).value !== "string") return typed;
  const hasShortYear = /^\d\d?([-/])\d\d?\1\d\d$/.test(typed);
  const local = hasShortYear ? typed.replaceAll(/[-/]/g, userForms.dateSign) : typed;
  if (typeof readTypedCell(local).value !== "string") return local;
  const day = readDay(typed, new Date().getFullYear()) ?? readDayAsShown(typed, code);
  return day === undefined ? typed : editTextOf(day, localDateFormat);
}

/** A day in another order than the country's is a text, which totals by the month leave out. */
export function isTextAmongDates(grid: Grid, at: CellPosition): boolean {
  const cell = cellAt(grid, at);
  return (
    /^\d\d?([-./])\d\d?(?:\1(?:\d\d){0,2})?$/.test(cell.text) &&
    typeof constantOf(cell) === "string" &&
    showsDays(cell.style?.numberFormat ?? formatAbove(grid, at, formatIn))
  );
}

/** As `withYear`, in a CSV file, whose cells have no formats. */
export const withYearAbove = (typed: string, grid: Grid, position: CellPosition): string =>
  withYear(typed, localDateFormat) === typed
    ? typed
    : withYear(typed, formatAbove(grid, position, formatIn));

/**
 * As 12,99, who meant thousands by 12,990 sees how it was read. Below others with three decimals, it is one of these.
 * With a point, 4.100 may be an account, and 1.120 a version.
 */
export function asRead(typed: string, grid: Grid, position: CellPosition): string {
  if (!/^[-+]?[1-9]\d{0,2},\d\d0$/.test(typed)) return typed;
  const { value, format } = readTypedCell(typed);
  const isOneOfThese = /\.000/.test(formatAbove(grid, position, formatIn) ?? "");
  return format || isOneOfThese || typeof value !== "number" ? typed : editTextOf(value, format);
}

/** The text of a cell as the user edits, searches and replaces it. */
export const textToEdit = (cell: SheetCell): string =>
  isFormula(cell) && parseFormula(cell) !== malformed ? toLocalFormula(cell.text) : cell.text;

/**
 * Where amounts stand, a date brings its own format: it would be a number in theirs. So does an amount in
 * another currency, and plain amounts are mostly in the user's. A discount of 10% is no £0.10,
 * and a fee of £25 no 2500%.
 */
export function fitsFormat({ format }: TypedText, code: string): boolean {
  const shown = currenciesOf(code);
  const typed = currenciesOf(format);
  return (
    !(isNumberFormat(code) && isDateOrTime(format)) &&
    !(shown.length > 0 && formatKind(format) === "percent") &&
    !(typed.length > 0 && formatKind(code) === "percent") &&
    !areOthers(typed, shown.length > 0 ? shown : [userForms.currencyCode])
  );
}

/** The number 12, typed where a date was before, does not mean 12 January 1900. */
const isTooSmallForDate = ({ value, format }: TypedText, code: string): boolean =>
  typeof value === "number" && value < 10_000 && !isDateOrTime(format) && showsDays(code);

const isLabel = (cell: SheetCell) =>
  /\p{L}|\p{Sc}/u.test(cell.text) && !isFormula(cell) && typeof constantOf(cell) === "string";

/** What stands before a cell in its row, and above it in its column. */
export function labelsOf(grid: Grid, { row, col }: CellPosition, cells = grid[row]): string[] {
  const before = cells?.slice(0, col).findLast(isLabel);
  let above = row - 1;
  while (above >= 0 && !isLabel(cellAt(grid, { row: above, col }))) above--;
  return [before?.text ?? "", cellAt(grid, { row: above, col }).text];
}

/**
 * The cell after a text was typed into it, or a formula as files hold it. Without a number format it gets the
 * one of the text.
 */
export function withTypedText(
  cell: SheetCell,
  text: string,
  grid: Grid,
  workbook: Workbook = [],
  labels: readonly string[] = [],
): SheetCell {
  const code = cell.style?.numberFormat;
  const typed = withYear(text, code);
  if (isFormulaText(typed)) {
    const format = code
      ? formatUnder(labels, code)
      : formatOfFormula(
          typed,
          (sheet, at) => cellAt(sheet === null ? grid : gridOf(workbook, sheet), at),
          labels,
        );
    if (format === code) return { ...cell, text: typed };
    return { ...cell, text: typed, style: { ...cell.style, numberFormat: format } };
  }
  const read = readTypedCell(typed);
  const isKept =
    code &&
    !isClockTooShort(code, typed) &&
    fitsFormat(read, code) &&
    !isTooSmallForDate(read, code);
  if (isKept) {
    const kept = inPercent(withoutWords(typed, code), code);
    const numberFormat = showing(code, readTypedCell(kept).value, constantOf(cell));
    const style = numberFormat === code ? cell.style : { ...cell.style, numberFormat };
    return { ...cell, text: kept, style };
  }
  if (!code && !read.format) return { ...cell, text: typed };
  return { ...cell, text: typed, style: { ...cell.style, numberFormat: read.format } };
}

const gridOf = (workbook: Workbook, name: string): Grid =>
  workbook[sheetIndexes(workbook).get(name.toLowerCase()) ?? -1]?.grid ?? [];

export const formatInSheet = (workbook: Workbook, name: string, position: CellPosition) =>
  formatIn(cellAt(gridOf(workbook, name), position));

/** Once 250 has become 250.75, the total of 1,000 and it would show 1,251 in the format of the first. */
function formatOfFormula(
  formula: string,
  readCell: (sheet: string | null, position: CellPosition) => SheetCell,
  labels: readonly string[],
): string | undefined {
  let readsPlain = false;
  const format = resultFormat(
    formula,
    (sheet, position) => {
      const cell = readCell(sheet, position);
      readsPlain ||= !cell.style?.numberFormat && typeof constantOf(cell) === "number";
      return formatIn(cell);
    },
    labels,
  );
  return readsPlain && format === "#,##0" ? undefined : format;
}

/**
 * A number without a format has the decimals that were typed, also where a program has exported it as a text. Those
 * of a result are not known here.
 */
function formatIn(cell: SheetCell): string | undefined {
  const code = cell.style?.numberFormat;
  if (code && code !== textFormat) return code;
  const text = cell.text.replace(/^'/, "");
  const { value: typedValue, format } = readTypedCell(text);
  const value = isFormula(cell) ? 0.1 : typedValue;
  if (typeof value !== "number") return undefined;
  // In a CSV file, a date has no format.
  if (isDateOrTime(format)) return format;
  const [, typed = ""] = text.split(userForms.decimalSign);
  // As in "$12,990" where a comma stands before decimals, too.
  const isWhole = isFormula(cell) || (format !== undefined && decimalsOf(format) === 0);
  const decimals = isWhole ? 0 : (/^\d{1,6}(?!\d)/.exec(typed)?.[0].length ?? 0);
  // The next figure that is typed there may have more of them.
  if (decimals > 0) return `0.${"0".repeat(decimals)}${"#".repeat(6 - decimals)}`;
  return Number.isInteger(value) ? undefined : general;
}

/** A clock would show 40:00 as 16:00. */
const isClockTooShort = (code: string, typed: string): boolean =>
  formatKind(code) === "time" &&
  !code.includes("[") &&
  readTypedCell(typed).format?.startsWith("[h]") === true;

/** Where percentages are shown, 4 means 4%; only a fraction such as 0.5 means itself. */
export function inPercent(typed: string, code: string | undefined): string {
  const { value, format } = readTypedCell(typed);
  const isWhole = typeof value === "number" && !format && Math.abs(value) >= 1;
  return isWhole && formatKind(code) === "percent" ? `${typed.trim()}%` : typed;
}
