import type { Extension, fromMarkdown } from "mdast-util-from-markdown";

type Node = ReturnType<typeof fromMarkdown> | ReturnType<typeof fromMarkdown>["children"][number];

/** People and models break lines where they mean to, as in an address, without Markdown's two blanks. */
export const writtenLines: Extension = {
  exit: {
    // A line to sign on would else be gone from a copied letter.
    thematicBreak(token) {
      const value = this.sliceSerialize(token).trim();
      this.exit(token);
      const parent = this.stack.at(-1)!;
      if (/^_{4,}$/.test(value) && "children" in parent)
        parent.children.splice(-1, 1, { type: "paragraph", children: [{ type: "text", value }] });
    },
  },
  transforms: [
    (tree) => {
      breakLines(tree);
    },
  ],
};

function breakLines(node: Node): void {
  if (!("children" in node)) return;
  const children = node.children as Node[];
  for (const child of children) breakLines(child);
  if (!children.some((child) => child.type === "text" && /[\r\n]/.test(child.value))) return;
  const broken = children.flatMap((child): Node[] => {
    if (child.type !== "text") return [child];
    const lines = child.value.split(/\r\n?|\n/);
    return lines.flatMap((value, at) => [
      ...(at > 0 ? [{ type: "break" } as const] : []),
      { type: "text", value },
    ]);
  });
  children.splice(0, children.length, ...broken);
}
