// Each letter keeps its place in the text, so that what is found in one is at the same place in the other.
import { userForms } from "../local-forms.ts";

type Change = (text: string) => string;

/** Turks and Azeris write "ı" for "I", and "i" for "İ". */
export const hasDotlessI = (): boolean => /^(?:tr|az)\b/.test(userForms.locale);

/** Elsewhere "İ" has no small letter. JavaScript would make two characters of it. */
const toUsualSmall: Change = (text) =>
  text.includes("İ")
    ? text.replaceAll(/[^İ]+/g, (letters) => letters.toLowerCase())
    : text.toLowerCase();
const toTurkishSmall: Change = (text) => text.toLocaleLowerCase("tr");

export const toSmall: Change = (text) =>
  hasDotlessI() ? toTurkishSmall(text) : toUsualSmall(text);
export const toCapitals: Change = (text) =>
  hasDotlessI() ? text.toLocaleUpperCase("tr") : text.toUpperCase();

/** How to compare texts in any case. Turks also have words of other languages, in which "i" is the small "I". */
export const caseChanges = (): Change[] =>
  hasDotlessI() ? [toUsualSmall, toTurkishSmall] : [toUsualSmall];

/** The same for all texts that are equal in any case, and for a few others. */
export const toRoughSmall: Change = (text) => text.replaceAll(/[İı]/g, "i").toLowerCase();

/** The first place of a text in another, in any case; -1 without one. */
export function findInAnyCase(text: string, wanted: string): number {
  const places = caseChanges().map((change) => change(text).indexOf(change(wanted)));
  const found = places.filter((place) => place >= 0);
  return found.length > 0 ? Math.min(...found) : -1;
}
