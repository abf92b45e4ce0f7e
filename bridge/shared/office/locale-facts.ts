import { plainLocale } from "../plain-locale.ts";

/** In a format code, letters would mean parts of a date. */
const codeOf = (currency: string) => (/^\p{Sc}$/u.test(currency) ? currency : `[$${currency}]`);
export function currencyCode(currency: string, { isBehind = false, hasCents = true } = {}): string {
  const amount = hasCents ? "#,##0.00" : "#,##0";
  if (isBehind) return `${amount} ${codeOf(currency)}`;
  return `${codeOf(currency)}${currency.length > 1 ? " " : ""}${amount}`;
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
  /** Of a day in numbers. */
  date: Intl.DateTimeFormatPart[];
  calendar: string;
}

export function readLocaleFacts(wanted?: string): LocaleFacts {
  const resolved = new Intl.NumberFormat(wanted).resolvedOptions().locale;
  // The library for number formats takes no script either.
  const { language, region } = new Intl.Locale(plainLocale(resolved)).maximize();
  const locale = [language, region].filter(Boolean).join("-");
  const date = new Intl.DateTimeFormat(locale);
  return {
    locale,
    currency: currencyOf(locale),
    number: new Intl.NumberFormat(locale, { numberingSystem: "latn" }).formatToParts(1_234_567.8),
    date: date.formatToParts(),
    calendar: date.resolvedOptions().calendar,
  };
}
