import type { NumberFormat } from "./sheet.ts";
import { parseLooseNumber } from "./values.ts";

const inLocale = (options: Intl.NumberFormatOptions) => {
  const format = new Intl.NumberFormat(undefined, options);
  return (number: number) => format.format(number);
};

export const formatUpToTwoDecimals = inLocale({ maximumFractionDigits: 2 });
// A date in a cell has no time zone: it is read and shown as UTC, so it is the same day everywhere.
const shortDate = new Intl.DateTimeFormat(undefined, { timeZone: "UTC" });

const numberFormats = {
  // Adding 0 turns -0 into 0.
  integer: (number: number) => formatUpToTwoDecimals(Math.round(number) + 0),
  number: inLocale({ minimumFractionDigits: 2, maximumFractionDigits: 2 }),
  currency: inLocale({ style: "currency", currency: "USD" }),
  percent: (number: number) => `${formatUpToTwoDecimals(number * 100)}%`,
};

/** Reads YYYY-MM-DD, with or without HH:MM. */
export function parseCellDate(text: string): Date | undefined {
  const [, day, time = "00:00"] = /^(\d{4}-\d\d-\d\d)(?:[ T](\d\d:\d\d))?$/.exec(text.trim()) ?? [];
  const date = new Date(`${day}T${time}Z`);
  // `Date` takes February 30 for a day in March.
  return day && date.toJSON()?.startsWith(day) ? date : undefined;
}

/** A text that does not fit the format is shown as it is. */
export function formatCellNumber(text: string, format: NumberFormat = "general"): string {
  if (format === "general") return text;
  if (format === "date") {
    const date = parseCellDate(text);
    return date ? shortDate.format(date) : text;
  }
  const number = parseLooseNumber(text);
  return number === undefined ? text : numberFormats[format](number);
}
