import { nameShownAlternative } from "./alternatives.ts";

/**
 * An element that knows its place in the text that it was read from, so that a part can be changed
 * in one spot and stay byte for byte the same everywhere else.
 */
export interface XmlElement {
  /** Without its namespace prefix. */
  name: string;
  /** By their names as written. */
  attributes: Record<string, string | undefined>;
  children: XmlElement[];
  /** The element's own character data. */
  text: string;
  /** The text of the whole part. */
  source: string;
  start: number;
  contentStart: number;
  contentEnd: number;
  end: number;
}

const maxDepth = 256;
const maxElements = 4_000_000;

const tagName = /[^\s/>]+/y;
const attribute = /\s+([^\s=/>]+)\s*=\s*(?:"([^"]*)"|'([^']*)')/y;
const tagEnd = /\s*\/?>/y;
const entity = /&(?:#x([\da-f]+)|#(\d+)|(amp|lt|gt|quot|apos));/gi;
const namedEntities: Record<string, string> = { amp: "&", lt: "<", gt: ">", quot: '"', apos: "'" };

const malformed = () => new Error("A part of the file is not well-formed XML");

export function decodeEntities(text: string): string {
  if (!text.includes("&")) return text;
  return text.replace(entity, (whole, hex?: string, decimal?: string, name?: string) => {
    if (name) return namedEntities[name] ?? whole;
    const code = hex ? Number.parseInt(hex, 16) : Number(decimal);
    return code <= 0x10ffff ? String.fromCodePoint(code) : "";
  });
}

/** Gets each child of the elements of that name, which do not keep it. */
interface XmlTaker {
  from: string;
  take: (child: XmlElement) => void;
}

/** Returns the root element. Office files have no document types, so entities cannot be declared. */
export function parseXml(source: string, taker?: XmlTaker): XmlElement {
  const open: XmlElement[] = [];
  let count = 0;
  let at = 0;

  const after = (terminator: string) => {
    const found = source.indexOf(terminator, at);
    if (found === -1) throw malformed();
    return found + terminator.length;
  };

  const add = (element: XmlElement, parent: XmlElement) => {
    if (parent.name === taker?.from) taker.take(element);
    else parent.children.push(element);
  };

  for (;;) {
    const start = after("<") - 1;
    const parent = open.at(-1);
    if (parent && start > at) parent.text += decodeEntities(source.slice(at, start));
    at = start;
    const marker = source[start + 1];
    if (marker === "/") {
      at = after(">");
      const closed = source.slice(start + 1, at - 1).trimEnd();
      if (!parent || !source.startsWith(closed.slice(1), parent.start + 1)) throw malformed();
      parent.contentEnd = start;
      parent.end = at;
      open.pop();
      if (parent.name === "AlternateContent") nameShownAlternative(parent, open);
      const around = open.at(-1);
      if (!around) return parent;
      add(parent, around);
    } else if (marker === "?") at = after("?>");
    else if (marker !== "!") {
      if (++count > maxElements || open.length >= maxDepth)
        throw new Error("A part of the file is too large or nested too deeply");
      const element = readStartTag(source, start);
      at = element.end;
      if (source[at - 2] !== "/") open.push(element);
      else if (!parent) return element;
      else add(element, parent);
    } else if (source.startsWith("<!--", start)) at = after("-->");
    else if (parent && source.startsWith("<![CDATA[", start)) {
      at = after("]]>");
      parent.text += source.slice(start + "<![CDATA[".length, at - "]]>".length);
    } else throw new Error("A part of the file declares a document type, which is not allowed");
  }
}

function readStartTag(source: string, start: number): XmlElement {
  tagName.lastIndex = start + 1;
  if (!tagName.test(source)) throw malformed();
  let at = tagName.lastIndex;
  const qualifiedName = source.slice(start + 1, at);
  const attributes: XmlElement["attributes"] = {};
  while (source[at] !== ">") {
    attribute.lastIndex = at;
    const match = attribute.exec(source);
    if (!match) break;
    attributes[match[1] ?? ""] = decodeEntities(match[2] ?? match[3] ?? "");
    at = attribute.lastIndex;
  }
  tagEnd.lastIndex = at;
  if (!tagEnd.test(source)) throw malformed();
  const end = tagEnd.lastIndex;
  const name = qualifiedName.slice(qualifiedName.indexOf(":") + 1);
  return {
    name,
    attributes,
    children: [],
    text: "",
    source,
    start,
    contentStart: end,
    contentEnd: end,
    end,
  };
}

type MaybeElement = XmlElement | undefined;

/** Follows the first child of each name. */
export function child(element: MaybeElement, ...path: string[]): MaybeElement {
  let found = element;
  for (const name of path) found = found?.children.find((each) => each.name === name);
  return found;
}

export function childrenNamed(element: MaybeElement, name: string): XmlElement[] {
  return element?.children.filter((each) => each.name === name) ?? [];
}

/** In document order, without looking inside a match. */
export function descendants(element: MaybeElement, name: string): XmlElement[] {
  return (element?.children ?? []).flatMap((each) =>
    each.name === name ? [each] : descendants(each, name),
  );
}

/** An attribute that has a namespace prefix, whichever the file uses. */
export function prefixedAttribute(element: MaybeElement, name: string): string | undefined {
  const attributes = element?.attributes ?? {};
  for (const key in attributes) if (key.endsWith(`:${name}`)) return attributes[key];
  return undefined;
}

export function toNumber(text: string | undefined): number | undefined {
  const number = text ? Number(text) : Number.NaN;
  return Number.isFinite(number) ? number : undefined;
}

export const isTrue = (text: string | undefined): boolean => text === "1" || text === "true";
