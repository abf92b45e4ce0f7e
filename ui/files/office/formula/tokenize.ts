/*
 * Splits a formula into typed tokens for the parser. From each position readToken tries the rules
 * in order, and tokenizeFormula goes on where the match ended, until the text is used up or no
 * rule fits and #ERROR! is raised.
 */
import { raise } from "./values.ts";

export type Comparison = "=" | "<" | ">" | "<=" | ">=" | "<>";
export type BinaryOperator = Comparison | "+" | "-" | "*" | "/" | "^" | "&";

export type FormulaToken =
  | { kind: "str" | "op"; value: string }
  | { kind: "num"; value: number }
  | { kind: "bool"; value: boolean }
  | { kind: "lparen" | "rparen" | "comma" }
  | { kind: "ref"; sheet: string | null; ref: string }
  | { kind: "range"; sheet: string | null; from: string; to: string }
  | { kind: "func" | "ident"; name: string };

/**
 * The rule built from this refuses a digit or "(" right after the reference, so LOG10( falls
 * through to the function names.
 */
const reference = String.raw`\$?[a-z]{1,3}\$?\d+`;
const sheetPrefix = String.raw`(?:'([^']+)'|([a-z_][\w ]*))!`;

/** The first rule that matches wins. */
const rules: [RegExp, (match: RegExpExecArray) => FormulaToken | null][] = [
  [/\s+/y, () => null],
  [/"([^"]*)"?/y, ([, value = ""]) => ({ kind: "str", value })],
  [/\(/y, () => ({ kind: "lparen" })],
  [/\)/y, () => ({ kind: "rparen" })],
  [/,/y, () => ({ kind: "comma" })],
  [/<=|>=|<>|[-+*/^%&=<>]/y, ([value]) => ({ kind: "op", value })],
  [
    new RegExp(String.raw`(?:${sheetPrefix})?(${reference})(?::(${reference}))?(?![\d(])`, "iy"),
    ([, quoted, bare, from = "", to]) => {
      const sheet = quoted ?? bare ?? null;
      return to ? { kind: "range", sheet, from, to } : { kind: "ref", sheet, ref: from };
    },
  ],
  [/\d+(?:\.\d+)?/y, ([digits]) => ({ kind: "num", value: Number(digits) })],
  [/[a-z_][\w.]*(?=\s*\()/iy, ([name]) => ({ kind: "func", name: name.toUpperCase() })],
  [/(?:(true)|false)(?![\w.])/iy, ([, isTrue]) => ({ kind: "bool", value: Boolean(isTrue) })],
  [/[a-z_][\w.]*/iy, ([name]) => ({ kind: "ident", name })],
];

function readToken(formula: string, at: number) {
  for (const [pattern, toToken] of rules) {
    // A sticky pattern matches only at lastIndex, and the patterns are shared between calls, so it
    // must be set each time.
    pattern.lastIndex = at;
    const match = pattern.exec(formula);
    if (match) return { token: toToken(match), end: pattern.lastIndex };
  }
  return raise("#ERROR!");
}

/** Receives a formula without its leading "=". */
export function tokenizeFormula(formula: string): FormulaToken[] {
  const tokens: FormulaToken[] = [];
  for (let at = 0; at < formula.length;) {
    const { token, end } = readToken(formula, at);
    // Blanks give null and are dropped. Each rule takes at least one character, so the loop ends.
    if (token) tokens.push(token);
    at = end;
  }
  return tokens;
}
