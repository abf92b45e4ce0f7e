/*
 * Holds the spreadsheet functions by upper-case name; each takes CallArguments and returns one
 * value or raises a FormulaError. Because arguments are evaluated on request, IF and IFERROR can
 * leave a branch or fallback untouched. Aggregates such as SUM share ofNumbers, which skips what
 * is not numeric, whereas SUMIF converts its matches with valueToNumber, which raises #VALUE! for
 * such a text.
 */
import { matchesCriteria } from "./compare.ts";
import {
  FormulaError,
  type FormulaValue,
  isErrorText,
  numericValue,
  raise,
  valueToBoolean,
  valueToLowerText,
  valueToNumber,
  valueToText,
} from "./values.ts";

/** An argument is evaluated when it is asked for. A missing one without a fallback is an error. */
export interface CallArguments {
  readonly count: number;
  value(index: number, fallback?: FormulaValue): FormulaValue;
  number(index: number, fallback?: number): number;
  text(index: number, fallback?: string): string;
  /** The cells of an argument that must be written as a range. */
  rows(index: number): FormulaValue[][];
  /** The values of the arguments, with all cells of each range. */
  flatten(from?: number, to?: number): FormulaValue[];
}

type FormulaFunction = (args: CallArguments) => FormulaValue;

const sum = (numbers: number[]) => numbers.reduce((total, number) => total + number, 0);

const ofNumbers =
  (combine: (numbers: number[]) => number): FormulaFunction =>
  (args) =>
    combine(
      args
        .flatten()
        .map(numericValue)
        .filter((number) => number !== undefined),
    );

/**
 * Starts from the first number, not from 0, so MAX(-1,-3) is -1; with no numbers the result is 0.
 * Math.min and Math.max are wrapped because reduce would also pass them its index and array.
 */
const extreme = (pick: (a: number, b: number) => number) =>
  ofNumbers((numbers) => numbers.reduce((a, b) => pick(a, b), numbers[0] ?? 0));

/** A double holds 15 digits. Beyond them 19.99 * 100 is 1998.9999999999998, and rounds down wrongly. */
const toFifteenDigits = (number: number) =>
  Number.isInteger(number) ? number : Number(number.toPrecision(15));

const rounding =
  (toWhole: (number: number) => number): FormulaFunction =>
  (args) => {
    const [number, scale] = [args.number(0), 10 ** args.number(1, 0)];
    // For ROUND(1.005,2) the product 100.49999999999999 is first restored to 100.5, then rounds to
    // 101 and gives 1.01. A negative digit count makes the scale less than 1: ROUND(1234,-2)
    // rounds 12.34 to 12 and returns 1200.
    return toFifteenDigits(toWhole(toFifteenDigits(number * scale)) / scale);
  };

const concatenate: FormulaFunction = (args) => args.flatten().map(valueToText).join("");

function ifError(args: CallArguments): FormulaValue {
  let value;
  try {
    value = args.value(0);
  } catch (error) {
    // Other errors must pass through, above all the one that unwinds a deep chain of references;
    // caught here, it would be taken for a failed formula.
    if (!(error instanceof FormulaError)) throw error;
    return args.count > 1 ? args.value(1) : raise("#N/A");
  }
  // An error in another cell arrives as a text, not as an exception, so it needs this second
  // check.
  return isErrorText(value) ? args.value(1, value) : value;
}

function countIf(args: CallArguments): number {
  if (args.count !== 2) raise("#VALUE!");
  const [values, criterion] = [args.rows(0).flat(), args.value(1)];
  return values.filter((value) => matchesCriteria(value, criterion)).length;
}

function sumIf(args: CallArguments): number {
  if (args.count < 2) raise("#VALUE!");
  const [values, criterion] = [args.rows(0).flat(), args.value(1)];
  // Cells pair up by position; a match beyond the end of the summed cells adds 0.
  const summed = args.count > 2 ? args.flatten(2, 3) : values;
  return sum(
    values.map((value, at) =>
      matchesCriteria(value, criterion) ? valueToNumber(summed[at] ?? 0) : 0,
    ),
  );
}

function verticalLookup(args: CallArguments): FormulaValue {
  if (args.count < 3) raise("#VALUE!");
  const [key, rows, column] = [args.text(0).toLowerCase(), args.rows(1), args.number(2)];
  const row = rows.find(([first = ""]) => valueToLowerText(first) === key) ?? raise("#N/A");
  // Columns count from 1. One outside the range finds undefined and gives #REF!, whereas a blank
  // cell is "" and is returned.
  return row[column - 1] ?? raise("#REF!");
}

function formatText(args: CallArguments): string {
  const [value, format] = [args.value(0), args.text(1, "")];
  const number = numericValue(value);
  if (number === undefined || !Number.isFinite(number)) return valueToText(value);
  // Tested first, so that "0.00%" counts as a percentage. 0.256 becomes 2560 / 100, hence 25.6%.
  if (format.includes("%")) return `${Math.round(number * 10_000) / 100}%`;
  if (format.includes(".00")) return number.toFixed(2);
  return valueToText(format.includes("0") ? Math.round(number) : number);
}

export const formulaFunctions: Partial<Record<string, FormulaFunction>> = {
  SUM: ofNumbers(sum),
  AVERAGE: ofNumbers((all) => (all.length > 0 ? sum(all) / all.length : raise("#DIV/0!"))),
  COUNT: ofNumbers((all) => all.length),
  COUNTA: (args) => args.flatten().filter((value) => valueToText(value).trim() !== "").length,
  MIN: extreme(Math.min),
  MAX: extreme(Math.max),
  COUNTIF: countIf,
  SUMIF: sumIf,
  VLOOKUP: verticalLookup,

  IF: (args) => (valueToBoolean(args.value(0)) ? args.value(1, true) : args.value(2, false)),
  IFERROR: ifError,
  AND: (args) => args.flatten().every(valueToBoolean),
  OR: (args) => args.flatten().some(valueToBoolean),
  NOT: (args) => !valueToBoolean(args.value(0)),

  CONCATENATE: concatenate,
  CONCAT: concatenate,
  LEN: (args) => args.text(0).length,
  UPPER: (args) => args.text(0).toUpperCase(),
  LOWER: (args) => args.text(0).toLowerCase(),
  TRIM: (args) => args.text(0).trim(),
  LEFT: (args) => args.text(0).slice(0, args.number(1, 1)),
  RIGHT: (args) => {
    const [text, count] = [args.text(0), args.number(1, 1)];
    // Without the lower limit of 0, RIGHT("abc",5) would slice from -2 and return "bc".
    return text.slice(Math.max(0, text.length - count));
  },
  MID: (args) => {
    const [text, start] = [args.text(0), Math.max(0, args.number(1) - 1)];
    return text.slice(start, start + args.number(2));
  },
  TEXT: formatText,

  ROUND: rounding(Math.round),
  ROUNDUP: rounding((number) => (number >= 0 ? Math.ceil(number) : Math.floor(number))),
  ROUNDDOWN: rounding(Math.trunc),
  ABS: (args) => Math.abs(args.number(0)),
  SQRT: (args) => {
    const number = args.number(0);
    return number < 0 ? raise("#NUM!") : Math.sqrt(number);
  },
  // A power with no real result is NaN, which valueToText shows as #NUM!.
  POWER: (args) => args.number(0) ** args.number(1),
  MOD: (args) => {
    const [number, divisor] = [args.number(0), args.number(1)];
    // The result takes the sign of the divisor, unlike with %: MOD(-1,3) is -1 - 3 * -1 = 2.
    return divisor === 0 ? raise("#DIV/0!") : number - divisor * Math.floor(number / divisor);
  },
  INT: (args) => Math.floor(toFifteenDigits(args.number(0))),

  // The day in UTC, written in the form that parseCellDate reads, also as UTC.
  TODAY: () => new Date().toISOString().slice(0, 10),
  NOW: () => new Date().toISOString().slice(0, 16).replace("T", " "),
};
