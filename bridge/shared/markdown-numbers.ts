// Markdown counts all items of a list on from the first one. Models begin lines with dates, too: of "15. Mai" and
// "3. Juni", the second would become "16. Juni".
import type { Extension } from "mdast-util-from-markdown";

interface ItemData {
  hProperties: { value: number };
}

type Item = { data?: object };
const dataOf = (item: Item) => item.data as ItemData | undefined;

/** Returns the number of an item in an ordered list. */
export const numberOfItem = (item: Item): number | undefined => dataOf(item)?.hProperties.value;

/** Items keep the numbers that they are written with, also as HTML. */
export const writtenNumbers: Extension = {
  exit: {
    listItemValue(token) {
      const value = Number(this.sliceSerialize(token));
      Object.assign(this.stack.at(-1)!, { data: { hProperties: { value } } satisfies ItemData });
    },
    listOrdered(token) {
      const list = this.stack.at(-1);
      const items = list?.type === "list" ? list.children : [];
      const startsWithDate = ({ children: [child] }: (typeof items)[number]) => {
        const text = child?.type === "paragraph" ? child.children[0] : undefined;
        return text?.type === "text" && startsWithMonth(text.value);
      };
      // Who writes a 1 before each item wants them counted, unless it is the first of May, of June and so on.
      const areOnes = items.length > 1 && items.every((item) => numberOfItem(item) === 1);
      if (areOnes && !items.every(startsWithDate))
        for (const [at, item] of items.entries()) dataOf(item)!.hProperties.value = at + 1;
      this.exit(token);
    },
  },
};

/** Those that write "1. Mai". */
const languages = ["de", "cs", "da", "et", "fi", "hr", "is", "lv", "nb", "sk", "sl"];
let months: Set<string> | undefined;

function startsWithMonth(text: string): boolean {
  months ??= new Set(
    languages.flatMap((language) =>
      (["long", "short"] as const).flatMap((month) => {
        const date = new Intl.DateTimeFormat(language, { day: "numeric", month, timeZone: "UTC" });
        return Array.from({ length: 12 }, (_, at) => {
          const parts = date.formatToParts(Date.UTC(2026, at));
          return parts
            .find(({ type }) => type === "month")!
            .value.toLowerCase()
            .replace(".", "");
        });
      }),
    ),
  );
  return months.has(/^\p{L}*/u.exec(text)![0].toLowerCase());
}
