/*
 * Calculates totals, averages, ranks, counts and joined texts over whole ranges. The table at the
 * end ties each spreadsheet name to a function that gets its arguments through `CallArguments`.
 * Simple ones are built by `ofNumbers`, which hands over just the numbers; those that must see
 * blanks, errors or the shape of a range ask for values or rows instead. Errors travel as
 * exceptions through `raise`. `sum` and `average` also serve the conditional functions.
 */
import { readTypedText } from "../../typed-text.ts";
import {
  FormulaError,
  formulaErrors,
  type FormulaValue,
  raise,
  valueToLocalText,
  uncalculated,
} from "../values.ts";
import { defineForRanges, type FormulaFunction, type FunctionTable } from "./call.ts";

const mostArguments = 255;

/** With what each addition loses. Over thousands of amounts that would become a fraction of a cent. */
export function sum(numbers: number[]): number {
  let total = 0;
  let lost = 0;
  for (const number of numbers) {
    const next = total + number;
    // Subtracting the new total from the larger operand first brings back the digits that the
    // smaller one lost. For 1e16, 1 and -1e16, the second step keeps 1 in `lost` while `total`
    // stays 1e16, so the result is 1 and not 0.
    lost += Math.abs(total) < Math.abs(number) ? number - next + total : total - next + number;
    total = next;
  }
  // After an overflow, `lost` is infinite or NaN too, and adding it could turn Infinity into NaN.
  return Number.isFinite(total) ? total + lost : total;
}

const ofNumbers = (combine: (numbers: number[]) => number): FormulaFunction =>
  defineForRanges(1, mostArguments, (args) => combine(args.numbers()));

/**
 * Going pair by pair avoids spreading a long list into arguments, which can overflow the stack.
 * The start value makes the result 0 when there are no numbers.
 */
const extreme = (pick: (a: number, b: number) => number) =>
  ofNumbers((numbers) => numbers.reduce((a, b) => pick(a, b), numbers[0] ?? 0));

export const average = (numbers: number[]): number =>
  numbers.length > 0 ? sum(numbers) / numbers.length : raise(formulaErrors.divisionByZero);

function standardDeviation(numbers: number[], degrees: number): number {
  // `degrees` is the divisor: one less than the count for a sample, the count itself for STDEV.P.
  // So a single number is an error in STDEV but gives 0 in STDEV.P.
  if (degrees < 1) raise(formulaErrors.divisionByZero);
  const mean = average(numbers);
  return Math.sqrt(sum(numbers.map((number) => (number - mean) ** 2)) / degrees);
}

const ofSample = ofNumbers((numbers) => standardDeviation(numbers, numbers.length - 1));

function median(numbers: number[]): number {
  const sorted = numbers.toSorted((a, b) => a - b);
  const half = sorted.length / 2;
  // For three numbers, half is 1.5 and both indexes are 1, the middle one. For four, they are 1
  // and 2. With none, the first index is -1, which finds nothing and leads to the error.
  const [low, high] = [sorted[Math.ceil(half) - 1], sorted[Math.floor(half)]];
  return low === undefined || high === undefined ? raise(formulaErrors.number) : (low + high) / 2;
}

/** The n-th of the sorted numbers. */
const nth = (direction: 1 | -1): FormulaFunction =>
  defineForRanges(2, 2, (args) => {
    const sorted = args.numbers(0, 1).toSorted((a, b) => (a - b) * direction);
    // A position with a fraction is rounded up, so 1.2 takes the second number. Zero, negative
    // positions and those past the end find nothing and raise the error.
    return sorted[Math.ceil(args.number(1)) - 1] ?? raise(formulaErrors.number);
  });

const rank = defineForRanges(2, 3, (args) => {
  const [number, numbers, isRising] = [args.number(0), args.numbers(1, 2), args.number(2, 0) !== 0];
  if (!numbers.includes(number)) raise(formulaErrors.notAvailable);
  // Equal numbers share a rank and the next rank is skipped: among 30, 20, 20 and 10, both 20s are
  // 2 and the 10 is 4.
  return numbers.filter((each) => (isRising ? each < number : each > number)).length + 1;
});

const isFilled = (value: FormulaValue) => value !== null;

const sumProduct = defineForRanges(1, mostArguments, (args) => {
  const [first = [], ...others] = Array.from({ length: args.count }, (_, index) =>
    args.rows(index),
  );
  if (others.some((rows) => rows.length !== first.length || rows[0]?.length !== first[0]?.length))
    raise(formulaErrors.value);
  // Texts, blanks, TRUE and FALSE count as 0, so a comparison has to be turned into numbers first,
  // as `(B1:B3="apple")*C1:C3` does. An error is raised even where another factor is 0.
  const factor = (value: FormulaValue | undefined) => {
    if (value instanceof FormulaError) raise(value);
    return typeof value === "number" ? value : 0;
  };
  return sum(
    first.flatMap((cells, row) =>
      cells.map((cell, col) =>
        others.reduce((product, rows) => product * factor(rows[row]?.[col]), factor(cell)),
      ),
    ),
  );
});

function numbersIn(values: FormulaValue[]): number[] {
  return values.flatMap((value) => {
    if (value instanceof FormulaError) raise(value);
    return typeof value === "number" ? [value] : [];
  });
}

/** By the code of SUBTOTAL. */
const subtotals: Partial<Record<number, (values: FormulaValue[]) => number>> = {
  1: (values) => average(numbersIn(values)),
  2: (values) => values.filter((value) => typeof value === "number").length,
  3: (values) => values.filter(isFilled).length,
  4: (values) => numbersIn(values).reduce((a, b) => Math.max(a, b), -Infinity),
  5: (values) => numbersIn(values).reduce((a, b) => Math.min(a, b), Infinity),
  9: (values) => sum(numbersIn(values)),
};

const subtotal = defineForRanges(2, mostArguments, (args) => {
  // Codes from 101 on share the entry of their last two digits, so 109 sums like 9.
  const combine = subtotals[args.number(0) % 100] ?? raise(uncalculated);
  const ranges = Array.from({ length: args.count - 1 }, (_, index) => args.shownRows(index + 1));
  const result = combine(ranges.flat(2));
  // The largest and smallest of no numbers are still -Infinity and Infinity here, and become 0.
  return Number.isFinite(result) ? result : 0;
});

const joinTexts = defineForRanges(1, mostArguments, (args) =>
  args.values().map(textOrRaise).join(""),
);

function textOrRaise(value: FormulaValue): string {
  return value instanceof FormulaError ? raise(value) : valueToLocalText(value);
}

/** Outside of a range, a text such as "5" counts too. */
const countsAsNumber = (value: FormulaValue) =>
  typeof value === "string"
    ? typeof readTypedText(value).value === "number"
    : !(value instanceof FormulaError);

export const aggregateFunctions: FunctionTable = {
  SUM: ofNumbers(sum),
  PRODUCT: ofNumbers((numbers) =>
    numbers.length > 0 ? numbers.reduce((product, number) => product * number) : 0,
  ),
  AVERAGE: ofNumbers(average),
  MEDIAN: ofNumbers(median),
  STDEV: ofSample,
  "STDEV.S": ofSample,
  "STDEV.P": ofNumbers((numbers) => standardDeviation(numbers, numbers.length)),
  MIN: extreme(Math.min),
  MAX: extreme(Math.max),
  LARGE: nth(-1),
  SMALL: nth(1),
  RANK: rank,
  "RANK.EQ": rank,
  COUNT: defineForRanges(1, mostArguments, (args) => {
    // In a range, only number cells count. An argument given directly is read with `result`, so
    // that an error is left out of the count instead of ending it: COUNT("5","x",1/0,) is 2, from
    // "5" and the omitted last argument.
    const counts = Array.from({ length: args.count }, (_, index) =>
      args.hasCells(index)
        ? args
            .rows(index)
            .flat()
            .filter((value) => typeof value === "number").length
        : Number(countsAsNumber(args.result(index))),
    );
    return sum(counts);
  }),
  COUNTA: defineForRanges(1, mostArguments, (args) => args.values().filter(isFilled).length),
  COUNTBLANK: defineForRanges(1, 1, (args) => {
    const values = args.values();
    // An empty text counts as blank here, although COUNTA counts it as filled.
    const filled = values.filter((value) => value !== null && value !== "").length;
    const range = args.range(0)?.range;
    // `values` lacks the end of a very large range.
    const count = range
      ? (range.maxRow - range.minRow + 1) * (range.maxCol - range.minCol + 1)
      : values.length;
    return count - filled;
  }),
  SUBTOTAL: subtotal,
  SUMPRODUCT: sumProduct,
  CONCATENATE: joinTexts,
  CONCAT: joinTexts,
  TEXTJOIN: defineForRanges(3, mostArguments, (args) => {
    const [separator, skipsEmpty] = [args.text(0), args.boolean(1)];
    const texts = args.values(2).map(textOrRaise);
    return texts.filter((text) => text !== "" || !skipsEmpty).join(separator);
  }),
};
