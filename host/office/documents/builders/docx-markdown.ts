/*
 * Parses Markdown into a tree and walks it, turning each top-level node into document blocks in a
 * scheme's colours. Lists, quotes and footnotes hold further nodes, so their branches call back
 * into the same functions. An optional pass over the ordered lists comes first, since the walk
 * reads the item numbers afterwards.
 */
import { randomUUID } from "node:crypto";
import { countOn, numberOfItem, writtenNumberOf } from "#bridge/shared/markdown-numbers.ts";
import type { DocumentBlock } from "#bridge/shared/office/document-tree.ts";
import type { OfficeColorScheme } from "../model/color-schemes.ts";
import { ruleParagraph, singleLine } from "../model/docx-elements.ts";
import {
  codeParagraph,
  emptyLine,
  styledCallout,
  styledDocxTable,
  styledHeading,
  styledListItem,
  styledParagraph,
} from "./docx-paragraphs.ts";
import { type MarkdownNode, parseMarkdown } from "./markdown.ts";

const headingSpacings = [
  { before: 260, after: 100 },
  { before: 200, after: 80 },
  { before: 160, after: 60 },
  { before: 140, after: 60 },
];

export const markdownToDocxBlocks = (
  markdown: string,
  scheme: OfficeColorScheme,
  withoutSyntax?: string[],
  isCounted = false,
) => {
  const nodes = parseMarkdown(markdown, withoutSyntax);
  if (isCounted) countLists(nodes);
  return nodesToBlocks(nodes, scheme);
};

/**
 * Goes down into whatever has children, so ordered lists inside quotes or other list items are
 * reached as well.
 */
function countLists(nodes: readonly MarkdownNode[]): void {
  for (const node of nodes) {
    if (node.type === "list" && node.ordered) countOn(node.children);
    if ("children" in node) countLists(node.children);
  }
}

function nodesToBlocks(nodes: MarkdownNode[], scheme: OfficeColorScheme): DocumentBlock[] {
  return nodes.flatMap((node, at) => [
    ...Array.from({ length: countEmptyLines(nodes[at - 1], node) }, emptyLine),
    ...nodeToBlocks(node, scheme),
  ]);
}

/** One empty line only ends a paragraph. Whoever writes more wants them, such as above a signature. */
function countEmptyLines(before: MarkdownNode | undefined, node: MarkdownNode): number {
  if (before?.type !== "paragraph" || node.type !== "paragraph") return 0;
  const [end, start] = [before.position?.end.line, node.position?.start.line];
  return end && start ? Math.max(0, start - end - 2) : 0;
}

function nodeToBlocks(node: MarkdownNode, scheme: OfficeColorScheme): DocumentBlock[] {
  switch (node.type) {
    case "heading": {
      // Markdown has six depths but there are four spacings, so depths 5 and 6 become level 4 and
      // the index below stays in range.
      const level = Math.min(node.depth, headingSpacings.length);
      return [styledHeading(node, level, headingSpacings[level - 1], scheme)];
    }
    case "list":
      return listToBlocks(node, scheme, 0);
    case "blockquote":
      // Each paragraph of a quote becomes a callout of its own. Other children, such as a list,
      // are built as they would be outside the quote.
      return node.children.flatMap((child) =>
        child.type === "paragraph" ? styledCallout(child, scheme) : nodeToBlocks(child, scheme),
      );
    case "code":
      return [codeParagraph(node.value)];
    case "table": {
      const [headers = [], ...rows] = node.children.map(({ children }) => children);
      return styledDocxTable(headers, rows, scheme, { alignments: node.align ?? [] });
    }
    case "thematicBreak":
      return [ruleParagraph(singleLine(scheme.secondary, 6, 4), { before: 120, after: 180 })];
    case "definition":
      return [];
    case "footnoteDefinition":
      return [styledParagraph(`[${node.identifier}]`), ...nodesToBlocks(node.children, scheme)];
    default:
      return [styledParagraph(node)];
  }
}

function listToBlocks(
  { children, ordered }: Extract<MarkdownNode, { type: "list" }>,
  scheme: OfficeColorScheme,
  level: number,
): DocumentBlock[] {
  // With 3, 4, 5 each number follows the one before, so the document numbers the list. With 1, 3
  // the step fails, and the whole list gets "1. " and "3. " as plain text instead.
  const numbers = children.map(numberOfItem);
  // Each ordered list, nested ones included, gets a new reference and so its own count. Bulleted
  // lists share one reference, as they have nothing to count.
  const numbering = ordered
    ? { reference: randomUUID(), isOrdered: true, level }
    : { reference: "list_1", level };
  // Those of dates, for example, do not count on: they are a part of the text.
  const areTyped =
    ordered === true && numbers.some((number, at) => at > 0 && number !== numbers[at - 1]! + 1);
  return children.flatMap((item, place) =>
    item.children.flatMap((child, index) => {
      if (child.type === "list") return listToBlocks(child, scheme, level + 1);
      if (child.type !== "paragraph") return nodeToBlocks(child, scheme);
      // Only the first child of an item can carry the box; later paragraphs of the same item get
      // none.
      const isTask = index === 0 && typeof item.checked === "boolean";
      // A typed number stands in the text, so isContinued turns the automatic one off, or the item
      // would show two. The task mark is spread last and therefore replaces a typed number.
      return styledListItem(child, {
        numbering: ordered ? { ...numbering, start: writtenNumberOf(item) } : numbering,
        isContinued: areTyped || index > 0,
        ...(areTyped && index === 0 && { mark: `${numbers[place]}. ` }),
        ...(isTask && { mark: item.checked ? "☑ " : "☐ " }),
      });
    }),
  );
}
