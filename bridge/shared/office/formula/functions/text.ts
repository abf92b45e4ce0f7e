/*
 * Cuts, searches, replaces and formats texts. Positions in formulas count from 1 and JavaScript's
 * from 0, so each function shifts them once on the way in, and a search shifts its result back.
 * Counts and positions go through `whole`, which drops fractions and refuses values below a limit.
 * Lengths are in UTF-16 units, as in JavaScript strings.
 */
import { wildcardTest } from "../compare.ts";
import { findInAnyCase, toCapitals, toSmall } from "../letter-case.ts";
import { textFormat } from "../number-formats.ts";
import { formatAsTyped } from "../typed-format.ts";
import { formulaErrors, raise, readOperand, valueToText } from "../values.ts";
import { type CallArguments, define, type FormulaFunction, type FunctionTable } from "./call.ts";

/** A count or position that may not be less than `least`. */
function whole(args: CallArguments, index: number, least: number, fallback?: number): number {
  // The fraction goes first, so 0.9 becomes 0 and fails where at least 1 is needed.
  const number = Math.trunc(args.number(index, fallback));
  return number >= least ? number : raise(formulaErrors.value);
}

const ofText = (change: (text: string) => string | number): FormulaFunction =>
  define(1, 1, (args) => change(args.text(0)));

/** The position of a text in another, from 1. */
const finding = (find: (text: string, wanted: string) => number): FormulaFunction =>
  define(2, 3, (args) => {
    const [wanted, text, start] = [args.text(0), args.text(1), whole(args, 2, 1, 1)];
    // A start just after the last character is allowed, and searches an empty rest. For "n" in
    // "banana" from 4, the rest "ana" has it at 1, so the result is 1 + 4 = 5.
    const found = start > text.length + 1 ? -1 : find(text.slice(start - 1), wanted);
    return found < 0 ? raise(formulaErrors.value) : found + start;
  });

function search(text: string, wanted: string): number {
  if (!/[*?~]/.test(wanted)) return findInAnyCase(text, wanted);
  // Else each start would be tried to the end of the text.
  if (!wildcardTest(`*${wanted}*`)(text)) return -1;
  // The added star lets the text go on after the match, so the first start that fits is the
  // position.
  const fits = wildcardTest(`${wanted}*`);
  // Includes the empty end of the text, where a pattern such as * still fits.
  for (let start = 0; start <= text.length; start++) if (fits(text.slice(start))) return start;
  return -1;
}

function substitute(args: CallArguments): string {
  const [text, old, replacement] = [args.text(0), args.text(1), args.text(2)];
  // An empty text would be found between all characters.
  if (old === "") return text;
  // The replacement is passed as a function so that $& or $1 in it stays plain text.
  if (!args.has(3)) return text.replaceAll(old, () => replacement);
  const parts = text.split(old);
  const nth = whole(args, 3, 1);
  // Two occurrences make three parts, so the nth exists only if nth is below their number. In
  // "a-b-c", replacing the second "-" by "+" joins "a-b", "+" and "c".
  return nth < parts.length
    ? parts.slice(0, nth).join(old) + replacement + parts.slice(nth).join(old)
    : text;
}

export const textFunctions: FunctionTable = {
  LEN: ofText((text) => text.length),
  UPPER: ofText(toCapitals),
  LOWER: ofText(toSmall),
  PROPER: ofText((text) => toSmall(text).replaceAll(/(?<!\p{L})\p{L}/gu, toCapitals)),
  TRIM: ofText((text) => text.replace(/^ +| +$/g, "").replaceAll(/ {2,}/g, " ")),
  LEFT: define(1, 2, (args) => args.text(0).slice(0, whole(args, 1, 0, 1))),
  RIGHT: define(1, 2, (args) => {
    const [text, count] = [args.text(0), whole(args, 1, 0, 1)];
    // Slicing from -count would return the whole text for a count of 0; the maximum covers counts
    // longer than the text.
    return text.slice(Math.max(0, text.length - count));
  }),
  MID: define(3, 3, (args) => {
    const start = whole(args, 1, 1) - 1;
    return args.text(0).slice(start, start + whole(args, 2, 0));
  }),
  FIND: finding((text, wanted) => text.indexOf(wanted)),
  SEARCH: finding(search),
  SUBSTITUTE: define(3, 4, substitute),
  REPLACE: define(4, 4, (args) => {
    const [text, start] = [args.text(0), whole(args, 1, 1) - 1];
    // REPLACE("abcdef", 2, 3, "X") keeps "a", skips three characters and gives "aXef".
    return text.slice(0, start) + args.text(3) + text.slice(start + whole(args, 2, 0));
  }),
  REPT: define(2, 2, (args) => {
    const [text, count] = [args.text(0), whole(args, 1, 0)];
    // The length is checked before repeating, so a huge count builds no huge string.
    return text.length * count > 32_767 ? raise(formulaErrors.value) : text.repeat(count);
  }),
  EXACT: define(2, 2, (args) => args.text(0) === args.text(1)),
  VALUE: define(1, 1, (args) => args.number(0)),
  TEXT: define(2, 2, (args) => {
    const value = args.value(0) ?? 0;
    // Booleans become their words, whatever the format code.
    if (typeof value === "boolean") return valueToText(value);
    const code = args.text(1);
    // A text that reads as a number is formatted as one, except under the text format, which keeps
    // it as typed.
    const read = typeof value === "string" && code !== textFormat ? readOperand(value) : value;
    return formatAsTyped(code, typeof read === "number" ? read : valueToText(value));
  }),
};
