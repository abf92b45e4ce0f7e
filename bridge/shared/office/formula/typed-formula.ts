import { englishNameOf } from "./function-names.ts";

/** As constants they have the names of their functions: WAHR and FALSCH. */
const truths = new Set(["TRUE", "FALSE"]);

/**
 * A formula as files hold it. Where the comma stands before the decimals, people type
 * "=RUNDEN(A1*1,19;2)"; without a semicolon, a comma is clear only outside of all functions.
 */
export function toFileFormula(typed: string): string {
  const pieces: string[] =
    typed.match(
      /"[^"]*"?|'[^']*'?|\{[^}]*\}?|[\p{L}\p{M}.]{2,}\s+\(|[\p{L}\p{M}\d_.]+\(|(?<=[-+*/&<>=(,;\s])\p{L}{4,}(?=[-+*/&<>=),;\s]|$)|\d,(?=\d)|[^]/gu,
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
      if (/^\d,$/.test(piece) && (hasSemicolons || !calls.includes(true)))
        return piece.replace(",", ".");
      return hasSemicolons && piece === ";" ? "," : piece;
    })
    .join("");
}
