import type { OfficePackage } from "../office-package.ts";
import { child, descendants, type XmlElement } from "../xml-reader.ts";
import { innerXml, replaceInside, type Replacement } from "../xml-writer.ts";
import { fieldsIn } from "./fields.ts";

const bookmark = /<\w+:bookmarkStart\b[^>]*?\b\w+:name="([^"]+)"/g;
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
  const root = archive.xml(path);
  const lost = descendants(root, "p")
    .flatMap(fieldsIn)
    .filter(({ instruction }) => gone.has(reference.exec(instruction)?.[1]));
  if (lost.length === 0) return;
  const withoutField = (part: XmlElement): Replacement[] => {
    if (part.name === "fldSimple") return [[part, innerXml(part)]];
    return child(part, "fldChar") || child(part, "instrText") ? [[part, ""]] : [];
  };
  const changes = lost.flatMap(({ parts }) => parts.flatMap(withoutField));
  archive.setContent(path, replaceInside(root, changes));
}
