import type { OfficePackage } from "../office-package.ts";
import { prefixedAttribute, type XmlElement } from "../xml-reader.ts";
import { innerXml, outerXml, rewrite } from "../xml-writer.ts";
import { findReferences } from "./deleted-notes.ts";

/**
 * Some word processors show the first note of a file at the first sign in the text, whatever number that names. So
 * the notes of a clause that was moved move along. `before` is what the document referred to.
 */
export function orderNotes(archive: OfficePackage, path: string, before: Set<string>): void {
  const now = findReferences(archive.text(path));
  for (const kind of ["footnote", "endnote"]) {
    const nameOf = (entry: XmlElement) => `${kind} ${prefixedAttribute(entry, "id")}`;
    const part = archive.relatedPart(path, `${kind}s`);
    const entries = part ? archive.xml(part).children : [];
    const places = entries.filter((entry) => now.has(nameOf(entry)));
    const names = new Set(places.map(nameOf));
    const [old, wanted] = [before, now].map((all) => [...all].filter((name) => names.has(name)));
    if (!part || String(old) === String(wanted)) continue;

    const notes = wanted!.map((name) => places.find((entry) => nameOf(entry) === name)!);
    const written = entries.map((entry) => {
      const note = notes[places.indexOf(entry)];
      return note ? rewrite(entry, {}, innerXml(note)) : outerXml(entry);
    });
    archive.setContent(part, written.join(""));
    const ids = new Map(
      notes.map((note, at) => [prefixedAttribute(note, "id"), prefixedAttribute(places[at], "id")]),
    );
    const sign = new RegExp(String.raw`(<\w+:${kind}Reference\b[^>]*?\b\w+:id=")([^"]+)`, "g");
    const text = innerXml(archive.xml(path));
    archive.setContent(
      path,
      text.replaceAll(sign, (_all, start: string, id: string) => start + (ids.get(id) ?? id)),
    );
  }
}
