import { getFormatFromId, parseDate, parseNumber } from "numfmt";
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

/**
 * Reads what was typed or pasted, as spreadsheet programs in that country do. What only might be a value,
 * such as "3-4", "1 March" and a phone number, stays a text.
 */
export function readTypedText(text: string, forms: CountryForms = userForms): TypedText {
  if (text === "") return { value: null };
  if (text === "TRUE" || text === "FALSE") return { value: text === "TRUE" };
  if (/^[1-9]\d{0,10}$/.test(text)) return { value: Number(text) };
  if (text.length > longestValue || !/\d/.test(text)) return { value: text };
  const typed = text.trim();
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

/** With day, month and year, in the order and with the signs of the country. */
function readDate(text: string, forms: CountryForms): TypedText | undefined {
  const [written = "", ...times] = text.replaceAll(/\s/g, " ").split(/[ T](?=\d\d?:)/);
  const hasEnd = forms.dateEnd !== "" && written.endsWith(forms.dateEnd);
  const typed = hasEnd ? written.slice(0, -forms.dateEnd.length) : written;
  // Many banks write 05-04-2027 and 05-Apr-2027, whatever the sign of their country.
  const hasShortMonth = /^\d\d?-\p{L}{3}-(?:\d\d){1,2}$/u.test(typed);
  const isHyphened = hasShortMonth || /^\d\d?-\d\d?-\d{4}$/.test(typed);
  // As in "2026. május 1."
  const isTurned = forms.startsWithYear && /^\d{4}\.? ?\p{L}+\.? \d\d?$/u.test(typed);
  const day = isTurned
    ? typed.replace(/^(\d+)\.? ?(.+) (\d+)$/, "$3 $2 $1")
    : isHyphened
      ? typed.replaceAll("-", hasShortMonth ? " " : forms.dateSign)
      : typed;
  const isIso = /^\d{4}-/.test(day);
  const isWhole = /\p{L}/u.test(day)
    ? hasShortMonth ||
      isTurned ||
      (forms.startsWithMonth ? /^\p{L}+ \d+, \d{4}$/u : /^\d+\.? \p{L}+\.? \d{4}$/u).test(day)
    : day.split(isIso ? "-" : forms.dateSign).length === 3 &&
      /^\d{4}/.test(day) === (isIso || forms.startsWithYear);
  const buddhistFormat = buddhistYear.test(day) ? forms.buddhistFormat : undefined;
  const common = buddhistFormat
    ? day.replace(buddhistYear, (year) => String(Number(year) - 543))
    : day;
  const date = isWhole ? parseDate(common, forms) : undefined;
  const time = times.length > 0 ? readTime(times.join(" "), forms) : { value: 0 };
  if (!date || typeof time?.value !== "number" || time.value >= 1) return undefined;
  const format = isIso ? "yyyy-mm-dd" : (buddhistFormat ?? localDateFormat);
  return {
    value: date.value + time.value,
    format: times.length > 0 ? `${format} h:mm` : format,
  };
}

/** Postcodes, article numbers, phone numbers, long ids, and codes such as 12E4. */
const codes = /^\D*0\d|^\+(?:\d\s?){7,}$|(?:\d\D?){16}|\de\d|%./i;

function readNumber(text: string, forms: CountryForms): TypedText | undefined {
  const { currency, decimalSign, groupSign } = forms;
  const isAmount = currency !== "" && text.includes(currency);
  const isForeign = text.includes("€") && !isAmount;
  if (isForeign || (/\p{L}/u.test(text) && !isAmount && !/^[^\p{L}]+E[-+]/iu.test(text)))
    return undefined;
  // Banks write the minus behind, and people the signs that their keyboard has.
  const typed = text
    .replace(/^−/, "-")
    .replace(/^(\d.*[.,]\d+)-$/, "-$1")
    .replaceAll(/(?<=\d)[\s'’](?=\d{3}(?!\d))/g, (sign) =>
      (/\s/.test(sign) ? /\s/ : /['’]/).test(groupSign) ? groupSign : sign,
    )
    // Before a currency stands a blank at which no line breaks.
    .replaceAll(/\s(?!\d)/g, " ");
  const isNone = codes.test(typed) || hasLooseGroups(typed, groupSign);
  const read = isNone
    ? undefined
    : parseNumber(forms.hasPairs ? withoutPairs(typed) : typed, forms);
  if (!read) return undefined;
  const [whole = "", decimals = ""] = typed.replaceAll(/[^\d.,]/g, "").split(decimalSign);
  const format = isAmount ? forms.currencyFormat : formatWith(decimals.length, read.formatId);
  // Else spreadsheets shorten it, as in 1.23E+12.
  return { value: read.value, format: format ?? (whole.length > 11 ? "0" : undefined) };
}

/** The library knows only groups of three: 12,34,567 becomes 1234,567. */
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
