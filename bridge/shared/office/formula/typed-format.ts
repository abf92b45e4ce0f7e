import { userForms } from "../local-forms.ts";
import { formatForUser } from "./cell-values.ts";
import { general, hasOtherNumerals } from "./number-formats.ts";
import { raise, uncalculated } from "./values.ts";

const fileLetters = "dyhmsm";
/** For the day, the year, the hour, the month, the second and the minute, as far as any has another letter. */
const dateLetters: Record<string, string> = {
  cs: "dr",
  da: "dåt",
  de: "tj",
  es: "da",
  fi: "pvtksm",
  fr: "ja",
  hu: "néóhmp",
  it: "ga",
  kk: "дгчмс",
  nb: "dåt",
  nl: "dju",
  pl: "drg",
  pt: "da",
  ru: "дгчмс",
  sv: "dåt",
  tr: "gysand",
};

/** What has only the letters of files is a model's: in Hungary, "hh:mm" would be months and seconds. */
function isOfFile(typed: string, letters: string): boolean {
  const text = typed.replaceAll(/"[^"]*"|AM\/PM|General/gi, "").toLowerCase();
  if (text.includes("y") && !letters.includes("y")) return true;
  // Hours have at most two letters, so this is the name of a Hungarian month.
  if (text.includes("hhh")) return false;
  return letters
    .split("")
    .every((letter) => fileLetters.includes(letter) || !text.includes(letter));
}

/**
 * A format as people type it into a formula, such as "TT.MM.JJJJ" and "#.##0,00" in Germany, in the
 * signs that files have. A model writes those, and both mean the same.
 */
function toFileFormat(typed: string): string {
  const letters = dateLetters[userForms.locale.slice(0, 2)] ?? "";
  const toFileLetter = (letter: string) =>
    fileLetters[letters.indexOf(letter.toLowerCase())] ?? letter;
  const change = /[#0?]/.test(typed)
    ? (text: string) =>
        withoutApostrophes(text)
          .replaceAll(/[#0?](?:[#0?.,\s]*[#0?])?/g, toFileDigits)
          // As in "#.##0 kr.", where it is no decimal sign.
          .replaceAll(/(?<=\p{L})\./gu, String.raw`\.`)
    : (text: string) =>
        isOfFile(typed, letters) ? text : text.replaceAll(/\p{L}/gu, toFileLetter);
  return typed
    .replace("G/通用格式", general)
    .split(/("[^"]*"|AM\/PM)/i)
    .map((piece, index) => (index % 2 === 1 ? piece : change(piece)))
    .join("");
}

/** The Swiss write #'##0.00. */
const withoutApostrophes = (text: string) =>
  /['’]/.test(userForms.groupSign) ? text.replaceAll(/(?<=[#0?])['’](?=[#0?]{3})/g, ",") : text;

/** Where a comma stands before the decimals. "#,##0" and "0.00" can only be of a file. */
function toFileDigits(digits: string): string {
  const [, whole = "", decimals = ""] =
    /^([#0?]{1,3}(?:[.\s][#0?]{3})*|[#0?]+)(,0*[#?]*)?$/.exec(digits) ?? [];
  if (userForms.decimalSign === "." || !whole) return digits;
  return whole.replaceAll(/[.\s]/g, ",") + decimals.replace(",", ".");
}

/** What the function TEXT returns. */
export function formatAsTyped(code: string, value: number | string): string {
  const text = formatForUser(toFileFormat(code), value);
  return hasOtherNumerals(code) && /\d/.test(text) ? raise(uncalculated) : text;
}
