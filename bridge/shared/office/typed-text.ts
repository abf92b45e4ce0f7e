import { getFormatFromId, parseDate, parseNumber } from "numfmt";
import { anyCase } from "../any-case.ts";
import { escapeRegExp } from "../escaping.ts";
import { withLatinDigits } from "../latin-digits.ts";
import { plainSign } from "./currencies.ts";
import { type CountryForms, localDateFormat, userForms } from "./local-forms.ts";

/** A text as a cell takes it. Null is an empty cell. Dates are days since the end of 1899. */
export interface TypedText {
  value: string | number | boolean | null;
  /** The number format that shows the value as it was typed. */
  format?: string;
}

export const msPerDay = 86_400_000;
export const serialEpoch = Date.UTC(1899, 11, 30);

/** Undefined for a day that does not exist, and before March 1900, where the count has a gap. */
export function dateSerial(year: number, month: number, day: number): number | undefined {
  const date = new Date(Date.UTC(year, month - 1, day));
  const serial = (date.getTime() - serialEpoch) / msPerDay;
  return date.getUTCMonth() === month - 1 && year < 10_000 && serial > 60 ? serial : undefined;
}

const longestValue = 40;
/** As input methods write numbers in Chinese, Japanese and Korean. But （１） and １． count points. */
const wideSigns = /[０-９，％＋－／￥￦]|．(?=[\d０-９])/g;
/** Around amounts in Hebrew, Arabic and Persian, where nobody sees them. */
const directions = /[\u061C\u200E\u200F]/g;

/** A comma of these parts thousands, also where the user's country has it before decimals. */
export const toNarrow = (text: string, { groupSign, decimalSign } = userForms): string =>
  text.replaceAll(wideSigns, (sign) =>
    sign === "，" ? groupSign : sign === "．" ? decimalSign : sign.normalize("NFKC"),
  );

/** An amount or a date in the digits of another script, as in ๑๒๓, would be missing in a total. */
export const withLatinSigns = (text: string, { decimalSign, groupSign } = userForms): string =>
  withLatinDigits(text)
    .replaceAll("٫", decimalSign)
    .replaceAll("٬", groupSign)
    .replaceAll("٪", "%");

/**
 * Reads what was typed or pasted, as spreadsheet programs in that country do. What only might be a value,
 * such as "3-4", "1 March" and a phone number, stays a text.
 */
export function readTypedText(text: string, forms: CountryForms = userForms): TypedText {
  if (text === "") return { value: null };
  if (text === "TRUE" || text === "FALSE") return { value: text === "TRUE" };
  if (/^[1-9]\d{0,10}$/.test(text)) return { value: Number(text) };
  if (text.length > longestValue) return { value: text };
  const typed = toNarrow(text.replaceAll(directions, "").trim(), forms);
  if (!/\d/.test(typed)) return { value: text };
  return (
    readTime(typed, forms) ?? readDate(typed, forms) ?? readNumber(typed, forms) ?? { value: text }
  );
}

function readTime(text: string, { locale }: CountryForms): TypedText | undefined {
  const [whole, hourText, minutes, seconds, half] =
    /^(\d{1,4}):([0-5]\d)(?::([0-5]\d))?(?: ?([ap])m)?$/i.exec(text) ?? [];
  const hour = Number(hourText);
  if (!whole || (half && (hour > 12 || hour === 0 || !locale.startsWith("en")))) return undefined;
  const hours = half ? (hour % 12) + (half.toLowerCase() === "p" ? 12 : 0) : hour;
  const value = (hours * 3600 + Number(minutes) * 60 + Number(seconds ?? 0)) / 86_400;
  // More than a day is a duration, such as the hours of a week.
  const hourCode = hour > 23 ? "[h]" : hourText?.startsWith("0") ? "hh" : "h";
  return { value, format: `${hourCode}:mm${seconds ? ":ss" : ""}${half ? " AM/PM" : ""}` };
}

/** At the end of a date. No date of today's business is in these years of the common era. */
const buddhistYear = /(?<!\d)2[4-6]\d\d$/;

/** Stand for the day and the year of any date. */
const placeholders: Partial<Record<string, string>> = { day: "<d>", year: "<y>" };
const withoutSigns = (text: string) => anyCase(text).replaceAll(/[\s.,]/g, "");

const writtenDates = new Map<string, ReadonlyMap<string, number>>();

/** By each way in which the country writes a date in words, the number of its month. */
function writtenDatesOf(locale: string): ReadonlyMap<string, number> {
  const known = writtenDates.get(locale);
  if (known) return known;
  const months = new Map<string, number>();
  for (const name of ["long", "short"] as const) {
    const parts = { day: "numeric", month: name, year: "numeric" } as const;
    const plain = { calendar: "gregory", numberingSystem: "latn", timeZone: "UTC" };
    const date = new Intl.DateTimeFormat(locale, { ...parts, ...plain });
    for (let month = 1; month <= 12; month++) {
      const written = date.formatToParts(Date.UTC(2026, month - 1));
      // People leave out the words between them, as in "5 novembro 2026".
      for (const kept of [written, written.filter(({ type }) => type !== "literal")]) {
        const text = kept.map(({ type, value }) => placeholders[type] ?? value).join("");
        months.set(withoutSigns(text), month);
      }
    }
  }
  writtenDates.set(locale, months);
  return months;
}

/** Such as "5. listopadu 2026" and "2026年11月5日". */
function readWrittenDate(text: string, locale: string): number | undefined {
  // Long columns of other texts are read as well, in the forms of several countries.
  const [year] = /^\d.*\p{L}/u.test(text) ? (/(?<!\d)\d{4}(?!\d)/.exec(text) ?? []) : [];
  if (!year) return undefined;
  const rest = withoutSigns(text.replace(year, "<y>").replaceAll(/(?<!\d)0(?=\d)/g, ""));
  const months = writtenDatesOf(locale);
  // Where the month is a number as well, either may be the day.
  for (const { 0: day, index } of rest.matchAll(/\d+/g)) {
    const month = months.get(`${rest.slice(0, index)}<d>${rest.slice(index + day.length)}`);
    if (month) return dateSerial(Number(year), month, Number(day));
  }
  return undefined;
}

/** With day, month and year, in the order and with the signs of the country. */
function readDate(text: string, forms: CountryForms): TypedText | undefined {
  const [written = "", ...times] = text.replaceAll(/\s/g, " ").split(/[ T](?=\d\d?:)/);
  const hasEnd = forms.dateEnd !== "" && written.endsWith(forms.dateEnd);
  const typed = hasEnd ? written.slice(0, -forms.dateEnd.length) : written;
  const isInWords = /\p{L}/u.test(typed);
  // Many banks write 05-04-2027 and 05-Apr-2027, whatever the sign of their country.
  const hasShortMonth = /^\d\d?-\p{L}{3}-(?:\d\d){1,2}$/u.test(typed);
  const isHyphened = hasShortMonth || /^\d\d?-\d\d?-\d{4}$/.test(typed);
  const isIso = /^\d{4}-/.test(typed);
  const otherSign = isHyphened ? "-" : forms.otherDateSign;
  const day =
    isIso || (isInWords && !isHyphened)
      ? typed
      : typed.replaceAll(otherSign, isInWords ? " " : forms.dateSign);
  const startsWithYear = isIso || forms.startsWithYear;
  const isWhole = isInWords
    ? hasShortMonth ||
      (forms.startsWithMonth ? /^\p{L}+ \d+, \d{4}$/u : /^\d+\.? \p{L}+\.? \d{4}$/u).test(day)
    : day.split(isIso ? "-" : forms.dateSign).length === 3 &&
      // With a single digit at its end, it is a version or a section, as 1.2.3 is.
      (startsWithYear ? /^\d{4}/ : /^\d\d?\D.*\d\d$/).test(day);
  const buddhistFormat = buddhistYear.test(day) ? forms.buddhistFormat : undefined;
  const common = buddhistFormat
    ? day.replace(buddhistYear, (year) => String(Number(year) - 543))
    : day;
  const date =
    readWrittenDate(common, forms.locale) ??
    (isWhole ? parseDate(common, forms)?.value : undefined);
  const time = times.length > 0 ? readTime(times.join(" "), forms) : { value: 0 };
  if (date === undefined || typeof time?.value !== "number" || time.value >= 1) return undefined;
  const format = isIso ? "yyyy-mm-dd" : (buddhistFormat ?? localDateFormat);
  return {
    value: date + time.value,
    format: times.length > 0 ? `${format} h:mm` : format,
  };
}

/** Postcodes, article numbers, phone numbers, long ids, codes such as 12E4, and computers such as 192.168.178.120. */
const codes =
  /^\d{1,3}(?:\.(?:1\d\d|2[0-4]\d|25[0-5])){3}$|^\D*0\d|^\+(?:\d\s?){7,}$|(?:\d\D?){16}|\de\d|%./i;
/** Such as KR-12, though its letters may be the currency's. The Swiss write CHF-20 for an amount. */
export const articleNumber = /^(?![A-Z]{3}-)\p{L}+-\d+$/u;

const signPatterns = new WeakMap<readonly string[], RegExp>();

/** People also write "5 kr", "5 000 FCFA", "Lei" and "Rs.500" where browsers have "kr.", "F CFA", "lei" and "Rs 500". */
function signPattern({ currencySigns }: CountryForms): RegExp {
  const known = signPatterns.get(currencySigns);
  if (known) return known;
  const longestFirst = currencySigns.map(plainSign).toSorted((a, b) => b.length - a.length);
  const parts = longestFirst.map((sign) => {
    const letters = Array.from(sign, (letter) =>
      sign.length > 2 && /\p{L}/u.test(letter)
        ? `[${letter.toLowerCase()}${letter.toUpperCase()}]`
        : escapeRegExp(letter),
    );
    return letters.join("[.\\s]?") + (/\p{Sc}$/u.test(sign) ? "" : "\\.?");
  });
  const pattern = new RegExp(parts.join("|"), "u");
  signPatterns.set(currencySigns, pattern);
  return pattern;
}

/** In Turkey, and among Basques, 20% is written %20. */
const percentBefore = /^(-?)%\s?(?=\d[\d.,]*$)/;

function readNumber(text: string, forms: CountryForms): TypedText | undefined {
  if (/^(?:tr|eu)-/.test(forms.locale) && percentBefore.test(text)) {
    const read = readNumber(`${text.replace(percentBefore, "$1")}%`, forms);
    return read && { ...read, format: read.format?.replace(/^(.+)%$/, "%$1") };
  }
  const { decimalSign, groupSign } = forms;
  // People write the currency on either side, as in "12.50 CHF".
  const sides = text.split(signPattern(forms));
  const isAmount = sides.length === 2 && sides.some((side) => !/\d/.test(side));
  const number = isAmount ? sides.map((side) => side.trim()).join("") : text;
  if (number.includes("€") || (/\p{L}/u.test(number) && !/^[^\p{L}]+E[-+]/iu.test(number)))
    return undefined;
  // Before decimals, in French and in Costa Rica, a blank can part nothing but thousands, also beside another sign.
  const isClear =
    /^fr|-CR$/.test(forms.locale) || /\d{3}([.,])\d+\D*$/.exec(number)?.[1] === decimalSign;
  const blankGroups = isClear ? /./ : /\s/;
  // Banks write the sign behind, and people the signs that their keyboard has.
  const typed = number
    .replace(/^−/, "-")
    .replace(/^(\d.*[.,]\d+)([-+])$/, "$2$1")
    .replaceAll(/(?<=\d)[\s'’](?=\d{3}(?!\d))/g, (sign) =>
      (/\s/.test(sign) ? blankGroups : /['’]/).test(groupSign) ? groupSign : sign,
    )
    // Before a currency stands a blank at which no line breaks.
    .replaceAll(/\s(?!\d)/g, " ");
  const isNone = codes.test(number) || articleNumber.test(text) || hasLooseGroups(typed, groupSign);
  const read = isNone
    ? undefined
    : parseNumber(groupSign === "," ? withoutPairs(typed) : typed, forms);
  if (!read) return undefined;
  const [whole = "", decimals = ""] = typed.replaceAll(/[^\d.,]/g, "").split(decimalSign);
  const amountFormat = decimals === "" ? forms.wholeCurrencyFormat : forms.currencyFormat;
  const format = isAmount ? amountFormat : formatWith(decimals.length, read.formatId);
  // Else spreadsheets shorten it, as in 1.23E+12.
  return { value: read.value, format: format ?? (whole.length > 11 ? "0" : undefined) };
}

/**
 * The library knows only groups of three: 12,34,567 becomes 1234,567. Many who write so have American or
 * British settings, and those of Pakistan have no pairs.
 */
const withoutPairs = (text: string) => text.replaceAll(/(?<=\d),(?=(?:\d\d,)+\d{3}(?!\d))/g, "");

/** As in 50.9271, which is a place on a map in a country that parts thousands by a point. */
function hasLooseGroups(text: string, sign: string): boolean {
  if (sign === "") return false;
  const groups = text.split(sign).slice(1);
  return groups.some((group, at) => {
    const isLast = !/^\d/.test(groups[at + 1] ?? "");
    return /^\d/.test(group) && !(isLast ? /^\d{3}(?!\d)/ : /^\d{2,3}$/).test(group);
  });
}

/** The built-in format that the library has found, with all decimals that were typed. */
function formatWith(decimals: number, id: number | undefined): string | undefined {
  if (id === undefined) return undefined;
  if (id === 9 || id === 10) return decimals > 0 ? `0.${"0".repeat(decimals)}%` : "0%";
  return getFormatFromId(id) + (id === 4 ? "0".repeat(Math.max(0, decimals - 2)) : "");
}
