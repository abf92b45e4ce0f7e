import { type DecimalSign, currencyCode } from "./typed-text.ts";

/** How a country writes dates and numbers. */
export interface CountryForms {
  locale: string;
  isDayFirst: boolean;
  decimalSign: DecimalSign;
  /** Such as "dd.mm.yyyy". */
  dateFormat: string;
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

export function formsOfLocale(locale?: string): CountryForms {
  const numbers = new Intl.NumberFormat(locale);
  const parts = new Intl.DateTimeFormat(locale).formatToParts();
  const order = parts.map(({ type }) => type).filter((type) => type !== "literal");
  const sign = parts.find(({ type }) => type === "literal")?.value.trim() === "." ? "." : "/";
  const byFirst = { day: `dd${sign}mm${sign}yyyy`, year: "yyyy-mm-dd" };
  return {
    locale: numbers.resolvedOptions().locale,
    isDayFirst: order[0] === "day",
    decimalSign: numbers.format(0.5).includes(",") ? "," : ".",
    dateFormat: byFirst[order[0] as keyof typeof byFirst] ?? "m/d/yyyy",
    currencyFormat: currencyFormatOf(numbers.resolvedOptions().locale),
  };
}

/** How this system writes numbers and dates: what a user types is read so, and what he sees written so. */
export const userForms = formsOfLocale();
