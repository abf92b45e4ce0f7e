import type { DecimalSign } from "./typed-text.ts";

/** How a country writes dates and numbers. */
export interface CountryForms {
  locale: string;
  isDayFirst: boolean;
  decimalSign: DecimalSign;
  /** Such as "dd.mm.yyyy". */
  dateFormat: string;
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
  };
}

/** Those of this system: what a user types reads in them, and what he sees is written in them. */
export const userForms = formsOfLocale();
