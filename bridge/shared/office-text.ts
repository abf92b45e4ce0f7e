/**
 * Walks a tree of unknown shape and gathers the strings under these two names, going down just
 * into the members listed below.
 */
const textMembers = ["text", "value"];
const nestedMembers = [
  "children",
  "paragraph",
  "heading",
  "textBox",
  "rows",
  "cells",
  "sections",
  "slides",
  "worksheets",
];

/** The texts of a parsed document, presentation or workbook, in reading order. */
export function collectOfficeText(tree: unknown): string[] {
  if (typeof tree === "string") return [tree];
  if (Array.isArray(tree)) return tree.flatMap(collectOfficeText);
  if (typeof tree !== "object" || tree === null) return [];
  const node: Partial<Record<string, unknown>> = tree;
  // A node's own texts come before nested ones; a number under "value" is dropped.
  return [
    ...textMembers.map((name) => node[name]).filter((text) => typeof text === "string"),
    ...nestedMembers.flatMap((name) => collectOfficeText(node[name])),
  ];
}
