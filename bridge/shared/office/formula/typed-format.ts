import { userForms } from "../local-forms.ts";
import { formatForUser } from "./cell-values.ts";
import { general, hasOtherNumerals } from "./number-formats.ts";
import { raise, uncalculated } from "./values.ts";

/** For the day, the year, the hour, the month or minute and the second, where these are not D, Y, H, M and S. */
const dateLetters: Record<string, string> = {
  de: "tj",
  es: "da",
  fr: "ja",
  it: "ga",
  kk: "дгчмс",
  nl: "dju",
  pt: "da",
  ru: "дгчмс",
};

/**
 * A format as people type it into a formula, such as "TT.MM.JJJJ" and "#.##0,00" in Germany, in the
 * signs that files have. A model writes those, and both mean the same.
 */
function toFileFormat(typed: string): string {
  const letters = dateLetters[userForms.locale.slice(0, 2)] ?? "";
  const change = /[#0?]/.test(typed)
    ? (text: string) =>
        withoutApostrophes(text).replaceAll(/[#0?](?:[#0?.,\s]*[#0?])?/g, toFileDigits)
    : (text: string) =>
        /y/i.test(typed)
          ? text
          : letters
              .split("")
              .reduce(
                (changed, letter, index) =>
                  changed.replaceAll(new RegExp(letter, "gi"), "dyhms".charAt(index)),
                text,
              );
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
