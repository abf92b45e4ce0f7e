/** A text as a cell takes it. Null is an empty cell. Dates are days since the end of 1899. */
export interface TypedText {
  value: string | number | boolean | null;
  /** The number format that shows the value as it was typed. */
  format?: string;
}

/** In a format code, letters would mean parts of a date. */
const codeOf = (currency: string) => (currency.length > 1 ? `[$${currency}]` : currency);
export function currencyCode(currency: string, { isBehind = false, hasCents = true } = {}): string {
  const amount = hasCents ? "#,##0.00" : "#,##0";
  if (isBehind) return `${amount} ${codeOf(currency)}`;
  return `${codeOf(currency)}${currency.length > 1 ? " " : ""}${amount}`;
}
/** Spreadsheet programs show it in the order of their own country. */
export const localDateFormat = "m/d/yyyy";

const symbol = "([$€£¥]|EUR|USD|GBP|CHF)?";
/** An amount, a percentage or a plain number; with a minus behind it, as some banks write. */
const figure = new RegExp(
  `^(\\()?([-+]?)${symbol}\\s?([-+]?)(\\d[\\d.,'’\\s]*|[.,]\\d+)\\s?(?:(%)|${symbol})(-?)(\\))?$`,
);
const exponent = /^-?\d(?:\.\d+)?e[+-]\d+$/i;
const time = /^(\d{1,4}):([0-5]\d)(?::([0-5]\d))?(?: ?([ap])m)?$/i;
const months = "jan feb mar apr may jun jul aug sep oct nov dec".split(" ");
const monthName =
  "(jan(?:uary)?|feb(?:ruary)?|mar(?:ch)?|apr(?:il)?|may|june?|july?|aug(?:ust)?|sep(?:tember)?|oct(?:ober)?|nov(?:ember)?|dec(?:ember)?)";

type DatePart = "year" | "month" | "day";
const dateForms: [RegExp, DatePart[], format: string][] = [
  [/^(\d{4})-(\d\d?)-(\d\d?)$/, ["year", "month", "day"], "yyyy-mm-dd"],
  [/^(\d{4})\/(\d\d?)\/(\d\d?)$/, ["year", "month", "day"], "yyyy/mm/dd"],
  [/^(\d\d?)\/(\d\d?)\/(\d{4}|\d\d)$/, ["month", "day", "year"], localDateFormat],
  [/^(\d\d?)\.(\d\d?)\.(\d{4})$/, ["day", "month", "year"], "dd.mm.yyyy"],
  [new RegExp(`^(\\d\\d?) ${monthName} (\\d{4})$`, "i"), ["day", "month", "year"], "d mmm yyyy"],
  [new RegExp(`^${monthName} (\\d\\d?), (\\d{4})$`, "i"), ["month", "day", "year"], "mmm d, yyyy"],
];

/** How a country, or a file, writes dates and numbers. */
export interface LocalForms {
  isDayFirst?: boolean;
  decimalSign?: DecimalSign;
}

export type DecimalSign = "." | ",";

export const msPerDay = 86_400_000;
export const serialEpoch = Date.UTC(1899, 11, 30);

/** Undefined for a day that does not exist, and before March 1900, where the count has a gap. */
export function dateSerial(year: number, month: number, day: number): number | undefined {
  const date = new Date(Date.UTC(year, month - 1, day));
  const serial = (date.getTime() - serialEpoch) / msPerDay;
  return date.getUTCMonth() === month - 1 && year < 10_000 && serial > 60 ? serial : undefined;
}

/**
 * Reads what was typed, pasted or written by a model. Amounts, percentages, dates with their year and
 * times become numbers; postcodes, long ids, and what only might be a date, such as "3-4", stay texts.
 */
export function readTypedText(text: string, local: LocalForms = {}): TypedText {
  const trimmed = text.trim().replace(/^−/, "-");
  if (text === "") return { value: null };
  if (trimmed === "TRUE" || trimmed === "FALSE") return { value: trimmed === "TRUE" };
  if (
    !/^[-+($€£¥.,\d]|^(?:EUR|USD|GBP|CHF|jan|feb|mar|apr|may|jun|jul|aug|sep|oct|nov|dec)/i.test(
      trimmed,
    )
  )
    return { value: text };
  return (
    readFigure(trimmed, local.decimalSign) ??
    readTime(trimmed) ??
    readDate(trimmed, local.isDayFirst) ?? { value: text }
  );
}

interface Digits {
  whole: string;
  decimals: string;
  isGrouped: boolean;
}

const isGrouping = (parts: string[]) =>
  /^[1-9]\d{0,2}$/.test(parts[0] ?? "") && parts.slice(1).every((part) => /^\d{3}$/.test(part));

/**
 * Which sign stands before the decimals is mostly clear from the number itself. In doubt the form of the
 * country or file decides, except that an amount has no three decimals.
 */
function readDigits(text: string, decimalSign: DecimalSign, isAmount: boolean): Digits | undefined {
  const joined = text.trim().replaceAll(/[\s'’]/g, " ");
  const spaced = joined.split(/[.,]/)[0]?.split(" ") ?? [];
  if (spaced.length > 1 && !isGrouping(spaced)) return undefined;
  const compact = joined.replaceAll(" ", "");
  const signs = compact.match(/[.,]/g) ?? [];
  const [first, last = decimalSign] = [signs[0], signs.at(-1)];
  const parts = compact.split(/[.,]/);
  const [decimals = "", ...before] = parts.toReversed();
  const whole = before.toReversed();
  if (signs.length === 0) {
    // Blanks alone may also part a phone number.
    if (spaced.length > 1 && decimalSign === ".") return undefined;
    return { whole: compact, decimals: "", isGrouped: spaced.length > 1 };
  }
  const mayGroup = isGrouping(parts) && spaced.length === 1;
  const isGrouped = signs.every((sign) => sign === first) && mayGroup;
  const isNetworkAddress = parts.length === 4 && parts.every((part) => Number(part) < 256);
  if (isNetworkAddress && !isAmount) return undefined;
  if (signs.length > 1) {
    if (isGrouped) return { whole: parts.join(""), decimals: "", isGrouped };
    const isNumber = signs.filter((sign) => sign === last).length === 1 && isGrouping(whole);
    return isNumber ? { whole: whole.join(""), decimals, isGrouped: true } : undefined;
  }
  if (isGrouped && (isAmount || last !== decimalSign))
    return { whole: parts.join(""), decimals: "", isGrouped };
  // A point is a decimal sign everywhere, a comma only where it is the usual one.
  const isDecimal = last === "." || decimalSign === "," || isAmount || spaced.length > 1;
  return isDecimal ? { whole: whole.join(""), decimals, isGrouped: spaced.length > 1 } : undefined;
}

function readFigure(text: string, decimalSign: DecimalSign = "."): TypedText | undefined {
  if (exponent.test(text)) return { value: Number(text) };
  const match = figure.exec(text);
  if (!match) return undefined;
  const [, open, sign, before, innerSign, digits = "", percent, after, endSign, close] = match;
  const isAmount = Boolean(before ?? after);
  const read = readDigits(digits, decimalSign, isAmount);
  const isOdd =
    !read ||
    Boolean(open) !== Boolean(close) ||
    [open, sign, innerSign, endSign].filter(Boolean).length > 1 ||
    (before && (percent ?? after)) ||
    (innerSign && !before) ||
    (endSign && !read.decimals) ||
    /^0\d/.test(read.whole) ||
    (read.whole + read.decimals).length > 15;
  if (isOdd) return undefined;
  const number = Number(`${read.whole || 0}.${read.decimals}${percent ? "e-2" : ""}`);
  const isNegative = [open, sign, innerSign, endSign].some((mark) => mark === "(" || mark === "-");
  const value = isNegative ? -number : number;
  const decimals = "0".repeat(read.decimals.length);
  if (before) return { value, format: currencyCode(before) };
  if (after) return { value, format: currencyCode(after, { isBehind: true }) };
  if (percent) return { value, format: decimals ? `0.${decimals}%` : "0%" };
  if (read.isGrouped) return { value, format: decimals ? "#,##0.00" : "#,##0" };
  // Else spreadsheets shorten it, as in 1.23E+12.
  return read.whole.length > 11 ? { value, format: "0" } : { value };
}

/**
 * The decimal sign that the numbers of a column or file show: 12,50 and 1.234,56 do, 1.234 does not.
 * Undefined when none does.
 */
export function findDecimalSign(texts: Iterable<string>): DecimalSign | undefined {
  const counts = { ".": 0, ",": 0 };
  for (const text of texts) {
    const [, , , , , digits] = figure.exec(text.trim().replace(/^−/, "-")) ?? [];
    const signs = digits?.match(/[.,]/g) ?? [];
    const last = signs.at(-1) as DecimalSign | undefined;
    if (!digits || !last) continue;
    const [decimals = "", whole = ""] = digits.split(/[.,]/).toReversed();
    const isDecimal = decimals.trim().length !== 3 || !/^[1-9]\d{0,2}$/.test(whole);
    if (new Set(signs).size > 1 || (signs.length === 1 && isDecimal)) counts[last]++;
    // Repeated, it parts the thousands, or the parts of a date, which say nothing.
    else if (signs.length > 1 && isGrouping(digits.trim().split(last)))
      counts[last === "." ? "," : "."]++;
  }
  if (counts["."] === counts[","]) return undefined;
  return counts[","] > counts["."] ? "," : ".";
}

function readTime(text: string): TypedText | undefined {
  const [whole, hourText, minutes, seconds, half] = time.exec(text) ?? [];
  const hour = Number(hourText);
  if (!whole || (half && (hour > 12 || hour === 0))) return undefined;
  const hours = half ? (hour % 12) + (half.toLowerCase() === "p" ? 12 : 0) : hour;
  const value = (hours * 3600 + Number(minutes) * 60 + Number(seconds ?? 0)) / 86_400;
  // More than a day is a duration, such as the hours of a week.
  const hourCode = hour > 23 ? "[h]" : hourText?.startsWith("0") ? "hh" : "h";
  return { value, format: `${hourCode}:mm${seconds ? ":ss" : ""}${half ? " AM/PM" : ""}` };
}

function readDate(text: string, isDayFirst = false): TypedText | undefined {
  const [, day = text, timeOfDay] = /^(.+?)[ T](\d\d?:\d\d(?::\d\d)?)$/.exec(text) ?? [];
  for (const [pattern, order, format] of dateForms) {
    const match = pattern.exec(day);
    if (!match) continue;
    const isSwapped = isDayFirst && format === localDateFormat;
    const part = (name: DatePart) => match[1 + order.indexOf(name)] ?? "";
    const year = Number(part("year"));
    const [month, dayOfMonth] = isSwapped
      ? [part("day"), part("month")]
      : [part("month"), part("day")];
    const date = dateSerial(
      part("year").length > 2 ? year : year + (year < 30 ? 2000 : 1900),
      Number(month) || months.indexOf(month.slice(0, 3).toLowerCase()) + 1,
      Number(dayOfMonth),
    );
    const offset = timeOfDay === undefined ? { value: 0 } : readTime(timeOfDay);
    if (date === undefined || typeof offset?.value !== "number" || offset.value >= 1)
      return undefined;
    return { value: date + offset.value, format: timeOfDay ? `${format} h:mm` : format };
  }
  return undefined;
}

/**
 * A formula as files hold it. Where the comma stands before the decimals, people type
 * "=ROUND(A1*1,19;2)"; without a semicolon, a comma is clear only outside of all functions.
 */
export function toFileFormula(typed: string): string {
  const pieces: string[] =
    typed.match(/"[^"]*"?|'[^']*'?|\{[^}]*\}?|[\p{L}\d_.]+\(|\d,(?=\d)|[^]/gu) ?? [];
  const hasSemicolons = pieces.includes(";");
  const calls: boolean[] = [];
  return pieces
    .map((piece) => {
      if (piece.endsWith("(")) calls.push(piece.length > 1);
      if (piece === ")") calls.pop();
      if (/^\d,$/.test(piece) && (hasSemicolons || !calls.includes(true)))
        return piece.replace(",", ".");
      return hasSemicolons && piece === ";" ? "," : piece;
    })
    .join("");
}
