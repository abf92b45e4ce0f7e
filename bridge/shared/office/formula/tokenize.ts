/*
 * Splits a formula into a flat list of tokens by trying an ordered list of patterns at each
 * position. The end of one match is the start of the next, and a place that no pattern takes
 * raises the malformed error, so a caller never gets a partial list.
 */
import {
  errorLiteral,
  nameSigns,
  readReference,
  type Reference,
  referenceStart,
} from "./references.ts";
import { errorNamed, FormulaError, raise } from "./values.ts";

export type Comparison = "=" | "<" | ">" | "<=" | ">=" | "<>";
export type BinaryOperator = Comparison | "+" | "-" | "*" | "/" | "^" | "&";

/**
 * "%" and ":" are operators here too, though a range such as A1:B2 is a single "ref".
 */
export type FormulaToken =
  | { kind: "str" | "op"; value: string }
  | { kind: "num"; value: number }
  | { kind: "bool"; value: boolean }
  | { kind: "error"; value: FormulaError }
  | { kind: "lparen" | "rparen" | "comma" }
  | { kind: "ref"; reference: Reference }
  | { kind: "func" | "name"; name: string };

/** For a text that no spreadsheet program takes as a formula. */
export const malformed = new FormulaError("#ERROR!");

const constant = String.raw`\s*(?:"(?:[^"]|"")*"|[-+]?(?:\d+(?:\.\d*)?|\.\d+)(?:e[+-]?\d+)?|true|false)\s*`;
const table = new RegExp(String.raw`\{${constant}(?:[,;]${constant})*\}`, "iy");

/** Whether spreadsheet programs take a table such as {"a",1;"b",2}. */
function hasEqualRows(text: string): boolean {
  // Quoted texts go first, as their separators don't count: {"a;b",1;"c",2} leaves {,1;,2}, two
  // rows of two.
  const rows = text.replaceAll(/"[^"]*"/g, "").split(";");
  return new Set(rows.map((row) => row.split(",").length)).size === 1;
}

const plainName = String.raw`[\p{L}_][${nameSigns}]*`;

/** The first rule that matches wins. */
const rules: [RegExp, (match: RegExpExecArray) => FormulaToken | null][] = [
  [/\s+/y, () => null],
  [/"((?:[^"]|"")*)"/y, ([, value = ""]) => ({ kind: "str", value: value.replaceAll('""', '"') })],
  [/\(/y, () => ({ kind: "lparen" })],
  [/\)/y, () => ({ kind: "rparen" })],
  [/,/y, () => ({ kind: "comma" })],
  [/<=|>=|<>|[-+*/^%&=<>:]/y, ([value]) => ({ kind: "op", value })],
  [table, ([name]) => (hasEqualRows(name) ? { kind: "name", name } : raise(malformed))],
  [
    referenceStart,
    ([, prefix, text = ""]) => ({ kind: "ref", reference: readReference(prefix, text) }),
  ],
  [/(?:\d+\.?\d*|\.\d+)(?:e[+-]?\d+)?/iy, ([digits]) => ({ kind: "num", value: Number(digits) })],
  [
    errorLiteral,
    ([, text = ""]) => ({ kind: "error", value: errorNamed(text) ?? raise(malformed) }),
  ],
  [
    new RegExp(String.raw`${plainName}(?=\()`, "uy"),
    ([name]) => ({ kind: "func", name: name.toUpperCase() }),
  ],
  [
    new RegExp(String.raw`(?:(true)|false)(?![${nameSigns}])`, "iuy"),
    ([, isTrue]) => ({ kind: "bool", value: Boolean(isTrue) }),
  ],
  // The name of a range, of a table, or of one of its columns.
  [
    new RegExp(String.raw`${plainName}(?:\[(?:[^[\]]|\[[^[\]]*\])*\])?`, "uy"),
    ([name]) => ({ kind: "name", name }),
  ],
];

function readToken(formula: string, at: number) {
  // Order matters: A1 would also match as a name, and the 1 of 1:3 as a number. LOG10( still
  // becomes a function, since a reference may not be followed by a bracket.
  for (const [pattern, toToken] of rules) {
    // The patterns are sticky and shared between calls, so each must be told where to look; a
    // match begins exactly there.
    pattern.lastIndex = at;
    const match = pattern.exec(formula);
    if (match) return { token: toToken(match), end: pattern.lastIndex };
  }
  return raise(malformed);
}

/** Receives a formula without its leading "=". */
export function tokenizeFormula(formula: string): FormulaToken[] {
  // SUM(A1:B2, 5%) gives func, lparen, ref, comma, num, op and rparen.
  const tokens: FormulaToken[] = [];
  // Each pattern takes at least one character, so the loop ends.
  for (let at = 0; at < formula.length;) {
    const { token, end } = readToken(formula, at);
    // Spaces yield null: they move the position but leave no token.
    if (token) tokens.push(token);
    at = end;
  }
  return tokens;
}
