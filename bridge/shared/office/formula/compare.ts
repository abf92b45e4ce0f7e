import { userForms } from "../local-forms.ts";
import { readTypedText } from "../typed-text.ts";
import { caseChanges, toRoughSmall } from "./letter-case.ts";
import { countRead } from "./time-limit.ts";
import type { Comparison } from "./tokenize.ts";
import {
  errorNamed,
  FormulaError,
  formulaErrors,
  type FormulaValue,
  raise,
  toFifteenDigits,
} from "./values.ts";

const comparisons: Record<Comparison, (order: number) => boolean> = {
  "<=": (order) => order <= 0,
  ">=": (order) => order >= 0,
  "<>": (order) => order !== 0,
  "<": (order) => order < 0,
  ">": (order) => order > 0,
  "=": (order) => order === 0,
};

export const isComparison = (text: string): text is Comparison => Object.hasOwn(comparisons, text);

const collators = new Map<string, Intl.Collator>();

/** In the order of the user's language: 李 before 张 in Chinese, and "z" before "å" in Swedish. */
function compareTexts(left: string, right: string): number {
  const { locale } = userForms;
  let collator = collators.get(locale);
  if (!collator) {
    // Serbs and Montenegrins write two scripts. In "sr" alone, only the Cyrillic one has its order.
    const order = /^(?:sr|cnr)\b/.test(locale) ? "sr-Latn" : locale;
    collators.set(locale, (collator = new Intl.Collator(order, { sensitivity: "accent" })));
  }
  return collator.compare(left, right);
}

const typeOrder = ["number", "string", "boolean"];

/** Numbers come before texts, and those before TRUE and FALSE. An empty cell is 0, "" or FALSE. */
export function orderOf(left: FormulaValue, right: FormulaValue): number {
  const [a, b] = [left ?? emptyLike(right), right ?? emptyLike(left)];
  if (a instanceof FormulaError || b instanceof FormulaError)
    return raise(a instanceof FormulaError ? a : (b as FormulaError));
  if (typeof a === "string" && typeof b === "string") {
    countRead(a.length + b.length);
    return a.toLowerCase() === b.toLowerCase() ? 0 : compareTexts(a, b);
  }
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

/**
 * Whether two texts can't be equal, whatever their case. Most of a long list end otherwise than the wanted one, and all
 * other comparisons take many times as long.
 */
export function endOtherwise(one: string, other: string): boolean {
  const [a, b] = [one.charCodeAt(one.length - 1), other.charCodeAt(other.length - 1)];
  const areAscii = a >= 32 && a < 127 && b >= 32 && b < 127;
  // In ASCII, a capital and its small letter differ in this bit.
  return areAscii && (a | 32) !== (b | 32);
}

const anyText = Symbol("*");
const anyCharacter = Symbol("?");
/** Other programs take no more than 255 either. To find thousands in a long text takes seconds. */
const longestPattern = 300;

export const isPattern = (text: string): boolean => /[*?~]/.test(text);

/**
 * The test for a pattern with "*" for any characters, "?" for one, and "~" before either for itself.
 * No regular expression: a few stars in a file's formula would keep it busy for years.
 */
export function wildcardTest(pattern: string): (text: string) => boolean {
  const tests = caseChanges().map((change) => testIn(change, change(pattern)));
  const isWanted = (text: string) => tests.some((fits) => fits(text));
  if (tests.length === 1) return isWanted;
  // Most texts of a long list are none of those wanted, which one look tells.
  const isLike = testIn(toRoughSmall, toRoughSmall(pattern));
  return (text) => isLike(text) && isWanted(text);
}

function testIn(toSmall: (text: string) => string, plain: string): (text: string) => boolean {
  if (!isPattern(plain)) return (text) => !endOtherwise(text, plain) && toSmall(text) === plain;
  const parts = (plain.match(/~[*?~]|[^]/g) ?? []).map((part) => {
    if (part === "*") return anyText;
    return part === "?" ? anyCharacter : part.slice(-1);
  });
  if (parts.length > longestPattern) raise(formulaErrors.value);
  return (text) => {
    countRead(text.length);
    const characters = toSmall(text);
    // Where to go on when what follows the last star does not fit.
    let [retryPart, retryAt] = [-1, 0];
    let part = 0;
    for (let at = 0; at < characters.length;) {
      if (parts[part] === anyText) {
        retryPart = ++part;
        retryAt = at;
      } else if (parts[part] === anyCharacter || parts[part] === characters[at]) {
        part++;
        at++;
      } else if (retryPart >= 0) {
        part = retryPart;
        at = ++retryAt;
      } else return false;
    }
    return parts.slice(part).every((left) => left === anyText);
  };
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
    const fits = typeof wanted === "string" ? wildcardTest(wanted) : undefined;
    const matches = (value: FormulaValue) =>
      fits ? typeof value === "string" && fits(value) : isSame(value, wanted);
    return op === "=" ? matches : (value) => !matches(value);
  }
  return (value) =>
    typeof value === typeof wanted && value !== null && compareValues(op, value, wanted);
}

/** The value that a cell must equal to meet a criterion; undefined for one that asks for something else. */
export function wantedBy(criterion: FormulaValue): FormulaValue | undefined {
  if (typeof criterion !== "string") return criterion ?? 0;
  return /^(?:[<>=#]|$)|[*?~]/.test(criterion) ? undefined : readTypedText(criterion).value;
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
