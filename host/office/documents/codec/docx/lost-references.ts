import { ClauseCounter } from "#bridge/shared/office/clause-numbers.ts";
import type { OfficePackage } from "../office-package.ts";
import { child, descendants, prefixedAttribute, type XmlElement } from "../xml-reader.ts";
import { innerXml, replaceInside, type Replacement } from "../xml-writer.ts";
import {
  counter,
  type Field,
  fieldsIn,
  isClauseNumber,
  keptResult,
  numbersIn,
  quotation,
  writtenResult,
} from "./fields.ts";
import { ListPlaces } from "./read-numbering.ts";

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
 * What was written in the place of a number, or of a reference to one, is still made anew where word processors come
 * to the same. Elsewhere, such as below a new figure with a typed number, it stays as a text. So does the first number
 * of "clauses 5 and 6" where its field leads to the clause that is now 6: the writer has meant the new clause 5.
 */
export function settleFields(archive: OfficePackage, path: string): void {
  for (const part of partsWithText(archive, path)) {
    if (!archive.text(part).includes(writtenResult)) continue;
    const root = archive.xml(part);
    const counts = new Map<string, number>();
    const textAt = readNamedTexts(root);
    const numberAt = readClauseNumbers(archive, path);
    const settle = ({ parts, instruction }: Field, paragraph: XmlElement): Replacement[] => {
      const [, counted] = counter.exec(instruction) ?? [];
      const [, quoted = ""] = quotation.exec(instruction) ?? [];
      const count = (counts.get(counted ?? "") ?? 0) + 1;
      const shown = textOf(parts.flatMap((each) => descendants(each, "t")));
      if (shown.includes(writtenResult)) {
        const readAt = isClauseNumber(instruction) ? numberAt : textAt;
        const actual = counted ? String(count) : readAt(quoted);
        const isKept = shown.includes(keptResult) && !isNamedBeside(actual, paragraph);
        if (withoutSigns(shown) !== actual && !isKept) return parts.flatMap(withoutField);
      }
      if (counted) counts.set(counted, count);
      return [];
    };
    const changes = descendants(root, "p").flatMap((paragraph) =>
      fieldsIn(paragraph).flatMap((field) => settle(field, paragraph)),
    );
    archive.setContent(part, withoutSigns(replaceInside(root, changes)));
  }
}

const textOf = (texts: XmlElement[]) => texts.map(({ text }) => text).join("");
const withoutSigns = (text: string) => text.replaceAll(writtenResult, "");

function isNamedBeside(clause: string, paragraph: XmlElement): boolean {
  const others = descendants(paragraph, "t").filter(({ text }) => !text.includes(keptResult));
  const [number] = numbersIn(clause);
  return number !== undefined && numbersIn(withoutSigns(textOf(others))).includes(number);
}

/** By the names of clauses, as references show them from elsewhere: "(a)" as "3.1(a)". */
function readClauseNumbers(archive: OfficePackage, path: string): (name: string) => string {
  const places = new ListPlaces(archive, path);
  const clauses = new ClauseCounter(places.numbering.lists);
  const numbers = new Map<string | undefined, string>();
  const above: string[] = [];
  for (const paragraph of descendants(archive.xml(path), "p")) {
    const clause = clauses.next(places.of(child(paragraph, "pPr")));
    if (!clause?.shown) continue;
    const own = clause.shown.replace(/\.$/, "");
    const number = own.startsWith("(") ? `${above[clause.level - 1] ?? ""}${own}` : own;
    above[clause.level] = number;
    for (const mark of descendants(paragraph, "bookmarkStart"))
      numbers.set(prefixedAttribute(mark, "name"), number);
  }
  return (name) => numbers.get(name) ?? "";
}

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
