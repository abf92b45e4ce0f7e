import type { MarginText } from "#bridge/shared/office/document-tree.ts";
import { officeTextLines } from "#bridge/shared/office/text.ts";
import type { OfficePackage } from "../office-package.ts";
import { descendants, prefixedAttribute, type XmlElement } from "../xml-reader.ts";
import { outerXml, replaceInside } from "../xml-writer.ts";
import type { ParsedDocument } from "./read-document.ts";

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
