/*
 * Turns loosely shaped block records, such as a model writes, into paragraphs and tables in the
 * order given. A record that already is a document node passes through as it is; for the others
 * the type picks a builder from one map, and an unknown type falls back on whether the record has
 * text. A builder may return one block, several or none, and the results are flattened into one
 * list.
 */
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
  styledParagraph,
} from "./docx-paragraphs.ts";
import {
  isFilledText,
  itemText,
  listOf,
  type LooseRecord,
  recordOf,
  textOf,
} from "./loose-input.ts";
import { tableRowsOf } from "./table-rows.ts";

type BlockBuilder = (
  block: LooseRecord,
  scheme: OfficeColorScheme,
) => DocumentBlock | DocumentBlock[];

const heading: BlockBuilder = (block, scheme) => {
  // A missing, unreadable or zero level becomes 1, and the rest is rounded before it is clamped:
  // "2.6" gives 3, 9 gives 4 and -2 gives 1.
  const level = clamp(Math.round(Number(block.level)) || 1, 1, 4);
  const spacing = { before: level === 1 ? 240 : 180, after: 80 };
  return styledHeading(textOf(block.text), level, spacing, scheme);
};
const table: BlockBuilder = (block, scheme) => {
  const [headers = [], ...rows] = tableRowsOf(block);
  // The first row is the header. Without data rows the table is dropped, unless the block itself
  // has a rows array: an empty one still gives a table of headers alone.
  if (rows.length === 0 && !Array.isArray(block.rows)) return [];
  return styledDocxTable(headers, rows, scheme, { columnWidths: block.columnWidths });
};
const list: BlockBuilder = ({ items }) =>
  listOf(items).map((item) => styledListItem(itemText(item)));
const numberedList: BlockBuilder = ({ items }) => {
  // Made once per list, outside the loop, so that the items share it; made per item, each would
  // begin a list of its own.
  const reference = randomUUID();
  const numbering = { reference, isOrdered: true };
  return listOf(items).map((item) => styledListItem(itemText(item), { numbering }));
};
const callout: BlockBuilder = ({ text }, scheme) => styledCallout(textOf(text), scheme);
const rule: BlockBuilder = () => ruleParagraph();

const otherBlock: BlockBuilder = (block, scheme) =>
  typeof block.text === "string" ? styledParagraph(block.text) : table(block, scheme);

/** Whether it is finished, as the codec writes it. */
export const isDocumentNode = (value: unknown): value is DocumentBlock =>
  isRecord(value) &&
  (isRecord(value.paragraph) ||
    listOf(recordOf(value.table).rows).some((row) => Array.isArray(recordOf(row).cells)));

const buildersByType = new Map<unknown, BlockBuilder>([
  ["heading", heading],
  ["title_block", ({ title, subtitle }) => titleBlock(textOf(title), textOf(subtitle))],
  ["paragraph", ({ text, align }) => styledParagraph(textOf(text), textOf(align))],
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
  return blocks.filter(isRecord).flatMap((block) => {
    // This comes before the search for text and type, because a finished node holds its content
    // under paragraph too, there as a record.
    if (isDocumentNode(block)) return block;
    // Models call it any of these.
    const text = [block.text, block.content, block.paragraph].find(isFilledText);
    const build = buildersByType.get(block.type) ?? otherBlock;
    // The text found goes into a copy, so the caller's record stays unchanged. Without one the
    // block is passed on as it is, with its items or rows for the list and table builders.
    return build(text === undefined ? block : { ...block, text }, scheme);
  });
}
