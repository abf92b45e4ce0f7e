// The numbers that programs show before the paragraphs of lists, such as "2.1" and "(a)". No text of the file
// has them, and others name the clauses of a contract by them.
import type { Paragraph } from "#bridge/shared/office/document-tree.ts";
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

interface Level {
  start: number;
  format: string;
  /** As "%1.%2", where each stands for the number of that level. */
  text: string;
  hasPlainDigits: boolean;
  /** It counts on below the next heading. */
  goesOn: boolean;
}

interface List {
  /** Lists of one design count on from each other. */
  design: string;
  levels: Level[];
  /** By level, for a list that begins anew. */
  restarts: Map<number, number>;
}

const letters = (number: number) =>
  String.fromCharCode(97 + ((number - 1) % 26)).repeat(Math.ceil(number / 26));

const romanValues = { m: 1000, cm: 900, d: 500, cd: 400, c: 100, xc: 90, l: 50, xl: 40 };
const romanDigits = Object.entries({ ...romanValues, x: 10, ix: 9, v: 5, iv: 4, i: 1 });

function roman(number: number): string {
  const digit = romanDigits.find(([, value]) => value <= number);
  return digit ? digit[0] + roman(number - digit[1]) : "";
}

const writers = new Map<string, (number: number) => string>([
  ["decimal", String],
  ["decimalZero", (number) => String(number).padStart(2, "0")],
  ["lowerLetter", letters],
  ["upperLetter", (number) => letters(number).toUpperCase()],
  ["lowerRoman", roman],
  ["upperRoman", (number) => roman(number).toUpperCase()],
]);

/** Asked for each paragraph in the order of the document. */
export class ShownNumbers {
  readonly #styles: Map<string | undefined, XmlElement>;
  readonly #lists: Map<number, List>;
  /** The last number of each level, by the design of the list. */
  readonly #counts = new Map<string, (number | undefined)[]>();
  readonly #begun = new Set<string>();

  constructor(archive: OfficePackage, documentPath: string) {
    const styles = childrenNamed(archive.relatedXml(documentPath, "styles"), "style");
    this.#styles = new Map(styles.map((style) => [prefixedAttribute(style, "styleId"), style]));
    this.#lists = readLists(archive.relatedXml(documentPath, "numbering"));
  }

  next(properties: XmlElement | undefined): Paragraph["number"] {
    const place = this.#placeOf(properties);
    const list = this.#lists.get(place.listId ?? 0);
    const level = place.level ?? 0;
    const own = list?.levels[level];
    if (!list || !own || ["bullet", "none"].includes(own.format)) return undefined;

    const counts = this.#counts.get(list.design) ?? [];
    const key = `${place.listId} ${level}`;
    const restart = this.#begun.has(key) ? undefined : list.restarts.get(level);
    this.#begun.add(key);
    const number = restart ?? (counts[level] ?? own.start - 1) + 1;
    const isKept = (at: number) => at < level || list.levels[at]?.goesOn;
    this.#counts.set(
      list.design,
      list.levels.map((_, at) => (at === level ? number : isKept(at) ? counts[at] : undefined)),
    );

    let isKnown = true;
    const shown = own.text.replaceAll(/%(\d)/g, (_, digit: string) => {
      const at = Number(digit) - 1;
      const { format = "", start = 1 } = list.levels[at] ?? {};
      const write = writers.get(
        own.hasPlainDigits && format !== "decimalZero" ? "decimal" : format,
      );
      isKnown &&= write !== undefined;
      return write?.(at === level ? number : (counts[at] ?? start)) ?? "";
    });
    return withoutUndefined({ count: number, shown: isKnown ? shown.trim() : undefined });
  }

  /** What the paragraph does not say, its style does, or the one on which that is based. */
  #placeOf(properties: XmlElement | undefined): { listId?: number; level?: number } {
    let place = placeIn(properties);
    const seen = new Set<string | undefined>();
    for (let id = valueAt(properties, "pStyle"); id && !seen.has(id);) {
      if (place.listId !== undefined) break;
      seen.add(id);
      const style = this.#styles.get(id);
      place = { ...placeIn(child(style, "pPr")), ...place };
      id = valueAt(style, "basedOn");
    }
    return place;
  }
}

const placeIn = (properties: XmlElement | undefined) =>
  withoutUndefined({
    listId: toNumber(valueAt(properties, "numPr", "numId")),
    level: toNumber(valueAt(properties, "numPr", "ilvl")),
  });

function readLists(numbering: XmlElement | undefined): Map<number, List> {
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
  return new Map(
    childrenNamed(numbering, "num").map((list): [number, List] => {
      const design = valueAt(list, "abstractNumId") ?? "";
      const changes = childrenNamed(list, "lvlOverride").map((change) => {
        const [level, own] = [numberAttribute(change, "ilvl") ?? 0, child(change, "lvl")];
        return { level, own, restart: toNumber(valueAt(change, "startOverride")) };
      });
      const levels = [...(levelsOf.get(design) ?? [])];
      for (const { level, own } of changes) if (own) levels[level] = readLevel(own);
      const restarts = changes.flatMap(({ level, restart }) =>
        restart === undefined ? [] : [[level, restart] as const],
      );
      return [numberAttribute(list, "numId") ?? 0, { design, levels, restarts: new Map(restarts) }];
    }),
  );
}

const readLevel = (level: XmlElement): Level => ({
  start: toNumber(valueAt(level, "start")) ?? 0,
  format: valueAt(level, "numFmt") ?? "decimal",
  text: valueAt(level, "lvlText") ?? "",
  hasPlainDigits: readSwitch(level, "isLgl") ?? false,
  goesOn: valueAt(level, "lvlRestart") === "0",
});
