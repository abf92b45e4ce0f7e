import { dateSerial, msPerDay, readTypedText, serialEpoch } from "../../typed-text.ts";
import { isDateOrTime } from "../number-formats.ts";
import { formulaErrors, raise, uncalculated, valueToNumber } from "../values.ts";
import {
  type CallArguments,
  define,
  defineForRanges,
  type FormulaFunction,
  type FunctionTable,
} from "./call.ts";

/** The end of 9999. */
const lastSerial = 2_958_465;

/** An argument that is a day. */
function day(args: CallArguments, index: number): number {
  const serial = Math.trunc(args.number(index));
  return serial >= 0 && serial <= lastSerial ? serial : raise(formulaErrors.number);
}

/** In UTC, since a date in a cell has no time zone. */
export function dateOf(serial: number): Date {
  if (serial < 0 || serial >= lastSerial + 1) raise(formulaErrors.number);
  return new Date(serialEpoch + Math.round(serial * 86_400) * 1000);
}

/** Days and months beyond the end go on in the next month and year. */
function serialOf(year: number, month: number, dayOfMonth: number): number {
  const serial = (Date.UTC(year, month, dayOfMonth) - serialEpoch) / msPerDay;
  return serial >= 0 && serial <= lastSerial ? serial : raise(formulaErrors.number);
}

const partOf = (part: (date: Date) => number): FormulaFunction =>
  define(1, 1, (args) => part(dateOf(args.number(0))));

/** The day of the month stays, or becomes the last one of a shorter month. */
export function addMonths(serial: number, months: number): number {
  const date = dateOf(serial);
  const [year, month] = [date.getUTCFullYear(), date.getUTCMonth() + Math.trunc(months)];
  const lastDay = dateOf(serialOf(year, month + 1, 0)).getUTCDate();
  return serialOf(year, month, Math.min(date.getUTCDate(), lastDay));
}

/** How many weekdays come before a day. Day 0 is a Saturday. */
const weekdaysBefore = (serial: number) =>
  Math.floor(serial / 7) * 5 + Math.max(0, (serial % 7) - 2);

/** The weekday that has so many before it. */
const weekdayAfter = (count: number) => Math.floor(count / 5) * 7 + 2 + (count % 5);

/** Those that are no weekend, in order. */
function holidays(args: CallArguments, index: number): number[] {
  const serials = args
    .values(index)
    .filter((value) => value !== null)
    .map((value) => Math.trunc(valueToNumber(value)));
  return [...new Set(serials)].filter((serial) => serial % 7 >= 2).toSorted((a, b) => a - b);
}

// Neither looks at each day: where the end of a project is still open, its list has 46,000 for each row.
const networkDays = defineForRanges(2, 3, (args) => {
  const [start, end] = [day(args, 0), day(args, 1)];
  const [first, last] = [Math.min(start, end), Math.max(start, end)];
  const free = holidays(args, 2).filter((serial) => serial >= first && serial <= last);
  const count = weekdaysBefore(last + 1) - weekdaysBefore(first) - free.length;
  return start <= end ? count : -count;
});

const workday = defineForRanges(2, 3, (args) => {
  const [start, days, free] = [day(args, 0), Math.trunc(args.number(1)), holidays(args, 2)];
  if (days === 0) return start;
  const way = Math.sign(days);
  let before = days > 0 ? weekdaysBefore(start + 1) + days - 1 : weekdaysBefore(start) + days;
  for (const serial of days > 0 ? free : free.toReversed())
    if ((serial - start) * way > 0 && (weekdayAfter(before) - serial) * way >= 0) before += way;
  const end = weekdayAfter(before);
  return before >= 0 && end <= lastSerial ? end : raise(formulaErrors.number);
});

function dateDifference(args: CallArguments): number {
  const [start, end, unit] = [args.number(0), args.number(1), args.text(2).toUpperCase()];
  if (start > end) raise(formulaErrors.number);
  const [from, to] = [dateOf(start), dateOf(end)];
  const isEarlierDay = to.getUTCDate() < from.getUTCDate();
  const months =
    (to.getUTCFullYear() - from.getUTCFullYear()) * 12 +
    (to.getUTCMonth() - from.getUTCMonth()) -
    Number(isEarlierDay);
  const units: Partial<Record<string, () => number>> = {
    D: () => Math.trunc(end) - Math.trunc(start),
    M: () => months,
    Y: () => Math.floor(months / 12),
    YM: () => months % 12,
    // Other programs count these in ways of their own.
    MD: () => raise(uncalculated),
    YD: () => raise(uncalculated),
  };
  return (units[unit] ?? raise(formulaErrors.number))();
}

/** The day from 1, for the first, second or third way of counting; from 11 on, the first day differs. */
function weekday(args: CallArguments): number {
  const [fromSunday, kind] = [dateOf(args.number(0)).getUTCDay(), args.number(1, 1)];
  const fromMonday = (fromSunday + 6) % 7;
  if (kind >= 11 && kind < 18) return ((fromMonday - Math.trunc(kind) + 18) % 7) + 1;
  const ways: Partial<Record<number, number>> = {
    1: fromSunday + 1,
    2: fromMonday + 1,
    3: fromMonday,
  };
  return ways[kind] ?? raise(formulaErrors.number);
}

function today(): number {
  const now = new Date();
  return dateSerial(now.getFullYear(), now.getMonth() + 1, now.getDate()) ?? 0;
}

export const dateFunctions: FunctionTable = {
  TODAY: define(0, 0, today),
  NOW: define(0, 0, () => {
    const now = new Date();
    return today() + (now.getHours() * 3600 + now.getMinutes() * 60 + now.getSeconds()) / 86_400;
  }),
  DATE: define(3, 3, (args) => {
    const year = Math.trunc(args.number(0));
    return serialOf(
      year < 1900 ? year + 1900 : year,
      Math.trunc(args.number(1)) - 1,
      Math.trunc(args.number(2)),
    );
  }),
  TIME: define(3, 3, (args) => {
    const seconds = args.number(0) * 3600 + args.number(1) * 60 + args.number(2);
    return seconds < 0 ? raise(formulaErrors.number) : (seconds / 86_400) % 1;
  }),
  DATEVALUE: define(1, 1, (args) => {
    const { value, format } = readTypedText(args.text(0));
    const isDate = typeof value === "number" && isDateOrTime(format);
    return isDate ? Math.trunc(value) : raise(formulaErrors.value);
  }),
  YEAR: partOf((date) => date.getUTCFullYear()),
  MONTH: partOf((date) => date.getUTCMonth() + 1),
  DAY: partOf((date) => date.getUTCDate()),
  HOUR: partOf((date) => date.getUTCHours()),
  MINUTE: partOf((date) => date.getUTCMinutes()),
  SECOND: partOf((date) => date.getUTCSeconds()),
  WEEKDAY: define(1, 2, weekday),
  EDATE: define(2, 2, (args) => addMonths(args.number(0), args.number(1))),
  EOMONTH: define(2, 2, (args) => {
    const date = dateOf(args.number(0));
    const month = date.getUTCMonth() + Math.trunc(args.number(1));
    return serialOf(date.getUTCFullYear(), month + 1, 0);
  }),
  DAYS: define(2, 2, (args) => day(args, 0) - day(args, 1)),
  DATEDIF: define(3, 3, dateDifference),
  NETWORKDAYS: networkDays,
  WORKDAY: workday,
};
