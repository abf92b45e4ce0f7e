import { diffArrays } from "diff";
import { decodeXmlText } from "../escaping.ts";
import { inFormOf, withCommas, withSplitAm, withWindowsSigns } from "../letter-forms.ts";

export interface SearchReplaceBlock {
  search: string;
  replace: string;
}

export type BlockResult = { success: true; content: string } | { success: false; error: string };

/** After a failure `content` is the text as it came in; after a success `error` is empty. */
export interface BlocksResult {
  success: boolean;
  content: string;
  error: string;
}

const noBlocksError = [
  "No valid SEARCH/REPLACE blocks found. Expected:",
  "<<<<<<< SEARCH",
  "(original lines)",
  "=======",
  "(replacement lines)",
  ">>>>>>> REPLACE",
].join("\n");

const malformedError =
  "The block needs a divider line (=======), and a last line (>>>>>>> REPLACE).";

const openingMarker = /<{5}\s*(?:SEARCH|ORIGINAL):?[^\S\n]*(?=\n)/i;
const startOfBlock = /(?<!<)(?=<{5,}\s*(?:SEARCH|ORIGINAL):?[^\S\n]*\n)/i;
const divider = /\n={5,}[^\S\n]*(?=\n|$)/;
const closingMarker = /\n>{5,}\s*(?:REPLACE|UPDATED)(?![\w/-])/i;
const wrongClosingMarker = /\n[<>]{5,}.*\s*$/;

/** Finds the texts of a block that is to change `file`. Null stands for a malformed block. */
type BlockReader = (file?: string) => SearchReplaceBlock | null;

/**
 * Cuts at the opening markers first, so that no block can swallow the next one and the scan stays
 * linear.
 */
function scanBlocks(body: string): BlockReader[] {
  const pieces = body.replaceAll("\r\n", "\n").split(startOfBlock);
  return pieces.flatMap((piece) => {
    const [, block] = cutAt(openingMarker, piece);
    if (block === undefined) return [];
    const [closed] = cutAt(closingMarker, block);
    const length = /^<*/.exec(piece)![0].length;
    return (file) => {
      const [search, replace] = cutAtDivider(closed ?? block, length, file);
      if (search === undefined || replace === undefined) return null;
      const text = closed === undefined ? endOfUnclosed(replace) : replace;
      return text === undefined
        ? null
        : { search, replace: fromFirstLine(withoutSecondDivider(text)) };
    };
  });
}

/** Models write the divider once more at the end. A line below a heading is about as long as that. */
function withoutSecondDivider(text: string): string {
  const [, heading = "", line = ""] = /(?:^|\n)(.*)\n(={5,})[^\S\n]*$/.exec(text) ?? [];
  const isUnderline = Math.abs(heading.trim().length - line.length) < 2;
  return isUnderline ? text : text.slice(0, text.lastIndexOf("\n"));
}

/** Models forget the last line, or write another. Undefined where more may be missing. */
function endOfUnclosed(replace: string): string | undefined {
  const text = replace.replace(wrongClosingMarker, "").trimEnd();
  return text === "" || divider.test(text) ? undefined : text;
}

/**
 * The underline of a heading and the middle of a merge conflict look like a divider. One that is as long
 * as the first marker wins; of several, the first that does not continue the search text in the file.
 */
function cutAtDivider(text: string, length: number, file?: string): [string?, string?] {
  const ofSameLength = [...text.matchAll(new RegExp(`\\n={${length}}[^\\S\\n]*(?=\\n|$)`, "g"))];
  const [first = divider.exec(text)] = ofSameLength;
  if (!first) return [];
  const searchBefore = ({ index }: RegExpExecArray) => fromFirstLine(text.slice(0, index));
  const outside = ofSameLength.filter((found) => !endsInConflict(searchBefore(found)));
  const possible = outside.length > 0 ? outside : [first];
  let chosen = possible[Math.floor((possible.length - 1) / 2)]!;
  if (file !== undefined && possible.length > 1) {
    const lines = withPlainLineEnds(file);
    const isInFile = (found: RegExpExecArray) =>
      lines.includes(searchBefore(found) + found[0].trimEnd());
    chosen = possible.find((found) => !isInFile(found)) ?? possible.at(-1)!;
  }
  return [searchBefore(chosen), text.slice(chosen.index + chosen[0].length)];
}

/** Whether the next such line is the middle of a conflict. */
function endsInConflict(text: string): boolean {
  const start = text.lastIndexOf("<<<<<<< ");
  return start >= 0 && !/\n(?:={7}|>{7})/.test(text.slice(start));
}

function cutAt(marker: RegExp, text: string): [before?: string, after?: string] {
  const found = marker.exec(text);
  return found ? [text.slice(0, found.index), text.slice(found.index + found[0].length)] : [];
}

/** Drops leading blank lines and keeps the indentation of the first line with text. */
function fromFirstLine(text: string): string {
  return text.replace(/^\s*\n/, "");
}

export function parseSearchReplaceBlocks(body: string): SearchReplaceBlock[] {
  return scanBlocks(body).flatMap((read) => read() ?? []);
}

const withPlainLineEnds = (text: string) => text.replaceAll("\r\n", "\n");

/**
 * Replaces the one exact occurrence of `search`; the replacement is taken literally. Line ends match
 * whatever they are, and stay as the file has them.
 */
export function applySearchReplaceBlock(
  content: string,
  search: string,
  replace: string,
): BlockResult {
  if (search === "") return { success: false, error: "Search text is empty" };
  const plainSearch = withPlainLineEnds(search);
  const plainContent = withPlainLineEnds(content);
  const around = plainContent.split(plainSearch);
  const matches = around.length - 1;
  // To a model, the same letters in another form look the same.
  const alike = /^[\s -~]*$/.test(plainSearch)
    ? around
    : plainContent.normalize().split(plainSearch.normalize());
  if (matches === 1 && alike.length === 2) {
    const start = around[0]?.length ?? 0;
    const [from, to] = [start, start + plainSearch.length].map((at) => atLineEndsOf(content, at));
    const replaced = content.slice(from, to);
    const lineEnd = /\r?\n/.exec(replaced)?.[0] ?? /\r?\n/.exec(content)?.[0] ?? "\n";
    const replacement = withPlainLineEnds(replace).replaceAll("\n", lineEnd);
    return { success: true, content: content.slice(0, from) + replacement + content.slice(to) };
  }
  // Models escape the brackets of code now and then, in both texts.
  const decoded = decodeXmlText(search);
  if (
    matches === 0 &&
    decoded !== search &&
    plainContent.split(withPlainLineEnds(decoded)).length === 2
  )
    return applySearchReplaceBlock(content, decoded, decodeXmlText(replace));
  const otherForm = matches === 0 ? findOtherForm(plainContent, plainSearch) : undefined;
  if (otherForm !== undefined)
    return applySearchReplaceBlock(
      content,
      otherForm,
      keepWords(otherForm, inFormOf(otherForm, withPlainLineEnds(replace)), inOneForm),
    );
  const withFixed = matches === 0 ? findWithFixedBlanks(plainContent, plainSearch) : undefined;
  if (withFixed !== undefined) {
    const written = withPlainLineEnds(replace);
    // An edit that changes nothing else is after the blanks: Python takes none of these.
    const replacement = written === plainSearch ? written : keepBlanks(withFixed, written);
    return applySearchReplaceBlock(content, withFixed, replacement);
  }
  const problem =
    matches === 0
      ? "Search text was not found in the file."
      : `Search text matches ${alike.length - 1} locations in the file; it must match exactly once. It begins in the lines ${linesOf(plainSearch, alike).join(", ")}.`;
  return { success: false, error: `${problem} Search text:\n${search}` };
}

/**
 * The one text of the file that is `search` with other characters for the same letters: an accent may be
 * one of its own, as in many texts in Yoruba, and so may the dot of "ড়" in Bengali. Models write either form.
 */
function findOtherForm(content: string, search: string): string | undefined {
  const splitSearch = inOneForm(search);
  const [{ length }, ...others] = inOneForm(content).split(splitSearch) as [string, ...string[]];
  if (others.length !== 1) return undefined;
  const [start, end] = [length, length + splitSearch.length].map((at) => placeInForm(content, at));
  const found = content.slice(start, end);
  // Else it ends within a letter.
  return found !== search && inOneForm(found) === splitSearch ? found : undefined;
}

/** The place in a text whose place with split letters is given. */
function placeInForm(text: string, splitPlace: number): number {
  let [low, high, missing] = [0, text.length, splitPlace];
  while (low < high) {
    const middle = (low + high + 1) >> 1;
    const { length } = inOneForm(text.slice(low, middle));
    if (length <= missing) [low, missing] = [middle, missing - length];
    else high = middle - 1;
  }
  return low;
}

/**
 * Without the joiners in "ශ්‍රී" and "می‌خواهم", too, and without what parts the words in Khmer: models leave them
 * away, as people do.
 */
const inOneForm = (text: string) =>
  withSplitAm(withWindowsSigns(withCommas(text.normalize())))
    .normalize("NFD")
    .replaceAll(/[\u200b-\u200d]/g, "");

/** At which no line breaks, as between the thousands of 1 234,50 €. Models write plain ones for them. */
const fixedBlanks = /[\u00a0\u2009\u202f]/g;
const withPlainBlanks = (text: string) => text.replaceAll(fixedBlanks, " ");

/** The one text of the file that differs from `search` in nothing but its blanks. */
function findWithFixedBlanks(content: string, search: string): string | undefined {
  const around = withPlainBlanks(content).split(withPlainBlanks(search));
  const [{ length }] = around as [string];
  return around.length === 2 ? content.slice(length, length + search.length) : undefined;
}

/**
 * The replacement, with the blanks of the old text in all that it keeps. New thousands are parted as all of the
 * old text are: the "10 200" of a drawing would not survive another blank.
 */
function keepBlanks(old: string, replace: string): string {
  const signs = new Set(old.match(/(?<=\d)[ \u00a0\u2009\u202f](?=\d{3}(?!\d))/g));
  const [sign = " "] = signs.size === 1 ? signs : [];
  const written = replace.replaceAll(/(?<=\d) (?=\d{3}(?!\d))/g, sign);
  return keepWords(old, written, withPlainBlanks);
}

const toWords = (text: string) => text.split(/([^\p{L}\p{M}\p{N}\u200b-\u200d])/u);

/** The replacement, with the characters of the old text in all that is the same but for its form. */
function keepWords(old: string, replace: string, withoutForm: (text: string) => string): string {
  const [oldWords, words] = [toWords(old), toWords(replace)];
  const parts = diffArrays(oldWords.map(withoutForm), words.map(withoutForm), { timeout: 500 });
  // Of texts that have little in common, nothing is kept.
  if (!parts) return replace;
  const texts = parts.map(({ added, removed, value: { length } }) => {
    const kept = added ? [] : oldWords.splice(0, length);
    const present = removed ? [] : words.splice(0, length);
    return removed ? "" : (added ? present : kept).join("");
  });
  return texts.join("");
}

/** The place in a text whose place with plain line ends is given. */
function atLineEndsOf(text: string, plainPlace: number): number {
  let place = plainPlace;
  for (let end = text.indexOf("\r\n"); end >= 0 && end < place; end = text.indexOf("\r\n", end + 2))
    place++;
  return place;
}

/** The line of each occurrence, from the texts around them. */
function linesOf(search: string, around: string[]): number[] {
  const breaksIn = (text: string) => text.split("\n").length - 1;
  let line = 1;
  return around.slice(0, -1).map((before, index) => {
    line += breaksIn(before) + (index > 0 ? breaksIn(search) : 0);
    return line;
  });
}

/** Applies the blocks of a tag body in order: all of them or none. */
export function applySearchReplaceBlocks(original: string, body: string): BlocksResult {
  const fail = (error: string) => ({ success: false, content: original, error });
  const readers = scanBlocks(body);
  if (readers.every((read) => read() === null)) return fail(noBlocksError);

  let content = original;
  for (const [index, read] of readers.entries()) {
    const block = read(content);
    if (!block) return fail(`Block ${index + 1}: ${malformedError}`);
    const result = applySearchReplaceBlock(content, block.search, block.replace);
    if (!result.success) return fail(`Block ${index + 1}: ${result.error}`);
    content = result.content;
  }
  return { success: true, content, error: "" };
}
