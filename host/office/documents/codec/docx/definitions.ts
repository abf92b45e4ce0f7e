/*
 * Keeps track of the styles and numbered or bulleted lists of one document, and tells which style
 * id or list id a paragraph is to use. The constructor reads the styles once into maps and sets,
 * while the numbering is read when it is first asked for. A lookup prefers what the file already
 * has; only when nothing fits is a style or list appended to its part, which is created and
 * related to the document if needed. A new document gets its parts through `supplyAll` instead,
 * which adds them without looking for existing ones.
 */
import type { Paragraph } from "#bridge/shared/office/document-tree.ts";
import { namespaces, officeContentType, type OfficePackage } from "../office-package.ts";
import {
  child,
  childrenNamed,
  prefixedAttribute,
  toNumber,
  type XmlElement,
} from "../xml-reader.ts";
import { innerXml, outerXml, setChildren } from "../xml-writer.ts";
import { listIndent } from "../../model/docx-elements.ts";
import { whole } from "../values.ts";
import { numberAttribute, valueAt, w } from "./markup.ts";

type ListReference = NonNullable<Paragraph["numbering"]>;
/** The list with the id 0 is none. */
type ListPlace = { listId: number; level: number };

/**
 * A place without a level is at level 0, but without a list id there is no place at all. The id 0
 * is handed on, so callers have to tell "no list" from "nothing said".
 */
export function readListPlace(properties: XmlElement | undefined): ListPlace | undefined {
  const listId = toNumber(valueAt(properties, "numPr", "numId"));
  const level = toNumber(valueAt(properties, "numPr", "ilvl")) ?? 0;
  return listId === undefined ? undefined : { listId, level };
}

/**
 * Goes with new and changed markup, whose added elements have the prefix "w" whatever prefix the
 * file itself declares.
 */
const wordNamespace = { "xmlns:w": namespaces.word };
const bodyFont = "Calibri";
/** In half points. */
const headingSizes = [26, 24, 22, 21];
const bulletCharacters = ["•", "◦", "▪"];
/**
 * The schema fixes this order of children, so a new design may not simply be appended behind the
 * lists.
 */
const numberingOrder = ["numPicBullet", "abstractNum", "num", "numIdMacAtCleanup"];

const defaultStyles = [
  w(
    "docDefaults",
    {},
    w(
      "rPrDefault",
      {},
      w(
        "rPr",
        {},
        w("rFonts", { ascii: bodyFont, hAnsi: bodyFont, cs: bodyFont }),
        w("sz", { val: 21 }),
        w("szCs", { val: 21 }),
      ),
    ),
    // Without it, LibreOffice in Arabic or Hebrew would write every paragraph from right to left.
    w("pPrDefault"),
  ),
  w(
    "style",
    { type: "paragraph", default: true, styleId: "Normal" },
    w("name", { val: "Normal" }),
    w("qFormat"),
  ),
];

function paragraphStyle(styleId: string, name: string, ...properties: string[]): string {
  const head = [w("name", { val: name }), w("basedOn", { val: "Normal" }), w("qFormat")];
  return w("style", { type: "paragraph", styleId }, head, properties);
}

/**
 * Word counts outline levels from 0, so "Heading1" has the outline level 0. Sizes are in half
 * points and distances in twentieths of a point: 26 is 13 points, and 180 is 9 points.
 */
function headingStyle(level: number, size: number): string {
  const spacing = w("spacing", { before: level === 1 ? 180 : 140, after: 80 });
  return paragraphStyle(
    `Heading${level}`,
    `heading ${level}`,
    w("pPr", {}, w("keepNext"), spacing, w("outlineLvl", { val: level - 1 })),
    w("rPr", {}, w("b"), w("bCs"), w("sz", { val: size }), w("szCs", { val: size })),
  );
}

const suppliedStyles = new Map([
  ...headingSizes.map((size, at) => [`Heading${at + 1}`, headingStyle(at + 1, size)] as const),
  [
    "ListParagraph",
    paragraphStyle("ListParagraph", "List Paragraph", w("pPr", {}, w("ind", { left: 720 }))),
  ],
]);

/**
 * Makes the nine levels that a list can have, 0 to 8. The start applies to each of them, not to
 * the outermost alone.
 */
const listLevels = (numFmt: string, textOf: (level: number) => string | undefined, start = 1) =>
  Array.from({ length: 9 }, (_, level) =>
    w(
      "lvl",
      { ilvl: level },
      w("start", { val: whole(start) }),
      w("numFmt", { val: numFmt }),
      w("lvlText", { val: textOf(level) }),
      w("lvlJc", { val: "left" }),
      w("pPr", {}, w("ind", { left: listIndent(level), hanging: 280 })),
    ),
  );
/**
 * Three signs serve nine levels in turn: level 3 has "•" again, and level 8 has "▪".
 */
const bulletLevels = listLevels(
  "bullet",
  (level) => bulletCharacters[level % bulletCharacters.length],
);
/**
 * The placeholders count from 1, so level 2 has "%3." and shows its own number without those of
 * the outer levels.
 */
const numberLevels = (start?: number) => listLevels("decimal", (level) => `%${level + 1}.`, start);

/** The styles and lists of a document. Those that a paragraph needs are added when it lacks them. */
export class Definitions {
  readonly #archive: OfficePackage;
  readonly #document: string;
  /** From style ids, which are in the author's language, to "Heading1" and so on. */
  readonly #headings = new Map<string, string>();
  readonly #styleIds = new Set<string>();
  readonly #titleStyles = new Set<string | undefined>();
  /** The styles that make their paragraphs items of a list, by id. */
  readonly #listStyles = new Map<string, ListPlace>();
  /** By list id. */
  #orderedLevels: Map<number, Map<number, number>> | undefined;
  /** The ids of numbered lists that were added, by their references. */
  readonly #numberedLists = new Map<string, number>();

  constructor(archive: OfficePackage, documentPath: string) {
    this.#archive = archive;
    this.#document = documentPath;
    for (const style of childrenNamed(archive.relatedXml(documentPath, "styles"), "style")) {
      const id = prefixedAttribute(style, "styleId") ?? "";
      const name = valueAt(style, "name") ?? "";
      if (/^(?:(?:sub)?title|caption)$/i.test(name)) this.#titleStyles.add(id);
      // The level comes from the name, since the id may be in another language: a style
      // "berschrift1" with the name "heading 1" is filed as "Heading1".
      const level = /^heading (\d)$/i.exec(name)?.[1];
      this.#styleIds.add(id);
      if (level) this.#headings.set(id, `Heading${level}`);
      const place = readListPlace(child(style, "pPr"));
      // A style with the list id 0 is left out, as it makes no items.
      if (place?.listId) this.#listStyles.set(id, place);
    }
  }

  /** For a new document: every style, and the lists "list_1" and "list_2". */
  supplyAll(): void {
    this.#addPart("styles", [...defaultStyles, ...suppliedStyles.values()]);
    // Without this, `styleId` would append a second copy of a style that is already there.
    for (const id of suppliedStyles.keys()) this.#styleIds.add(id);
    this.#addPart("numbering", [
      ...[1, 2].map((id) => w("abstractNum", { abstractNumId: id }, bulletLevels)),
      ...[1, 2].map((id) => w("num", { numId: id }, w("abstractNumId", { val: id }))),
    ]);
  }

  /**
   * An id such as "Heading3" counts as a heading even if the file does not define that style.
   */
  headingOf(styleId: string): string | undefined {
    return this.#headings.get(styleId) ?? /^Heading\d$/.exec(styleId)?.[0];
  }

  isTitle(styleId: string | undefined): boolean {
    return this.#titleStyles.has(styleId);
  }

  listOfStyle(styleId: string | undefined): ListPlace | undefined {
    return this.#listStyles.get(styleId ?? "");
  }

  /**
   * Takes a name such as "Heading2" and returns the id to write. A heading style of the file comes
   * first, whatever its id; otherwise the supplied style is appended once. A name that is not
   * supplied, such as "Heading5", comes back unchanged and adds nothing.
   */
  styleId(name: string): string {
    for (const [id, heading] of this.#headings) if (heading === name) return id;
    const supplied = suppliedStyles.get(name);
    if (supplied && !this.#styleIds.has(name)) {
      const path = this.#part("styles", defaultStyles);
      this.#archive.setContent(path, innerXml(this.#archive.xml(path)) + supplied, wordNamespace);
      this.#styleIds.add(name);
    }
    return name;
  }

  /** The first number of a list, or undefined when its items have signs. */
  firstNumberOf(listId: number, level: number): number | undefined {
    // Read at the first question and then kept, so lists that are added afterwards have no entry.
    this.#orderedLevels ??= readOrderedLevels(
      this.#archive.relatedXml(this.#document, "numbering"),
    );
    return this.#orderedLevels.get(listId)?.get(level);
  }

  /**
   * The id of the list with the reference "list_<id>". Otherwise each reference to a numbered list
   * makes one, and all others stand for a bulleted list.
   */
  listId({ reference = "", isOrdered, start, level = 0 }: Partial<ListReference> = {}): number {
    const path = this.#part("numbering", []);
    const root = this.#archive.xml(path);
    const [designs, lists] = [childrenNamed(root, "abstractNum"), childrenNamed(root, "num")];
    const listIds = lists.map((list) => numberAttribute(list, "numId") ?? 0);
    // Looks at the level by its position in the design. A design without that level has no sign
    // there.
    const hasSign = (design?: XmlElement, at = level) =>
      valueAt(childrenNamed(design, "lvl")[at], "numFmt") === "bullet";
    const named = listIds.findIndex((id) => `list_${id}` === reference);
    const own = designs.find(
      (design) =>
        prefixedAttribute(design, "abstractNumId") === valueAt(lists[named], "abstractNumId"),
    );
    // A bulleted list may have only outer items.
    const isOuter = hasSign(own, 0) && !childrenNamed(own, "lvl")[level];
    // A named list is taken as it is, whether or not `isOrdered` agrees with it.
    if (named >= 0 && !isOuter) return listIds[named]!;
    if (isOrdered) {
      // Items with the same reference share one list and count on; `start` matters only for the
      // first of them. Items without a reference share the one under "".
      const id = this.#numberedLists.get(reference) ?? this.#addList(path, numberLevels(start));
      this.#numberedLists.set(reference, id);
      return id;
    }

    const bulleted = designs
      .filter((design) => hasSign(design))
      .map((design) => prefixedAttribute(design, "abstractNumId"));
    // When no list has a bullet at this level, the index is -1, the id is undefined and a new list
    // is added.
    const usable =
      listIds[lists.findIndex((list) => bulleted.includes(valueAt(list, "abstractNumId")))];
    return usable ?? this.#addList(path, bulletLevels);
  }

  #addList(path: string, levels: string[]): number {
    const root = this.#archive.xml(path);
    const [designs, lists] = [childrenNamed(root, "abstractNum"), childrenNamed(root, "num")];
    const listIds = lists.map((list) => numberAttribute(list, "numId") ?? 0);
    // One more than the highest id, so nothing in use is taken: lists 1 and 4 give 5, and an empty
    // part gives 1.
    const numId = Math.max(0, ...listIds) + 1;
    const abstractNumId =
      Math.max(0, ...designs.map((design) => numberAttribute(design, "abstractNumId") ?? 0)) + 1;
    const content = setChildren(root, numberingOrder, {
      abstractNum: designs.map(outerXml).join("") + w("abstractNum", { abstractNumId }, levels),
      num:
        lists.map(outerXml).join("") +
        w("num", { numId }, w("abstractNumId", { val: abstractNumId })),
    });
    this.#archive.setContent(path, content, wordNamespace);
    return numId;
  }

  #part(type: "styles" | "numbering", initialContent: string[]): string {
    return this.#archive.relatedPart(this.#document, type) ?? this.#addPart(type, initialContent);
  }

  #addPart(type: "styles" | "numbering", content: string[]): string {
    const path = `word/${type}.xml`;
    const contentType = officeContentType(`wordprocessingml.${type}+xml`);
    this.#archive.add(path, contentType, w(type, wordNamespace, content));
    // Without the relation, `#part` would not find the new part at the next call and would add it
    // again.
    this.#archive.relate(this.#document, type, path);
    return path;
  }
}

/**
 * A list only points to a design, which holds the formats and starts. If design 3 starts its level
 * 0 at 5 and list 7 uses it, the result has 5 under 7 and 0. A missing start counts as 1, and a
 * list without ordered levels gets an empty map.
 */
function readOrderedLevels(numbering: XmlElement | undefined): Map<number, Map<number, number>> {
  const byDesign = new Map(
    childrenNamed(numbering, "abstractNum").map((design) => {
      const ordered = childrenNamed(design, "lvl").filter(
        (level) => !["bullet", "none", undefined].includes(valueAt(level, "numFmt")),
      );
      const levels = ordered.map((level): [number, number] => [
        numberAttribute(level, "ilvl") ?? 0,
        toNumber(valueAt(level, "start")) ?? 1,
      ]);
      return [prefixedAttribute(design, "abstractNumId"), new Map(levels)];
    }),
  );
  const lists = childrenNamed(numbering, "num").map((list): [number, Map<number, number>] => [
    numberAttribute(list, "numId") ?? 0,
    byDesign.get(valueAt(list, "abstractNumId")) ?? new Map(),
  ]);
  return new Map(lists);
}
