// The paragraphs of a document after a change of their texts.
import type { DocumentBlock, Paragraph, Run } from "#bridge/shared/office/document-tree.ts";
import { isDate } from "../builders/markdown.ts";
import { emphasise, saysNothingNew } from "./emphasis.ts";
import type { ChangedParagraph } from "./replace-text.ts";
import { isEmphasised, textOf, type WrittenRun } from "./written-text.ts";

export const runsOf = ({ text, children = [] }: Paragraph): Run[] =>
  text === undefined
    ? children.map((run) => (typeof run === "string" ? { text: run } : run))
    : [{ text }];

/** All paragraphs of a file, of which a new one may take its looks. */
export type Models = () => Paragraph[];

/**
 * A clause gets its number from its list. One that a model writes before it as well would stand there twice, unless
 * the old text has one, too.
 */
function withoutNumber(
  { text, runs = [{ text }] }: ChangedParagraph,
  { number, ...old }: Paragraph,
): { text: string; runs: WrittenRun[] } {
  const numeral = String.raw`(?:\d+|[一二三四五六七八九十]+|(?<!\p{L})(?:[ivxlcdm]+|\p{L})(?!\p{L}))`;
  const form = (number?.shown ?? "1.")
    .replaceAll(/[.*+?^${}()|[\]\\]/g, String.raw`\$&`)
    .replaceAll(new RegExp(numeral, "giu"), () => numeral);
  const typed = new RegExp(String.raw`^(?:${form}|\d+\.)\s+`, "iu");
  const [first, ...others] = runs.filter((run) => run.text !== "");
  const hadOne = typed.test(textOf(runsOf(old)));
  if (!number || !first || hadOne || isDate(text)) return { text, runs };
  return {
    text: text.replace(typed, ""),
    runs: [{ ...first, text: first.text.replace(typed, "") }, ...others],
  };
}

/** The paragraph itself when the new text says what it already has. */
export function writeParagraph(paragraph: Paragraph, changed: ChangedParagraph): Paragraph {
  const { heading = paragraph.heading } = changed;
  const { text, runs } = withoutNumber(changed, paragraph);
  const isListed = !changed.isOtherList && (paragraph.numbering ?? paragraph.bullet);
  const look = {
    ...(heading !== paragraph.heading && { heading, style: undefined }),
    ...(changed.numbering && !isListed && { numbering: newList(changed.numbering) }),
  };
  const old = runsOf(paragraph);
  if (Object.keys(look).length === 0 && saysNothingNew(old, runs)) return paragraph;
  return runs.some(isEmphasised)
    ? { ...paragraph, ...look, text: undefined, children: emphasise(old, runs) }
    : { ...paragraph, ...look, text, children: undefined };
}

/** A list of the file's own may have any name, so none of it is that of a new list. */
const newList = (numbering: NonNullable<Paragraph["numbering"]>) =>
  numbering.isOrdered ? numbering : { ...numbering, reference: "" };

const isPlain = ({ heading, isTitle, numbering, bullet }: Paragraph) =>
  !heading && !isTitle && !numbering && !bullet;
const isPlainWord = ({ text, bold, italic }: Run) => text.trim() !== "" && !bold && !italic;

function nearestFirst(paragraphs: Paragraph[], near: Paragraph): Paragraph[] {
  const at = Math.max(0, paragraphs.indexOf(near));
  return [...paragraphs.slice(0, at).toReversed(), ...paragraphs.slice(at)];
}

/** Number 4 goes on from number 3. Between the clauses of a contract stand headings, and others such as "(c)". */
function clauseBefore(
  near: Paragraph,
  { numbering }: ChangedParagraph,
  models: Models,
): Paragraph | undefined {
  if (!numbering?.start || numbering.start === 1) return undefined;
  const all = models();
  return all
    .slice(0, Math.max(0, all.indexOf(near)))
    .findLast(
      ({ heading, number }) =>
        !heading && number?.count === numbering.start! - 1 && !/\p{L}/u.test(number.shown ?? ""),
    );
}

/** A new paragraph, without bookmarks and pictures, that looks like its kind does in the file. */
export function createParagraph(
  near: Paragraph,
  changed: ChangedParagraph,
  models: Models,
): Paragraph {
  const { heading, numbering, isBody } = changed;
  const isItemNear = Boolean(near.numbering) && near.numbering?.isOrdered === numbering?.isOrdered;
  const isAlike = (each: Paragraph) => {
    if (heading) return each.heading === heading;
    if (!numbering) return isPlain(each) && runsOf(each).some(isPlainWord);
    return Boolean(each.numbering) && each.numbering?.isOrdered === numbering.isOrdered;
  };
  // A line without any sign goes on with the list in which it stands.
  const goesOn = numbering
    ? isItemNear
    : !heading && !near.heading && !near.isTitle && !(isBody && near.numbering);
  const before = goesOn ? undefined : clauseBefore(near, changed, models);
  const level = Math.max(0, (near.numbering?.level ?? 0) + (numbering?.level ?? 0));
  const isPeer = ({ numbering: other }: Paragraph) =>
    other?.reference === near.numbering?.reference && (other?.level ?? 0) === level;
  const model = goesOn
    ? ([near, ...nearestFirst(models(), near)].find(isPeer) ?? near)
    : (before ?? nearestFirst(models(), near).find(isAlike));
  const {
    sourceId: _id,
    hasObjects: _objects,
    text: _text,
    children: _runs,
    ...look
  } = model ?? {};
  const { runs } = withoutNumber(changed, { number: model?.number });
  const list =
    before?.numbering ??
    (numbering &&
      (isItemNear && near.numbering
        ? { ...near.numbering, level }
        : numbering.isOrdered
          ? { ...numbering, level }
          : { ...newList(numbering), ...model?.numbering, level }));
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
