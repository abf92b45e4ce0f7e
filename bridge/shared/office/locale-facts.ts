import { anyCase } from "../any-case.ts";
import { plainLocale } from "../plain-locale.ts";
import { centsOf, currencyFormat, currencyOfCountry, plainSign, signsFor } from "./currencies.ts";

interface Currency {
  /** Such as "EUR". */
  code: string;
  symbol: string;
  /** All that people write for it, such as "RON" beside "lei", without points and blanks. */
  signs: string[];
  isBehind: boolean;
  /** Such as "#,##0.00 €". */
  format: string;
}

function currencyOf(locale: string): Currency {
  const code = currencyOfCountry(new Intl.Locale(locale).maximize().region ?? "US");
  const partsOf = (currencyDisplay: "symbol" | "narrowSymbol") =>
    new Intl.NumberFormat(locale, { style: "currency", currency: code, currencyDisplay })
      .formatToParts(1)
      .map(({ type, value }) => ({ type, value }));
  const parts = partsOf("symbol");
  const signs = [...parts, ...partsOf("narrowSymbol")].flatMap(({ type, value }) =>
    type === "currency" && plainSign(value) ? value : [],
  );
  // Romanian, and English in Poland, have but the code at first. People write "lei" and "zł". Japanese has a
  // wide sign, which keyboards lack.
  const symbol = signs.find((sign) => sign !== code)?.normalize("NFKC") ?? code;
  const isBehind = parts.at(-1)?.type === "currency";
  const format = currencyFormat(symbol, centsOf(code), isBehind);
  return {
    code,
    symbol,
    signs: [...new Set([...signs.map(plainSign), ...signsFor(code)])],
    isBehind,
    format,
  };
}

/**
 * What `Intl` tells of a locale. Browsers have some fifty languages, and write the figures and dates of all
 * others, such as Kazakh and Georgian, as Americans do. So windows get the facts of the user's from the host.
 */
export interface LocaleFacts {
  /** Language and country, such as "de-AT". */
  locale: string;
  currency: Currency;
  /** Of 1,234,567.8 in Latin digits. */
  number: Intl.NumberFormatPart[];
  /** Between thousands, in this country and elsewhere in its language. */
  groupSigns: string;
  /** As in %20. */
  percentIsFirst: boolean;
  /** Of a day in numbers. */
  date: Intl.DateTimeFormatPart[];
  calendar: string;
  /** In a day without its year: Swedes write 2027-01-15, and 15/1. */
  monthIsFirst: boolean;
  /** By the codes that show them, such as "mmmm" and "ddd". */
  readonly dateNames: DateNames;
  /** By each way of writing a date in words, with its year and without, the number of its month. */
  readonly writtenDates: Readonly<Record<string, number>>;
}

type DateNames = Record<"mmmm" | "mmm" | "dddd" | "ddd", string[]>;

const commonCalendar = { calendar: "gregory", numberingSystem: "latn", timeZone: "UTC" };

const months = Array.from({ length: 12 }, (_, month) => Date.UTC(2026, month));
/** This February began with a Sunday. */
const weekdays = Array.from({ length: 7 }, (_, day) => Date.UTC(2026, 1, 1 + day));

function dateNamesOf(locale: string): DateNames {
  const read = (days: number[], part: Intl.DateTimeFormatOptions) => {
    const name = new Intl.DateTimeFormat(locale, { ...part, ...commonCalendar });
    // Spreadsheet programs write short ones without a point.
    return days.map((day) => name.format(day).replace(/\.$/, ""));
  };
  return {
    mmmm: read(months, { month: "long" }),
    mmm: read(months, { month: "short" }),
    dddd: read(weekdays, { weekday: "long" }),
    ddd: read(weekdays, { weekday: "short" }),
  };
}

export const withoutSigns = (text: string): string => anyCase(text).replaceAll(/[\s.,]/g, "");

/** Stand for the day and the year of any date. */
const placeholders: Partial<Record<string, string>> = { day: "<d>", year: "<y>" };

function writtenDatesOf(locale: string): Record<string, number> {
  const found: Record<string, number> = {};
  // In Uruguay, people write "septiembre" as well as "setiembre", and in Austria "Januar" as well as "Jänner".
  const { language } = new Intl.Locale(locale);
  for (const name of ["long", "short"] as const)
    for (const year of ["numeric", undefined] as const) {
      const parts = { day: "numeric", month: name, year, ...commonCalendar } as const;
      const [date, common] = [locale, language].map((tag) => new Intl.DateTimeFormat(tag, parts));
      for (const [month, day] of months.entries()) {
        const written = date!.formatToParts(day);
        const other = common!.formatToParts(day).find(({ type }) => type === "month")?.value;
        const inCommon = written.map((part) =>
          part.type === "month" ? { ...part, value: other ?? part.value } : part,
        );
        // People leave out the words between them, as in "5 novembro 2026".
        for (const whole of [inCommon, written])
          for (const kept of [whole, whole.filter(({ type }) => type !== "literal")]) {
            const text = kept.map(({ type, value }) => placeholders[type] ?? value).join("");
            found[withoutSigns(text)] = month + 1;
          }
      }
    }
  return found;
}

/**
 * These really begin a date with the year. Where `Intl` lacks the dates of a language, it has 2026-01-31, or even
 * 2026-31-01.
 */
const withYearFirst = new Set(
  "af en eo eu fa fr hu ja kl ko lt mn ne si st sv tn yue zh zu".split(" "),
);

/**
 * The language in which `Intl` knows how figures are written in this country. Where it lacks the user's own, he
 * writes them as offices do: in Kyrgyzstan as in Russian, and in Algeria as in French.
 */
function writtenLanguage(own: string, region: string): string {
  const startsWithYear = (language: string) =>
    new Intl.DateTimeFormat(`${language}-${region}`, { calendar: "gregory" }).formatToParts()[0]
      ?.type === "year";
  const isKnown = (language: string) =>
    Intl.NumberFormat.supportedLocalesOf(language).length > 0 &&
    (withYearFirst.has(language) || !startsWithYear(language));
  if (isKnown(own)) return own;
  const main = new Intl.Locale(`und-${region}`).maximize().language;
  if (isKnown(main) && main !== "ar") return main;
  const isOfCountry = (language: string) =>
    new Intl.NumberFormat(`${language}-${region}`).resolvedOptions().locale.endsWith(region);
  return ["fr", "es", "nl", "en", "ru"].find(isOfCountry) ?? "en";
}

/** Between thousands, people there write these beside the sign that `Intl` knows, as in 450.000 Ar and 450 000 ₼. */
const otherGroupSigns: Partial<Record<string, string>> = {
  AL: ".",
  AZ: " ",
  BA: " ",
  DZ: " ",
  MG: ".",
  // Among them are Albanians, for whom `Intl` has a blank alone.
  MK: " .",
  XK: ".",
};

/** Browsers put the month first for some who write the day first, as in Panama and Malta. */
function datesOf(locale: string): Intl.DateTimeFormat {
  const date = new Intl.DateTimeFormat(locale);
  const startsWithMonth = date.formatToParts()[0]?.type === "month";
  // For countries whose English `Intl` lacks, such as Vietnam, it has that of the Americans.
  const isAmerican =
    /-(?:PH|US)$/.test(locale) ||
    (locale.startsWith("en-") && date.resolvedOptions().locale === locale);
  return startsWithMonth && !isAmerican ? new Intl.DateTimeFormat("en-GB") : date;
}

export function readLocaleFacts(wanted?: string): LocaleFacts {
  const known = plainLocale(wanted);
  const { language: own, region = "001" } = new Intl.Locale(known).maximize();
  const language = writtenLanguage(own, region);
  // The library for number formats takes no script either.
  const locale = `${language}-${region}`;
  const inWords = language === own ? known : locale;
  const date = datesOf(locale);
  const day = new Intl.DateTimeFormat(locale, { day: "numeric", month: "numeric" }).formatToParts();
  const partsOf = (tag: string, style: "decimal" | "percent") =>
    new Intl.NumberFormat(tag, { style, numberingSystem: "latn" }).formatToParts(1_234_567.8);
  const number = partsOf(locale, "decimal");
  const groups = [...number, ...partsOf(language, "decimal")].filter(
    ({ type }) => type === "group",
  );
  let writtenDates: Record<string, number> | undefined;
  return {
    locale,
    currency: currencyOf(locale),
    number,
    groupSigns: groups.map(({ value }) => value).join("") + (otherGroupSigns[region] ?? ""),
    percentIsFirst: partsOf(locale, "percent")[0]?.type === "percentSign",
    date: date.formatToParts(),
    calendar: date.resolvedOptions().calendar,
    monthIsFirst: day.find(({ type }) => type !== "literal")?.type === "month",
    // They take a while, and most countries never need them.
    get dateNames() {
      return dateNamesOf(inWords);
    },
    get writtenDates() {
      return (writtenDates ??= writtenDatesOf(inWords));
    },
  };
}
