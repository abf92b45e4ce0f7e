/*
 * Decides which fields of a word processing document can stay after an edit, and turns the others
 * into the text that they show. One entry goes by bookmarks that have vanished since before the
 * edit; the other goes by the signs behind written results, and compares each shown text with what
 * a recount would give. Where the two differ, a reference is led to a bookmark that fits, or else
 * the field goes and its text stays. Bookmarks are read from the main part only, whereas headers,
 * footers and notes are also searched for fields.
 */
import { ClauseCounter } from "#bridge/shared/office/clause-numbers.ts";
import type { OfficePackage } from "../office-package.ts";
import { child, descendants, prefixedAttribute, type XmlElement } from "../xml-reader.ts";
import {
  escapeXml,
  innerXml,
  outerXml,
  replaceInside,
  type Replacement,
  rewrite,
} from "../xml-writer.ts";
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
import { numberAttribute, w } from "./markup.ts";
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
    // `fieldsIn` sees only direct children, so fields inside a link need a search of their own.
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
 * to the same. A reference then leads to what has this number now. Elsewhere, such as below a new figure with a typed
 * number, it stays as a text.
 */
export function settleFields(archive: OfficePackage, path: string): void {
  const parts = partsWithText(archive, path).filter((part) =>
    archive.text(part).includes(writtenResult),
  );
  if (parts.length === 0) return;
  const clauses = new Clauses(archive, path);
  const texts = readNamedTexts(archive.xml(path));
  const settlePart = (part: string) => {
    const root = archive.xml(part);
    // Begins anew for each part, so a footnote does not continue the count of the main text.
    const counts = new Map<string, number>();
    const settle = (field: Field, paragraph: XmlElement): Replacement[] => {
      const [, counted] = counter.exec(field.instruction) ?? [];
      const [, quoted = ""] = quotation.exec(field.instruction) ?? [];
      const count = (counts.get(counted ?? "") ?? 0) + 1;
      const shown = textOf(field.parts.flatMap((each) => descendants(each, "t")));
      if (shown.includes(writtenResult)) {
        const isClause = isClauseNumber(field.instruction);
        const text = withoutSigns(shown);
        const actual = counted ? String(count) : (isClause ? clauses.numbers : texts).get(quoted);
        // If a kept "3" would become "4" and the paragraph already says "4" beside it, an update
        // would print "4" twice, so such a field is not kept.
        const isKept = shown.includes(keptResult) && !isNamedBeside(actual ?? "", paragraph);
        if (text !== actual && !isKept) {
          // A counter never gets a name here, so one with another number than its count becomes
          // text.
          const name = isClause ? clauses.nameOf(text) : !counted && findNumber(texts, text);
          return name ? leadTo(field, name) : field.parts.flatMap(withoutField);
        }
      }
      // Reached only by fields that stay. If the second figure has a typed "7", its counter goes
      // uncounted and the next one is still expected to show 2.
      if (counted) counts.set(counted, count);
      return [];
    };
    const changes = descendants(root, "p").flatMap((paragraph) =>
      fieldsIn(paragraph).flatMap((field) => settle(field, paragraph)),
    );
    const named = part === path ? clauses.named : [];
    // The signs must go even where no field changes, as XML does not allow U+FFFE.
    archive.setContent(part, withoutSigns(replaceInside(root, [...changes, ...named])));
  };
  for (const part of parts.filter((each) => each !== path)) settlePart(part);
  // Last, as the others may lead to a clause that has got its name for that.
  settlePart(path);
}

/** The name of a text such as "Figure 3". */
const findNumber = (texts: ReadonlyMap<string, string>, text: string) =>
  /\d/.test(text) ? [...texts].find(([, each]) => each === text)?.[0] : undefined;

function leadTo({ parts: [first, ...others], instruction }: Field, name: string): Replacement[] {
  // The whole number, from wherever it is seen.
  const code = instruction.replace(/(?<=REF\s+)\S+/i, name).replace(/\\[nr]/i, String.raw`\w`);
  // A simple field holds its instruction in an attribute; the shown text inside it is left alone.
  if (first.name === "fldSimple") return [[first, rewrite(first, { "w:instr": code })]];
  const written = w("r", {}, w("instrText", { "xml:space": "preserve" }, escapeXml(code)));
  // An instruction may be split over several runs. The first gets all of the new code and the rest
  // are emptied, while the runs that begin, separate and end the field stay.
  return others
    .filter((part) => child(part, "instrText"))
    .map((part, at) => [part, at === 0 ? written : ""]);
}

const textOf = (texts: XmlElement[]) => texts.map(({ text }) => text).join("");
const withoutSigns = (text: string) => text.replaceAll(writtenResult, "");

function isNamedBeside(clause: string, paragraph: XmlElement): boolean {
  const others = descendants(paragraph, "t").filter(({ text }) => !text.includes(keptResult));
  const [number] = numbersIn(clause);
  return number !== undefined && numbersIn(withoutSigns(textOf(others))).includes(number);
}

class Clauses {
  /** By the names of clauses, as references show them from elsewhere: "(a)" as "3.1(a)". */
  readonly numbers = new Map<string, string>();
  /** The clauses that had no name before. */
  readonly named: Replacement[] = [];
  /** By their numbers; undefined where several lists have the same. */
  readonly #paragraphs = new Map<string, XmlElement | undefined>();
  readonly #names: Set<string | undefined>;
  #lastId = 0;

  constructor(archive: OfficePackage, path: string) {
    const places = new ListPlaces(archive, path);
    const clauses = new ClauseCounter(places.numbering.lists);
    const above: string[] = [];
    this.#names = findBookmarks(archive.text(path));
    for (const paragraph of descendants(archive.xml(path), "p")) {
      // Every paragraph goes through the counter in document order, before those without a number
      // are skipped.
      const clause = clauses.next(places.of(child(paragraph, "pPr")));
      const marks = descendants(paragraph, "bookmarkStart");
      for (const mark of marks)
        this.#lastId = Math.max(this.#lastId, numberAttribute(mark, "id") ?? 0);
      if (!clause?.shown) continue;
      const own = clause.shown.replace(/\.$/, "");
      // With "3.1" one level above, "(a)" becomes "3.1(a)"; "3." has already lost its full stop.
      const number = own.startsWith("(") ? `${above[clause.level - 1] ?? ""}${own}` : own;
      above[clause.level] = number;
      // Asks `has` and not `get`, so that a third clause with the same number stays undefined,
      // too.
      this.#paragraphs.set(number, this.#paragraphs.has(number) ? undefined : paragraph);
      for (const mark of marks) this.numbers.set(prefixedAttribute(mark, "name") ?? "", number);
    }
  }

  /**
   * Gives no name if the number is unknown, belongs to several clauses, or its paragraph has no
   * properties to put a bookmark behind. The caller then leaves plain text.
   */
  nameOf(number: string): string | undefined {
    const properties = child(this.#paragraphs.get(number), "pPr");
    const known = properties && findNumber(this.numbers, number);
    if (known || !properties) return known;
    // With 7 as the highest id and `_Ref8` taken, this gives 9, and the next search begins at 10.
    let id = this.#lastId + 1;
    while (this.#names.has(`_Ref${id}`)) id++;
    this.#lastId = id;
    const name = `_Ref${id}`;
    // An empty bookmark is enough, as the reference asks for the number of its paragraph. It
    // follows the properties because these must come first in a paragraph.
    const mark = w("bookmarkStart", { id, name }) + w("bookmarkEnd", { id });
    this.named.push([properties, outerXml(properties) + mark]);
    // A second reference to 3.1 finds this name, instead of replacing the same properties twice.
    this.numbers.set(name, number);
    return name;
  }
}

/**
 * Lays all texts end to end and cuts out what lies between the two ends of each bookmark, even
 * across runs or paragraphs. With "Figure " and "3" inside, the places 0 and 8 give "Figure 3".
 */
function readNamedTexts(root: XmlElement): Map<string, string> {
  const elements = ["bookmarkStart", "bookmarkEnd", "t"]
    .flatMap((name) => descendants(root, name))
    .toSorted((a, b) => a.start - b.start);
  const open = new Map<string | undefined, [name: string, from: number]>();
  const places: [name: string, from: number, to: number][] = [];
  const texts: string[] = [];
  let at = 0;
  for (const element of elements) {
    const id = prefixedAttribute(element, "id");
    const name = prefixedAttribute(element, "name");
    const begun = open.get(id);
    // An end carries only an id, so the name comes from the start with the same id. A bookmark
    // that is never closed is left out.
    if (element.name === "t") at += texts[texts.push(withoutSigns(element.text)) - 1]!.length;
    else if (name) open.set(id, [name, at]);
    else if (begun) places.push([...begun, at]);
  }
  const text = texts.join("");
  return new Map(places.map(([name, from, to]) => [name, text.slice(from, to)]));
}

const partsWithText = (archive: OfficePackage, path: string) => [
  path,
  ...archive
    .relationships(path)
    .filter(({ type }) => partWithText.test(type))
    .map(({ target }) => target),
];

/**
 * Runs that hold only the result yield no replacement, which is how the shown text survives.
 */
const withoutField = (part: XmlElement): Replacement[] => {
  if (part.name === "fldSimple") return [[part, innerXml(part)]];
  return child(part, "fldChar") || child(part, "instrText") ? [[part, ""]] : [];
};
