import { addLocale, getLocale, type LocaleData } from "numfmt";
import type { OwnMoney } from "./currencies.ts";
import { type LocaleFacts, readLocaleFacts } from "./locale-facts.ts";
import { withPlainSigns } from "./typed-number.ts";

type DecimalSign = "." | ",";

/** Spreadsheet programs show it in the order of their own country. */
export const localDateFormat = "m/d/yyyy";

/** A model writes each date as "2026-03-31". A person who does wants to see it so. */
export const withLocalDates = (format: string | undefined): string | undefined =>
  format?.replace("yyyy-mm-dd", localDateFormat);

/** How a country writes dates and numbers. */
export interface CountryForms extends OwnMoney {
  locale: string;
  decimalSign: DecimalSign;
  /** Where amounts have a point, as among the Swiss who speak French. */
  hasDecimalComma: boolean;
  /** Between thousands. */
  groupSign: string;
  /** All that people write there, as Austrians have a blank in browsers, and a point in spreadsheets. */
  groupSigns: string;
  /** As in %20. */
  percentIsFirst: boolean;
  /** Between the arguments of a formula. */
  listSign: "," | ";";
  /** Between the fields of a CSV file. Arab countries have a semicolon there beside a decimal point. */
  fieldSign: "," | ";";
  /** After the thousands come pairs, as in 12,34,567. */
  hasPairs: boolean;
  /** Between day, month and year. */
  dateSign: string;
  /** Which people there write as well, as in 5.11.2026 in Denmark, where spreadsheets have 05-11-2026. */
  otherDateSign: string;
  startsWithYear: boolean;
  /** As in "May 5, 2026". */
  startsWithMonth: boolean;
  /** Behind the last number, as in "2026. 05. 01." in Hungary. */
  dateEnd: string;
  /** Such as "dd.mm.yyyy". */
  dateFormat: string;
  /** For dates that were typed with the year 2569 in place of 2026, as in Thailand. */
  buddhistFormat: string | undefined;
  /** Such as "#,##0.00 €". */
  currencyFormat: string;
  /** What all this comes from. */
  facts: LocaleFacts;
}

/** The first of a date's own. */
const signBetween = (date: Intl.DateTimeFormatPart[]) =>
  /[-./]/.exec(date.find(({ type }) => type === "literal")?.value ?? "")?.[0];

/** The library knows not every country, and would take its numbers and amounts for American ones. */
function teachLocale(facts: LocaleFacts): void {
  const { locale, currency, number, date } = facts;
  const { symbol, isBehind } = currency;
  // All Swiss write amounts as 1'234.50, and all Belgians as 1.234,50. Of those who speak French, browsers
  // don't know it.
  const isBelgian = locale.endsWith("-BE");
  const ownSigns = symbol === "CHF" ? [".", "’"] : isBelgian ? [",", "."] : undefined;
  const [decimal, group] =
    ownSigns ??
    ["decimal", "group"].map((wanted) => number.find(({ type }) => type === wanted)?.value);
  const first = date.find(({ type }) => type !== "literal")?.type;
  const dateSep = signBetween(date) ?? "/";
  const dateOrder = first === "year" ? 2 : first === "day" ? 1 : 0;
  const like = getLocale(locale);
  // Austrians, for whom browsers have a space, write the dot of the Germans as well.
  const hasGroup = group !== "." || like?.group === group;
  const hasOrder = like?.format?.dateOrder === dateOrder;
  // For Belgians it has the dates of their neighbours, as 15-01-2026.
  const isKnown = !isBelgian && hasGroup && like?.decimal === decimal && hasOrder;
  const order = { dateOrder, dateSep, monthFirst: dateOrder === 0 } as const;
  const currencyPos = isBehind ? 3 : 0;
  const format = { ...like?.format, ...(!isKnown && order), currencyPos } as const;
  // A total by the month would miss "December" among the months of Macedonians. Serbs write two scripts, of
  // which the library has one.
  const own = () => facts.dateNames as Partial<LocaleData>;
  const names = (!like || locale.startsWith("sr-")) && own();
  // Of a language it knows the months of one country: a January is a Jänner in Austria, and another word in Syria.
  const months = /^(?:ar|de-AT)\b/.test(locale) && { mmmm: own().mmmm };
  const signs = !isKnown && { decimal, group };
  addLocale({ ...like, ...names, ...months, ...signs, currency: symbol, format }, locale);
}

function formsFrom(facts: LocaleFacts): CountryForms {
  const { locale, currency, number, date, calendar } = facts;
  teachLocale(facts);
  const { decimal = ".", group = "", format } = getLocale(locale) ?? {};
  const { dateOrder = 0, dateSep = "/", monthFirst = false } = format ?? {};
  const signs = { decimalSign: decimal === "," ? "," : ".", groupSign: group } as const;
  const groupSigns = withPlainSigns(group + facts.groupSigns, signs).replaceAll(decimal, "");
  const hasDecimalComma =
    decimal === "." && number.some(({ type, value }) => type === "decimal" && value === ",");
  const last = date.at(-1);
  const dateEnd = last?.type === "literal" ? last.value : "";
  const dateFormat = [
    "m/d/yyyy",
    `dd${dateSep}mm${dateSep}yyyy`,
    `yyyy${dateSep}mm${dateSep}dd${dateEnd === dateSep ? dateEnd : ""}`,
  ][dateOrder];
  const listSign = decimal === "," || currency.symbol === "CHF" ? ";" : ",";
  return {
    locale,
    ...signs,
    groupSigns,
    hasDecimalComma,
    percentIsFirst: facts.percentIsFirst,
    listSign,
    fieldSign: /^ar\b/.test(locale) ? ";" : listSign,
    hasPairs: /^\d\d\D\d\d\D/.test(number.map(({ value }) => value).join("")),
    dateSign: dateSep,
    otherDateSign: signBetween(date) ?? dateSep,
    startsWithYear: dateOrder === 2,
    startsWithMonth: monthFirst,
    dateEnd,
    dateFormat: dateFormat ?? "",
    buddhistFormat: calendar === "buddhist" ? `[$-1070000]${dateFormat}` : undefined,
    currency: currency.symbol,
    currencyCode: currency.code,
    currencySigns: currency.signs,
    currencyFormat: currency.format,
    facts,
  };
}

const known = new Map<string, CountryForms>();

export function formsOfLocale(wanted: string): CountryForms {
  const forms = known.get(wanted) ?? formsFrom(readLocaleFacts(wanted));
  known.set(wanted, forms);
  return forms;
}

const { hostBridge } = globalThis as { hostBridge?: { localeFacts?: LocaleFacts } };

/** How this system writes numbers and dates: what a user types is read so, and what he sees written so. */
export const userForms: CountryForms = formsFrom(hostBridge?.localeFacts ?? readLocaleFacts());

/** For the host, whose own settings may be of another country than those for numbers. */
export function setUserCountry(locale: string | undefined): void {
  if (locale) Object.assign(userForms, formsOfLocale(locale));
}
