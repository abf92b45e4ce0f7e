import { parseDate } from "numfmt";
import { type CountryForms, localDateFormat, userForms } from "./local-forms.ts";
import { withoutSigns } from "./locale-facts.ts";
import { readNumber, withPlainSigns } from "./typed-number.ts";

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
  if (text.length > longestValue) return { value: text };
  const typed = withPlainSigns(text, forms).trim();
  if (!/\d/.test(typed)) return { value: text };
  return (
    readTime(typed, forms) ??
    readDate(typed, forms) ??
    readNumber(typed, forms, userForms) ?? { value: text }
  );
}

const halvesOfDay = new Map<string, ReadonlyMap<string, number>>();

/** The hours to add, by what stands beside the time. None where people count 24 hours and nothing else. */
function halvesOf(locale: string): ReadonlyMap<string, number> {
  const known = halvesOfDay.get(locale);
  if (known) return known;
  const halves = new Map<string, number>();
  const hour12 = /^(?:en|ja|zh)\b/.test(locale) || undefined;
  const time = new Intl.DateTimeFormat(locale, { hour: "numeric", hour12, timeZone: "UTC" });
  for (const hours of [0, 12])
    for (const { type, value } of time.formatToParts(Date.UTC(2026, 0, 1, hours + 1)))
      if (type === "dayPeriod")
        halves.set(withoutSigns(value), hours).set(hours ? "pm" : "am", hours);
  halvesOfDay.set(locale, halves);
  return halves;
}

function readTime(text: string, { locale }: CountryForms): TypedText | undefined {
  // In Korea and China, the half of the day stands before the hour. In capital and small letters, "Am 5:24" is
  // a verse of Amos.
  const [whole, before, hourText, minutes, seconds, behind] =
    /^(?:(\p{Lo}+) ?)?(\d{1,4}):([0-5]\d)(?::([0-5]\d))?(?: ?(\p{L}.*))?$/u.exec(text) ?? [];
  const hour = Number(hourText);
  const half = before ?? behind;
  const later = half ? halvesOf(locale).get(withoutSigns(half)) : 0;
  if (!whole || later === undefined || (before && behind)) return undefined;
  if (half && (hour > 12 || hour === 0)) return undefined;
  const hours = half ? (hour % 12) + later : hour;
  const value = (hours * 3600 + Number(minutes) * 60 + Number(seconds ?? 0)) / 86_400;
  // More than a day is a duration, such as the hours of a week.
  const hourCode = hour > 23 ? "[h]" : hourText?.startsWith("0") ? "hh" : "h";
  const clock = `${hourCode}:mm${seconds ? ":ss" : ""}`;
  return { value, format: before ? `AM/PM ${clock}` : behind ? `${clock} AM/PM` : clock };
}

/** At the end of a date. No date of today's business is in these years of the common era. */
const buddhistYear = /(?<!\d)2[4-6]\d\d$/;

function findDay(written: string, year: number, { facts }: CountryForms): number | undefined {
  const text = withoutSigns(written.replaceAll(/(?<!\d)0(?=\d)/g, ""));
  // Where the month is a number as well, either may be the day.
  for (const { 0: day, index } of text.matchAll(/\d+/g)) {
    const month = facts.writtenDates[`${text.slice(0, index)}<d>${text.slice(index + day.length)}`];
    if (month) return dateSerial(year, month, Number(day));
  }
  return undefined;
}

/** Such as "5. listopadu 2026" and "2026年11月5日". */
function readWrittenDate(text: string, forms: CountryForms): number | undefined {
  // Long columns of other texts are read as well, in the forms of several countries.
  const [year] = /^\d.*\p{L}/u.test(text) ? (/(?<!\d)\d{4}(?!\d)/.exec(text) ?? []) : [];
  return year ? findDay(text.replace(year, "<y>"), Number(year), forms) : undefined;
}

/** Reads a day without its year, such as "15.1.", "Jan 15", "15-Jan" and "1月15日". */
export function readDay(
  text: string,
  year: number,
  forms: CountryForms = userForms,
): number | undefined {
  const { dateSign, dateFormat, facts } = forms;
  const [, first, sign, second] = /^(\d\d?)([-./]) ?(\d\d?)[-./]?$/.exec(text.trim()) ?? [];
  if (!sign) return findDay(text.replaceAll("-", " "), year, forms);
  const isMonth =
    sign === dateSign ? dateFormat.indexOf("m") < dateFormat.indexOf("d") : facts.monthIsFirst;
  const [month, day] = isMonth ? [first, second] : [second, first];
  return dateSerial(year, Number(month), Number(day));
}

/** The years before their first ones. */
const eras: Partial<Record<string, number>> = { 令和: 2018, 平成: 1988, 昭和: 1925 };
/** People in Japan write 令和8年11月5日 as well as 2026年11月5日. */
const withCommonYear = (text: string) =>
  text.replace(/^(令和|平成|昭和) ?(\d\d?|元)(?=年)/, (_, era: string, year: string) =>
    String((eras[era] ?? 0) + (Number(year) || 1)),
  );

/** The short word for a year behind it, as in "05.12.2026 г." in Russian, Ukrainian, Kazakh and Armenian. */
const yearWord = /(?<=\d{4}) ?[гржթ]\.?$/u;

/** With day, month and year, in the order and with the signs of the country. */
function readDate(text: string, forms: CountryForms): TypedText | undefined {
  const [written = "", ...times] = withCommonYear(text.replaceAll(/\s/g, " ")).split(
    /[ T](?=(?:\p{Lo}+ ?)?\d\d?:)/u,
  );
  const hasEnd = forms.dateEnd !== "" && written.endsWith(forms.dateEnd);
  const typed = (hasEnd ? written.slice(0, -forms.dateEnd.length) : written).replace(yearWord, "");
  const isInWords = /\p{L}/u.test(typed);
  // Many banks write 05-04-2027, 05-Apr-2027, 05 Apr 27 and 05/ABR/2027, whatever the sign of their country, and
  // spreadsheets 05-avr.-27.
  const hasShortMonth = /^\d\d?([-/ ])\p{L}{3,5}\.?\1(?:\d\d){1,2}$/u.test(typed);
  // In Denmark and Norway, people write 5/4-27.
  const hasSlash = /^(?:da|nb|nn|no)\b/.test(forms.locale) && /^\d\d?\/\d\d?-\d\d$/.test(typed);
  const isHyphened = hasShortMonth || hasSlash || /^\d\d?-\d\d?-\d{4}$/.test(typed);
  const isIso = /^\d{4}-/.test(typed);
  // Only Americans mean another day by 5/3/2027 than by 5.3.2027. 5.3.27 may be a section, and 12/1/26 a file's number.
  const isAmerican = forms.dateFormat.startsWith("m");
  const hasAnySign = !isAmerican && /(?<!\d)\d{4}(?!\d)/.test(typed);
  const day = isHyphened
    ? typed.replaceAll(/\.?[-/]/g, isInWords ? " " : forms.dateSign)
    : isIso || isInWords
      ? typed
      : typed.replaceAll(hasAnySign ? /[-./]/g : forms.otherDateSign, forms.dateSign);
  const startsWithYear = isIso || forms.startsWithYear;
  const isWhole = isInWords
    ? hasShortMonth ||
      /^\d+\.? \p{L}+\.? \d{4}$/u.test(day) ||
      (forms.startsWithMonth && /^\p{L}+ \d+, \d{4}$/u.test(day))
    : day.split(isIso ? "-" : forms.dateSign).length === 3 &&
      // With a single digit at its end, it is a version or a section, as 1.2.3 is.
      (startsWithYear ? /^\d{4}/ : /^\d\d?\D.*\d\d$/).test(day);
  const buddhistFormat = buddhistYear.test(day) ? forms.buddhistFormat : undefined;
  const common = buddhistFormat
    ? day.replace(buddhistYear, (year) => String(Number(year) - 543))
    : day;
  // In Uruguay, the library knows "set" alone, and people write "sep" as well. In Pakistan and many other
  // countries, they write the English names, too.
  const [language = "en"] = forms.locale.split("-");
  const date =
    readWrittenDate(common, forms) ??
    (isWhole ? parseDate(common, forms)?.value : undefined) ??
    (isWhole && isInWords
      ? [language, "en"].map((locale) => parseDate(common, { locale })?.value).find(Boolean)
      : undefined);
  const time = times.length > 0 ? readTime(times.join(" "), forms) : { value: 0 };
  if (date === undefined || typeof time?.value !== "number" || time.value >= 1) return undefined;
  const format = isIso ? "yyyy-mm-dd" : (buddhistFormat ?? localDateFormat);
  return {
    value: date + time.value,
    format: times.length > 0 ? `${format} h:mm` : format,
  };
}
