import { child, prefixedAttribute, toNumber, type XmlElement } from "../xml-reader.ts";
import { type Attributes, type Markup, tag } from "../xml-writer.ts";

/** An element of a document, where the attributes have the prefix too. */
export function w(name: string, attributes: Attributes = {}, ...content: Markup[]): string {
  const prefixed: Attributes = {};
  for (const key in attributes) prefixed[key.includes(":") ? key : `w:${key}`] = attributes[key];
  return tag(`w:${name}`, prefixed, content);
}

/** The `val` of the element at the path. */
export function valueAt(element: XmlElement | undefined, ...path: string[]): string | undefined {
  return prefixedAttribute(child(element, ...path), "val");
}

export function numberAttribute(element: XmlElement | undefined, name: string): number | undefined {
  return toNumber(prefixedAttribute(element, name));
}

/** In a paragraph from right to left, the file calls the side "left" where the lines begin. */
export const mirrorAlignment = (alignment: string): string =>
  alignment === "left" ? "right" : alignment === "right" ? "left" : alignment;
