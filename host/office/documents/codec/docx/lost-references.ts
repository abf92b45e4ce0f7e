import type { OfficePackage } from "../office-package.ts";
import { child, descendants, type XmlElement } from "../xml-reader.ts";
import { innerXml, replaceInside, type Replacement } from "../xml-writer.ts";
import { fieldsIn } from "./fields.ts";

const bookmark = /<\w+:bookmarkStart\b[^>]*?\b\w+:name="([^"]+)"/g;
const partWithText = /^(?:header|footer|footnotes|endnotes)$/;
const reference = /^\s*(?:PAGE|NOTE)?REF\s+"?([^\s"]+)/i;

export const findBookmarks = (markup: string) =>
  new Set(Array.from(markup.matchAll(bookmark), ([, name]) => name));

/**
 * A reference to a clause that is gone, or was written anew, stays as the text that it shows. Word processors would
 * print "Error! Reference source not found." in its place. `before` is what the document had.
 */
export function keepLostReferences(
  archive: OfficePackage,
  path: string,
  before: ReadonlySet<string | undefined>,
): void {
  const now = findBookmarks(archive.text(path));
  const gone = new Set([...before].filter((name) => !now.has(name)));
  if (gone.size === 0) return;
  const beside = archive.relationships(path).filter(({ type }) => partWithText.test(type));
  for (const part of [path, ...beside.map(({ target }) => target)]) {
    const root = archive.xml(part);
    const lost = ["p", "hyperlink"]
      .flatMap((name) => descendants(root, name))
      .flatMap(fieldsIn)
      .filter(({ instruction }) => gone.has(reference.exec(instruction)?.[1]));
    const changes = lost.flatMap(({ parts }) => parts.flatMap(withoutField));
    if (changes.length > 0) archive.setContent(part, replaceInside(root, changes));
  }
}

const withoutField = (part: XmlElement): Replacement[] => {
  if (part.name === "fldSimple") return [[part, innerXml(part)]];
  return child(part, "fldChar") || child(part, "instrText") ? [[part, ""]] : [];
};
