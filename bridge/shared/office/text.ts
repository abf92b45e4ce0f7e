import { isRecord } from "../json.ts";

const nestedMembers = [
  "children",
  "paragraph",
  "other",
  "textBox",
  "shape",
  "textBody",
  "paragraphs",
  "runs",
  "table",
  "rows",
  "cells",
  "sections",
  "slides",
  "worksheets",
];

/** The texts of a document, presentation or workbook in reading order, empty ones included. */
export function collectOfficeText(tree: unknown): string[] {
  if (typeof tree === "string") return [tree];
  if (Array.isArray(tree)) return tree.flatMap(collectOfficeText);
  if (typeof tree !== "object" || tree === null) return [];
  const node: Partial<Record<string, unknown>> = tree;
  return [
    ...(typeof node.text === "string" ? [node.text] : []),
    ...cellValueTexts(node.value),
    ...nestedMembers.flatMap((name) => collectOfficeText(node[name])),
  ];
}

/** The texts as lines: one for each paragraph, and for each row of a table. */
export function officeTextLines(tree: unknown): string[] {
  if (Array.isArray(tree)) return tree.flatMap(officeTextLines);
  if (!isRecord(tree)) return [];
  const { cells, paragraph, paragraphs } = tree;
  if (Array.isArray(cells))
    return [cells.map((cell) => officeTextLines(cell).join(" ")).join("  |  ")];
  if (paragraph) return [collectOfficeText(paragraph).join("")];
  if (Array.isArray(paragraphs)) return paragraphs.map((one) => collectOfficeText(one).join(""));
  return [
    ...(typeof tree.text === "string" ? [tree.text] : []),
    ...nestedMembers.flatMap((name) => officeTextLines(tree[name])),
  ];
}

/** At midnight only the day, as for a date that has no time. */
function dateText(date: Date): string {
  // A time is stored as a fraction of the day, which may end a moment before its second.
  const text = new Date(Math.round(date.getTime() / 1000) * 1000).toISOString();
  const time = text.slice(11, 19).replace(/:00$/, "");
  return text.slice(0, 10) + (time === "00:00" ? "" : ` ${time}`);
}

function cellValueTexts(value: unknown): string[] {
  // A file also stores the noise of binary fractions, beyond the 15 digits that spreadsheets show.
  if (typeof value === "number") return [String(Number(value.toPrecision(15)))];
  if (typeof value === "boolean") return [String(value)];
  if (value instanceof Date) return [dateText(value)];
  return collectOfficeText(value);
}
