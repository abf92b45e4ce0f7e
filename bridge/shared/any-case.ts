import { escapeRegExp } from "./escaping.ts";

/**
 * A text as searches compare it, of the same length. Turkish writes "i" as "İ" and "ı" as "I", so all
 * four count as one letter: else nobody there finds "İHALE" by "ihale".
 */
export function anyCase(text: string): string {
  return text.replaceAll(/[ıİ]/g, "i").toLowerCase();
}

/** The same as a pattern, for a program that itself ignores upper and lower case. */
export function anyCasePattern(text: string): string {
  return escapeRegExp(text).replaceAll(/[iIıİ]/g, "[iıİ]");
}
