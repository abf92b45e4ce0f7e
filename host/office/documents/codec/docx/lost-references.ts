import type { OfficePackage } from "../office-package.ts";
import { child, descendants, prefixedAttribute, type XmlElement } from "../xml-reader.ts";
import { innerXml, replaceInside, type Replacement } from "../xml-writer.ts";
import { counter, fieldsIn, quotation, writtenResult } from "./fields.ts";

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
 * What was written in the place of a figure's number, or of a reference to that, is still made anew where word
 * processors come to the same. Elsewhere, such as below a new figure with a typed number, it stays as a text.
 */
export function settleFields(archive: OfficePackage, path: string): void {
  for (const part of partsWithText(archive, path)) {
    if (!archive.text(part).includes(writtenResult)) continue;
    const root = archive.xml(part);
    const counts = new Map<string, number>();
    const textAt = readNamedTexts(root);
    const changes = descendants(root, "p")
      .flatMap(fieldsIn)
      .flatMap(({ parts, instruction }) => {
        const [, counted] = counter.exec(instruction) ?? [];
        const [, quoted = ""] = quotation.exec(instruction) ?? [];
        const count = (counts.get(counted ?? "") ?? 0) + 1;
        const shown = textOf(parts.flatMap((each) => descendants(each, "t")));
        const isWritten = shown.includes(writtenResult);
        if (isWritten && withoutSigns(shown) !== (counted ? String(count) : textAt(quoted)))
          return parts.flatMap(withoutField);
        if (counted) counts.set(counted, count);
        return [];
      });
    archive.setContent(part, withoutSigns(replaceInside(root, changes)));
  }
}

const textOf = (texts: XmlElement[]) => texts.map(({ text }) => text).join("");
const withoutSigns = (text: string) => text.replaceAll(writtenResult, "");

function readNamedTexts(root: XmlElement): (name: string) => string {
  const [starts = [], ends = [], texts = []] = ["bookmarkStart", "bookmarkEnd", "t"].map((name) =>
    descendants(root, name),
  );
  return (name) => {
    const start = starts.find((each) => prefixedAttribute(each, "name") === name);
    const id = start && prefixedAttribute(start, "id");
    const end = ends.find((each) => prefixedAttribute(each, "id") === id);
    if (!start || !end) return "";
    const own = texts.filter((each) => each.start > start.start && each.start < end.start);
    return withoutSigns(textOf(own));
  };
}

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
