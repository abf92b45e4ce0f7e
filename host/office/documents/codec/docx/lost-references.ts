import type { OfficePackage } from "../office-package.ts";
import { child, descendants, type XmlElement } from "../xml-reader.ts";
import { innerXml, replaceInside, type Replacement } from "../xml-writer.ts";
import { counter, fieldsIn, writtenCount } from "./fields.ts";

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
  for (const part of partsWithText(archive, path)) {
    const root = archive.xml(part);
    const lost = ["p", "hyperlink"]
      .flatMap((name) => descendants(root, name))
      .flatMap(fieldsIn)
      .filter(({ instruction }) => gone.has(reference.exec(instruction)?.[1]));
    const changes = lost.flatMap(({ parts }) => parts.flatMap(withoutField));
    if (changes.length > 0) archive.setContent(part, replaceInside(root, changes));
  }
}

/**
 * The number of a figure that was written anew still counts where word processors come to the same. Elsewhere, such as
 * below a new figure with a typed number, it stays as a text.
 */
export function settleCounts(archive: OfficePackage, path: string): void {
  for (const part of partsWithText(archive, path)) {
    if (!archive.text(part).includes(writtenCount)) continue;
    const root = archive.xml(part);
    const counts = new Map<string, number>();
    const changes = descendants(root, "p")
      .flatMap(fieldsIn)
      .flatMap((field) => {
        const [, name] = counter.exec(field.instruction) ?? [];
        if (!name) return [];
        const next = (counts.get(name) ?? 0) + 1;
        const shown = field.parts.map(textOf).join("");
        if (shown.includes(writtenCount) && shown !== `${next}${writtenCount}`)
          return field.parts.flatMap(withoutField);
        counts.set(name, next);
        return [];
      });
    archive.setContent(part, replaceInside(root, changes).replaceAll(writtenCount, ""));
  }
}

const textOf = (part: XmlElement) =>
  descendants(part, "t")
    .map(({ text }) => text)
    .join("");

const partsWithText = (archive: OfficePackage, path: string) => [
  path,
  ...archive
    .relationships(path)
    .filter(({ type }) => partWithText.test(type))
    .map(({ target }) => target),
];

const withoutField = (part: XmlElement): Replacement[] => {
  if (part.name === "fldSimple") return [[part, innerXml(part)]];
  return child(part, "fldChar") || child(part, "instrText") ? [[part, ""]] : [];
};
