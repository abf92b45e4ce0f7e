/*
 * Reads the numbering and the styles of a document into its lists, and tells for a paragraph's
 * properties which list and level they belong to. The constructor indexes the styles, derives the
 * places of the heading styles from them and then reads the lists; the class changes nothing
 * afterwards, so paragraphs can be asked about in any order. Places of paragraphs and of styles
 * are found the same way, by climbing the chain of base styles.
 */
import type {
  CountedList,
  ListLevel,
  ListPlace,
  Numbering,
} from "#bridge/shared/office/clause-numbers.ts";
import type { OfficePackage } from "../office-package.ts";
import { withoutUndefined } from "../values.ts";
import {
  child,
  childrenNamed,
  prefixedAttribute,
  toNumber,
  type XmlElement,
} from "../xml-reader.ts";
import { numberAttribute, valueAt } from "./markup.ts";
import { readSwitch } from "./read-properties.ts";

/** The lists of a document, and the places of its paragraphs in them. */
export class ListPlaces {
  readonly numbering: Numbering;
  readonly #styles: Map<string | undefined, XmlElement>;

  constructor(archive: OfficePackage, documentPath: string) {
    const styles = childrenNamed(archive.relatedXml(documentPath, "styles"), "style");
    // Must be filled before the headings are worked out, as #ofStyle looks up base styles here.
    this.#styles = new Map(styles.map((style) => [prefixedAttribute(style, "styleId"), style]));
    const headings = styles.flatMap((style) => {
      const [, level] = /^heading (\d)$/i.exec(valueAt(style, "name") ?? "") ?? [];
      const place = level && this.#ofStyle(style);
      return place ? [[`Heading${level}`, place] as const] : [];
    });
    const lists = readLists(archive.relatedXml(documentPath, "numbering"));
    this.numbering = { lists, headings: Object.fromEntries(headings) };
  }

  of(properties: XmlElement | undefined): ListPlace | undefined {
    return this.#complete(placeIn(properties), valueAt(properties, "pStyle"));
  }

  #ofStyle(style: XmlElement): ListPlace | undefined {
    return this.#complete(placeIn(child(style, "pPr")), valueAt(style, "basedOn"));
  }

  /** What a paragraph does not say, its style does, or the one on which that is based. */
  #complete(own: Partial<ListPlace>, styleId: string | undefined): ListPlace | undefined {
    let place = own;
    const seen = new Set<string | undefined>();
    // Climbing stops at the first list id, and `seen` ends a circle of styles based on each other.
    // Nearer values win: a paragraph that states only level 1, with a style in list 3 at level 0,
    // gets list 3 at level 1.
    for (let id = styleId; id && !seen.has(id) && place.listId === undefined;) {
      seen.add(id);
      const style = this.#styles.get(id);
      place = { ...placeIn(child(style, "pPr")), ...place };
      id = valueAt(style, "basedOn");
    }
    const { listId, level = 0 } = place;
    // An id of 0 means no list. As it is not undefined it also ends the climb, so a paragraph can
    // leave the list of its style.
    return listId ? { listId, level } : undefined;
  }
}

/**
 * Missing values have to be left out, since an undefined key would overwrite the style's value
 * when #complete spreads one place over the other.
 */
const placeIn = (properties: XmlElement | undefined) =>
  withoutUndefined({
    listId: toNumber(valueAt(properties, "numPr", "numId")),
    level: toNumber(valueAt(properties, "numPr", "ilvl")),
  });

function readLists(numbering: XmlElement | undefined): Numbering["lists"] {
  const designs = childrenNamed(numbering, "abstractNum");
  const levelsOf = new Map(
    designs.map((design) => {
      // A design may lie with a style that all its users share.
      const link = valueAt(design, "numStyleLink");
      const source = link ? designs.find((each) => valueAt(each, "styleLink") === link) : design;
      const levels = childrenNamed(source, "lvl").map(readLevel);
      return [prefixedAttribute(design, "abstractNumId"), levels] as const;
    }),
  );
  return Object.fromEntries(
    childrenNamed(numbering, "num").map((list): [number, CountedList] => {
      const design = valueAt(list, "abstractNumId") ?? "";
      const changes = childrenNamed(list, "lvlOverride").map((change) => {
        const [level, own] = [numberAttribute(change, "ilvl") ?? 0, child(change, "lvl")];
        return { level, own, restart: toNumber(valueAt(change, "startOverride")) };
      });
      // A copy, because several lists can share a design and the overrides below must change this
      // list alone.
      const levels = [...(levelsOf.get(design) ?? [])];
      for (const { level, own } of changes) if (own) levels[level] = readLevel(own);
      const restarts = Object.fromEntries(
        changes.flatMap(({ level, restart }) => (restart === undefined ? [] : [[level, restart]])),
      );
      return [numberAttribute(list, "numId") ?? 0, { design, levels, restarts }];
    }),
  );
}

const readLevel = (level: XmlElement): ListLevel => ({
  start: toNumber(valueAt(level, "start")) ?? 0,
  format: valueAt(level, "numFmt") ?? "decimal",
  text: valueAt(level, "lvlText") ?? "",
  hasPlainDigits: readSwitch(level, "isLgl") ?? false,
  goesOn: valueAt(level, "lvlRestart") === "0",
});
