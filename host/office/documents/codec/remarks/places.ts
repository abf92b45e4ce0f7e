import type { OfficePackage } from "../office-package.ts";
import { descendants, type XmlElement } from "../xml-reader.ts";

/** The document itself, a sheet or a slide. */
export interface Place {
  path: string;
  /** Empty for the document. */
  name: string;
  state?: string;
}

/** The pieces of a text in their order, also of one that is deleted. */
export const textIn = (element: XmlElement): string =>
  ["t", "text", "delText"]
    .flatMap((name) => descendants(element, name))
    .toSorted((a, b) => a.start - b.start)
    .map(({ text }) => text)
    .join("");

export const paragraphsIn = (comment: XmlElement | undefined): string => {
  if (!comment) return "";
  const paragraphs = descendants(comment, "p");
  return (paragraphs.length > 0 ? paragraphs : [comment]).map(textIn).join(" / ");
};

/** What lies over the cells of a sheet has a part of its own. */
export const drawingsOf = (archive: OfficePackage, { path }: Place) =>
  archive
    .relationships(path)
    .filter(({ type }) => type === "drawing")
    .map(({ target }) => target);
