// To which list of a document a new item belongs, and how deep it stands there.
import type { Paragraph } from "#bridge/shared/office/document-tree.ts";
import type { ChangedParagraph } from "./replace-text.ts";

/** All paragraphs of a file, of which a new one may take its looks. */
export type Models = () => Paragraph[];

/** A list of the file's own may have any name, so none of it is that of a new list. */
export const newList = (numbering: Numbering) =>
  numbering.isOrdered ? numbering : { ...numbering, reference: "" };

export function nearestFirst(paragraphs: Paragraph[], near: Paragraph): Paragraph[] {
  const at = Math.max(0, paragraphs.indexOf(near));
  return [...paragraphs.slice(0, at).toReversed(), ...paragraphs.slice(at)];
}

type Numbering = NonNullable<Paragraph["numbering"]>;
interface Item {
  /** As the model has written it. */
  written: Numbering;
  numbering: Numbering;
}

/** The items of a new text. Each stands as deep beside the one before it as the model has written them. */
export class WrittenItems {
  /** No list goes on below a heading. */
  isBelowHeading = false;
  #last: Item | undefined;
  /** By the lists of the new text. */
  readonly #lists = new Map<string, Item>();

  readonly #paragraphs: readonly Paragraph[];
  readonly #changes: readonly ChangedParagraph[];
  /** The model has quoted all items as deep as they stand, and so has written the new ones. */
  readonly #isExact: boolean;

  constructor(paragraphs: readonly Paragraph[], changes: readonly ChangedParagraph[]) {
    this.#paragraphs = paragraphs;
    this.#changes = changes;
    this.#readAhead(changes);
    const quoted = changes.find(({ quotedDepths }) => quotedDepths);
    const first = quoted && this.#quotedItem(quoted);
    this.#isExact = first !== undefined;
    if (first) this.#note(first);
  }

  #quotedItem({ quotedFrom, quotedDepths = [], numbering }: ChangedParagraph): Item | undefined {
    const items = this.#paragraphs
      .slice(quotedFrom)
      .filter((each) => each.text ?? each.children?.length)
      .slice(0, quotedDepths.length)
      .map((each) => each.numbering);
    const [first] = items;
    const [depth] = quotedDepths;
    if (!first || !numbering || depth === undefined) return undefined;
    const offset = (first.level ?? 0) - depth;
    const isSame = items.every((item, at) => {
      const quoted = quotedDepths[at];
      return item
        ? quoted !== undefined && (item.level ?? 0) === quoted + offset
        : quoted === undefined;
    });
    return isSame ? { written: { ...numbering, level: depth }, numbering: first } : undefined;
  }

  /** New items may stand before the quoted one, also as the first ones below a heading. */
  #readAhead(changes: readonly ChangedParagraph[]): void {
    for (const { from, isNew, heading, numbering: written } of changes) {
      const old = isNew ? undefined : this.#paragraphs[from];
      if (heading ?? old?.heading) return;
      if (written && old?.numbering) {
        this.#note({ written, numbering: old.numbering });
        return;
      }
    }
  }

  #note(item: Item): void {
    this.#last = item;
    // The latest one comes last.
    this.#lists.delete(item.written.reference);
    this.#lists.set(item.written.reference, item);
  }

  add(change: ChangedParagraph, paragraph: Paragraph): Paragraph {
    const { numbering, heading } = paragraph;
    if (heading) {
      this.isBelowHeading = true;
      this.#last = undefined;
      this.#lists.clear();
      this.#readAhead(this.#changes.slice(this.#changes.indexOf(change) + 1));
    } else if (change.numbering && numbering) {
      this.isBelowHeading = false;
      this.#note({ written: change.numbering, numbering });
    }
    return paragraph;
  }

  /** An old item as deep as it is written now: its words may stand in another point of a clause that is written anew. */
  withDepth(
    { numbering: written, isOtherList }: ChangedParagraph,
    paragraph: Paragraph,
  ): Paragraph {
    const { numbering } = paragraph;
    const isKnown =
      this.#isExact ||
      this.#changes.some(
        ({ from, quotedDepth }) => quotedDepth === (this.#paragraphs[from]?.numbering?.level ?? 0),
      );
    const isInList = numbering && numbering.reference === this.#last?.numbering.reference;
    if (!written || !isKnown || !isInList || isOtherList) return paragraph;
    const { level = 0 } = this.placeOf(written);
    return level === (numbering.level ?? 0)
      ? paragraph
      : { ...paragraph, numbering: { ...numbering, level } };
  }

  /** Without a level for the first item, and without a list for one that begins another. */
  placeOf(written: Numbering): { level?: number; list?: Numbering } {
    if (!this.#last) return {};
    const depth = ({ level = 0 }: Numbering) => level;
    const level = depth(this.#last.numbering) + depth(written) - depth(this.#last.written);
    const outer = [...this.#lists.values()].findLast(
      (item) =>
        item.numbering.isOrdered === written.isOrdered &&
        (written.start !== 1 || depth(written) > depth(item.written)),
    );
    const list = (this.#lists.get(written.reference) ?? outer)?.numbering;
    return { level: Math.max(0, level), list };
  }
}

/** Number 4 goes on from number 3. Between the clauses of a contract stand headings, and others such as "(c)". */
function clauseBefore(near: Paragraph, written: Numbering, models: Models): Paragraph | undefined {
  const { start = 1, level } = written;
  if (start === 1) return undefined;
  const all = models();
  const clauses = all
    .slice(0, Math.max(0, all.indexOf(near)))
    .filter(
      ({ heading, number }) =>
        !heading && number?.count === start - 1 && !/\p{L}/u.test(number.shown ?? ""),
    );
  const isAsDeep = (clause: Paragraph) => clause.numbering?.level === level;
  return clauses.findLast(isAsDeep) ?? clauses.at(-1);
}

/** How deep the first new item stands below a paragraph that was quoted without its sign. */
function levelBelow(near: Numbering, { isOrdered, start, level = 0 }: Numbering): number {
  const outer = near.level ?? 0;
  if (level === 0) return outer;
  const isInner = isOrdered !== near.isOrdered || (isOrdered && start === 1);
  return isInner ? Math.max(level, outer + 1) : level;
}

/** Where headings have the numbers of clauses, the points below each of them begin with 1. */
const findPoints = (paragraphs: Paragraph[]): Numbering | undefined =>
  paragraphs.find(
    ({ numbering }, at) =>
      numbering?.isOrdered &&
      numbering.level &&
      paragraphs[at - 1]?.heading &&
      paragraphs[at - 1]?.number,
  )?.numbering;

/** The list of a new item: that of the items around it, else of the clauses before it, else its own. */
export function listOf(
  near: Paragraph,
  written: Numbering,
  models: Models,
  items: WrittenItems,
): Numbering {
  const { level, list } = items.placeOf(written);
  if (list) return { ...list, level };
  if (items.isBelowHeading && written.isOrdered && written.start === 1)
    return findPoints(models()) ?? { ...written, level: 0 };
  if (level === undefined && near.numbering && near.numbering.isOrdered === written.isOrdered)
    return { ...near.numbering, level: levelBelow(near.numbering, written) };
  const before = clauseBefore(near, written, models)?.numbering;
  if (before) return before;
  const own = level ?? (near.numbering ? levelBelow(near.numbering, written) : 0);
  if (written.isOrdered) return { ...written, level: own };
  const bullet = nearestFirst(models(), near).find(
    ({ numbering }) => numbering && !numbering.isOrdered,
  );
  return { ...newList(written), ...bullet?.numbering, level: own };
}
