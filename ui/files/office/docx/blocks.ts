/*
 * Turns the tree of a loaded document into a flat list of blocks, makes new blocks and rows, and
 * derives from the list what is shown around the text: item numbers, note counts, an outline and
 * statistics. Each block keeps the index of its section, since the flat list no longer shows where
 * one ends. A text block holds its look apart from its paragraph, so the two can be compared to
 * tell whether the user changed it. The derived values are read from the records and not from the
 * page.
 */
import {
  ClauseCounter,
  type ListPlace,
  type Numbering,
} from "#bridge/shared/office/clause-numbers.ts";
import type {
  DocumentBlock,
  DocumentTree,
  Paragraph,
  Run,
  Table,
  TableRow,
} from "#bridge/shared/office/document-tree.ts";
import { type NoteKind, noteSigns, readNoteSign } from "#bridge/shared/office/note-signs.ts";
import { collectOfficeText } from "#bridge/shared/office/text.ts";
import { phrase } from "#ui/base/translations/translator.ts";
import { likeParagraph, textOf } from "./runs.ts";

type Alignment = "left" | "center" | "right" | "justify";

export interface ParagraphLook {
  /** 1 to 4, or 0 for normal text. */
  headingLevel: number;
  alignment: Alignment;
  /**
   * True for numbered items too; only the item number tells the two apart.
   */
  bulleted: boolean;
}

type Placed = { id: string; sectionIndex: number };

/** The records are as loaded: what the user types lives only in the page. */
export type TextBlock = Placed & {
  kind: "paragraph" | "callout";
  paragraph: Paragraph;
  look: ParagraphLook;
};
export type TableBlock = Placed & { kind: "table"; table: Table };
export type DocxBlock =
  | TextBlock
  | TableBlock
  | (Placed & { kind: "divider" })
  | (Placed & { kind: "other"; raw: DocumentBlock; hidden: boolean });

/**
 * Only paragraphs and callouts have a look, so this one test covers both kinds.
 */
export const isTextBlock = (block: DocxBlock): block is TextBlock => "look" in block;

export type InsertedKind = Exclude<DocxBlock["kind"], "other">;

/**
 * Shared by all documents, so that no two blocks get the same id while the page is open. Reading a
 * document again gives its blocks new ids.
 */
let blockCount = 0;
const nextBlockId = () => `block-${++blockCount}`;

/**
 * The place is part of the id: the first cell of the second row of block-7 is block-7-r1c0. A row
 * put in above would shift the ids of those below.
 */
export const cellId = ({ id }: TableBlock, row: number, col: number) => `${id}-r${row}c${col}`;

const alignments: Partial<Record<string, Alignment>> = {
  center: "center",
  right: "right",
  both: "justify",
  justified: "justify",
};

/**
 * Only the whole names Heading1 to Heading4 count, so Heading5 and Heading12 both give 0. An
 * alignment that is not in the table above becomes left.
 */
export const lookOf = ({
  heading = "",
  alignment = "",
  numbering,
  bullet,
}: Paragraph): ParagraphLook => ({
  headingLevel: Number(/^Heading([1-4])$/.exec(heading)?.[1] ?? 0),
  alignment: alignments[alignment] ?? "left",
  bulleted: Boolean(numbering ?? bullet),
});

/**
 * Loaded content becomes a paragraph, a table or another object, never a callout or a divider:
 * those kinds come from createBlock.
 */
function toBlock(child: DocumentBlock, sectionIndex: number): DocxBlock {
  const placed = { id: nextBlockId(), sectionIndex };
  if ("paragraph" in child)
    return {
      ...placed,
      kind: "paragraph",
      paragraph: child.paragraph,
      look: lookOf(child.paragraph),
    };
  if ("table" in child) return { ...placed, kind: "table", table: child.table };
  return { ...placed, kind: "other", raw: child, hidden: child.other.hidden ?? false };
}

/** Its style may hold the font of the text, but the distances of paragraphs are too wide for cells. */
const newRow = (label: string, { style, children }: Paragraph) => {
  // Without a style, the spacing is left alone as well.
  const look = { ...(style && { style, spacing: { before: 0, after: 0 } }), children };
  return {
    cells: [1, 2, 3].map((number) => ({
      children: [{ paragraph: likeParagraph(look, [{ text: `${label} ${number}` }]) }],
    })),
  };
};

/**
 * The new row must not pass for the loaded one, so the sourceId of the row and of each cell is not
 * copied but becomes "like", which names the model. Other properties of the cells, such as
 * columnSpan, are kept.
 */
export const emptyRowLike = ({ sourceId: like, cells }: TableRow): TableRow => ({
  ...(like && { like }),
  cells: cells.map(({ sourceId, children, ...look }) => {
    // The first paragraph of the cell is the model for the empty one; a cell without any gives a
    // plain paragraph.
    const model = children.find((child) => "paragraph" in child)?.paragraph ?? {};
    return {
      ...look,
      ...(sourceId && { like: sourceId }),
      children: [{ paragraph: likeParagraph(model, []) }],
    };
  }),
});

// Not translated: it goes into the file.
export function createBlock(
  kind: InsertedKind,
  sectionIndex: number,
  paragraph: Paragraph = { text: "" },
): DocxBlock {
  const placed = { id: nextBlockId(), sectionIndex };
  if (kind === "divider") return { ...placed, kind };
  if (kind === "table")
    return {
      ...placed,
      kind,
      table: {
        rows: [newRow("Header", paragraph), newRow("Item", paragraph)],
      },
    };
  // The look starts as normal text at the left without a bullet, whatever the given paragraph
  // says.
  return { ...placed, kind, paragraph, look: lookOf({}) };
}

/**
 * A document without content gets one empty paragraph, so that there is a place to type.
 */
export function readBlocks({ sections }: DocumentTree): DocxBlock[] {
  const blocks = sections.flatMap(({ children }, index) =>
    children.map((child) => toBlock(child, index)),
  );
  return blocks.length > 0 ? blocks : [createBlock("paragraph", 0)];
}

/** The look of most of the text, which is not always that of the longest paragraph: small print may be long. */
export function bodyOf(blocks: DocxBlock[]): Paragraph {
  const plain = blocks
    .filter(isTextBlock)
    .filter(
      ({ look, paragraph }) => look.headingLevel === 0 && !look.bulleted && !paragraph.isTitle,
    )
    .map(({ paragraph }) => paragraph);
  const lengthOf = (paragraphs: Paragraph[]) =>
    paragraphs.reduce((sum, paragraph) => sum + textOf(paragraph).length, 0);
  // A group has to be longer to replace the one before it, so the first wins a tie. Groups without
  // a letter never win, and the result is then empty.
  const longest = (groups: Paragraph[][]) =>
    groups.reduce((most, one) => (lengthOf(one) > lengthOf(most) ? one : most), []);
  // Style and size together make a group. Forty paragraphs of size 11 with 6000 letters in all
  // outweigh a single one of size 8 with 2000.
  const bySize = Map.groupBy(plain, (paragraph) => `${paragraph.style} ${sizeOf(paragraph)}`);
  // The inner call finds the group with the most text, the outer one its longest paragraph, each
  // taken as a group of one. Without any plain text the body is an empty record.
  const [body = {}] = longest(longest([...bySize.values()]).map((paragraph) => [paragraph]));
  const { style, spacing, children } = body;
  return { ...(style && { style }), ...(spacing && { spacing }), ...(children && { children }) };
}

/**
 * The first run with visible text decides. The fallback matters to isTitleAbove: it passes 0 for
 * the paragraph, so a text without a size is never taken for a title by its size. Over a body of
 * 11 the limit is 13.2, so 14 makes a title and 13 does not.
 */
const sizeOf = ({ children = [] }: Paragraph, usual = 11) =>
  children.find((run): run is Run => typeof run === "object" && run.text.trim() !== "")?.size ??
  usual;

/** Many people only write a title larger, and the page shows no sizes. */
export const isTitleAbove = (paragraph: Paragraph, body: Paragraph): boolean =>
  paragraph.isTitle ?? sizeOf(paragraph, 0) > 1.2 * sizeOf(body);

/** What stands before the paragraphs of numbered lists, as a number where the page writes it so by itself. */
export function itemNumbersOf(
  blocks: DocxBlock[],
  numbering?: Numbering,
): Map<string, number | string> {
  const numbers = new Map<string, number | string>();
  const counter = new ClauseCounter(numbering?.lists);
  for (const block of blocks) {
    if (!isTextBlock(block)) {
      // The counter has to see the paragraphs in tables and objects as well, in document order, or
      // a list that runs on behind them would get wrong numbers. Their own numbers are not kept.
      for (const { number } of paragraphsIn(block)) counter.next(number);
      continue;
    }
    const { count, shown } = counter.next(listPlaceOf(block, numbering)) ?? {};
    // For a list item, "3." becomes the count 3, which the page can write by itself. "2.1." and
    // "Clause 3" stay text, and so does the number of a heading that is not a list item.
    const isPlainItem = block.look.bulleted && /^\d+\.$/.test(shown ?? "1.");
    const number = isPlainItem ? count : shown;
    if (number !== undefined) numbers.set(block.id, number);
  }
  return numbers;
}

/**
 * A paragraph whose look is as loaded keeps its place from the file; for a list item, the heading
 * level plays no part in this. A new list item has no place, and a paragraph changed to heading
 * level 2 takes the one the document gives to Heading2.
 */
function listPlaceOf({ look, paragraph }: TextBlock, numbering?: Numbering): ListPlace | undefined {
  const old = lookOf(paragraph);
  const isAsBefore =
    look.bulleted === old.bulleted && (look.bulleted || look.headingLevel === old.headingLevel);
  if (isAsBefore) return paragraph.number;
  return look.bulleted ? undefined : numbering?.headings[`Heading${look.headingLevel}`];
}

/**
 * Goes down through nested tables and objects in reading order, which the counting in
 * itemNumbersOf relies on. Dividers and objects without blocks give nothing.
 */
function paragraphsIn(block: Exclude<DocxBlock, TextBlock>): Paragraph[] {
  const inside = (child: DocumentBlock): Paragraph[] => {
    if ("paragraph" in child) return [child.paragraph];
    if ("other" in child) return child.other.blocks?.flatMap(inside) ?? [];
    return child.table.rows.flatMap(({ cells }) =>
      cells.flatMap(({ children }) => children.flatMap(inside)),
    );
  };
  if (block.kind === "table") return inside(block);
  return block.kind === "other" ? inside(block.raw) : [];
}

/**
 * The key is the block object itself, not its id: a replaced block is read anew, and the entry of
 * a dropped one can be freed. A block changed in place would keep its old notes.
 */
const notesByBlock = new WeakMap<DocxBlock, NoteKind[]>();

/** A long document is read once: most of its blocks stay the same while the user types. */
function notesIn(block: DocxBlock): NoteKind[] {
  const known = notesByBlock.get(block);
  if (known) return known;
  const signs = collectOfficeText(block).join("").match(noteSigns) ?? [];
  const notes = signs.map((sign) => readNoteSign(sign).kind);
  notesByBlock.set(block, notes);
  return notes;
}

/** Before each page, for the browser, which counts the notes of those that are rendered. */
export function countNotesAbove(blocks: DocxBlock[], pageSize: number): string[] {
  const counts = { footnote: 0, endnote: 0, comment: 0 };
  const above: string[] = [];
  for (const [index, block] of blocks.entries()) {
    // Written before the notes of this block are added, so the first page starts at zero. With 50
    // blocks a page and three footnotes in the first 50, the second entry is "footnote 3 endnote
    // 0". Comments are counted but not written.
    if (index % pageSize === 0) above.push(`footnote ${counts.footnote} endnote ${counts.endnote}`);
    for (const kind of notesIn(block)) counts[kind]++;
  }
  return above;
}

/**
 * The level follows the current look, while the text comes from the record.
 */
export const outlineOf = (blocks: DocxBlock[]) =>
  blocks
    .filter(isTextBlock)
    .filter(({ look }) => look.headingLevel > 0)
    .map(({ id, look, paragraph }) => ({
      id,
      level: look.headingLevel,
      text: textOf(paragraph).trim() || String(phrase("home:files.office.untitledHeading")),
    }));

export function statisticsOf(blocks: DocxBlock[]): { words: number; minutes: number } {
  // Text in tables and other objects is not counted.
  const texts = blocks.filter(isTextBlock).map(({ paragraph }) => textOf(paragraph));
  // Chinese and Japanese have no spaces: there, each character counts.
  const spaced = texts.join(" ").replaceAll(/[\p{sc=Han}\p{sc=Hira}\p{sc=Kana}]/gu, " $& ");
  // A piece needs a letter or a digit to count, so a dash between spaces is no word. "日本 – 2 cats"
  // gives four.
  const words = spaced.split(/\s+/).filter((word) => /[\p{L}\p{N}]/u.test(word)).length;
  // Reckoned at 200 words a minute and rounded up: 401 words take 3 minutes, and an empty document
  // still shows 1.
  return { words, minutes: Math.max(1, Math.ceil(words / 200)) };
}
