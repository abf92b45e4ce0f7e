// Finds a text that a model quotes in the texts of a file, which use other blanks, dashes and quotes.
import { escapeRegExp } from "#bridge/shared/escaping.ts";
import { lettersOf, patternOfLetter } from "#bridge/shared/letter-forms.ts";

const alike = ['"“”„‟″', "'’‘‚‛′", "-‐‑–—−"];
/** Between two paragraphs. It counts as a blank, so that a quote may go on in the next one. */
export const paragraphEnd = "\u2029";

const classOf = (character: string): string => {
  const group = alike.find((each) => each.includes(character));
  return group ? `[${escapeRegExp(group).replaceAll("-", "\\-")}]` : patternOfLetter(character);
};

/** A number is found only as a whole: 50 is not in 1.500, nor 450,00 in 1.450,00. */
function edgesOf(text: string): [before: string, after: string] {
  return [/^\d/.test(text) ? "(?<!\\d[.,]?)" : "", /\d$/.test(text) ? "(?![.,]?\\d)" : ""];
}

export function looseMatcher(text: string): RegExp {
  const pieces = lettersOf(text.replaceAll(/\s+/g, " "));
  // A blank at the edge is none between two lines.
  const spaceAt = (index: number) =>
    index === 0 || index === pieces.length - 1 ? "[^\\S\\n\u2029]+" : "\\s+";
  const source = pieces
    .map((piece, index) => (/\s/.test(piece) ? spaceAt(index) : classOf(piece)))
    .join("");
  const [before, after] = edgesOf(text);
  return new RegExp(before + source + after, "gu");
}

const isAlike = (a: string | undefined, b: string | undefined) =>
  a !== undefined &&
  b !== undefined &&
  (a === b ||
    (/\s/.test(a) && /\s/.test(b)) ||
    alike.some((each) => each.includes(a) && each.includes(b)));

/**
 * The new text with the blanks, dashes and quotes of the old one wherever both say the same, so that an
 * amount keeps the blank before its currency that no line may break at.
 */
export function keepLikeness(old: string, text: string): string {
  let start = 0;
  while (start < text.length && isAlike(old[start], text[start])) start++;
  let end = 0;
  const most = Math.min(old.length, text.length) - start;
  while (end < most && isAlike(old.at(-1 - end), text.at(-1 - end))) end++;
  return old.slice(0, start) + text.slice(start, text.length - end) + old.slice(old.length - end);
}
