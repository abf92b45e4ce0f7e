/** A text as a cell takes it. Null is an empty cell. Dates are days since the end of 1899. */
export interface TypedText {
  value: string | number | boolean | null;
  /** The number format that shows the value as it was typed. */
  format?: string;
}

export const currencyCode = (symbol: string): string => `${symbol}#,##0.00`;
/** Spreadsheet programs show it in the order of their own country. */
export const localDateFormat = "m/d/yyyy";

const figure =
  /^(\()?([-+]?)([$€£¥]?)([-+]?)(\d{1,3}(?:,\d{3})+|\d+(?=[.)]| ?%|$)|(?=\.\d))(\.\d*)?(?: ?(%))?(\))?$/;
/** Amounts have two decimals or none, so that 1.200 € are more than a thousand. */
const amount = /^([-+]?(?:\d{1,3}(?:[.,]\d{3})+|\d+))(?:[.,](\d\d))?\s?([$€£¥])$/;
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

/** How a country writes dates and numbers. */
interface LocalForms {
  isDayFirst?: boolean;
  hasDecimalComma?: boolean;
}

/** Such as "12,5" and "1.234,56". "1,234" is left out: in a file, it is mostly a thousand. */
const commaFigure = /^(\D*)(\d{1,3}(?:\.\d{3})+(?=,)|\d+(?=,(?:\d\d?|\d{4,})(?!\d))),(\d+)(\D*)$/;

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
  const trimmed = text.trim();
  if (text === "") return { value: null };
  if (trimmed === "TRUE" || trimmed === "FALSE") return { value: trimmed === "TRUE" };
  if (!/^[-+($€£¥.\d]|^(?:jan|feb|mar|apr|may|jun|jul|aug|sep|oct|nov|dec)/i.test(trimmed))
    return { value: text };
  return (
    readAmount(trimmed) ??
    readFigure(local.hasDecimalComma ? withDecimalPoint(trimmed) : trimmed) ??
    readTime(trimmed) ??
    readDate(trimmed, local.isDayFirst) ?? { value: text }
  );
}

const withDecimalPoint = (text: string): string =>
  text.replace(
    commaFigure,
    (_, before: string, whole: string, decimals: string, after: string) =>
      `${before}${whole.replaceAll(".", ",")}.${decimals}${after}`,
  );

function readAmount(text: string): TypedText | undefined {
  const [, whole, decimals = "00", symbol = ""] = amount.exec(text) ?? [];
  if (!whole) return undefined;
  const value = Number(`${whole.replaceAll(/[.,]/g, "")}.${decimals}`);
  return { value, format: `#,##0.00 ${symbol}` };
}

function readFigure(text: string): TypedText | undefined {
  if (exponent.test(text)) return { value: Number(text) };
  const match = figure.exec(text);
  if (!match) return undefined;
  const [, open, sign, symbol = "", innerSign, whole = "", fraction = "", percent, close] = match;
  const digits = whole.replaceAll(",", "");
  const isOdd =
    Boolean(open) !== Boolean(close) ||
    [open, sign, innerSign].filter(Boolean).length > 1 ||
    (symbol && percent) ||
    (innerSign && !symbol) ||
    /^0\d/.test(digits) ||
    `${digits}${fraction}`.replace(".", "").length > 15;
  if (isOdd) return undefined;
  const number = Number(`${digits}${fraction}${percent ? "e-2" : ""}`);
  const value = [open, sign, innerSign].some((mark) => mark === "(" || mark === "-")
    ? -number
    : number;
  const decimals = "0".repeat(Math.max(0, fraction.length - 1));
  if (symbol) return { value, format: currencyCode(symbol) };
  if (percent) return { value, format: decimals ? `0.${decimals}%` : "0%" };
  if (whole.includes(",")) return { value, format: decimals ? "#,##0.00" : "#,##0" };
  // Else spreadsheets shorten it, as in 1.23E+12.
  return digits.length > 11 ? { value, format: "0" } : { value };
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
