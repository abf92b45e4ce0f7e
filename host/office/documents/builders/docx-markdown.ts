import { randomUUID } from "node:crypto";
import type { DocumentBlock } from "#bridge/shared/office/document-tree.ts";
import type { OfficeColorScheme } from "../model/color-schemes.ts";
import { ruleParagraph, singleLine } from "../model/docx-elements.ts";
import {
  type ListPlace,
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

const itemMarker = /^(?:[-*+]|(\d+\.))\s+/;
const isTableLine = (line: string) => line.startsWith("|") && line.endsWith("|");
const isQuoteLine = (line: string) => line.startsWith(">");

/** Headings, tables, rules, quotes and lists. */
export function markdownToDocxBlocks(markdown: string, scheme: OfficeColorScheme): DocumentBlock[] {
  const written = markdown.split("\n");
  const lines = written.map((line) => line.trim());
  const blocks: DocumentBlock[] = [];
  let at = 0;
  /** The lists that the next items go on with, from the outermost. */
  const lists: { indent: number; numberedList?: string }[] = [];

  function takeWhile(belongs: (line: string) => boolean): string[] {
    const start = at;
    while (belongs(lines[at] ?? "")) at++;
    return lines.slice(start, at);
  }

  function placeInLists(line: string): ListPlace {
    const indent = written[at]!.replaceAll("\t", "    ").search(/\S/);
    const item = itemMarker.exec(line);
    if (!item) {
      // Below an item, an indented text belongs to it.
      if (indent === 0) lists.length = 0;
      return {};
    }
    while ((lists.at(-1)?.indent ?? 0) > indent) lists.pop();
    if ((lists.at(-1)?.indent ?? -1) < indent) lists.push({ indent });
    const list = lists.at(-1)!;
    if (!item[1]) return { level: lists.length - 1 };
    list.numberedList ??= randomUUID();
    return { level: lists.length - 1, numberedList: list.numberedList };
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
      if (line) blocks.push(lineToBlock(line, scheme, placeInLists(line)));
      at++;
    }
  }
  return blocks;
}

function lineToBlock(line: string, scheme: OfficeColorScheme, place: ListPlace): DocumentBlock {
  const level = /^#{1,3}(?= )/.exec(line)?.[0].length;
  if (level) return styledHeading(line.slice(level + 1), level, headingSpacings[level - 1], scheme);
  if (/^(\*{3,}|-{3,}|_{3,})$/.test(line))
    return ruleParagraph(singleLine(scheme.secondary, 6, 4), { before: 120, after: 180 });
  const marker = itemMarker.exec(line)?.[0];
  return marker ? styledListItem(line.slice(marker.length), place) : styledParagraph(line);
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
