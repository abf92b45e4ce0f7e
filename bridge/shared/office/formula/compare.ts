import { escapeRegExp } from "../../escaping.ts";
import { readTypedText } from "../typed-text.ts";
import type { Comparison } from "./tokenize.ts";
import { errorNamed, FormulaError, type FormulaValue, raise, toFifteenDigits } from "./values.ts";

const comparisons: Record<Comparison, (order: number) => boolean> = {
  "<=": (order) => order <= 0,
  ">=": (order) => order >= 0,
  "<>": (order) => order !== 0,
  "<": (order) => order < 0,
  ">": (order) => order > 0,
  "=": (order) => order === 0,
};

export const isComparison = (text: string): text is Comparison => Object.hasOwn(comparisons, text);

const collator = new Intl.Collator("en", { sensitivity: "accent" });
const typeOrder = ["number", "string", "boolean"];

/** Numbers come before texts, and those before TRUE and FALSE. An empty cell is 0, "" or FALSE. */
export function orderOf(left: FormulaValue, right: FormulaValue): number {
  const [a, b] = [left ?? emptyLike(right), right ?? emptyLike(left)];
  if (a instanceof FormulaError || b instanceof FormulaError)
    return raise(a instanceof FormulaError ? a : (b as FormulaError));
  if (typeof a === "string" && typeof b === "string")
    return a.toLowerCase() === b.toLowerCase() ? 0 : collator.compare(a, b);
  if (typeof a === typeof b)
    return Math.sign(toFifteenDigits(Number(a)) - toFifteenDigits(Number(b)));
  return typeOrder.indexOf(typeof a) - typeOrder.indexOf(typeof b);
}

function emptyLike(value: FormulaValue): number | string | boolean {
  if (typeof value === "string") return "";
  return typeof value === "boolean" ? false : 0;
}

export const compareValues = (op: Comparison, left: FormulaValue, right: FormulaValue): boolean =>
  comparisons[op](orderOf(left, right));

/** With "*" for any characters, "?" for one, and "~" before either for itself. */
export function wildcardPattern(text: string): RegExp {
  const pattern = text.replaceAll(/~[*?~]|[*?]|[^*?~]+|~/g, (part) => {
    if (part === "*") return ".*";
    return part === "?" ? "." : escapeRegExp(part.replace(/^~(?=[*?~])/, ""));
  });
  return new RegExp(`^${pattern}$`, "isu");
}

/** The test of COUNTIF and its like, for a criterion such as ">5", "done" or "a*". */
export function criterionTest(criterion: FormulaValue): (value: FormulaValue) => boolean {
  if (typeof criterion !== "string") {
    const wanted = criterion ?? 0;
    return (value) => isSame(value, wanted);
  }
  const [, written, rest = ""] = /^(<=|>=|<>|[<>=])?(.*)$/s.exec(criterion) ?? [];
  const op = written && isComparison(written) ? written : "=";
  if (rest === "") return emptyTest(written);
  const wanted = errorNamed(rest.toUpperCase()) ?? readTypedText(rest).value;
  if (op === "=" || op === "<>") {
    const pattern = typeof wanted === "string" ? wildcardPattern(wanted) : undefined;
    const matches = (value: FormulaValue) =>
      pattern ? typeof value === "string" && pattern.test(value) : isSame(value, wanted);
    return op === "=" ? matches : (value) => !matches(value);
  }
  return (value) =>
    typeof value === typeof wanted && value !== null && compareValues(op, value, wanted);
}

function emptyTest(written: string | undefined): (value: FormulaValue) => boolean {
  if (written === "<>") return (value) => value !== null;
  if (written === "=") return (value) => value === null;
  return written ? () => false : (value) => value === null || value === "";
}

/** A text that reads as the wanted number counts as that number. */
function isSame(value: FormulaValue, wanted: FormulaValue): boolean {
  if (value === null || value instanceof FormulaError || wanted instanceof FormulaError)
    return value === wanted;
  const found =
    typeof value === "string" && typeof wanted === "number" ? readTypedText(value).value : value;
  return typeof found === typeof wanted && compareValues("=", found, wanted);
}
