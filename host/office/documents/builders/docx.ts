/*
 * Turns loosely typed document input into a DocumentTree, and in a second step compares the
 * input's texts with those of the finished tree. The body comes from markdown, content or blocks
 * if one of them is filled, and otherwise from the sections. Title lines are then put in front,
 * and the numbered lists are settled last, because that step needs the final order of paragraphs.
 * Finished section trees skip all of this when there is no direct content.
 */
import { isRecord } from "#bridge/shared/json.ts";
import type {
  DocumentBlock,
  DocumentSection,
  DocumentTree,
  Paragraph,
} from "#bridge/shared/office/document-tree.ts";
import { collectOfficeText } from "#bridge/shared/office/text.ts";
import {
  type ColorChoice,
  type OfficeColorScheme,
  resolveColorScheme,
} from "../model/color-schemes.ts";
import {
  headingParagraph,
  ruleParagraph,
  singleLine,
  standardPageSetup,
  textParagraph,
  titleParagraph,
} from "../model/docx-elements.ts";
import { mapTexts } from "#host/base/map-texts.ts";
import { settleItems } from "../edits/item-places.ts";
import { describeMissing } from "./describe-missing.ts";
import { blocksToDocxBlocks, isDocumentNode } from "./docx-blocks.ts";
import { markdownToDocxBlocks } from "./docx-markdown.ts";
import { hasChildWith, isFilledList, isFilledText, listOf, recordOf } from "./loose-input.ts";

export interface DocumentInput extends ColorChoice {
  title?: string;
  subtitle?: string;
  author?: string;
  date?: string;
  markdown?: string;
  /** Markdown, or a list of blocks. */
  content?: unknown;
  blocks?: unknown[];
  /** Markdown texts, records with a title and content, or finished section trees. */
  sections?: unknown[];
}

/**
 * mapTexts serves as a visitor here: the callback hands each text back unchanged and just notes
 * whether one of them is more than blanks.
 */
export function hasDocumentContent(input: DocumentInput): boolean {
  let hasText = false;
  mapTexts(input.sections, (text) => {
    hasText ||= isFilledText(text);
    return text;
  });
  return hasText || directContent(input) !== undefined;
}

/** Whoever wants a letter gets no code, although its model has put all of it into a code block. */
const wrappedText = /^\s*```(?:te?xt)?[^\S\n]*\n((?:(?!```)[^])*)```\s*$/;

/** Markdown or blocks, from the first field that has any. */
function directContent({ markdown, content, blocks }: DocumentInput) {
  // Any filled text wins over any filled list, and blank values count as absent: markdown "  "
  // with content "Hi" gives "Hi". Without a text, blocks go before a list in content.
  return (
    [markdown, content].find(isFilledText)?.replace(wrappedText, "$1") ??
    [blocks, content].find(isFilledList)
  );
}

export function buildDocxFromToolInput(input: DocumentInput): DocumentTree {
  const { title, sections = [] } = input;
  const scheme = resolveColorScheme(input);
  const content = directContent(input);
  // A finished tree is returned as it came, without opening lines or the standard page setup.
  if (!content && isDocumentSectionTree(sections)) return { title, sections };

  const body = content
    ? contentToBlocks(content, scheme)
    : sections.flatMap((section) => sectionToBlocks(section, scheme));
  // With the title "Report" and a body that begins with "# Report", the body's heading is cut so
  // that the title stands there once. The test for undefined comes first because a body without a
  // leading heading also yields undefined.
  const repeatsTitle = title !== undefined && headingOf(body[0]) === title.trim();
  const children = [...openingBlocks(input, scheme), ...body.slice(repeatsTitle ? 1 : 0)];
  return {
    title,
    sections: [{ ...standardPageSetup, children: joinLists(children) }],
  };
}

/** In Markdown, a text between "1. **Scope**" and "2. **Price**" ends the list. One clause more would leave a second 2. */
function joinLists(blocks: DocumentBlock[]): DocumentBlock[] {
  // Blocks without a paragraph, such as tables, are left out. The paragraphs are the very objects
  // inside the blocks, so what is settled on them shows in the blocks that are returned.
  const paragraphs = blocks.flatMap((block) => ("paragraph" in block ? block.paragraph : []));
  const items = paragraphs.flatMap((paragraph) => {
    const { numbering } = paragraph;
    const settle = (list: Paragraph["numbering"]) => Object.assign(paragraph, { numbering: list });
    // Only ordered items get an entry in the map, while settleItems receives all paragraphs and so
    // also sees the texts between the items.
    return numbering?.isOrdered ? [[paragraph, { numbering, settle }] as const] : [];
  });
  settleItems([], paragraphs, new Map(items));
  return blocks;
}

/** For the model: which of its texts the document has no place for. Empty when it shows all. */
export function describeUnshownText(input: DocumentInput, { sections }: DocumentTree): string {
  if (isDocumentSectionTree(input.sections ?? [])) return "";
  const { title, subtitle, author, date, content, blocks } = input;
  // A content that is a text enters as false, and markdown is not in the list. If both blocks and
  // content are lists, the builder uses blocks alone, yet the texts of content are still compared.
  const lists = [isFilledList(content) && content, blocks, input.sections];
  // The default colours will do, since only the texts of the converted blocks are read.
  const scheme = resolveColorScheme();
  return describeMissing(
    [title, subtitle, author, date, ...lists],
    collectOfficeText(sections).join(""),
    {
      name: "It",
      isOther: (_key, value) => isDocumentNode(value),
      linesOf: (text) =>
        markdownToDocxBlocks(text, scheme).map((block) => collectOfficeText(block).join("")),
    },
  );
}

/**
 * Undefined for a missing block, a table or a paragraph that is no heading.
 */
const headingOf = (block: DocumentBlock | undefined) =>
  block && "paragraph" in block && block.paragraph.heading
    ? collectOfficeText(block).join("").trim()
    : undefined;

/**
 * One text among the records makes the whole list loose input, and so does a list in which no
 * section has a child with a paragraph or a table. An empty list fails at the second test.
 */
function isDocumentSectionTree(sections: unknown[]): sections is DocumentSection[] {
  return (
    sections.every(isRecord) &&
    sections.some((section) => hasChildWith(section, "paragraph", "table"))
  );
}

function contentToBlocks(content: unknown, scheme: OfficeColorScheme): DocumentBlock[] {
  return typeof content === "string"
    ? markdownToDocxBlocks(content, scheme)
    : blocksToDocxBlocks(listOf(content), scheme);
}

function sectionToBlocks(section: unknown, scheme: OfficeColorScheme): DocumentBlock[] {
  if (typeof section === "string") return markdownToDocxBlocks(section, scheme);
  // As in directContent, texts go before lists. A section that is neither a text nor a record
  // becomes an empty record and adds no blocks.
  const { markdown, content, text, blocks, children, ...others } = recordOf(section);
  const title = others.title ?? others.heading;
  const body =
    [markdown, content, text].find(isFilledText) ?? [blocks, children, content].find(isFilledList);
  return [
    ...(typeof title === "string" ? [headingParagraph(title)] : []),
    ...contentToBlocks(body, scheme),
  ];
}

function openingBlocks(
  { title, subtitle, author, date }: DocumentInput,
  scheme: OfficeColorScheme,
) {
  // Subtitle, author and date stand below a title or not at all. describeUnshownText has them in
  // its comparison for this case.
  if (!title) return [];
  // Gives a list to spread, empty for a missing text, so that no blank paragraph takes up room.
  const mutedLine = (text: string | undefined, size: number, after: number, italic?: boolean) =>
    text
      ? [textParagraph(text, { italic, size, color: scheme.muted }, { spacing: { after } })]
      : [];
  return [
    titleParagraph(title, { after: 60, color: scheme.primary }),
    ...mutedLine(subtitle, 11.5, 160, true),
    ...mutedLine([author, date].filter(Boolean).join("  •  "), 9.5, 180),
    ruleParagraph(singleLine(scheme.secondary, 8, 4), { after: 240 }),
  ];
}
