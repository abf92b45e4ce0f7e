// Markdown counts all items of a list on from the first one, and takes a line that begins with a day for an item. Of
// "15. Mai" and "3. Juni", the second would become "16. Juni", and who copies them would have "Mai" and "Juni".
import type { CompileContext, Extension, fromMarkdown } from "mdast-util-from-markdown";

interface ItemData {
  hProperties: { value: number };
  /** Its number as it is written, such as "01." */
  sign: string;
}

type Node = ReturnType<typeof fromMarkdown>["children"][number];
type Item = Extract<Node, { type: "listItem" }>;
const dataOf = ({ data }: Item) => data as ItemData | undefined;

/** Returns the number of an item in an ordered list. */
export const numberOfItem = (item: Item): number | undefined => dataOf(item)?.hProperties.value;

/** Items keep the numbers that they are written with, also as HTML. Dates are no items. */
export const writtenNumbers: Extension = {
  exit: {
    listItemPrefix(token) {
      const sign = this.sliceSerialize(token).trim();
      const value = Number.parseInt(sign, 10);
      if (value >= 0)
        Object.assign(this.stack.at(-1)!, {
          data: { hProperties: { value }, sign } satisfies ItemData,
        });
    },
    listOrdered(token) {
      const list = this.stack.at(-1);
      const items = list?.type === "list" ? list.children : [];
      // Who writes a 1 before each item wants them counted.
      if (items.length > 1 && items.every((item) => numberOfItem(item) === 1))
        for (const [at, item] of items.entries()) dataOf(item)!.hProperties.value = at + 1;
      this.exit(token);
      // The last one may still be streaming.
      if (items.slice(0, Math.max(1, items.length - 1)).every(startsWithMonth))
        replaceList(this, items);
    },
  },
};

/** Puts the lines of the last list in its place. */
function replaceList({ stack }: CompileContext, items: Item[]): void {
  const parent = stack.at(-1)!;
  if (!("children" in parent)) return;
  const lines = items.flatMap((item): Node[] => {
    const [first, ...others] = item.children;
    const sign = { type: "text" as const, value: `${dataOf(item)?.sign} ` };
    return first?.type === "paragraph"
      ? [{ ...first, children: [sign, ...first.children] }, ...others]
      : [{ type: "paragraph", children: [sign] }, ...item.children];
  });
  parent.children.splice(-1, 1, ...(lines as never[]));
  // Else its lines would be one.
  if (parent.type === "listItem") parent.spread = true;
}

/** Those that write "1. Mai". */
const languages = "de cs da et fi hr is lv nb sk sl sr sr-Latn".split(" ");
let months: Set<string> | undefined;

/** Short names without a point are words, too: "pro" is December in Czech. */
const readMonths = () =>
  new Set(
    languages.flatMap((language) =>
      (["long", "short"] as const).flatMap((month) => {
        const date = new Intl.DateTimeFormat(language, { day: "numeric", month, timeZone: "UTC" });
        return Array.from({ length: 12 }, (_, at) => {
          const parts = date.formatToParts(Date.UTC(2026, at));
          return parts.find(({ type }) => type === "month")!.value.toLowerCase();
        }).filter((name) => month === "long" || name.endsWith("."));
      }),
    ),
  );

function startsWithMonth({ children: [child] }: Item): boolean {
  const text = child?.type === "paragraph" ? child.children[0] : undefined;
  const [name = "", word = ""] =
    text?.type === "text" ? (/^(\p{L}+)\.?/u.exec(text.value.toLowerCase()) ?? []) : [];
  months ??= readMonths();
  return months.has(name) || months.has(word);
}
