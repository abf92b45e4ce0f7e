/** A deep copy of a tree of plain data with every text replaced, visited in stored order. */
export function mapTexts<Tree>(tree: Tree, replace: (text: string) => string): Tree {
  function copy(node: unknown): unknown {
    if (typeof node === "string") return replace(node);
    if (Array.isArray(node)) return node.map(copy);
    if (typeof node !== "object" || node === null || node instanceof Date) return node;
    return Object.fromEntries(Object.entries(node).map(([key, value]) => [key, copy(value)]));
  }
  return copy(tree) as Tree;
}
