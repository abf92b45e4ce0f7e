// Finds a text that a model quotes in the texts of a file, which use other blanks, dashes and quotes.
import { escapeRegExp } from "#bridge/shared/escaping.ts";
import { lettersOf, patternOfLetter } from "#bridge/shared/letter-forms.ts";
import { objectSigns } from "../model/object-marks.ts";

const alike = ['"“”„‟″', "'’‘‚‛′", "-‐‑–—−"];
/** Between two paragraphs. It counts as a blank, so that a quote may go on in the next one. */
export const paragraphEnd = "\u2029";

const classOf = (character: string): string => {
  const group = alike.find((each) => each.includes(character));
  return group ? `[${escapeRegExp(group).replaceAll("-", "\\-")}]` : patternOfLetter(character);
};

const parts = "[.,'’٫٬]";
/**
 * A number is found only as a whole, in the digits of any script: 50 is not in 1.500, nor ٥٠ in ١٥٠. A blank parts
 * thousands as well: 250 € is not in 1 250 €, but it is in "2026 250 €". The year of a date is a number of its own.
 */
function edgesOf(text: string): [before: string, after: string] {
  const before = /^\p{Nd}{3}(?!\p{Nd})/u.test(text)
    ? String.raw`(?<!(?<!\p{Nd})\p{Nd}{1,3}\p{Zs})`
    : "";
  const after = /(?<!\p{Nd})\p{Nd}{1,3}$/u.test(text)
    ? String.raw`(?!\p{Zs}\p{Nd}{3}(?!\p{Nd}))`
    : "";
  const afterMonth = /^\p{Nd}{4}(?!\p{Nd})/u.test(text)
    ? String.raw`(?<=\p{Nd}\.\p{Nd}{1,2}\.|(?<!\p{Nd}${parts}?)(?:0\d|1[0-2])\.)|`
    : "";
  const beforeMonth = /(?<!\p{Nd})\p{Nd}{4}$/u.test(text)
    ? String.raw`(?=\.\p{Nd}{1,2}\.\p{Nd})|`
    : "";
  return [
    /^\p{Nd}/u.test(text) ? String.raw`(?:${afterMonth}(?<!\p{Nd}${parts}?))${before}` : "",
    /\p{Nd}$/u.test(text) ? String.raw`(?:${beforeMonth}(?!${parts}?\p{Nd}))${after}` : "",
  ];
}

/**
 * Nobody sees the signs of a direction, so quotes lack them. Text processors write them in Arabic and Hebrew, as behind
 * "د.ب.". Many quotes lack a picture, too, above all one that is only anchored there.
 */
const directions = "\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069";
const unquoted = `[${directions}${objectSigns.source.slice(1)}`;
const eachDirection = new RegExp(`[${directions}]`, "g");
const blank = String.raw`[^\S\n\u2029]`;
/** The two blanks around a picture in a line are one to a quote that lacks it. */
const withUnquoted = new RegExp(`(?:${blank}${unquoted}+(?=${blank}))?${unquoted}*[^]`, "g");

/** A regular expression for several pages would be too deep. */
const mostPieces = 500;

interface FoundText {
  index: number;
  text: string;
}

/** Finds all places of the quote in a text. */
export function looseMatcher(quote: string): (text: string) => FoundText[] {
  const text = quote.replaceAll(eachDirection, "") || quote;
  const pieces = lettersOf(text.replaceAll(/\s+/g, " "));
  // A blank at the edge is none between two lines.
  const spaceAt = (index: number) =>
    index === 0 || index === pieces.length - 1 ? "[^\\S\\n\u2029]+" : `\\s(?:${unquoted}*\\s)*`;
  const sources = pieces.map((piece, index) => {
    const source = /\s/.test(piece) ? spaceAt(index) : classOf(piece);
    return index === 0 ? source : `${unquoted}*${source}`;
  });
  const [before, after] = edgesOf(text);
  const whole = [before, ...sources, after];
  const first = new RegExp(whole.splice(0, mostPieces).join(""), "gu");
  const others: RegExp[] = [];
  while (whole.length > 0) others.push(new RegExp(whole.splice(0, mostPieces).join(""), "uy"));
  return (searched) =>
    Array.from(searched.matchAll(first)).flatMap(({ index, 0: { length } }) => {
      let end = index + length;
      for (const next of others) {
        next.lastIndex = end;
        if (!next.test(searched)) return [];
        end = next.lastIndex;
      }
      return { index, text: searched.slice(index, end) };
    });
}

/** A line break is a blank only to who has read it as one, as in the cell of a table. */
const isAlike = (former: string | undefined, letter: string | undefined, hasBreaks: boolean) =>
  former !== undefined &&
  letter !== undefined &&
  (former === letter ||
    (/[^\S\n\u2029]/.test(letter) && (hasBreaks ? /[^\S\n\u2029]/ : /[^\S\u2029]/).test(former)) ||
    alike.some((each) => each.includes(former) && each.includes(letter)));

/**
 * The characters of the new text, with the blanks, dashes, quotes and directions of the old one wherever both say the
 * same, so that an amount keeps the blank before its currency that no line may break at.
 */
export function keepLikeness(old: string, text: string, quote: string): string[] {
  const hasBreaks = quote.includes("\n");
  // Who quotes a picture and leaves it out may want it gone.
  const isExact = text.search(eachDirection) >= 0 || (quote + text).search(objectSigns) >= 0;
  const letters = text.match(/[^]/g) ?? [];
  const former = old.match(isExact ? /[^]/g : withUnquoted) ?? [];
  let start = 0;
  while (start < letters.length && isAlike(former[start]?.at(-1), letters[start], hasBreaks))
    start++;
  let end = 0;
  const most = Math.min(former.length, letters.length) - start;
  while (end < most && isAlike(former.at(-1 - end)?.at(-1), letters.at(-1 - end), hasBreaks)) end++;
  return [
    ...former.slice(0, start),
    ...letters.slice(start, letters.length - end),
    ...former.slice(former.length - end),
  ];
}
