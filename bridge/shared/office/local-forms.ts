import { addLocale, getLocale } from "numfmt";
import { plainLocale } from "../plain-locale.ts";

type DecimalSign = "." | ",";

/** In a format code, letters would mean parts of a date. */
const codeOf = (currency: string) => (/^\p{Sc}$/u.test(currency) ? currency : `[$${currency}]`);
export function currencyCode(currency: string, { isBehind = false, hasCents = true } = {}): string {
  const amount = hasCents ? "#,##0.00" : "#,##0";
  if (isBehind) return `${amount} ${codeOf(currency)}`;
  return `${codeOf(currency)}${currency.length > 1 ? " " : ""}${amount}`;
}
/** Spreadsheet programs show it in the order of their own country. */
export const localDateFormat = "m/d/yyyy";

/** A model writes each date as "2026-03-31". A person who does wants to see it so. */
export const withLocalDates = (format: string | undefined): string | undefined =>
  format?.replace("yyyy-mm-dd", localDateFormat);

/** How a country writes dates and numbers. */
export interface CountryForms {
  locale: string;
  decimalSign: DecimalSign;
  /** Between thousands. */
  groupSign: string;
  /** Between the arguments of a formula, and the fields of a CSV file. */
  listSign: "," | ";";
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
  /** Such as "€". */
  currency: string;
  /** Such as "#,##0.00 €". */
  currencyFormat: string;
  /** For an amount that is written without cents, as nearly all are where no coins are in use. */
  wholeCurrencyFormat: string;
}

/** Those of a single country. Their codes begin with that of the country. */
const ownCurrencies = `
  AED AFN ALL AMD AOA ARS AUD AWG AZN BAM BBD BDT BHD BIF BMD BND BOB BRL BSD BTN BWP BYN BZD
  CAD CDF CHF CLP CNY COP CRC CUP CVE CZK DJF DKK DOP DZD EGP ERN ETB FJD FKP GBP GEL GHS GIP
  GMD GNF GTQ GYD HKD HNL HTG HUF IDR ILS INR IQD IRR ISK JMD JOD JPY KES KGS KHR KMF KPW KRW
  KWD KYD KZT LAK LBP LKR LRD LSL LYD MAD MDL MGA MKD MMK MNT MOP MRU MUR MVR MWK MXN MYR MZN
  NAD NGN NIO NOK NPR NZD OMR PAB PEN PGK PHP PKR PLN PYG QAR RON RSD RUB RWF SAR SBD SCR SDG
  SEK SGD SHP SLE SOS SRD SSP STN SYP SZL THB TJS TMT TND TOP TRY TTD TWD TZS UAH UGX UYU UZS
  VES VND VUV WST YER ZAR ZMW`.split(/\s+/);

/** All others that are not listed get dollars. */
const sharedCurrencies = {
  EUR: "AD AT AX BE BG BL CY DE EE ES FI FR GF GP GR HR IE IT LT LU LV MC ME MF MQ MT NL PM PT RE SI SK SM VA XK YT",
  GBP: "GG IM JE",
  CHF: "LI",
  DKK: "FO GL",
  ILS: "PS",
  XAF: "CF CG CM GA GQ TD",
  XCD: "AG AI DM GD KN LC MS VC",
  XOF: "BF BJ CI GW ML NE SN TG",
  XPF: "NC PF WF",
};

/**
 * By the standard for currencies. Browsers also leave them out where no coins are in use: a Hungarian price
 * of 78,50 Ft would be shown as 79 Ft.
 */
const withoutCents = new Set(
  "BIF CLP DJF GNF ISK JPY KMF KRW PYG RWF UGX VND VUV XAF XOF XPF".split(" "),
);

interface Currency {
  symbol: string;
  isBehind: boolean;
  /** Such as "#,##0.00 €". */
  format: string;
  wholeFormat: string;
}

function currencyOf(locale: string): Currency {
  const country = new Intl.Locale(locale).maximize().region ?? "US";
  const [shared] =
    Object.entries(sharedCurrencies).find(([, countries]) => countries.includes(country)) ?? [];
  const currency = shared ?? ownCurrencies.find((code) => code.startsWith(country)) ?? "USD";
  const amount = new Intl.NumberFormat(locale, { style: "currency", currency });
  const parts = amount.formatToParts(1).map(({ type, value }) => ({ type, value }));
  // Japanese has a wide sign, which keyboards lack.
  const symbol = parts.find(({ type }) => type === "currency")?.value.normalize("NFKC") ?? "$";
  const isBehind = parts.at(-1)?.type === "currency";
  const format = currencyCode(symbol, { isBehind, hasCents: !withoutCents.has(currency) });
  const hasCoins = amount.resolvedOptions().maximumFractionDigits !== 0;
  const wholeFormat = hasCoins ? format : currencyCode(symbol, { isBehind, hasCents: false });
  return { symbol, isBehind, format, wholeFormat };
}

/** The first of a date's own. */
const signBetween = (date: Intl.DateTimeFormatPart[]) =>
  /[-./]/.exec(date.find(({ type }) => type === "literal")?.value ?? "")?.[0];

/** The library knows not every country, and would take its numbers and amounts for American ones. */
function teachLocale(locale: string, { symbol, isBehind }: Currency): void {
  // Numbers are shown in Latin digits, and so with their signs.
  const parts = new Intl.NumberFormat(locale, { numberingSystem: "latn" }).formatToParts(12_345.6);
  // All Swiss write amounts as 1'234.50, and all Belgians as 1.234,50. Of those who speak French, browsers
  // don't know it.
  const isBelgian = locale.endsWith("-BE");
  const ownSigns = symbol === "CHF" ? [".", "’"] : isBelgian ? [",", "."] : undefined;
  const [decimal, group] =
    ownSigns ??
    ["decimal", "group"].map((wanted) => parts.find(({ type }) => type === wanted)?.value);
  const date = new Intl.DateTimeFormat(locale).formatToParts();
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
  addLocale({ ...like, ...(!isKnown && { decimal, group }), currency: symbol, format }, locale);
}

const known = new Map<string | undefined, CountryForms>();

export function formsOfLocale(wanted?: string): CountryForms {
  const made = known.get(wanted);
  if (made) return made;
  const resolved = new Intl.NumberFormat(wanted).resolvedOptions().locale;
  // The library takes no script either.
  const { language, region } = new Intl.Locale(plainLocale(resolved)).maximize();
  const locale = [language, region].filter(Boolean).join("-");
  const latinDigits = new Intl.NumberFormat(locale, { numberingSystem: "latn" });
  const currency = currencyOf(locale);
  teachLocale(locale, currency);
  const { decimal = ".", group = "", format } = getLocale(locale) ?? {};
  const { dateOrder = 0, dateSep = "/", monthFirst = false } = format ?? {};
  const date = new Intl.DateTimeFormat(locale);
  const dateParts = date.formatToParts();
  const last = dateParts.at(-1);
  const dateEnd = last?.type === "literal" ? last.value : "";
  const dateFormat = [
    "m/d/yyyy",
    `dd${dateSep}mm${dateSep}yyyy`,
    `yyyy${dateSep}mm${dateSep}dd${dateEnd === dateSep ? dateEnd : ""}`,
  ][dateOrder];
  const { calendar } = date.resolvedOptions();
  const forms: CountryForms = {
    locale,
    decimalSign: decimal === "," ? "," : ".",
    groupSign: group,
    listSign: decimal === "," || currency.symbol === "CHF" ? ";" : ",",
    hasPairs: /^\d\d\D\d\d\D/.test(latinDigits.format(1_234_567)),
    dateSign: dateSep,
    otherDateSign: signBetween(dateParts) ?? dateSep,
    startsWithYear: dateOrder === 2,
    startsWithMonth: monthFirst,
    dateEnd,
    dateFormat: dateFormat ?? "",
    buddhistFormat: calendar === "buddhist" ? `[$-1070000]${dateFormat}` : undefined,
    currency: currency.symbol,
    currencyFormat: currency.format,
    wholeCurrencyFormat: currency.wholeFormat,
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
