import type { Run } from "#bridge/shared/office/document-tree.ts";
import { child, prefixedAttribute, type XmlElement } from "../xml-reader.ts";
import { readRunFormat } from "./read-properties.ts";

/** Elements around runs that are part of the visible text; tracked deletions are not. */
const runContainers = new Set([
  "hyperlink",
  "ins",
  "moveTo",
  "smartTag",
  "customXml",
  "fldSimple",
  "sdt",
  "sdtContent",
  "dir",
  "bdo",
]);

const characterElements = new Map([
  ["tab", "\t"],
  ["cr", "\n"],
  ["noBreakHyphen", "\u2011"],
  ["softHyphen", "\u00ad"],
]);

/** Undefined for the children of a run that are no text, such as a picture or a page break. */
export function textOfRunChild(element: XmlElement): string | undefined {
  if (element.name === "t") return element.text;
  if (element.name !== "br") return characterElements.get(element.name);
  const type = prefixedAttribute(element, "type") ?? "textWrapping";
  return type === "textWrapping" ? "\n" : undefined;
}

export interface ParsedRun {
  element: XmlElement;
  run: Run;
}

/** The runs of a paragraph that hold text. */
export function readRuns(container: XmlElement): ParsedRun[] {
  return container.children.flatMap((element) => {
    if (runContainers.has(element.name)) return readRuns(element);
    if (element.name !== "r") return [];
    const text = element.children.map((each) => textOfRunChild(each) ?? "").join("");
    return text ? [{ element, run: { text, ...readRunFormat(child(element, "rPr")) } }] : [];
  });
}
