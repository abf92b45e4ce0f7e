// The paragraphs of a document after a change of their texts.
import type { DocumentBlock, Paragraph, Run } from "#bridge/shared/office/document-tree.ts";
import { isDate } from "../builders/markdown.ts";
import { emphasise, isBold, runsOf, saysNothingNew } from "./emphasis.ts";
import type { ChangedParagraph } from "./replace-text.ts";
import { isEmphasised, textOf, type WrittenRun } from "./written-text.ts";

/** All paragraphs of a file, of which a new one may take its looks. */
export type Models = () => Paragraph[];

function nearestFirst(paragraphs: Paragraph[], near: Paragraph): Paragraph[] {
  const at = Math.max(0, paragraphs.indexOf(near));
  return [...paragraphs.slice(0, at).toReversed(), ...paragraphs.slice(at)];
}

const kindsOfNumerals = [
  /\d+/iu,
  /[一二三四五六七八九十]+/iu,
  /(?<!\p{L})(?:[ivxlcdm]+|\p{L})(?!\p{L})/iu,
];
const numerals = new RegExp(kindsOfNumerals.map(({ source }) => source).join("|"), "giu");

/** What begins with the number that others see before a clause, or that a new one beside it may have. */
function startsWithNumber(shown: string, isNew: boolean): RegExp {
  const own = shown.replaceAll(/[.*+?^${}()|[\]\\]/g, String.raw`\$&`);
  const kindOf = (numeral: string) => kindsOfNumerals.find((kind) => kind.test(numeral))!.source;
  // "§ 3" is a number wherever the clause stands now, but "15." may begin a date.
  const isPlain = /^[\p{L}\d]+[.)]?$/u.test(shown);
  const form = isPlain && !isNew ? own : own.replaceAll(numerals, kindOf);
  // In Markdown, each item has a plain number.
  const plain = (!isNew && shown.match(/\d+/g)?.join("|")) || String.raw`\d+`;
  return new RegExp(String.raw`^(?:${form}\.?|(?:${plain})\.)\s+`, "iu");
}

/**
 * A clause gets its number from its list. One that a model writes before it as well would stand there twice, unless
 * the old text has one, too. Any other one is a part of the text, as in "15. May" or "A. Smith".
 */
function withoutNumber(
  { text, runs, numbering }: ChangedParagraph,
  { number, ...old }: Paragraph,
  isNew = false,
): WrittenRun[] {
  // A template was filled.
  if (!runs) return [{ text }];
  // Its sign was the number: "2. 15. May" goes on with a date.
  if (numbering && /^\(?\d+[.)]?$/.test(number?.shown ?? "1.")) return runs;
  const typed = startsWithNumber(number?.shown ?? "1.", isNew);
  const [first, ...others] = runs.filter((run) => run.text !== "");
  const hadOne = typed.test(textOf(runsOf(old)));
  if (!number || !first || hadOne || isDate(text)) return runs;
  return [{ ...first, text: first.text.replace(typed, "") }, ...others];
}

/** "**5. Term**" in the place of "4. **Term**" is that clause. But "24 hours" is none where others see "2". */
const mayCountOn = ({ losesSign = false }: ChangedParagraph, { number }: Paragraph) =>
  losesSign && /\W/.test(number?.shown ?? "");

/** A heading or an item that is written as something else is none any more, unless its number stands there. */
export const losesLook = (paragraph: Paragraph, changed: ChangedParagraph): boolean =>
  Boolean(changed.heading && !paragraph.heading && paragraph.numbering) ||
  (paragraph.heading && changed.numbering
    ? !(paragraph.number && changed.numbering.isOrdered && !changed.numbering.level)
    : Boolean(
        changed.losesSign && (paragraph.heading ?? paragraph.numbering ?? paragraph.bullet),
      ) &&
      textOf(withoutNumber(changed, paragraph, mayCountOn(changed, paragraph))) === changed.text);

/** The paragraph itself when the new text says what it already has. */
export function writeParagraph(paragraph: Paragraph, changed: ChangedParagraph): Paragraph {
  const { heading = paragraph.heading } = changed;
  const runs = withoutNumber(changed, paragraph, mayCountOn(changed, paragraph));
  const look = heading === paragraph.heading ? {} : { heading, style: undefined };
  const old = runsOf(paragraph);
  if (Object.keys(look).length === 0 && saysNothingNew(old, runs)) return paragraph;
  // One that a change before this one has added has its looks from no file.
  const format = paragraph.sourceId ? undefined : old[0];
  const children = emphasise(old, runs).map((run) => ({ ...format, ...run }));
  return { ...paragraph, ...look, text: undefined, children };
}

const isPlain = ({ heading, isTitle, numbering, bullet }: Paragraph) =>
  !heading && !isTitle && !numbering && !bullet;
const isPlainWord = ({ text, bold, italic }: Run) => text.trim() !== "" && !bold && !italic;

const typedNumber =
  /^((?:§+\s?|[\p{Lu}\p{Lo}]\p{L}*\.?\s)?\(?(?:\d+(?:\.\d+)*|\p{L}(?=[.)]))[.):]?)([^\S\n]+|$)/u;

/** What "§ 4", "(2)", "b)" and "Figure 3:" have in common with other clauses or captions. */
export function formOfNumber(text: string): string | undefined {
  const [, number = ""] = typedNumber.exec(text) ?? [];
  const form = number.replaceAll(/\d+/g, "1").replace(/\p{L}(?=[.)]$)/u, "a");
  // "12 Hill Road" has another look than "3 January".
  return form === "1" || isDate(text) ? undefined : form || undefined;
}

/** With the room behind its typed number that another clause has there, which is mostly a tab. */
function withRoomOf(clause: Paragraph, [first, ...others]: WrittenRun[]): WrittenRun[] {
  const [, , room] = typedNumber.exec(textOf(runsOf(clause))) ?? [];
  return first ? [{ ...first, text: first.text.replace(typedNumber, `$1${room}`) }, ...others] : [];
}

/** A new paragraph, without bookmarks and pictures, that looks like its kind does in the file. */
export function createParagraph(
  near: Paragraph,
  changed: ChangedParagraph,
  models: Models,
  list?: Paragraph["numbering"],
): Paragraph {
  const { heading, numbering, isBody, runs: said = [] } = changed;
  const isAlike = (each: Paragraph) => {
    if (heading) return each.heading === heading;
    if (!numbering) return isPlain(each) && runsOf(each).some(isPlainWord);
    if (each.heading || !each.numbering) return false;
    // The points below "2. **Price**" are no titles.
    return (
      each.numbering.isOrdered === numbering.isOrdered && isBold(runsOf(each)) === isBold(said)
    );
  };
  const isBelowBoldLine =
    changed.runs?.some((run) => run.bold === false && isPlainWord(run)) &&
    !runsOf(near).some(isPlainWord);
  // A line without any sign goes on with the list in which it stands.
  const goesOn =
    !numbering &&
    !heading &&
    !near.heading &&
    !near.isTitle &&
    !(isBody && near.numbering) &&
    !isBelowBoldLine;
  const isPeer = ({ numbering: other }: Paragraph) =>
    other?.reference === list?.reference && (other?.level ?? 0) === (list?.level ?? 0);
  const alike = [near, ...nearestFirst(models(), near)];
  const form = heading || numbering || list ? undefined : formOfNumber(changed.text);
  const isOpen = said.every(({ bold }) => bold === undefined) && isBold(runsOf(near));
  const clause =
    form &&
    alike.find(
      (each) =>
        (each.isTitle || isPlain(each)) &&
        formOfNumber(textOf(runsOf(each))) === form &&
        // "§ 4 applies." is no title.
        (isOpen || isBold(runsOf(each)) === isBold(said)),
    );
  const model =
    clause || ((list && alike.find(isPeer)) ?? (goesOn ? near : alike.slice(1).find(isAlike)));
  const {
    sourceId: _id,
    hasObjects: _objects,
    text: _text,
    children: _runs,
    ...look
  } = model ?? {};
  const written = withoutNumber(changed, model ?? {}, true);
  const runs = clause ? withRoomOf(clause, written) : written;
  // A new heading has only the looks of its style, and any other text those of the words around.
  const hasPlainWord = (each: Paragraph) => runsOf(each).some(isPlainWord);
  const speaker = heading ? {} : nearestFirst(models(), near).find(hasPlainWord);
  const format = plainFormat(model ?? speaker ?? {}, runs);
  return {
    ...look,
    ...(model?.sourceId && { follows: model.sourceId }),
    ...(heading && !model && { heading }),
    ...(list && { numbering: list }),
    children: runs.map((run) => ({ ...format, ...run })),
  };
}

/** The looks of the plain words of a paragraph, for words of which some may be said to be bold. */
function plainFormat(near: Paragraph, runs: readonly WrittenRun[]): Omit<Run, "text"> {
  const words = runsOf(near).filter(({ text, hidden }) => text.trim() && !hidden);
  const { text: _text, ...format } = words.find(({ bold, italic }) => !bold && !italic) ??
    words[0] ?? { text: "" };
  return runs.some(isEmphasised)
    ? { ...format, bold: false, italic: false, strike: false }
    : format;
}

/** A table in the font of the words around it, which their style may hold. */
export function createBlock(near: Paragraph, block: DocumentBlock, models: Models): DocumentBlock {
  if (!("table" in block)) return block;
  const body =
    [near, ...nearestFirst(models(), near)].find(
      (each) => isPlain(each) && runsOf(each).some(isPlainWord),
    ) ?? near;
  const { style } = isPlain(body) ? body : {};
  const look = style ? { style, spacing: { before: 0, after: 0 } } : {};
  const withFont = (each: DocumentBlock): DocumentBlock => {
    if (!("paragraph" in each)) return each;
    const children = runsOf(each.paragraph);
    const { size, font, color } = plainFormat(body, children);
    const runs = children.map((run) => ({ ...run, size, font, color }));
    return { paragraph: { ...look, ...each.paragraph, children: runs } };
  };
  const rows = block.table.rows.map(({ cells }) => ({
    cells: cells.map(({ children }) => ({ children: children.map(withFont) })),
  }));
  return { table: { ...block.table, rows } };
}
