import { format, getFormatInfo, isValidFormat } from "numfmt";
import { areOthers, currenciesOf, signsOf } from "../currency-names.ts";
import type { CountryForms } from "../local-forms.ts";
import { msPerDay, serialEpoch } from "../typed-text.ts";
import { inChineseNumerals } from "./chinese-numerals.ts";
import { formulaErrors, raise } from "./values.ts";

const english = { locale: "en", hasPairs: false };

const buddhistCalendar = /\[\$-(?:[\da-f]{0,2}0)?7[\da-f]{4}\]/i;

/** Replaces what stands for a part of the date, such as "yyyy", and no text or time beside it. */
const replaceParts = (code: string, letters: string, replace: (part: string) => string) =>
  code.replaceAll(
    new RegExp(`"[^"]*"|[\\\\_*].|\\[[^\\]]*\\]|am/pm|h+\\W*m+|m+\\W*s+|([${letters}])\\1*`, "gi"),
    (whole, letter?: string) => (letter ? replace(whole) : whole),
  );

/** The library knows the calendar of "[$-1070000]d/m/yyyy" only as "d/m/bbbb". */
const withCalendar = (code: string) =>
  buddhistCalendar.test(code)
    ? replaceParts(code, "y", (year) => "b".repeat(year.length > 2 ? 4 : 2))
    : code;

/** Whether it shows 2569 for 2026. */
export const hasBuddhistYear = (code: string): boolean => /bb/i.test(withCalendar(code));

/** In East Asia, where keyboards have a currency for "\\", people write 0!.0,"万" for tens of thousands. */
const withEscapes = (code: string, locale: string) =>
  code.includes("!") && /^(?:zh|ja|ko)/.test(locale)
    ? code.replaceAll(/"[^"]*"|\\.|!(.)/g, (whole, shown?: string) =>
        shown ? `\\${shown}` : whole,
      )
    : code;

/**
 * The library writes "[$€-2] #,##0" as Americans do, and a thousand euros would be one to a Hungarian. "[$-2000401]0.000"
 * would be 15٫000, which looks like thousands. In other programs the country changes no signs of a number.
 */
const withoutCountry = (code: string) =>
  (isNumberFormat(code) ? code.replaceAll(/\[\$-[^\]]*\]/g, "") : code).replaceAll(
    /(\[\$[^\]-]+)-[^\]]*/g,
    "$1",
  );

const eraFormats = (tag: string) =>
  (["long", "narrow"] as const).map((era) => {
    const parts = { era, year: "numeric", month: "numeric", timeZone: "UTC" } as const;
    return new Intl.DateTimeFormat(tag, parts);
  }) as [Intl.DateTimeFormat, Intl.DateTimeFormat];
const japaneseEras = eraFormats("ja-JP-u-ca-japanese");
const taiwaneseEras = eraFormats("zh-TW-u-ca-roc");

/** Where the library has 2026, "ggge" is 令和8 in Japan, "ge" is R8, and in Taiwan "e" is 115. */
function withEra(code: string, value: number | string, locale: string): string {
  const [, language = locale] = /\[\$-([^\]]+)\]/.exec(code) ?? [];
  const isTaiwanese = /^zh-TW|404$/i.test(language);
  const hasEra = (isTaiwanese || /^ja|411$/i.test(language)) && /[eg]/i.test(code);
  if (typeof value !== "number" || !hasEra || !formatKind(code).startsWith("date")) return code;
  const [longEras, shortEras] = isTaiwanese ? taiwaneseEras : japaneseEras;
  const read = (eras: Intl.DateTimeFormat, wanted: string) =>
    eras
      .formatToParts(serialEpoch + Math.floor(value) * msPerDay)
      .find(({ type }) => type === wanted)?.value ?? "";
  return replaceParts(code, "eg", (part) => {
    const { length } = part;
    if (/e/i.test(part)) return `"${read(longEras, "year").padStart(length, "0")}"`;
    if (isTaiwanese) return `"${length > 2 ? "中華" : ""}${read(longEras, "era")}"`;
    return `"${length === 1 ? read(shortEras, "era") : read(longEras, "era").slice(0, length - 1)}"`;
  });
}

const shortMonths = new Intl.DateTimeFormat("en", { month: "short", timeZone: "UTC" });

/** In Japan and Korea, short names of months are English ones. The library has 1-5-26 for 1-May-26. */
function withShortMonth(code: string, value: number | string, locale: string): string {
  const hasNames = /^(?:ja|ko)/.test(locale) && !code.includes("[$-");
  if (typeof value !== "number" || !hasNames || !formatKind(code).startsWith("date")) return code;
  const name = shortMonths.format(serialEpoch + Math.floor(value) * msPerDay);
  return replaceParts(code, "m", (part) => (part.length === 3 ? `"${name}"` : part));
}

const hijriCalendar = /\[\$-[\da-f]{0,2}(0?6|17)([\da-f]{4})\]/i;
/** As in [$-ar-SA,117], which newer programs write for [$-1170401]. */
const namedHijriCalendar = /\[\$-(ar)?[^\],]*,[\da-f]{0,2}(0?6|17)\]/i;

const hijriFormats = new Map<string, Intl.DateTimeFormat>();

function hijriFormat(tag: string, month: "numeric" | "short" | "long"): Intl.DateTimeFormat {
  const key = tag + month;
  const known = hijriFormats.get(key);
  if (known) return known;
  const parts = { day: "numeric", month, year: "numeric", timeZone: "UTC" } as const;
  const created = new Intl.DateTimeFormat(tag, parts);
  hijriFormats.set(key, created);
  return created;
}

/** The library has the Arabic names of Hijri months in a wrong order, and no calendar of Umm al-Qura. */
function withHijriDate(written: string, value: number | string, locale: string): string {
  const code = written.replace(
    namedHijriCalendar,
    (_, arabic: string | undefined, named: string) => `[$-${named}${arabic ? "0401" : "0000"}]`,
  );
  const [, calendar = "", country = ""] = hijriCalendar.exec(code) ?? [];
  const isHijri = calendar || /^(?:\[[^\]]*\])*b2/i.test(code);
  if (typeof value !== "number" || !isHijri || !formatKind(code).startsWith("date")) return code;
  const language = country.endsWith("01") ? "ar" : locale;
  const tag = `${language}-u-ca-${calendar === "17" ? "islamic-umalqura" : "islamic-tbla"}-nu-latn`;
  const read = (type: string, month: "numeric" | "short" | "long" = "numeric") =>
    hijriFormat(tag, month)
      .formatToParts(serialEpoch + Math.floor(value) * msPerDay)
      .find((part) => part.type === type)?.value ?? "";
  const plain = code.replace(hijriCalendar, "[$-$2]").replace(/b2/i, "");
  return replaceParts(plain, "dmy/", (part) => {
    const { length } = part;
    if (/d{3}/i.test(part)) return part;
    if (part.startsWith("/")) return `"${part}"`;
    if (/y/i.test(part)) return `"${read("year").slice(length > 2 ? 0 : -2)}"`;
    if (/m{3}/i.test(part)) return `"${read("month", length === 3 ? "short" : "long")}"`;
    return `"${read(/d/i.test(part) ? "day" : "month").padStart(length, "0")}"`;
  });
}

/** Formats as the function TEXT does, with a code such as "#,##0.00". */
export function formatWithCode(
  code: string,
  value: number | string,
  { locale, hasPairs }: Pick<CountryForms, "locale" | "hasPairs"> = english,
): string {
  if (!isValidFormat(code)) return raise(formulaErrors.value);
  const dated = [withEra, withShortMonth, withHijriDate].reduce(
    (each, change) => change(each, value, locale),
    withCalendar(code),
  );
  const shown = format(withoutCountry(withEscapes(dated, locale)), value, {
    locale,
    grouping: hasPairs ? [3, 2] : [3, 3],
  });
  if (typeof value !== "number" || !hasOtherNumerals(code)) return shown;
  const [, language = locale] = /\[\$-([^\]]+)\]/.exec(code) ?? [];
  const isChinese = /\[dbnum2\]/i.test(code) && ["804", "zh-CN"].includes(language);
  return isChinese ? inChineseNumerals(shown, code) : shown;
}

/** Whether it asks for other numerals than Latin ones. */
export const hasOtherNumerals = (code: string): boolean => /\[dbnum\d\]/i.test(code);

type FormatKind = ReturnType<typeof getFormatInfo>["type"];
const kinds = new Map<string, FormatKind>();

/** The library takes only dollars for a currency. */
function readKind(code: string): FormatKind {
  if (!isValidFormat(code)) return "general";
  const { type } = getFormatInfo(code);
  const isAmount = (type === "grouped" || type === "number") && signsOf(code).length > 0;
  return isAmount ? "currency" : type;
}

/** Such as "currency" or "date". */
export function formatKind(code = ""): FormatKind {
  let kind = kinds.get(code);
  if (!kind) kinds.set(code, (kind = readKind(code)));
  return kind;
}

const timeKinds = new Set<FormatKind>(["date", "datetime", "time"]);
/** For dates, times of day and durations. Their letters alone say nothing: "[$TSh] #,##0" has an "h". */
export const isDateOrTime = (code: string | undefined): boolean => timeKinds.has(formatKind(code));

const numberKinds = new Set<FormatKind>(["number", "grouped", "currency", "percent"]);
/** For amounts and the like: a date would be a number in it. */
export const isNumberFormat = (code: string): boolean => numberKinds.has(formatKind(code));

/** Those that it always shows, if any. None for a date, a time, and a number without a format. */
export const decimalsOf = (code = ""): number =>
  numberKinds.has(formatKind(code))
    ? (/\.(0+)#/.exec(code)?.[1]?.length ?? getFormatInfo(code).maxDecimals)
    : 0;

/**
 * The format of a cell, with the decimals that a new value needs: a tax of 8.1% is not 8%. A list has whole amounts until
 * the first with cents, and 12.50 would be shown as 13. Where the `former` value had a fraction, the cell rounds on purpose.
 */
export function showing(code: string, value: unknown, former?: unknown): string {
  if (!isFraction(value)) return code;
  const kind = formatKind(code);
  if (kind === "percent") return showingRates(code, [value]);
  // Yens have no cents, and thousands are rounded on purpose.
  const isWhole = kind !== "currency" && decimalsOf(code) === 0 && !/0,+(?![#0])/.test(code);
  return isWhole && !isFraction(former) ? withDecimals(code, 2) : code;
}

export const isFraction = (value: unknown): value is number =>
  typeof value === "number" && !Number.isInteger(value);

/** A format that shows at least so many decimals, in each of its sections. */
export function withDecimals(code: string, decimals: number): string {
  if (!numberKinds.has(formatKind(code)) || decimalsOf(code) >= decimals) return code;
  return code.replaceAll(
    /((?:^|[^."\\\w])[#,]*0)(?:\.0+(#*))?(?![.0#])/g,
    `$1.${"0".repeat(decimals)}$2`,
  );
}

/**
 * The format of a percentage, with the decimals that the rates need: a tax of 17.5% is not 18%. More than four
 * have been calculated, as in 33.3333333%.
 */
export function showingRates(code: string, rates: readonly number[]): string {
  const decimals = rates.map((rate) => {
    const percent = String(Number((rate * 100).toPrecision(12)));
    return /\.(\d+)$/.exec(percent)?.[1]?.length ?? 0;
  });
  return withDecimals(code, Math.max(0, ...new Set(decimals.filter((count) => count <= 4))));
}

/** In a cell with this format, what is typed stays a text. */
export const textFormat = "@";

/** The format of a number that has none, and for decimals that other formats would hide. */
export const general = "General";

/**
 * One format for what is calculated from numbers of several: the first, with as many decimals as any of
 * them shows; "General" where that may be any number. An opening balance that looks like a plain number has
 * amounts behind it. What is added up from euros and pounds is neither, and has no sign.
 */
export function widestFormat(codes: readonly string[]): string | undefined {
  const isAmount = (code: string) => ["grouped", "currency"].includes(formatKind(code));
  const shown = codes.find((code) => code !== general) ?? codes[0];
  const first = (formatKind(shown) === "number" && codes.find(isAmount)) || shown;
  const kind = formatKind(first);
  if (first === undefined || !numberKinds.has(kind)) return first;
  const [one = [], ...others] = codes.map(currenciesOf).filter(({ length }) => length > 0);
  if (others.some((each) => areOthers(each, one)))
    return withDecimals("#,##0", Math.max(...codes.map(decimalsOf)));
  const hasMore = codes.includes(general);
  if (hasMore && (kind === "number" || kind === "grouped")) return general;
  return withDecimals(first, Math.max(hasMore ? 2 : 0, ...codes.map(decimalsOf)));
}
