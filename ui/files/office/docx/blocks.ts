import type {
  DocumentBlock,
  DocumentTree,
  Paragraph,
  Table,
  TableRow,
} from "#bridge/shared/office/document-tree.ts";
import { phrase } from "#ui/base/translations/translator.ts";
import { likeParagraph, textOf } from "./runs.ts";

type Alignment = "left" | "center" | "right" | "justify";

export interface ParagraphLook {
  /** 1 to 4, or 0 for normal text. */
  headingLevel: number;
  alignment: Alignment;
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

export const isTextBlock = (block: DocxBlock): block is TextBlock => "look" in block;

export type InsertedKind = Exclude<DocxBlock["kind"], "other">;

let blockCount = 0;
const nextBlockId = () => `block-${++blockCount}`;

export const cellId = ({ id }: TableBlock, row: number, col: number) => `${id}-r${row}c${col}`;

const alignments: Partial<Record<string, Alignment>> = {
  center: "center",
  right: "right",
  both: "justify",
  justified: "justify",
};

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

const newRow = (label: string, { children }: Paragraph) => ({
  cells: [1, 2, 3].map((number) => ({
    children: [{ paragraph: likeParagraph({ children }, [{ text: `${label} ${number}` }]) }],
  })),
});

export const emptyRowLike = ({ sourceId: like, cells }: TableRow): TableRow => ({
  ...(like && { like }),
  cells: cells.map(({ sourceId, children, ...look }) => {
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
  return { ...placed, kind, paragraph, look: lookOf({}) };
}

export function readBlocks({ sections }: DocumentTree): DocxBlock[] {
  const blocks = sections.flatMap(({ children }, index) =>
    children.map((child) => toBlock(child, index)),
  );
  return blocks.length > 0 ? blocks : [createBlock("paragraph", 0)];
}

/** The look of most of the text: that of its longest plain paragraph. */
export function bodyOf(blocks: DocxBlock[]): Paragraph {
  const plain = blocks
    .filter(isTextBlock)
    .filter(({ look }) => look.headingLevel === 0 && !look.bulleted)
    .map(({ paragraph }) => ({ paragraph, length: textOf(paragraph).length }));
  const longest = plain.reduce((most, one) => (one.length > most.length ? one : most), {
    paragraph: {},
    length: 0,
  });
  const { style, spacing, children } = longest.paragraph;
  return { ...(style && { style }), ...(spacing && { spacing }), ...(children && { children }) };
}

/**
 * The numbers of the items in numbered lists, by the ids of their blocks. Those of clauses, such as "2.1", are
 * texts, and as the file had them when it was opened: behind a new one, they are open up to the next heading.
 */
export function itemNumbersOf(blocks: DocxBlock[]): Map<string, number | string> {
  const numbers = new Map<string, number | string>();
  /** The last number of each level, by list. */
  const lists = new Map<string, number[]>();
  let hasNewClause = false;
  for (const { id, look, paragraph } of blocks.filter(isTextBlock)) {
    const clause = clauseNumberOf(look, paragraph);
    const isNew = clause !== undefined && !paragraph.sourceId;
    hasNewClause = isNew || (hasNewClause && look.headingLevel === 0);
    if (clause) numbers.set(id, hasNewClause ? "–" : clause);
    const { reference = "", level = 0, isOrdered, start = 1 } = paragraph.numbering ?? {};
    if (!isOrdered || !look.bulleted) continue;
    const counts = lists.get(reference)?.slice(0, level + 1) ?? [];
    counts[level] = (counts[level] ?? start - 1) + 1;
    lists.set(reference, counts);
    if (!clause) numbers.set(id, counts[level]);
  }
  return numbers;
}

function clauseNumberOf(look: ParagraphLook, paragraph: Paragraph): string | undefined {
  const old = lookOf(paragraph);
  const hasOldLook = look.bulleted === old.bulleted && look.headingLevel === old.headingLevel;
  const shown = hasOldLook ? paragraph.number?.shown : undefined;
  const isPlainItem = look.bulleted && /^\d+\.$/.test(shown ?? "");
  return isPlainItem ? undefined : shown;
}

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
  const texts = blocks.filter(isTextBlock).map(({ paragraph }) => textOf(paragraph));
  const words = texts.join(" ").match(/\S+/g)?.length ?? 0;
  return { words, minutes: Math.max(1, Math.ceil(words / 200)) };
}
