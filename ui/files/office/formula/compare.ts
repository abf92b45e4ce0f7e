/*
 * Compares formula values, for the operators and for criteria. Both ways end in one table, which
 * gets two numbers or two lowercase texts, never one of each.
 */
import type { Comparison } from "./tokenize.ts";
import {
  type FormulaValue,
  numericValue,
  parseLooseNumber,
  valueToLowerText,
  valueToNumber,
} from "./values.ts";

const comparisons: Record<Comparison, <T extends number | string>(a: T, b: T) => boolean> = {
  "<=": (a, b) => a <= b,
  ">=": (a, b) => a >= b,
  "<>": (a, b) => a !== b,
  "<": (a, b) => a < b,
  ">": (a, b) => a > b,
  "=": (a, b) => a === b,
};

export const isComparison = (text: string): text is Comparison => Object.hasOwn(comparisons, text);

/** Compares as numbers when both are numeric, else as texts without case. */
export function compareValues(op: Comparison, left: FormulaValue, right: FormulaValue): boolean {
  const [a, b] = [numericValue(left), numericValue(right)];
  return a !== undefined && b !== undefined
    ? comparisons[op](a, b)
    : comparisons[op](valueToLowerText(left), valueToLowerText(right));
}

/** The test of COUNTIF and SUMIF, for a criterion such as ">5" or "done". No wildcards. */
export function matchesCriteria(value: FormulaValue, criterion: FormulaValue): boolean {
  const text = valueToLowerText(criterion).trim();
  // Two characters are tried before one, so ">=5" splits into ">=" and "5", not ">" and "=5".
  // Without an operator the whole text is kept and "=" applies.
  const written = [text.slice(0, 2), text.slice(0, 1)].find(isComparison);
  const op = written ?? "=";
  const rest = text.slice(written?.length);
  const number = parseLooseNumber(rest);
  if (number !== undefined && typeof value !== "boolean")
    return comparisons[op](valueToNumber(value), number);
  // Texts have no order here: ">b" matches nothing.
  return (op === "=" || op === "<>") && comparisons[op](valueToLowerText(value), rest);
}
