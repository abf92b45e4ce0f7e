import type { XmlElement } from "./xml-reader.ts";

export type Attributes = Record<string, string | number | boolean | null | undefined>;
/** Markup, already escaped. */
export type Markup = string | false | undefined | readonly Markup[];

export const xmlDeclaration = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n';

const escapes: Record<string, string> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", '"': "&quot;" };
// oxlint-disable-next-line no-control-regex
const unsafeCharacter = /[&<>"\0-\x08\v\f\x0e-\x1f\ufffe\uffff]/g;

/** Also drops the control characters that XML forbids. */
export function escapeXml(text: string): string {
  return text.replace(unsafeCharacter, (character) => escapes[character] ?? "");
}

function join(markup: Markup): string {
  if (typeof markup === "string") return markup;
  return markup ? markup.map(join).join("") : "";
}

/** Attributes without a value are left out. */
export function tag(name: string, attributes: Attributes = {}, ...content: Markup[]): string {
  let head = name;
  for (const key in attributes) {
    const value = attributes[key];
    if (value === undefined || value === null) continue;
    const text = typeof value === "boolean" ? String(Number(value)) : escapeXml(String(value));
    head += ` ${key}="${text.replaceAll("\n", "&#10;")}"`;
  }
  const inner = join(content);
  return inner ? `<${head}>${inner}</${name}>` : `<${head}/>`;
}

/** The many elements that only hold a `val`. */
export const valueTag = (name: string, val: Attributes[string]): string => tag(name, { val });

export const outerXml = ({ source, start, end }: XmlElement): string => source.slice(start, end);

export const withoutDeclaration = (markup: string): string =>
  markup.replace(/^\uFEFF?<\?xml[^>]*\?>\s*/, "");

export function innerXml({ source, contentStart, contentEnd }: XmlElement): string {
  return source.slice(contentStart, contentEnd);
}

/** The element with some attributes changed, and with other content when that is given. */
export function rewrite(
  element: XmlElement,
  attributes: Attributes,
  content: Markup = innerXml(element),
): string {
  const { source, start, name } = element;
  const head = source.slice(start + 1, element.contentStart);
  const qualifiedName = /^[^\s/>]+/.exec(head)?.[0] ?? name;
  return tag(qualifiedName, { ...element.attributes, ...attributes }, content);
}

export type Replacement = readonly [old: XmlElement, markup: string];

/** The content of an element with some of its descendants replaced. */
export function replaceInside(element: XmlElement, replacements: readonly Replacement[]): string {
  let content = "";
  let at = element.contentStart;
  for (const [old, markup] of replacements.toSorted(([a], [b]) => a.start - b.start)) {
    content += element.source.slice(at, old.start) + markup;
    at = old.end;
  }
  return content + element.source.slice(at, element.contentEnd);
}

/** Puts new items into the places of the old ones, so that what stands between those stays. */
export function replaceList(old: readonly XmlElement[], items: readonly string[]): Replacement[] {
  return old.map((element, index) => [
    element,
    index === old.length - 1 ? items.slice(index).join("") : (items[index] ?? ""),
  ]);
}

/**
 * The content of an element with the named children replaced, added or (by "") removed. Office
 * programs refuse children that are out of order, so `order` lists them as the schema does.
 */
export function setChildren(
  element: XmlElement | undefined,
  order: readonly string[],
  changes: Record<string, string | undefined>,
): string {
  let rank = -1;
  const kept = (element?.children ?? []).flatMap((each) => {
    // A child that the list does not know stays behind the one that it follows.
    rank = Math.max(rank, order.indexOf(each.name));
    return typeof changes[each.name] === "string" ? [] : [{ rank, markup: outerXml(each) }];
  });
  const added = Object.entries(changes).map(([name, markup = ""]) => ({
    rank: order.indexOf(name) - 0.5,
    markup,
  }));
  return [...kept, ...added]
    .toSorted((a, b) => a.rank - b.rank)
    .map(({ markup }) => markup)
    .join("");
}

/** For lists of element names. */
export const words = (text: string): string[] => text.trim().split(/\s+/);
