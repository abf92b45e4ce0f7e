import { userForms } from "../local-forms.ts";
import { englishNameOf } from "./function-names.ts";
import { parseFormula } from "./parser.ts";
import { malformed } from "./tokenize.ts";

/** As constants they have the names of their functions: WAHR and FALSCH. */
const truths = new Set(["TRUE", "FALSE"]);

/** Texts, sheets in quotes, tables of constants, columns in brackets, and names: the same in every country. */
const sameEverywhere = String.raw`"[^"]*"?|'[^']*'?|\{[^}]*\}?|\[(?:[^[\]]|\[[^\]]*\])*\]|[\p{L}_$][\p{L}\p{M}\d_.$]*`;
const filePieces = new RegExp(String.raw`${sameEverywhere}|[\d.]+|,`, "gu");
const typedPieces = new RegExp(String.raw`${sameEverywhere}|[\d.,]+|;`, "gu");

/**
 * A formula of a file as the user types it: "=ROUND(A1*1.19,2)" is "=ROUND(A1*1,19;2)" where the comma stands
 * before the decimals. So what he sees, changes or copies means the same when it is read again.
 */
export function toLocalFormula(formula: string): string {
  if (userForms.decimalSign !== ",") return formula;
  return formula.replaceAll(filePieces, (piece) => {
    if (piece === ",") return ";";
    return /^\d*\.\d+$/.test(piece) ? piece.replace(/^\./, "0.").replace(".", ",") : piece;
  });
}

/** Such as 1,5 and, where a point stands between thousands, 1.500 and 1.500,50. */
const isLocalNumber = (text: string): boolean =>
  /^\d+(?:,\d+)?$/.test(text) ||
  (userForms.groupSign === "." && /^[1-9]\d{0,2}(?:\.\d{3})+(?:,\d+)?$/.test(text));

const isMalformed = (typed: string) => parseFormula({ text: toFileFormula(typed) }) === malformed;

/**
 * Reads "=SUM(A1*1,2)" with one argument where the comma stands before the decimals. Many people also know
 * formulas as files hold them, such as "=ROUND(A1,2)": those make no sense in any other way.
 */
export function fromLocalFormula(typed: string): string {
  if (userForms.decimalSign !== ",") return typed;
  let isLocal = true;
  const read = typed.replaceAll(typedPieces, (piece) => {
    if (!/^[\d.,]+$/.test(piece)) return piece;
    isLocal &&= isLocalNumber(piece);
    return piece.replaceAll(".", "").replace(",", ".");
  });
  return isLocal && (!isMalformed(read) || isMalformed(typed)) ? read : typed;
}

/**
 * A formula as files hold it. Where the comma stands before the decimals, people type
 * "=RUNDEN(A1*1,19;2)"; without a semicolon, a comma is clear only outside of all functions. There it stands
 * between thousands in "=1,500*2" of an American.
 */
export function toFileFormula(typed: string): string {
  const pieces: string[] =
    typed.match(
      /"[^"]*"?|'[^']*'?|\{[^}]*\}?|[\p{L}\p{M}.]{2,}\s+\(|[\p{L}\p{M}\d_.]+\(|(?<=[-+*/&<>=(,;\s])\p{L}{4,}(?=[-+*/&<>=),;\s]|$)|(?<![\p{L}\d_.,$])[1-9]\d{0,2}(?:,\d{2,3})*,\d{3}(?![\d,])|\d,(?=\d)|[^]/gu,
    ) ?? [];
  const hasSemicolons = pieces.includes(";");
  const calls: boolean[] = [];
  return pieces
    .map((piece) => {
      if (piece.endsWith("(")) {
        calls.push(piece.length > 1);
        return `${englishNameOf(piece.slice(0, -1).trim())}(`;
      }
      if (piece === ")") calls.pop();
      if (piece.length > 3 && truths.has(englishNameOf(piece))) return englishNameOf(piece);
      if (/^\d[\d,]+$/.test(piece) && (hasSemicolons || !calls.includes(true)))
        return !hasSemicolons && userForms.groupSign === "," && piece.length > 2
          ? piece.replaceAll(",", "")
          : piece.replace(",", ".");
      return hasSemicolons && piece === ";" ? "," : piece;
    })
    .join("");
}
