// Markdown counts all items of a list on from the first one, and takes a line that begins with a day for an item. Of
// "15. Mai" and "3. Juni", the second would become "16. Juni", and who copies them would have "Mai" and "Juni".
import type { Extension, fromMarkdown } from "mdast-util-from-markdown";

interface ItemData {
  hProperties: { value: number };
  /** Its number as it is written, such as "01." */
  sign: string;
}

type Node = ReturnType<typeof fromMarkdown>["children"][number];
type List = Extract<Node, { type: "list" }>;
type Item = List["children"][number];
const dataOf = ({ data }: Item) => data as ItemData | undefined;

/** Returns the number of an item in an ordered list. */
export const numberOfItem = (item: Item): number | undefined => dataOf(item)?.hProperties.value;

/** Returns the number that stands before an item, which may not count on from the one above it. */
export const writtenNumberOf = (item: Item): number =>
  Number.parseInt(dataOf(item)?.sign ?? "1", 10);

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
      this.exit(token);
      const parent = this.stack.at(-1)!;
      if (list?.type !== "list" || !("children" in parent)) return;
      // As in "28. 12. 2027" or "- 1. Platz", where each number would be the item of another list.
      const isInItem =
        parent.type === "listItem" && parent.children.length === 1 && list.children.length === 1;
      const parts = withoutDates(list, isInItem ? () => true : isDate);
      for (const part of parts) if (part.type === "list") countOnes(part);
      parent.children.splice(-1, 1, ...(parts as never[]));
      // Else its lines would be one.
      if (
        parent.type === "listItem" &&
        parent.children.filter(({ type }) => type === "paragraph").length > 1
      )
        parent.spread = true;
    },
  },
};

/** Who writes a 1 before each item wants them counted. */
function countOnes({ children }: List): void {
  if (children.every((item) => numberOfItem(item) === 1)) countOn(children);
}

/** Gives the items of an ordered list the numbers that follow the first one, whatever is written there. */
export function countOn([first, ...others]: readonly Item[]): void {
  const start = first && numberOfItem(first);
  if (start === undefined) return;
  for (const [at, item] of others.entries()) dataOf(item)!.hProperties.value = start + at + 1;
}

/** The list, or the dates of it as text, with what is left between them. */
function withoutDates(list: List, isText: (item: Item) => boolean): Node[] {
  // In "1. Mars", "2. Venus", each counts on from the one before, so that all are dates or none. So it is with ones.
  const step = list.children.every((item) => numberOfItem(item) === 1) ? 0 : 1;
  const groups: number[] = [];
  const counted = new Set<number>();
  let isDay = false;
  for (const [at, item] of list.children.entries()) {
    const before = list.children[at - 1];
    const countsOn = before && numberOfItem(item) === numberOfItem(before)! + step;
    groups.push(countsOn ? groups[at - 1]! : at);
    // While the last line is streaming, its month is not whole.
    const isOpen: boolean = isDay && item === list.children.at(-1) && mayBecomeMonth(textOf(item));
    isDay = isText(item) || isOpen;
    if (!isDay) counted.add(groups[at]!);
  }
  const parts: Node[] = [];
  let rest: List | undefined;
  for (const [at, item] of list.children.entries()) {
    if (!counted.has(groups[at]!)) {
      parts.push(...linesOf(item));
      rest = undefined;
    } else if (rest) rest.children.push(item);
    else parts.push((rest = { ...list, start: numberOfItem(item) ?? null, children: [item] }));
  }
  return parts;
}

const textOf = ({ children: [child] }: Item): string => {
  const text = child?.type === "paragraph" ? child.children[0] : undefined;
  return text?.type === "text" ? text.value : "";
};

/** With its number as text. */
function linesOf(item: Item): Node[] {
  const [first, ...others] = item.children;
  const sign = { type: "text" as const, value: `${dataOf(item)?.sign} ` };
  if (first?.type !== "paragraph")
    return [{ type: "paragraph", children: [sign] }, ...item.children];
  const [start, ...rest] = first.children;
  const words =
    start?.type === "text"
      ? [{ ...start, value: sign.value + start.value }, ...rest]
      : [sign, ...first.children];
  return [{ ...first, children: words }, ...others];
}

/** Those that write "1. Mai". */
const languages = "de de-AT cs da et fi hr is lv nb sk sl sr sr-Latn".split(" ");
let months: ReadonlySet<string> | undefined;

/** Short names without a point are words, too: "pro" is December in Czech. */
const readMonths = () =>
  (months ??= new Set(
    languages.flatMap((language) =>
      (["long", "short"] as const).flatMap((month) => {
        const date = new Intl.DateTimeFormat(language, { day: "numeric", month, timeZone: "UTC" });
        return Array.from({ length: 12 }, (_, at) => {
          const parts = date.formatToParts(Date.UTC(2026, at));
          return parts.find(({ type }) => type === "month")!.value.toLowerCase();
        }).filter((name) => month === "long" || name.endsWith("."));
      }),
    ),
  ));

const mayBecomeMonth = (text: string): boolean =>
  [...readMonths()].some((month) => month.startsWith(text.toLowerCase()));

function isDate(item: Item): boolean {
  // As in "2027. május 15."
  if (numberOfItem(item)! >= 1000) return true;
  const text = textOf(item);
  const afterNumber = /^\d{1,2}\.(?!\d)\s*(.*)/s.exec(text)?.[1];
  if (afterNumber === undefined) return startsWithMonth(text);
  // "28. 12." is one, and "1. 3. Juni" the first of several.
  return !startsWithMonth(afterNumber) && !/^\d{1,2}\.(?!\d)/.test(afterNumber);
}

function startsWithMonth(text: string): boolean {
  const [name = "", word = ""] = /^(\p{L}+)\.?/u.exec(text.toLowerCase()) ?? [];
  return readMonths().has(name) || readMonths().has(word);
}
