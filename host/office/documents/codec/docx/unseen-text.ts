// Text that stands in a document and that nobody sees there. Whoever wrote it may have meant it for a model alone.
import type { OfficePackage } from "../office-package.ts";
import { hexColor, isAlike } from "../values.ts";
import {
  child,
  childrenNamed,
  descendants,
  prefixedAttribute,
  toNumber,
  type XmlElement,
} from "../xml-reader.ts";
import { valueAt } from "./markup.ts";
import { readShading, readSwitch } from "./read-properties.ts";

const paper = "FFFFFF";
const ink = "000000";
/** Many black out with one what others are not to read. */
const highlights: Partial<Record<string, string>> = { black: ink, white: paper };
/** In half points. */
const smallestSize = 4;
/** In twentieths of a point: lower lines and rows cut their text off. */
const lowestLine = 40;
/** In per cent of the usual width. */
const narrowestLetters = 10;
/** In half points, up or down: no page is higher. */
const farthestMove = 1600;
/** In twentieths of a point, to the left of the margin: no page has a wider one. */
const besidePage = -7200;

/** The colour behind a text; undefined where it can't be told, as on a picture. */
export type Behind = string | undefined;
/** In its place, for what lies below the merged cell above, or in a row without a height. */
const covered = "covered";

export class UnseenText {
  readonly #styles = new Map<string | undefined, XmlElement>();
  readonly #archive: OfficePackage;
  readonly #hasPageColor: boolean;

  constructor(archive: OfficePackage, documentPath: string) {
    this.#archive = archive;
    for (const style of childrenNamed(archive.relatedXml(documentPath, "styles"), "style"))
      this.#styles.set(prefixedAttribute(style, "styleId"), style);
    this.#hasPageColor = child(archive.xml(documentPath), "background") !== undefined;
  }

  /** Behind the texts of a part. On a cover, they may stand on a picture, which a header may hold. */
  behindPage(path: string): Behind {
    const headers = this.#archive.relationships(path).filter(({ type }) => type === "header");
    const hasPicture = [path, ...headers.map(({ target }) => target)].some((part) =>
      this.#archive.text(part).includes('behindDoc="1"'),
    );
    return this.#hasPageColor || hasPicture ? undefined : paper;
  }

  behindTable(table: XmlElement, around: Behind): Behind {
    const properties = child(table, "tblPr");
    const styles = this.#chain(valueAt(properties, "tblStyle"));
    // Which rows and columns a style colours, it says in many ways.
    const isPlain = styles.every((style) => descendants(style, "shd").length === 0);
    return isPlain ? behind(properties, around) : undefined;
  }

  isUnseen(run: XmlElement, paragraph: XmlElement, around: Behind): boolean {
    if (around === covered) return true;
    const [own, ofParagraph] = [child(run, "rPr"), child(paragraph, "pPr")];
    const paragraphStyles = this.#chain(valueAt(ofParagraph, "pStyle"));
    const looks = [
      own,
      ...[...this.#chain(valueAt(own, "rStyle")), ...paragraphStyles].map((each) =>
        child(each, "rPr"),
      ),
    ];
    const find = (name: string) => looks.find((look) => child(look, name));
    if (readSwitch(find("vanish"), "vanish")) return true;
    const size = toNumber(valueAt(find("sz"), "sz"));
    if (size !== undefined && size <= smallestSize) return true;
    if (Number(valueAt(find("w"), "w") ?? 100) < narrowestLetters) return true;
    if (Math.abs(Number(valueAt(find("position"), "position") ?? 0)) > farthestMove) return true;
    const places = [ofParagraph, ...paragraphStyles.map((each) => child(each, "pPr"))];
    if (places.some(hasNoHeight) || places.some(isBesidePage)) return true;
    const color = hexColor(valueAt(find("color"), "color"));
    const highlight = valueAt(find("highlight"), "highlight") ?? "none";
    const marker = highlights[highlight];
    if (highlight !== "none") return marker !== undefined && isAlike(color ?? ink, marker);
    // Without a colour of its own, a text is white on what is dark.
    if (!color) return false;
    const ofStyles = paragraphStyles.toReversed().map((each) => child(each, "pPr"));
    const colorBehind = [...ofStyles, ofParagraph, find("shd")].reduce(
      (outer: Behind, properties) => behind(properties, outer),
      around,
    );
    return colorBehind !== undefined && isAlike(color, colorBehind);
  }

  /** The style with this id and those on which it is based, the nearest first. */
  #chain(id: string | undefined): XmlElement[] {
    const found = new Set<XmlElement>();
    let style = this.#styles.get(id);
    while (style && !found.has(style)) {
      found.add(style);
      style = this.#styles.get(valueAt(style, "basedOn"));
    }
    return [...found];
  }
}

function hasNoHeight(paragraph: XmlElement | undefined): boolean {
  const spacing = child(paragraph, "spacing");
  const isExact = prefixedAttribute(spacing, "lineRule") === "exact";
  return isExact && Number(prefixedAttribute(spacing, "line")) < lowestLine;
}

function isBesidePage(paragraph: XmlElement | undefined): boolean {
  const indent = child(paragraph, "ind");
  const left = prefixedAttribute(indent, "left") ?? prefixedAttribute(indent, "start");
  return Number(left ?? 0) < besidePage;
}

export function behindRow(row: XmlElement, around: Behind): Behind {
  const height = child(row, "trPr", "trHeight");
  const isExact = prefixedAttribute(height, "hRule") === "exact";
  return isExact && Number(prefixedAttribute(height, "val")) < lowestLine ? covered : around;
}

/** Whether the merged cell above covers the one with these properties. */
export const goesOnMerge = (properties: XmlElement | undefined): boolean =>
  child(properties, "vMerge") !== undefined && valueAt(properties, "vMerge") !== "restart";

/** What lies behind the text of a cell with these properties. */
export const behindCell = (properties: XmlElement | undefined, around: Behind): Behind =>
  goesOnMerge(properties) ? covered : behind(properties, around);

/** What lies behind the text of an element with these properties. A pattern has two colours. */
function behind(properties: XmlElement | undefined, around: Behind): Behind {
  const shading = child(properties, "shd");
  if (!shading || around === covered) return around;
  const isPlain = /^(?:clear|nil)?$/.test(valueAt(properties, "shd") ?? "");
  return isPlain ? (readShading(properties)?.fill ?? around) : undefined;
}
