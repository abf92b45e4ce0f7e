import { randomUUID } from "node:crypto";
import type { DocumentBlock } from "#bridge/shared/office/document-tree.ts";
import type { OfficeColorScheme } from "../model/color-schemes.ts";
import { ruleParagraph, singleLine } from "../model/docx-elements.ts";
import {
  styledCallout,
  styledDocxTable,
  styledHeading,
  styledListItem,
  styledParagraph,
} from "./docx-paragraphs.ts";

const headingSpacings = [
  { before: 260, after: 100 },
  { before: 200, after: 80 },
  { before: 160, after: 60 },
];

const numberedItem = /^\d+\.\s/;
const isTableLine = (line: string) => line.startsWith("|") && line.endsWith("|");
const isQuoteLine = (line: string) => line.startsWith(">");

/** Headings, tables, rules, quotes and lists without nesting. */
export function markdownToDocxBlocks(markdown: string, scheme: OfficeColorScheme): DocumentBlock[] {
  const lines = markdown.split("\n").map((line) => line.trim());
  const blocks: DocumentBlock[] = [];
  let at = 0;
  let numberedList: string | undefined;

  function takeWhile(belongs: (line: string) => boolean): string[] {
    const start = at;
    while (belongs(lines[at] ?? "")) at++;
    return lines.slice(start, at);
  }

  while (at < lines.length) {
    const line = lines[at] ?? "";
    if (isTableLine(line)) {
      const [headers, ...rows] = markdownTableRows(takeWhile(isTableLine));
      if (headers) blocks.push(...styledDocxTable(headers, rows, scheme));
    } else if (isQuoteLine(line)) {
      const quoted = takeWhile(isQuoteLine).map((each) => each.replace(/^> ?/, ""));
      blocks.push(styledCallout(quoted.join(" "), scheme));
    } else {
      if (numberedItem.test(line)) numberedList ??= randomUUID();
      else if (line) numberedList = undefined;
      if (line) blocks.push(lineToBlock(line, scheme, numberedList));
      at++;
    }
  }
  return blocks;
}

function lineToBlock(
  line: string,
  scheme: OfficeColorScheme,
  numberedList: string | undefined,
): DocumentBlock {
  const level = /^#{1,3}(?= )/.exec(line)?.[0].length;
  if (level) return styledHeading(line.slice(level + 1), level, headingSpacings[level - 1], scheme);
  if (/^(\*{3,}|-{3,}|_{3,})$/.test(line))
    return ruleParagraph(singleLine(scheme.secondary, 6, 4), { before: 120, after: 180 });
  const marker = /^([-*+]|\d+\.)\s+/.exec(line)?.[0];
  return marker ? styledListItem(line.slice(marker.length), numberedList) : styledParagraph(line);
}

function markdownTableRows(lines: string[]): string[][] {
  return lines
    .filter((line) => !/^\|[\s\-:|]*\|$/.test(line))
    .map((line) =>
      line
        .split("|")
        .slice(1, -1)
        .map((cell) => cell.trim()),
    );
}
