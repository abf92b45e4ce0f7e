// Markdown counts all items of a list on from the first one. Models begin lines with dates, too: of "15. Mai" and
// "3. Juni", the second would become "16. Juni".
import type { Extension } from "mdast-util-from-markdown";

interface ItemData {
  hProperties: { value: number };
  /** Each item up to this one has a 1, so that they are counted. */
  isCounted: boolean;
}

type Item = { data?: object };
const dataOf = (item?: Item) => item?.data as ItemData | undefined;

/** Returns the number of an item in an ordered list. */
export const numberOfItem = (item: Item): number | undefined => dataOf(item)?.hProperties.value;

/** Items keep the numbers that they are written with, also as HTML. */
export const writtenNumbers: Extension = {
  exit: {
    listItemValue(token) {
      const [list, item] = this.stack.slice(-2);
      if (list?.type !== "list" || !item) return;
      const number = Number(this.sliceSerialize(token));
      const before = dataOf(list.children.at(-2));
      const isCounted = number === 1 && before?.isCounted !== false;
      const value = isCounted ? list.children.length : number;
      Object.assign(item, { data: { hProperties: { value }, isCounted } satisfies ItemData });
    },
  },
};
