// In the texts that a model reads and writes, a picture, chart, equation or text box is a character. So it moves, is
// copied and is deleted with the words around it.
import { createHash } from "node:crypto";
import { objectSigns } from "../../model/object-marks.ts";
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
import { w } from "./markup.ts";
import { readEquation } from "./read-equation.ts";

const [firstSign, lastSign] = [0xe000, 0xefff];
const longestText = 80;

const drawn = /^(?:drawing|pict|object|AlternateContent)$/;
const isObject = (element: XmlElement) =>
  drawn.test(element.name) && /<\w+:(?:drawing|pict|object)\b/.test(outerXml(element));
const isEquation = ({ name }: XmlElement) => name === "oMath" || name === "oMathPara";

const kinds: [name: string, markup: RegExp][] = [
  ["equation", /^<\w+:oMath/],
  ["textbox", /<\w+:txbxContent\b/],
  ["chart", /<\w+:chart\b/],
  ["picture", /<\w+:(?:pic|imagedata)\b/],
];

/** What people are told who do not see it. */
function textOf(object: XmlElement): string {
  const [described] = descendants(object, "docPr");
  const { descr, title } = described?.attributes ?? {};
  const text = isEquation(object) ? readEquation(object) : ([descr, title].find(Boolean) ?? "");
  const line = text.replaceAll(/\s+/g, " ").replaceAll("|", "∣").replaceAll("](", "] (").trim();
  // Half of an equation is another one.
  return line.length <= longestText ? line : isEquation(object) ? "" : line.slice(0, longestText);
}

/** Each drawing has another one. */
const drawingId = /(<\w+:docPr\b[^>]*?\sid=")(\d+)/g;

class Signs {
  readonly marks: Record<string, string> = {};
  /** What the signs stand for. Objects that are alike have one sign. */
  readonly contents: string[] = [];
  readonly #signs = new Map<string, string>();
  readonly #names = new Set<string>();
  readonly #free: string[];

  constructor(source: string) {
    const used = new Set(source.match(objectSigns));
    this.#free = Array.from({ length: lastSign - firstSign + 1 }, (_, at) =>
      String.fromCharCode(firstSign + at),
    ).filter((sign) => !used.has(sign));
  }

  /** Undefined when a document has thousands of them. The others stay where they are. */
  add(object: XmlElement, content: string): string | undefined {
    const markup = outerXml(object).replaceAll(drawingId, "$1");
    const sign = this.#signs.get(markup) ?? this.#free.shift();
    if (!sign) return undefined;
    this.contents.push(w("object", { sign }, content));
    if (this.#signs.has(markup)) return sign;
    this.#signs.set(markup, sign);
    this.marks[sign] = `![${textOf(object)}](${this.#nameOf(markup)})`;
    return sign;
  }

  /** Not by its place: a model that has moved one still names the others as it has read them. */
  #nameOf(markup: string): string {
    const kind = kinds.find(([, pattern]) => pattern.test(markup))?.[0] ?? "drawing";
    let number = createHash("sha256").update(markup).digest().readUInt32BE() % 1_000_000;
    while (this.#names.has(`${kind}-${number}`)) number++;
    this.#names.add(`${kind}-${number}`);
    return `${kind}-${number}`;
  }
}

const lookOf = (run: XmlElement | undefined) => {
  const look = child(run, "rPr");
  return look ? outerXml(look) : "";
};

function replaceObjects(container: XmlElement, signs: Signs): Replacement[] {
  return container.children.flatMap((element): Replacement[] => {
    // What is typed beside the sign looks like the words there.
    const beside = isEquation(element) ? child(container, "r") : element;
    const runWith = (content: string) => w("r", {}, lookOf(beside), content);
    const write = (object: XmlElement, content: string) => {
      const sign = signs.add(object, content);
      return sign ? runWith(w("t", {}, sign)) : content;
    };
    if (isEquation(element)) return [[element, write(element, outerXml(element))]];
    // Nobody reads what somebody has deleted.
    if (/^(?:del|moveFrom)$/.test(element.name)) return [];
    if (element.name !== "r") return replaceObjects(element, signs);
    if (!element.children.some(isObject)) return [];
    const parts = element.children.filter(({ name }) => name !== "rPr");
    if (parts.length === 1) return [[element, write(parts[0]!, outerXml(element))]];
    const runs = parts.map((each) => {
      const run = runWith(outerXml(each));
      return isObject(each) ? write(each, run) : run;
    });
    return [[element, runs.join("")]];
  });
}

const bodyOf = (root: XmlElement) => child(root, "body") ?? root;

/** Puts signs into the place of the objects, and keeps these behind the text. Returns their marks for a model. */
export function hideObjects(archive: OfficePackage): Record<string, string> | undefined {
  const path = archive.mainPart("document");
  const root = archive.xml(path);
  const signs = new Signs(root.source);
  const replacements = replaceObjects(bodyOf(root), signs);
  if (signs.contents.length === 0) return undefined;
  archive.setContent(path, replaceInside(root, replacements) + w("objects", {}, signs.contents));
  return signs.marks;
}

/** A name that stands twice would make the file invalid. */
const namesOfParts = /\s\w+:(?:paraId|textId)="[^"]*"|<\w+:bookmark(?:Start|End)\b[^>]*>/g;

/** Puts the objects where their signs stand now. */
export function showObjects(archive: OfficePackage): void {
  const path = archive.mainPart("document");
  const root = archive.xml(path);
  const store = root.children.at(-1);
  if (store?.name !== "objects") return;
  const contents = Map.groupBy(store.children, (each) => prefixedAttribute(each, "sign") ?? "");
  let lastId = Math.max(0, ...Array.from(root.source.matchAll(drawingId), (id) => Number(id[2])));
  const latest = new Map<string, string>();
  const write = (sign: string) => {
    const object = contents.get(sign)?.shift();
    if (object) latest.set(sign, innerXml(object));
    const markup = latest.get(sign) ?? "";
    if (object) return markup;
    return markup
      .replaceAll(namesOfParts, "")
      .replaceAll(drawingId, (_, start: string) => start + String(++lastId));
  };
  const writeRun = (run: XmlElement): Replacement[] => {
    const isText = ({ name, text }: XmlElement) => name === "t" && text.search(objectSigns) >= 0;
    if (!run.children.some(isText)) return [];
    const look = child(run, "rPr");
    const runs: string[] = [];
    let line = "";
    const endLine = () => {
      if (line) runs.push(rewrite(run, {}, [look && outerXml(look), line]));
      line = "";
    };
    for (const each of run.children) {
      if (each === look) continue;
      if (!isText(each)) {
        line += outerXml(each);
        continue;
      }
      for (const part of each.text.split(/([\ue000-\uefff])/))
        if (contents.has(part)) {
          endLine();
          runs.push(write(part));
        } else if (part) line += w("t", { "xml:space": "preserve" }, escapeXml(part));
    }
    endLine();
    return [[run, runs.join("")]];
  };
  const runs = descendants(bodyOf(root), "r").flatMap(writeRun);
  archive.setContent(path, replaceInside(root, [...runs, [store, ""]]));
}
