// Shorthands for the documents that are composed in the template palette.
import type { DocumentBlock, DocumentSection } from "#bridge/shared/office/document-tree.ts";
import {
  bodyParagraph,
  centeredFooter,
  gridTable,
  headerCell,
  headingParagraph,
  labelCell,
  linesCell,
  listParagraph,
  rightAlignedHeader,
  spacerParagraph,
  standardPageSetup,
  standardTextWidth,
  textCell,
} from "../../model/docx-elements.ts";
import { type DocxTemplate, standardTemplateColorMap, type TemplateLabel } from "../template.ts";

/** A text stands for a body paragraph. */
type Content = string | DocumentBlock | DocumentBlock[];

/**
 * The two columns of boxPairs share the text width equally; tables elsewhere that should align
 * with the boxes use this constant too.
 */
export const halfWidth = standardTextWidth / 2;

export function blocks(...content: Content[]): DocumentBlock[] {
  // flatMap removes one level of arrays: a string gives one paragraph, a block stays as it is, and
  // an array of blocks is spliced in. That lets callers pass the result of chapter or bullets
  // without spreading it.
  return content.flatMap((each) => (typeof each === "string" ? bodyParagraph(each) : each));
}

export const chapter = (title: string, ...content: Content[]) =>
  blocks(headingParagraph(title), ...content);

export const bullets = (...items: string[]) => items.map((item) => listParagraph(item));

/**
 * The widths decide the number of cells. With three widths, the row ["Total"] becomes "Total" and
 * two empty cells, while a fourth text would be dropped. An empty list of rows still gives one
 * header row of empty cells.
 */
export function dataRows(widths: number[], [headers = [], ...rows]: string[][]) {
  const cells = (texts: string[], cell: typeof headerCell) =>
    widths.map((width, column) => cell(texts[column] ?? "", width));
  return [cells(headers, headerCell), ...rows.map((row) => cells(row, textCell))];
}

/** The first row is the header. */
export const dataTable = (widths: number[], rows: string[][]) =>
  gridTable(widths, dataRows(widths, rows));

/** Labels on the left, values on the right. */
export function factTable(facts: Record<string, string>): DocumentBlock {
  // Object.entries keeps the order in which the labels are written, except that keys that look
  // like whole numbers, such as "2024", come first.
  const rows = Object.entries(facts).map(([label, value]) => [
    labelCell(label, 2520),
    textCell(value, 7560),
  ]);
  return gridTable([2520, 7560], rows);
}

type Box = [label: string, lines: string[]];

/** Rows of two labelled boxes. */
export function boxPairs(...pairs: [Box, Box][]): DocumentBlock {
  // Each pair gives two table rows, the labels and below them the lines, so two pairs make four
  // rows.
  const rows = pairs.flatMap((pair) => [
    pair.map(([label]) => labelCell(label, halfWidth)),
    pair.map(([, lines]) => linesCell(lines, halfWidth)),
  ]);
  return gridTable([halfWidth, halfWidth], rows);
}

export function signatureLines(name: string, title: string, date: string): string[] {
  return ["Signature: __________________", `Name: ${name}`, `Title: ${title}`, `Date: ${date}`];
}

/** Signatures must not touch the text above them. */
export const signatures = (left: Box, right: Box) => [spacerParagraph(80), boxPairs([left, right])];

export function formTemplate(label: TemplateLabel, section: DocumentSection): DocxTemplate {
  // The section is spread last, so properties of its own replace the standard page setup entirely
  // instead of being merged with it.
  return {
    ...label,
    colorMap: standardTemplateColorMap,
    sections: [{ properties: standardPageSetup, ...section }],
  };
}

/** With the company's name and contact details on every page. */
export function businessDocument(label: TemplateLabel, content: Content[]): DocxTemplate {
  return formTemplate(label, {
    headers: rightAlignedHeader("[Company Name]"),
    footers: centeredFooter("[Company Name]", "[Email]  •  [Phone]"),
    children: blocks(...content),
  });
}
