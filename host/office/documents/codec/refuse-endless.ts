import { prefixedAttribute, toNumber, type XmlElement } from "./xml-reader.ts";

/** Some two thousand pages. A small file can hold millions, and each takes time and memory to show. */
const limits = {
  p: [50_000, "paragraphs"],
  r: [200_000, "pieces of text"],
  tc: [10_000, "table cells"],
  columns: [100_000, "columns below its table cells"],
} as const;

/** A browser takes minutes to lay out a longer one. No paragraph or cell that people write is. */
const maxTextLength = 100_000;

/** Throws for a document or a slide that would take the window down with it. */
export function refuseEndless(body: XmlElement): void {
  const counts = { p: 0, r: 0, tc: 0, columns: 0 };
  const add = (what: keyof typeof limits, number: number) => {
    const [limit, noun] = limits[what];
    counts[what] += number;
    if (counts[what] > limit) throw refusal(`more than ${limit.toLocaleString("en")} ${noun}`);
  };
  /** Returns the number of characters that belong to the paragraph around the element. */
  const count = (element: XmlElement): number => {
    const { name, children, text } = element;
    if (name === "p" || name === "r" || name === "tc") add(name, 1);
    if (name === "gridSpan" || name === "gridBefore")
      add("columns", Math.max(0, toNumber(prefixedAttribute(element, "val")) ?? 0));
    let length = name === "t" ? text.length : 0;
    for (const inner of children) length += count(inner);
    if (name !== "p") return length;
    assertReadable(length);
    return 0;
  };
  count(body);
}

export function assertReadable(textLength: number): void {
  if (textLength > maxTextLength)
    throw refusal(
      `a text of more than ${maxTextLength.toLocaleString("en")} characters in one place`,
    );
}

const refusal = (what: string) => new Error(`It has ${what}. Please open it in another program.`);
