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

function cellValueTexts(value: unknown): string[] {
  if (typeof value === "number" || typeof value === "boolean") return [String(value)];
  if (value instanceof Date) return [value.toISOString().slice(0, 10)];
  return collectOfficeText(value);
}
