import type { OfficePackage } from "../office-package.ts";
import { descendants, prefixedAttribute, type XmlElement } from "../xml-reader.ts";
import { outerXml } from "../xml-writer.ts";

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
