import { plainLocale } from "#bridge/shared/plain-locale.ts";
import { translations } from "./resources.ts";

const second = 1000;
const minute = 60 * second;
const hour = 60 * minute;
const day = 24 * hour;

/** The largest unit that fits tells an age. */
const ageUnits = [
  ["year", 365 * day],
  ["month", 30 * day],
  ["day", day],
  ["hour", hour],
  ["minute", minute],
  ["second", second],
] as const;

const sizeUnits = [
  ["gigabyte", 1000 ** 3],
  ["megabyte", 1000 ** 2],
  ["kilobyte", 1000],
] as const;

export interface Formats {
  number: (value: number) => string;
  /** That of a file or folder, such as "1.2 MB". */
  size: (bytes: number) => string;
  /** Day and time, unless the options choose other parts. */
  date: (date: Date | number, options?: Intl.DateTimeFormatOptions) => string;
  /** How long ago something was, such as "2 hours ago". */
  age: (date: Date | number, now: number) => string;
  /** Such as "a, b, and c". */
  list: (items: string[]) => string;
}

/** The system's variant of the language, so that an English text has British dates in Britain. */
function localeOf(language: string): string {
  const shown = language in translations ? language : "en";
  const isVariant = (locale: string) => locale.split("-")[0] === shown.split("-")[0];
  if (shown.includes("-")) return shown;
  // The browser has its own texts in few variants, and lists only those.
  const system = plainLocale();
  const variant = [system, ...navigator.languages].find(isVariant) ?? shown;
  // Whose own language has no texts here reads English ones, but has the dates of his country.
  const english = `en-${new Intl.Locale(system).maximize().region}`;
  const locale = isVariant(system) || shown !== "en" ? variant : english;
  // Browsers put the month first in Panama, and wherever they lack the English: 3/1 would be read as 3 January there.
  const isAmerican = firstPart(datePartsOf(locale)) === "month";
  // Of languages that the browser lacks, such as Albanian, only the host knows.
  const ofCountry = globalThis.hostBridge?.localeFacts?.date ?? datePartsOf(system);
  if (!isAmerican || firstPart(ofCountry) !== "day") return locale;
  if (shown !== "en") return shown === "es" ? "es-419" : shown;
  const { hourCycle } = new Intl.DateTimeFormat(system, { hour: "numeric" }).resolvedOptions();
  // The one of Europe has 24 hours, as in Iceland.
  return hourCycle === "h23" ? "en-150" : "en-001";
}

const datePartsOf = (locale: string) =>
  new Intl.DateTimeFormat(locale, { month: "numeric", day: "numeric" }).formatToParts();

const firstPart = (date: Intl.DateTimeFormatPart[]) =>
  date.find(({ type }) => type !== "literal")?.type;

const made = new Map<string, Formats>();

export function formatsOf(language: string): Formats {
  const locale = localeOf(language);
  const known = made.get(locale);
  if (known) return known;

  // Making one takes longer than a hundred uses of it.
  const dates = new Map<string, Intl.DateTimeFormat>();
  const numbers = new Intl.NumberFormat(locale);
  const ages = new Intl.RelativeTimeFormat(locale);
  const lists = new Intl.ListFormat(locale);
  const formats: Formats = {
    number: (value) => numbers.format(value),
    size(bytes) {
      const [unit, length] = sizeUnits.find(([, least]) => bytes >= least) ?? sizeUnits[2];
      const options = { style: "unit", unit, maximumSignificantDigits: 2 } as const;
      return new Intl.NumberFormat(locale, options).format(Math.max(bytes / length, 1));
    },
    date(date, options = { dateStyle: "short", timeStyle: "medium" }) {
      const key = JSON.stringify(options);
      const dateFormat = dates.get(key) ?? new Intl.DateTimeFormat(locale, options);
      dates.set(key, dateFormat);
      return dateFormat.format(date);
    },
    age(date, now) {
      const passed = Math.max(0, now - Number(date));
      const [unit, length] = ageUnits.find(([, ms]) => passed >= ms) ?? ["second", second];
      return ages.format(-Math.floor(passed / length), unit);
    },
    list: (items) => lists.format(items),
  };
  made.set(locale, formats);
  return formats;
}
