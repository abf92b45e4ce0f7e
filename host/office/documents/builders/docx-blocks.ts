import { randomUUID } from "node:crypto";
import { clamp } from "#bridge/shared/clamp.ts";
import { isRecord } from "#bridge/shared/json.ts";
import type { DocumentBlock } from "#bridge/shared/office/document-tree.ts";
import type { OfficeColorScheme } from "../model/color-schemes.ts";
import { ruleParagraph, spacerParagraph, titleBlock } from "../model/docx-elements.ts";
import {
  styledCallout,
  styledDocxTable,
  styledHeading,
  styledListItem,
  styledParagraphs,
} from "./docx-paragraphs.ts";
import {
  cellTexts,
  isFilledText,
  itemText,
  listOf,
  type LooseRecord,
  textOf,
  textsOf,
} from "./loose-input.ts";

type BlockBuilder = (
  block: LooseRecord,
  scheme: OfficeColorScheme,
) => DocumentBlock | DocumentBlock[];

const heading: BlockBuilder = (block, scheme) => {
  const level = clamp(Math.round(Number(block.level)) || 1, 1, 4);
  const spacing = { before: level === 1 ? 240 : 180, after: 80 };
  return styledHeading(textOf(block.text), level, spacing, scheme);
};
const table: BlockBuilder = ({ headers, rows, columnWidths }, scheme) =>
  Array.isArray(headers) && Array.isArray(rows)
    ? styledDocxTable(textsOf(headers), rows.map(cellTexts), scheme, { columnWidths })
    : [];
const list: BlockBuilder = ({ items }) =>
  listOf(items).map((item) => styledListItem(itemText(item)));
const numberedList: BlockBuilder = ({ items }) => {
  const reference = randomUUID();
  const numbering = { reference, isOrdered: true };
  return listOf(items).map((item) => styledListItem(itemText(item), { numbering }));
};
const callout: BlockBuilder = ({ text }, scheme) => styledCallout(textOf(text), scheme);
const rule: BlockBuilder = () => ruleParagraph();

const otherBlock: BlockBuilder = (block) => {
  if (typeof block.text === "string") return styledParagraphs(block.text);
  return block.paragraph || block.table ? (block as DocumentBlock) : [];
};

const buildersByType = new Map<unknown, BlockBuilder>([
  ["heading", heading],
  ["title_block", ({ title, subtitle }) => titleBlock(textOf(title), textOf(subtitle))],
  ["paragraph", ({ text, align }) => styledParagraphs(textOf(text), textOf(align))],
  ["bullet_list", list],
  ["bullets", list],
  ["list", list],
  ["numbered_list", numberedList],
  ["table", table],
  ["callout", callout],
  ["quote", callout],
  ["divider", rule],
  ["rule", rule],
  ["spacer", ({ height }) => spacerParagraph(typeof height === "number" ? height : 200)],
]);

export function blocksToDocxBlocks(blocks: unknown[], scheme: OfficeColorScheme): DocumentBlock[] {
  return (
    blocks
      .filter(isRecord)
      // Models call it either.
      .map((block) => (isFilledText(block.content) ? { text: block.content, ...block } : block))
      .flatMap((block) => (buildersByType.get(block.type) ?? otherBlock)(block, scheme))
  );
}
