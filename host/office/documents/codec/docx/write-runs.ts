import type { Paragraph, Run, RunFormat } from "#bridge/shared/office/document-tree.ts";
import { isNoteSign, noteSigns } from "#bridge/shared/office/note-signs.ts";
import { findOwners } from "../text-owners.ts";
import { isSameData } from "../values.ts";
import { child, type XmlElement } from "../xml-reader.ts";
import { escapeXml, outerXml, replaceInside, type Replacement, rewrite } from "../xml-writer.ts";
import {
  closedTextsIn,
  counter,
  type Field,
  isClauseNumber,
  keptResult,
  numbersIn,
  quotation,
  runsOfField,
  writtenResult,
} from "./fields.ts";
import { w } from "./markup.ts";
import { isLikeText, type ParsedRun, textOfRunChild } from "./read-runs.ts";
import { runProperties, writeProperties } from "./write-properties.ts";

/** Where a paragraph was split. No file can hold this character. */
export const paragraphBreak = "\uFFFF";

const specialCharacters = new Map([
  ["\n", w("br")],
  ["\t", w("tab")],
  ["\u2011", w("noBreakHyphen")],
  ["\u00ad", w("softHyphen")],
]);

/** An edited run says whether it has these. What else it omits comes from the run that was read. */
export const withoutEmphasis: RunFormat = {
  bold: false,
  italic: false,
  underline: false,
  strike: false,
};

export function runsOf({ text, children = [] }: Paragraph): Run[] {
  if (text !== undefined) return [{ text }];
  return children.map((run) => (typeof run === "string" ? { text: run } : run));
}

/** Stand in the markup itself until all is written. */
const marks = new RegExp(String.raw`([${paragraphBreak}]|${noteSigns.source})`, "u");

export function writeRun(
  { text, ...format }: Run,
  properties = writeProperties("rPr", runProperties(format)),
): string {
  const writeText = (part: string) => {
    const pieces = part
      .split(/([\n\t\u2011\u00ad])/)
      .filter(Boolean)
      .map(
        (piece) =>
          specialCharacters.get(piece) ?? w("t", { "xml:space": "preserve" }, escapeXml(piece)),
      );
    return pieces.length > 0 ? w("r", {}, properties, pieces) : "";
  };
  return (text ?? "")
    .replaceAll("\r", "")
    .split(marks)
    .map((part, at) => (at % 2 === 1 ? part : writeText(part)))
    .join("");
}

/**
 * Spreads the edited text of a paragraph over the runs that it had, so that each word keeps its
 * font and its link, and whatever stands between the runs stays in place.
 */
export function replaceRuns(
  oldRuns: ParsedRun[],
  paragraph: Paragraph,
  element?: XmlElement,
): Replacement[] {
  const runs = runsOf(paragraph);
  const newText = runs.map(({ text }) => text).join("");
  const hidden = oldRuns.flatMap(({ run, isHidden }) => (isHidden && run.text.trim()) || []);
  const owners = findOwners(
    oldRuns.map(({ run }) => run.text),
    newText,
    hidden,
  ).map((owner, at, all) => (newText[at] === paragraphBreak ? (all[at + 1] ?? owner) : owner));
  const looks = findLooks(oldRuns, owners, newText);
  const emphasis = paragraph.text === undefined ? withoutEmphasis : {};
  const pieces = oldRuns.map((): Piece[] => []);
  let offset = 0;
  for (const run of runs) {
    let start = 0;
    for (let end = 1; end <= run.text.length; end++) {
      const owner = owners[offset + start] ?? 0;
      const like = looks[offset + start];
      const goesOn = owners[offset + end] === owner && looks[offset + end] === like;
      if (end < run.text.length && goesOn) continue;
      const text = run.text.slice(start, end);
      pieces[owner]?.push({ ...like?.run, ...emphasis, ...run, text, like });
      start = end;
    }
    offset += run.text.length;
  }
  const written = oldRuns.map((old, index): WrittenRun => ({ old, pieces: pieces[index] ?? [] }));
  const markups = new Map(written.map((run) => [run.old.element, rewriteRun(run)]));
  if (!element) return [...markups];
  for (const field of closedTextsIn(element))
    keepWrittenText(field, written, markups, paragraph.hasWrittenNumbers);
  return [...markups];
}

type Piece = Run & { like: ParsedRun | undefined };

interface WrittenRun {
  old: ParsedRun;
  pieces: Piece[];
}

const textOf = (pieces: readonly Piece[]) => pieces.map(({ text }) => text).join("");

function cutPieces(pieces: readonly Piece[], from: number, to?: number): Piece[] {
  let start = 0;
  return pieces.flatMap((piece) => {
    const [begin, end] = [from, to ?? Infinity].map((at) => Math.max(0, at - start));
    start += piece.text.length;
    const text = piece.text.slice(begin, end);
    return text ? { ...piece, text } : [];
  });
}

/** The user fills the first and follows the second. */
const fixedField = /^\s*(?:FORM|HYPERLINK)/i;
/** The number of a page, and what somebody has inserted, take what is written in their place. */
const openText = /^\s*(?:$|(?:PAGE|NUMPAGES|SECTIONPAGES)\b)/i;
/** Their numbers stand for themselves. Others, such as a merge field, are also a part of a number: "2027/«File»". */
const wholeNumber = /^\s*(?:(?:PAGE|NOTE)?REF\b|=)/i;

/** Where 500 has become 1500, the field has another text, and none beside it. */
const wordBefore = new RegExp(`^$|(?<!\\d)[\\s:${paragraphBreak}]$|${noteSigns.source}$`, "u");
const wordBehind = new RegExp(
  `^$|^[\\s,;:.!?)](?!\\d)|^${paragraphBreak}|^${noteSigns.source}`,
  "u",
);

const lineOrWordEnd = new RegExp(`[\\s${paragraphBreak}]`, "u");

/**
 * Programs make the text of a field anew, such as today's date, when they open or print a file. What was written
 * beside it is kept out of it, and what was written in its place stays as a text.
 */
function keepWrittenText(
  { parts, instruction }: Field,
  written: readonly WrittenRun[],
  markups: Map<XmlElement, string>,
  hasWrittenNumbers = false,
): void {
  const elements = new Set(runsOfField({ parts, instruction }));
  const own = written.filter(({ old }) => elements.has(old.element));
  const oldText = own.map(({ old }) => old.run.text).join("");
  const pieces = own.flatMap((run) => run.pieces);
  const newText = textOf(pieces);
  const isLonger = wholeNumber.test(instruction) && isNumberBegunBefore(own[0], written);
  const markResult = (mark: string) => {
    const result = own.find((run) => markups.get(run.old.element)?.includes("</w:t>"));
    const element = result?.old.element;
    if (element) markups.set(element, markups.get(element)!.replace("</w:t>", `${mark}$&`));
    return element !== undefined;
  };
  const markKept = () => {
    if (hasWrittenNumbers && quotation.test(instruction)) markResult(writtenResult);
    else if (isClauseNumber(instruction) && hasNewNumber(written)) markResult(keptResult);
  };
  if (newText === oldText && !isLonger) {
    markKept();
    return;
  }
  if (fixedField.test(instruction)) return;
  let at = newText.indexOf(oldText);
  const isKept =
    at >= 0 &&
    !isLonger &&
    wordBefore.test(newText.slice(0, at)) &&
    wordBehind.test(newText.slice(at + oldText.length));
  if (!isKept && openText.test(instruction)) return;
  const isCounted = counter.test(instruction) || quotation.test(instruction);
  if (!isKept && isCounted && markResult(writtenResult)) return;

  const [before, behind] = isKept
    ? [cutPieces(pieces, 0, at), cutPieces(pieces, at + oldText.length)].map((each) =>
        each.map(writePiece).join(""),
      )
    : ["", ""];
  if (isKept)
    for (const { old } of own) {
      const end = at + old.run.text.length;
      markups.set(old.element, rewriteRun({ old, pieces: cutPieces(pieces, at, end) }));
      at = end;
    }
  if (isKept) markKept();
  const [first, last] = [parts[0], parts.at(-1)];
  if (parts.length === 1) {
    const inner = replaceInside(
      first,
      own.map(({ old: { element } }): Replacement => [element, markups.get(element) ?? ""]),
    );
    for (const { old } of own) markups.delete(old.element);
    markups.set(first, isKept ? before + rewrite(first, {}, inner) + behind : inner);
    return;
  }
  for (const part of parts) {
    if (!child(part, "fldChar") && !child(part, "instrText")) continue;
    if (!isKept) markups.set(part, "");
    else if (part === first) markups.set(part, before + outerXml(part));
    else if (part === last) markups.set(part, outerXml(part) + behind);
  }
}

function hasNewNumber(written: readonly WrittenRun[]): boolean {
  const old = numbersIn(written.map(({ old: { run } }) => run.text).join(""));
  return numbersIn(written.map(({ pieces }) => textOf(pieces)).join("")).some(
    (number) => !old.includes(number),
  );
}

/** Where "clause 2" has become "clause 3.2", only the 2 is the field's. */
function isNumberBegunBefore(first: WrittenRun | undefined, written: readonly WrittenRun[]) {
  const before = first ? written.slice(0, written.indexOf(first)) : [];
  const hasDigit = (texts: string[]) =>
    /\p{Nd}/u.test(texts.join("").split(lineOrWordEnd).at(-1) ?? "");
  return (
    hasDigit(before.map(({ pieces }) => textOf(pieces))) &&
    !hasDigit(before.map(({ old }) => old.run.text))
  );
}

function writePiece({ like, ...piece }: Piece): string {
  const old = like && { element: child(like.element, "rPr"), asRead: runProperties(like.run) };
  return writeRun(piece, writeProperties("rPr", runProperties(piece), old));
}

/** For each character the run whose look it has: nobody would see what is typed beside hidden words, and like them. */
function findLooks(oldRuns: ParsedRun[], owners: number[], newText: string) {
  const looks = owners.map((owner) => oldRuns[owner]);
  for (const [index, old] of oldRuns.entries()) {
    const { run } = old;
    const seen = oldRuns.slice(0, index).findLast(isLikeText) ?? oldRuns.find(isLikeText);
    const [start, end] = [owners.indexOf(index), owners.lastIndexOf(index) + 1];
    const text = newText.slice(start, end);
    const words = run.text.trim();
    const isNote = isNoteSign(words);
    const found = text.indexOf(words);
    // What is written in the place of a note's sign is a text like any other.
    const at = isNote && found < 0 ? text.length : found;
    if (isLikeText(old) || !(seen || isNote) || start < 0 || at < 0 || text === run.text) continue;
    looks.fill(seen, start, start + at).fill(seen, start + at + words.length, end);
  }
  return looks;
}

function rewriteRun({ old: { element, run }, pieces }: WrittenRun): string {
  const asRead = runProperties(run);
  const [only] = pieces;
  // The sign of a note has its own looks. A copy gets its reference later.
  if (isNoteSign(run.text)) {
    const own = pieces.find(({ text }) => text === run.text);
    return pieces.map((piece) => (piece === own ? outerXml(element) : writePiece(piece))).join("");
  }
  if (pieces.length === 1 && only?.text === run.text && isSameData(runProperties(only), asRead))
    return outerXml(element);

  const properties = child(element, "rPr");
  // What is typed behind a word leaves the reading that stands above that.
  const isMoreThanText = element.children.some(({ name }) =>
    /^(ruby|AlternateContent)$/.test(name),
  );
  const [first, ...others] = pieces;
  if (
    isMoreThanText &&
    first?.text.startsWith(run.text) &&
    isSameData(runProperties(first), asRead)
  )
    return [
      outerXml(element),
      writePiece({ ...first, text: first.text.slice(run.text.length) }),
      ...others.map(writePiece),
    ].join("");

  const content = element.children.filter((each) => each !== properties);
  const texts = content.filter((each) => textOfRunChild(each) !== undefined);
  const firstText = content.indexOf(texts[0]!);
  return content
    .flatMap((each, index) => {
      if (textOfRunChild(each) === undefined)
        return w("r", {}, properties && outerXml(properties), outerXml(each));
      if (index !== firstText) return [];
      return pieces.map((piece) =>
        piece.text === run.text && isSameData(runProperties(piece), asRead)
          ? w("r", {}, properties && outerXml(properties), texts.map(outerXml))
          : writePiece(piece),
      );
    })
    .join("");
}
