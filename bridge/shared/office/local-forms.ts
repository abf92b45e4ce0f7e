import { addLocale, getLocale } from "numfmt";

type DecimalSign = "." | ",";

/** In a format code, letters would mean parts of a date. */
const codeOf = (currency: string) => (currency.length > 1 ? `[$${currency}]` : currency);
export function currencyCode(currency: string, { isBehind = false, hasCents = true } = {}): string {
  const amount = hasCents ? "#,##0.00" : "#,##0";
  if (isBehind) return `${amount} ${codeOf(currency)}`;
  return `${codeOf(currency)}${currency.length > 1 ? " " : ""}${amount}`;
}
/** Spreadsheet programs show it in the order of their own country. */
export const localDateFormat = "m/d/yyyy";

/** How a country writes dates and numbers. */
export interface CountryForms {
  locale: string;
  decimalSign: DecimalSign;
  /** Between thousands. */
  groupSign: string;
  /** Between day, month and year. */
  dateSign: string;
  startsWithYear: boolean;
  /** As in "May 5, 2026". */
  startsWithMonth: boolean;
  /** Such as "dd.mm.yyyy". */
  dateFormat: string;
  /** Such as "€". */
  currency: string;
  /** Such as "#,##0.00 €". */
  currencyFormat: string;
}

/** All others that are not listed get dollars. */
const countriesByCurrency = {
  EUR: "AT BE BG CY DE EE ES FI FR GR HR IE IT LT LU LV MT NL PT SI SK",
  GBP: "GB",
  CHF: "CH LI",
  JPY: "JP",
  CNY: "CN",
  KRW: "KR",
  INR: "IN",
  BRL: "BR",
  PLN: "PL",
  CZK: "CZ",
  HUF: "HU",
  RON: "RO",
  SEK: "SE",
  NOK: "NO",
  DKK: "DK",
  TRY: "TR",
  UAH: "UA",
};

function currencyFormatOf(locale: string): string {
  const country = new Intl.Locale(locale).maximize().region ?? "";
  const [currency = "USD"] =
    Object.entries(countriesByCurrency).find(([, countries]) => countries.includes(country)) ?? [];
  const amount = new Intl.NumberFormat(locale, { style: "currency", currency });
  const parts = amount.formatToParts(1).map(({ type, value }) => ({ type, value }));
  const symbol = parts.find(({ type }) => type === "currency")?.value ?? "$";
  return currencyCode(symbol, {
    isBehind: parts.at(-1)?.type === "currency",
    hasCents: parts.some(({ type }) => type === "fraction"),
  });
}

/** The library knows not every country, and would read and show its numbers as English ones. */
function teachLocale(locale: string): void {
  const parts = new Intl.NumberFormat(locale).formatToParts(12_345.6);
  const [decimal, group] = ["decimal", "group"].map(
    (wanted) => parts.find(({ type }) => type === wanted)?.value,
  );
  const date = new Intl.DateTimeFormat(locale).formatToParts();
  const first = date.find(({ type }) => type !== "literal")?.type;
  const [dateSep] = /[-./]/.exec(date.find(({ type }) => type === "literal")?.value ?? "") ?? ["/"];
  const dateOrder = first === "year" ? 2 : first === "day" ? 1 : 0;
  const like = getLocale(locale);
  if (like?.decimal === decimal && like?.format?.dateOrder === dateOrder) return;
  const format = { ...like?.format, dateOrder, dateSep, monthFirst: dateOrder === 0 } as const;
  addLocale({ ...like, decimal, group, format }, locale);
}

const known = new Map<string | undefined, CountryForms>();

export function formsOfLocale(wanted?: string): CountryForms {
  const made = known.get(wanted);
  if (made) return made;
  const { locale } = new Intl.NumberFormat(wanted).resolvedOptions();
  teachLocale(locale);
  const { decimal = ".", group = "", currency = "", format } = getLocale(locale) ?? {};
  const { dateOrder = 0, dateSep = "/", monthFirst = false } = format ?? {};
  const forms: CountryForms = {
    locale,
    decimalSign: decimal === "," ? "," : ".",
    groupSign: group,
    dateSign: dateSep,
    startsWithYear: dateOrder === 2,
    startsWithMonth: monthFirst,
    dateFormat: ["m/d/yyyy", `dd${dateSep}mm${dateSep}yyyy`, "yyyy-mm-dd"][dateOrder] ?? "",
    currency,
    currencyFormat: currencyFormatOf(locale),
  };
  known.set(wanted, forms);
  return forms;
}

/** How this system writes numbers and dates: what a user types is read so, and what he sees written so. */
export const userForms: CountryForms = { ...formsOfLocale() };

/** For the host, whose own settings may be of another country than those for numbers. */
export function setUserCountry(locale: string | undefined): void {
  if (locale) Object.assign(userForms, formsOfLocale(locale));
}
