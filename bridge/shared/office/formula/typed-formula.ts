import { userForms } from "../local-forms.ts";
import { withPlainMarks, withPlainSigns } from "../typed-number.ts";
import { englishNameOf } from "./function-names.ts";
import { parseFormula } from "./parser.ts";
import { nameSigns } from "./references.ts";
import { malformed } from "./tokenize.ts";

/** What stands before decimals, between arguments, and between the columns of a table such as {1,2;3,4}. */
interface Signs {
  decimal: "." | ",";
  argument: "," | ";";
  column: "," | ".";
}

const ofFiles: Signs = { decimal: ".", argument: ",", column: "," };
const swiss: Signs = { ...ofFiles, argument: ";" };
const withDecimalComma: Signs = { decimal: ",", argument: ";", column: "." };

/** Texts, sheets in quotes, and the columns of a table: they hold anything. */
const quoted = String.raw`"[^"]*"?|'[^']*'?|\[(?:'.|[^'[\]]|\[(?:'.|[^'[\]])*\])*\]`;
const pieces = new RegExp(
  String.raw`${quoted}|[\p{L}_$][${nameSigns}$]*(?:\s*\()?|[\d.,]+|[;(){}]`,
  "gu",
);
const names = new RegExp(
  String.raw`${quoted}|[\p{L}\p{M}.]{2,}\s+\(|[\p{L}\p{M}\d_.]+\(|(?<=[-+*/&<>=(,\s])\p{L}{4,}(?=[-+*/&<>=),\s]|$)`,
  "gu",
);
/** Such as 1.500 and 1,50,000.25. */
const withThousands = /^[1-9]\d{0,2}([.,])(?:\d{2,3}\1)*\d{3}(?:(?!\1)[.,]\d+)?$/;

/** Returns undefined for a formula that cannot have the first signs. */
function changeSigns(formula: string, from: Signs, to: Signs): string | undefined {
  // Each comma between digits may stand before decimals: "=SUM(12,50,3,20)" is a mistake, and not 85.
  const number = from.decimal === "," ? /^(?:\d+(?:,\d+)*)?$/ : /^\d*\.?\d*$/;
  /** How many brackets are open, from the first one of a function on. */
  let depth = 0;
  let inTable = false;
  let isPossible = true;
  const changed = formula.replaceAll(pieces, (piece, at: number) => {
    if (piece.endsWith("(") && (depth > 0 || piece !== "(")) depth++;
    if (piece === ")") depth = Math.max(0, depth - 1);
    if (piece === "{" || piece === "}") inTable = piece === "{";
    if (!/^[\d.,;]+$/.test(piece) || (inTable && piece === ";")) return piece;
    const sign = inTable ? "column" : "argument";
    const isInside = inTable || depth > 0;
    const [, group] = withThousands.exec(piece) ?? [];
    const isGrouped =
      group === userForms.groupSign &&
      group !== from.decimal &&
      !(isInside && group === from[sign]);
    // As in "=A1*,5", where the comma follows no number.
    const isBare = piece.startsWith(",") && /[-+*/^&<>=(;]\s*$/.test(formula.slice(0, at));
    const text = isBare && from.decimal === "," ? `0${piece}` : piece;
    const parts = isGrouped ? [text.replaceAll(group, "")] : text.split(from[sign]);
    isPossible &&= parts.every((part) => number.test(part)) && (isInside || parts.length === 1);
    return parts
      .map((part) => part.replaceAll(from.decimal, to.decimal).replace(/^(?=[.,])/, "0"))
      .join(to[sign]);
  });
  return isPossible ? changed : undefined;
}

/** Programs show "Costs[@Price]" for what files hold as "Costs[[#This Row],[Price]]". */
function toFileColumns(columns: string): string {
  const own = /^\[@(.+)\]$/s.exec(columns)?.[1];
  if (own === undefined) return columns;
  return `[[#This Row],${own.startsWith("[") ? own : `[${own}]`}]`;
}

function toEnglishNames(formula: string): string {
  return formula.replaceAll(names, (piece) => {
    if (piece.startsWith("[")) return toFileColumns(piece);
    if (piece.endsWith("(")) return `${englishNameOf(piece.slice(0, -1).trim())}(`;
    // As constants they have the names of their functions: WAHR and FALSCH.
    const english = englishNameOf(piece);
    return english === "TRUE" || english === "FALSE" ? english : piece;
  });
}

const percentBefore = new RegExp(String.raw`${quoted}|(?<=[-+*/^&<>=(,]\s*)%([\d.]+)`, "gu");

/** Turks write =A1*%20. */
const withPercentBehind = (formula: string): string =>
  formula.replaceAll(percentBefore, (piece, number?: string) => (number ? `${number}%` : piece));

const otherDigits = new RegExp(String.raw`${quoted}|(?<![\p{L}\p{M}\p{N}_.])([\p{Nd}٫]+)`, "gu");

/** Persian and other keyboards type =A1*۲. */
const withPlainNumbers = (formula: string, { decimal }: Signs): string =>
  formula.replaceAll(otherDigits, (piece, number?: string) =>
    number ? withPlainSigns(number, { decimalSign: decimal, groupSign: "" }) : piece,
  );

/** Letters of a name in another script belong to that, as in 売上Ａ!B2. */
const wideLetters = new RegExp(
  String.raw`${quoted}|((?<![^\0-~！-～])[０-９Ａ-Ｚａ-ｚ]+(?![^\0-~！-～])|[！（）＊＋，－．／：；＜＝＞％＆＾　−֊․։]+)`,
  "gu",
);

/** As input methods write in Chinese and Japanese, and keyboards in Armenian: ＝ＳＵＭ（Ａ１：Ａ９）. */
const withNarrowLetters = (formula: string): string =>
  formula.replaceAll(wideLetters, (piece, wide?: string) =>
    wide ? withPlainMarks(wide.normalize("NFKC")) : piece,
  );

function readWith(text: string, ways: Signs[]): string | undefined {
  for (const signs of ways) {
    const formula = changeSigns(withPlainNumbers(text, signs), signs, ofFiles);
    if (formula !== undefined) return toEnglishNames(withPercentBehind(formula));
  }
  return undefined;
}

const anywhere = [ofFiles, withDecimalComma, swiss];

/** A formula as files hold it, from a model or a text file. Most write it so, others as in their country. */
export const toFileFormula = (text: string): string => readWith(text, anywhere) ?? text;

/** Who has picked the cells of a sum with the mouse presses Enter. */
function withClosedBrackets(formula: string): string {
  const plain = formula.replaceAll(new RegExp(quoted, "gu"), "");
  const open = plain.split("(").length - plain.split(")").length;
  return formula + ")".repeat(Math.max(0, open));
}

function signsOfUser(): Signs {
  if (userForms.listSign === ",") return ofFiles;
  return userForms.decimalSign === "," ? withDecimalComma : swiss;
}

/**
 * A formula as files hold it, from the user; undefined if it has a mistake. Its signs are those of his country,
 * as in other programs there, unless they cannot be: "=ROUND(A1,2)" has those of files everywhere.
 */
export function fromLocalFormula(typed: string): string | undefined {
  const own = signsOfUser();
  const ways = own === ofFiles ? anywhere : [own, withDecimalComma, ...anywhere];
  const read = (written: string) => {
    const text = readWith(written, ways);
    return text === undefined || parseFormula({ text }) === malformed ? undefined : text;
  };
  return read(typed) ?? read(withNarrowLetters(typed)) ?? read(withClosedBrackets(typed));
}

/** A formula of a file as the user types it, so that it means the same when it is read again. */
export function toLocalFormula(formula: string): string {
  const own = signsOfUser();
  return own === ofFiles ? formula : (changeSigns(formula, ofFiles, own) ?? formula);
}
