import type { DocumentSection, Paragraph, Run } from "#bridge/shared/office/document-tree.ts";
import { child } from "../xml-reader.ts";
import { outerXml, replaceInside } from "../xml-writer.ts";
import type { ParsedDocument } from "./read-document.ts";
import { readRuns } from "./read-runs.ts";
import { paragraphBreak, replaceRuns, runsOf } from "./write-runs.ts";

/** Fonts and colours are those of the old words. */
const emphasisOf = ({ text, bold, italic, underline, strike }: Run): Run => ({
  text,
  bold: Boolean(bold),
  italic: Boolean(italic),
  underline: Boolean(underline),
  strike: Boolean(strike),
});

/** Opens again behind each break what was open before it, such as a link. */
function cutAtBreaks(markup: string): string[] {
  const open: { tag: string; name: string }[] = [];
  return markup.split(paragraphBreak).map((piece) => {
    const reopened = open.map(({ tag }) => tag).join("");
    const tags = piece.matchAll(/<(\/?)([\w:.-]+)(?:"[^"]*"|'[^']*'|[^"'>])*?(\/?)>/g);
    for (const [tag, isEnd, name = "", isEmpty] of tags)
      if (isEnd) open.pop();
      else if (!isEmpty) open.push({ tag, name });
    const closed = open.toReversed().map(({ name }) => `</${name}>`);
    return reopened + piece + closed.join("");
  });
}

/** What has a name or a remark stays so when a new paragraph is begun before it. */
const marksBeforeBreak = new RegExp(`^((?:<[^<>]+/>)+)(${paragraphBreak}+)`);

const breakAtEnd = /type="(?:page|column)"[^>]*>(?!.*<\w+:t\b)/s;

function endsPage(like: string, document: ParsedDocument): boolean {
  const { element, node } = document.modelOf<Paragraph>({ like }) ?? {};
  return element !== undefined && !node?.hasObjects && breakAtEnd.test(outerXml(element));
}

/**
 * The paragraph of the file that each one is a part of. A new line below the last one of a page belongs before the page
 * break, which stands behind the text there.
 */
function findWholes(paragraphs: Paragraph[], document: ParsedDocument): Map<Paragraph, string> {
  const wholes = new Map<Paragraph, string>();
  let last: string | undefined;
  for (const paragraph of paragraphs) {
    const { sourceId, restOf = sourceId, follows } = paragraph;
    const endsSamePage =
      last !== undefined &&
      follows === last &&
      runsOf(paragraph).every(({ link }) => !link) &&
      endsPage(last, document);
    last = restOf ?? (endsSamePage ? last : undefined);
    if (last !== undefined) wholes.set(paragraph, last);
  }
  return wholes;
}

/**
 * What the parts of each split paragraph hold. It is edited as one text with breaks, so that links, notes and
 * pictures stay beside their words.
 */
export function writeSplitParagraphs(
  sections: DocumentSection[],
  document: ParsedDocument,
): Map<Paragraph, string> {
  const paragraphs = sections
    .flatMap(({ children }) => children ?? [])
    .flatMap((block) => ("paragraph" in block ? block.paragraph : []));
  const contents = new Map<Paragraph, string>();
  const wholes = findWholes(paragraphs, document);
  for (const [like, parts] of Map.groupBy(wholes.keys(), (each) => wholes.get(each)!)) {
    const isSplit = parts.some(({ sourceId }) => !sourceId);
    const origin = isSplit && document.modelOf<Paragraph>({ like });
    if (!origin) continue;
    const joined = parts.flatMap((part) => part.joined ?? []);
    const { element } = document.joinTo(origin, joined);
    const children = parts.flatMap((part, index) => [
      ...(index > 0 ? [{ text: paragraphBreak }] : []),
      ...runsOf(part).map(emphasisOf),
    ]);
    const properties = child(element, "pPr");
    const written = replaceInside(element, [
      ...(properties ? ([[properties, ""]] as const) : []),
      ...replaceRuns(readRuns(element), { children }, element),
    ]);
    const movedOn = written.replace(marksBeforeBreak, "$2$1");
    for (const [index, content] of cutAtBreaks(movedOn).entries())
      contents.set(parts[index]!, content);
  }
  return contents;
}
