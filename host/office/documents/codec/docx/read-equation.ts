/*
 * Turns an equation's element tree into one line of text, such as "x^2" or "(a/b)". The walk
 * starts with the children of the equation, and each one's writer is picked from a table by
 * element name; writers go back into the same walk for their nested parts. An element or form that
 * no writer can say throws, and that throw ends the whole equation as an empty text.
 */
import { child, type XmlElement } from "../xml-reader.ts";
import { valueAt } from "./markup.ts";

/** Without brackets, 2(x+1) would be read as 2x+1. */
const inBrackets = (text: string) =>
  /^(?:\p{L}|[\p{N}.,]+|\([^()]*\))$/u.test(text) ? text : `(${text})`;

type Read = (element: XmlElement) => string;

/** What stands side by side: an equation, or a part of one. */
const readInner: Read = ({ children }) =>
  children
    .filter(({ name }) => !name.endsWith("Pr"))
    .map(read)
    .join("");

const partOf = (element: XmlElement, name: string): string => {
  const part = child(element, name);
  return part ? readInner(part) : "";
};
const raised: Read = (element) => `^${inBrackets(partOf(element, "sup"))}`;
const lowered: Read = (element) => `_${inBrackets(partOf(element, "sub"))}`;
const base: Read = (element) => inBrackets(partOf(element, "e"));

const forms: Partial<Record<string, Read>> = {
  oMath: readInner,
  r: readInner,
  t: ({ text }) => text,
  sSup: (element) => base(element) + raised(element),
  sSub: (element) => base(element) + lowered(element),
  sSubSup: (element) => base(element) + lowered(element) + raised(element),
  func: (element) => `${partOf(element, "fName")} ${partOf(element, "e")}`,
  f: (element) => {
    // A fraction without its bar is no division, as in a binomial, so a slash would say something
    // else. Otherwise "x+1" over "2" becomes "((x+1)/2)".
    if (valueAt(element, "fPr", "type") === "noBar") throw unread;
    return `(${inBrackets(partOf(element, "num"))}/${inBrackets(partOf(element, "den"))})`;
  },
  rad: (element) => {
    if (partOf(element, "deg")) throw unread;
    return `√(${partOf(element, "e")})`;
  },
  d: (element) => {
    const sign = (name: string, usual: string) => valueAt(element, "dPr", name) ?? usual;
    const parts = element.children.filter(({ name }) => name === "e").map(readInner);
    return sign("begChr", "(") + parts.join(sign("sepChr", "|")) + sign("endChr", ")");
  },
};

const unread = new Error("This equation can't be written in a line");

function read(element: XmlElement): string {
  const form = forms[element.name];
  // An unknown element must stop everything: if it were skipped, the rest would read as a complete
  // but different equation.
  if (!form) throw unread;
  return form(element);
}

/** An equation as a line of text; empty for one that such a line could say wrongly, as a matrix. */
export function readEquation(equation: XmlElement): string {
  try {
    return readInner(equation).trim();
  } catch {
    return "";
  }
}
