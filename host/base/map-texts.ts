import { isRecord } from "#bridge/shared/json.ts";

/**
 * A deep copy of a tree with every text replaced, visited in stored order. What is no plain data, such
 * as a date or bytes, stays the same.
 */
export function mapTexts<Tree>(tree: Tree, replace: (text: string) => string): Tree {
  function copy(node: unknown): unknown {
    if (typeof node === "string") return replace(node);
    if (Array.isArray(node)) return node.map(copy);
    if (!isRecord(node) || Object.getPrototypeOf(node) !== Object.prototype) return node;
    return Object.fromEntries(Object.entries(node).map(([key, value]) => [key, copy(value)]));
  }
  return copy(tree) as Tree;
}
