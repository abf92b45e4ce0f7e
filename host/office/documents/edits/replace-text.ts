import { inFormOf, lettersWithForms } from "#bridge/shared/letter-forms.ts";
import { alignLines } from "../codec/align-lines.ts";
import { objectSigns } from "../model/object-marks.ts";
import { keepLikeness, looseMatcher, paragraphEnd } from "./find-text.ts";
import {
  type LineLook,
  type Surroundings,
  textOf,
  type WrittenLine,
  type WrittenRun,
} from "./written-text.ts";

/** A paragraph after a change: its text, and the place of the one that it was or that is near it. */
export interface ChangedParagraph extends LineLook {
  text: string;
  from: number;
  /** It is written at another depth than in the quote. */
  isMoved?: boolean;
  /** The paragraph stands beside the old one, which may still come. */
  isNew?: boolean;
  /** All of it stands in the new text, also where that says what the old one did. */
  isWritten?: boolean;
  /** The same text, with what a change has said of its words. */
  runs?: WrittenRun[];
}

/** On a slide, which is neither, each line is a paragraph. */
type TextPlace = "document" | "cell";

export interface ChangeParagraphs {
  /** Changes the texts of neighbouring paragraphs; undefined leaves them as they are. */
  (texts: readonly string[], place?: TextPlace): ChangedParagraph[] | undefined;
  /** For each cell of a table row its own change, where the row has one. */
  inRow?(cells: readonly string[]): ChangeParagraphs[] | undefined;
}

export interface TextChange {
  find: string;
  /** The heading that the quote says its only line to be. The same sign in the new text changes no looks. */
  heading?: string;
  /** It is found only at the start of a line, or as a whole one. */
  isLine?: boolean | "whole";
  /** The quote has the sign of a heading or an item, so the further lines of its paragraph belong to that. */
  hasSign?: boolean;
  place?: TextPlace;
  /** What comes in its place. */
  write(surroundings: Surroundings): WrittenLine[];
}

/** "See clause 4." above "Costs" is no "4. Costs". */
const signOfLine = /^\s*(?:[-*+]|#+|\d+[.)])[^\S\n]/;
const signAlone = new RegExp(`^\\s*\\S+[^\\S${paragraphEnd}]*${paragraphEnd}`);

type OpenParagraph = ChangedParagraph & { runs: WrittenRun[] };

/**
 * Replaces a text in paragraphs that follow each other, as an editor does with a selection: the text may
 * run over several of them, and a further line of the new one begins another. A paragraph that loses all
 * of its text goes.
 */
export function replaceInParagraphs(
  texts: readonly string[],
  { find, heading, isLine, hasSign, place, write }: TextChange,
): { count: number; paragraphs: ChangedParagraph[] } | undefined {
  const joined = texts.join(paragraphEnd);
  const matches = looseMatcher(find)(joined).filter(
    ({ index, text }) =>
      !(signOfLine.test(find) && signAlone.test(text)) &&
      (!isLine || lineBefore(joined, index).trim() === "") &&
      (isLine !== "whole" || isBreak(joined[index + text.length])),
  );
  if (matches.length === 0) return undefined;

  let length = -1;
  const ends = texts.map((text) => (length += text.length + 1));
  const placeOf = (offset: number) => ends.findIndex((end) => offset <= end);
  const paragraphs: OpenParagraph[] = [{ text: "", from: 0, runs: [] }];
  const append = (lines: readonly PlacedLine[]) => {
    for (const [index, { runs, ...look }] of lines.entries()) {
      const open = paragraphs.at(-1);
      const text = textOf(runs);
      if (index > 0 || !open || open.block || (look.block && open.text))
        paragraphs.push({ ...look, text, runs: [...runs] });
      else if (withoutObjects(open.text) === "")
        Object.assign(open, { ...look, text: open.text + text, runs: [...open.runs, ...runs] });
      else {
        open.text += text;
        open.runs.push(...runs);
      }
    }
  };
  const keep = (start: number, end?: number) => {
    const lines = joined.slice(start, end).split(paragraphEnd);
    const first = placeOf(start);
    append(lines.map((text, index) => ({ runs: text ? [{ text }] : [], from: first + index })));
  };
  let at = 0;
  for (const match of matches) {
    const end = match.index + match.text.length;
    const [above, below] = [joined[match.index - 1], joined[end]];
    const written = write({
      isInLine: lineBefore(joined, match.index) !== "",
      hasLineAbove: above === "\n",
      hasLineBelow: below === "\n",
    });
    // Among the lines of a paragraph, a heading, a list or a table ends it, and what is below begins another.
    const isSplit = (beside?: string, line?: WrittenLine) =>
      beside === "\n" && !hasSign && Boolean(line?.heading ?? line?.numbering ?? line?.block);
    const [splitsAbove, splitsBelow] = [isSplit(above, written[0]), isSplit(below, written.at(-1))];
    // As a paragraph that loses all of its text, a line of an address goes with its break.
    const isGone =
      written.every(({ runs, block }) => !block && !textOf(runs).trim()) &&
      isBreak(above) &&
      isBreak(below);
    const endsAbove = above === "\n" && (isGone || splitsAbove);
    keep(at, match.index - Number(endsAbove));
    if (splitsAbove) paragraphs.push({ text: "", from: placeOf(match.index), runs: [] });
    const isInLine = !splitsAbove && match.index > 0 && above !== paragraphEnd;
    const goesOn = end < joined.length && below !== paragraphEnd;
    const [start, stop] = [placeOf(match.index), placeOf(end)];
    const breaksLines =
      texts.slice(start, stop + 1).some((text) => text.includes("\n")) ||
      (place === "document" && written.some(({ isNextLine }, index) => index > 0 && !isNextLine));
    // In Markdown, a further line of an item stands below its text.
    const room = above === "\n" ? written[0]?.runs[0] : undefined;
    if (room) room.text = room.text.trimStart();
    const lines = joinLines(match.text, written, { breaksLines, quote: find });
    const placed = placeLines(match.text, lines, { first: placeOf(match.index), isInLine, goesOn });
    append(
      placed.map((line) => ({
        ...line,
        isWritten: true,
        ...(line.heading === heading && !line.isNew && { heading: undefined }),
      })),
    );
    at = end + Number(splitsBelow || (isGone && !endsAbove && below === "\n"));
    if (splitsBelow)
      paragraphs.push({ text: "", from: placeOf(end), runs: [], isNew: true, isBody: true });
  }
  keep(at);
  return { count: matches.length, paragraphs: withoutEmptied(paragraphs, texts) };
}

/** A heading or an item may begin with a picture, or hold its anchor. */
const withoutObjects = (text: string) => text.replaceAll(objectSigns, "");

/** What stands before a place in its line. */
function lineBefore(text: string, at: number): string {
  let start = at;
  while (start > 0 && !isBreak(text[start - 1])) start--;
  return withoutObjects(text.slice(start, at));
}

/** Also at either end of the text. */
const isBreak = (sign = "\n") => sign === "\n" || sign === paragraphEnd;

type PlacedLine = WrittenLine & Pick<ChangedParagraph, "from" | "isNew" | "isMoved" | "isWritten">;

/**
 * Finds for each new line the old paragraph that it changes. Empty ones between those stay: Markdown does
 * not show them.
 */
function placeLines(
  quoted: string,
  lines: WrittenLine[],
  { first, isInLine, goesOn }: { first: number; isInLine: boolean; goesOn: boolean },
): PlacedLine[] {
  const old = quoted.split(paragraphEnd);
  const { quotedDepths = [], isQuotedPlain } = lines[0] ?? {};
  const isOneText = lines.length === 1 && lines[0]?.losesSign;
  const isInFirst = isInLine || Boolean(isQuotedPlain && isOneText);
  // What stands before the quote in its first paragraph, and behind it in its last one, stays there.
  const [start, end] = [Number(isInFirst), Number(goesOn && old.length > 1 && lines.length > 1)];
  const texts = lines.map(({ runs }) => textOf(runs));
  const filled = [...old.keys()].filter((at) => old[at]);
  const depthAt = (at: number) =>
    filled.length === quotedDepths.length ? quotedDepths[filled.indexOf(at)] : undefined;
  const aligned = alignLines(
    old.slice(start, old.length - end),
    texts.slice(start, texts.length - end),
    (line, at) => {
      const depth = depthAt(at + start);
      return depth !== undefined && lines[line + start]?.numbering?.level === depth;
    },
  );
  const places = [
    ...(isInFirst ? [0] : []),
    ...aligned.map((place) => (place === undefined ? undefined : place + start)),
    ...(end ? [old.length - 1] : []),
  ];
  let last = -1;
  return lines.flatMap((line, index): PlacedLine[] => {
    const place = line.block ? undefined : places[index];
    if (place === undefined) return [{ ...line, from: first + Math.max(0, last), isNew: true }];
    const isGap = old.slice(last + 1, place).every((text) => text === "");
    const gap = isGap && last >= 0 ? place - last - 1 : 0;
    const empty = Array.from({ length: gap }, (_, at) => ({
      runs: [],
      from: first + last + 1 + at,
    }));
    last = place;
    const [depth, written] = [depthAt(place), line.numbering?.level];
    const isMoved = depth !== undefined && written !== undefined && written !== depth;
    const losesSign = line.losesSign && !(isQuotedPlain && place === 0);
    return [...empty, { ...line, from: first + place, isMoved, losesSign }];
  });
}

/** As "3.1 " or "(a) ", which no line of an address has. */
const clauseStart = /^(?:\d+(?:\.\d+)+\.?|\(\p{L}+\))\s/u;

/**
 * A further line of the new text stands in the same paragraph where the old ones have line breaks, or where empty lines
 * tell the new ones apart, as in an address that is added.
 * Where both texts say the same, the blanks, dashes and quotes of the old one stay.
 */
function joinLines(
  old: string,
  lines: WrittenLine[],
  { breaksLines, quote }: { breaksLines: boolean; quote: string },
): WrittenLine[] {
  const joined: WrittenLine[] = [];
  const forms = lines.length > 1 ? lettersWithForms(old) : old;
  for (const [index, line] of lines.entries()) {
    const { heading, numbering, block } = line;
    const runs = line.runs.map((run) => ({ ...run, text: inFormOf(forms, run.text) }));
    const isPlain = !heading && !numbering && !block;
    const isClause = !old.includes("\n") && clauseStart.test(textOf(runs));
    if (index > 0 && isPlain && line.isNextLine && breaksLines && !isClause)
      joined.at(-1)?.runs.push({ text: "\n" }, ...runs);
    else joined.push({ ...line, runs });
  }
  const text = joined.map(({ runs }) => textOf(runs)).join(paragraphEnd);
  const alike = keepLikeness(old, text, quote);
  let at = 0;
  return joined.map((line) => {
    const runs = line.runs.map((run) => ({
      ...run,
      text: alike.slice(at, (at += run.text.length)).join(""),
    }));
    at += paragraphEnd.length;
    return { ...line, runs };
  });
}

function withoutEmptied(paragraphs: OpenParagraph[], texts: readonly string[]): OpenParagraph[] {
  const kept = paragraphs.filter(
    ({ text, from, block, isRoom }) => block || isRoom || text !== "" || texts[from] === "",
  );
  return kept.length > 0 ? kept : paragraphs.slice(0, 1);
}
