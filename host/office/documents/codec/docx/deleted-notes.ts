import type { MarginText } from "#bridge/shared/office/document-tree.ts";
import { officeTextLines } from "#bridge/shared/office/text.ts";
import type { OfficePackage } from "../office-package.ts";
import { findDeletions } from "../text-owners.ts";
import { descendants, prefixedAttribute, type XmlElement } from "../xml-reader.ts";
import { outerXml, type Replacement, replaceInside } from "../xml-writer.ts";
import type { ParsedDocument } from "./read-document.ts";
import type { ParsedRun } from "./read-runs.ts";

/** A comment also has marks where its words begin and end. */
const reference =
  /<\w+:(comment|footnote|endnote)(?:Reference|RangeStart|RangeEnd)\b[^>]*?\b\w+:id="([^"]+)"/g;

/** Such as "footnote 2". */
export const findReferences = (markup: string) =>
  new Set(Array.from(markup.matchAll(reference), ([, kind, id]) => `${kind} ${id}`));

/** A comment or footnote goes with the words that it belonged to. `before` is what the document referred to. */
export function dropDeletedNotes(archive: OfficePackage, path: string, before: Set<string>): void {
  const now = findReferences(archive.text(path));
  const gone = new Set([...before].filter((each) => !now.has(each)));
  if (gone.size === 0) return;
  const drop = (type: string, isGone: (entry: XmlElement) => boolean): XmlElement[] => {
    const part = archive.relatedPart(path, type);
    const entries = part ? archive.xml(part).children : [];
    const { left = [], dropped = [] } = Object.groupBy(entries, (each) =>
      isGone(each) ? "dropped" : "left",
    );
    if (part && dropped.length > 0) archive.setContent(part, left.map(outerXml).join(""));
    return dropped;
  };
  const notes = ["comments", "footnotes", "endnotes"].flatMap((type) =>
    drop(type, (entry) => gone.has(`${entry.name} ${prefixedAttribute(entry, "id")}`)),
  );
  // What newer programs know of a comment, they keep by its paragraphs.
  const paragraphs = new Set(
    notes
      .flatMap((note) => descendants(note, "p"))
      .flatMap((paragraph) => prefixedAttribute(paragraph, "paraId") ?? []),
  );
  for (const type of ["commentsExtended", "commentsIds"])
    drop(type, (entry) => paragraphs.has(prefixedAttribute(entry, "paraId") ?? ""));
}

const hasContent = ({ children }: MarginText) =>
  officeTextLines(children).some((line) => line.trim()) ||
  children.some((block) => "paragraph" in block && block.paragraph.hasObjects);

/** Takes out the signs of notes that have lost their text: the page would show empty ones, with their numbers. */
export function dropSignsOfEmptied(
  margins: readonly MarginText[],
  archive: OfficePackage,
  document: ParsedDocument,
): void {
  const emptied = margins.flatMap((margin) => {
    const origin = document.modelOf({ ...margin, like: margin.sourceId });
    if (!origin || !hasContent(origin.node) || hasContent(margin)) return [];
    return `${margin.kind} ${prefixedAttribute(origin.element, "id")}`;
  });
  if (emptied.length === 0) return;
  const root = archive.xml(document.path);
  const signs = ["footnote", "endnote"].flatMap((kind) =>
    descendants(root, `${kind}Reference`).filter((sign) =>
      emptied.includes(`${kind} ${prefixedAttribute(sign, "id")}`),
    ),
  );
  archive.setContent(
    document.path,
    replaceInside(
      root,
      signs.map((sign) => [sign, ""]),
    ),
  );
}

const endOfSentence = /[.!?]["”»’)]*\s+|[。\n]/g;

/**
 * Takes out the signs of notes and comments whose sentence is gone with nothing in its place: they would stand at the
 * sentence before. `wholeText` tells which have only moved.
 */
export function dropSignsOfDeleted(
  paragraph: XmlElement,
  oldRuns: readonly ParsedRun[],
  newText: string,
  wholeText: string,
): Replacement[] {
  const textOf = (runs: readonly ParsedRun[]) => runs.map(({ run }) => run.text).join("");
  const texts = new Set(oldRuns.map(({ element }) => element));
  const signs = paragraph.children
    .filter((each) => /^(?:r|commentRange\w+)$/.test(each.name) && !texts.has(each))
    .flatMap((each) =>
      Array.from(findReferences(outerXml(each)), (name) => ({ name, element: each })),
    );
  if (signs.length === 0) return [];

  const deletions = findDeletions(textOf(oldRuns), newText);
  const isGone = ({ start }: XmlElement) => {
    const before = textOf(oldRuns.filter(({ element }) => element.start < start));
    const end = before.replace(/[^\p{L}\p{N}]*$/u, "").length;
    const former = [...before.slice(0, end).matchAll(endOfSentence)].at(-1);
    const begin = former ? former.index + former[0].length : 0;
    const isDeleted = deletions.some(
      ({ from, to, length }) => from <= begin && Math.min(to, begin) + length >= end,
    );
    return isDeleted && end > begin && !wholeText.includes(before.slice(begin, end));
  };
  return [...Map.groupBy(signs, ({ name }) => name).values()].flatMap((marks) => {
    const sign = marks.find(({ element }) => element.name === "r");
    // Of a comment that began in another paragraph, only the end and the sign are here.
    const isWhole = marks.length !== 2;
    return sign && isWhole && isGone(sign.element)
      ? marks.map(({ element }): Replacement => [element, ""])
      : [];
  });
}
