// To which list of a document a new item belongs, and how deep it stands there.
import type { Paragraph } from "#bridge/shared/office/document-tree.ts";
import { isBold, runsOf } from "./emphasis.ts";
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

/** An old item stands as much deeper as it is written deeper than in the quote. */
export function withDepth(
  { deeper = 0, isOtherList }: ChangedParagraph,
  paragraph: Paragraph,
): Paragraph {
  const { numbering } = paragraph;
  if (!numbering || !deeper || isOtherList) return paragraph;
  const level = Math.max(0, (numbering.level ?? 0) + deeper);
  return { ...paragraph, numbering: { ...numbering, level } };
}

/** Whether the clauses below a heading go on with the numbers of those above it. */
function isCountedThrough(paragraphs: readonly Paragraph[], list: Numbering): boolean {
  let isFirst = false;
  return paragraphs.some(({ heading, numbering, number }) => {
    if (heading) isFirst = true;
    if (heading || numbering?.reference !== list.reference || numbering.level !== list.level)
      return false;
    const isLater = isFirst && number !== undefined && number.count > 1;
    isFirst = false;
    return isLater;
  });
}

/** The items of a new text. Each new one stands as deep beside the one before it as the model has written them. */
export class WrittenItems {
  /** No list goes on below a heading. */
  isBelowHeading = false;
  /** The new clauses so far, with the numbers that the model has written. */
  readonly clauses: Paragraph[] = [];
  #last: Item | undefined;
  /** By the lists of the new text. */
  readonly #lists = new Map<string, Item>();

  readonly #paragraphs: readonly Paragraph[];
  readonly #changes: readonly ChangedParagraph[];

  constructor(paragraphs: readonly Paragraph[], changes: readonly ChangedParagraph[]) {
    this.#paragraphs = paragraphs;
    this.#changes = changes;
    this.#readAhead(changes);
  }

  /** New items may stand before the quoted one, also as the first ones below a heading. */
  #readAhead(changes: readonly ChangedParagraph[]): void {
    let begun: ChangedParagraph[] = [];
    let above: ChangedParagraph | undefined;
    let isInOtherChapter = false;
    for (const change of changes) {
      const old = change.isNew ? undefined : this.#paragraphs[change.from];
      if (change.heading ?? old?.heading) {
        isInOtherChapter = true;
        continue;
      }
      const { numbering } = old ? withDepth(change, old) : {};
      const { numbering: written = numbering } = change;
      if (old && numbering && written) {
        const count = old.number?.count;
        // Those that take the number of an old item belong to its list, though it may not have been quoted.
        const next = begun.find(
          (item) =>
            item.numbering?.isOrdered === written.isOrdered &&
            (item.numbering?.level ?? 0) === (written.level ?? 0) &&
            item.numbering?.start === count,
        );
        const isCountedAnew = change.numbering && written.start !== count;
        // A title may have text below it, but a list above a title is none of its kind.
        const isOneList = isBold(runsOf(old))
          ? isBold(next?.runs ?? [])
          : next?.numbering?.reference === above?.numbering?.reference;
        const goesOn = isInOtherChapter ? isCountedThrough(this.#paragraphs, numbering) : isOneList;
        if (change.numbering && !isInOtherChapter) this.#note({ written, numbering });
        if (next?.numbering && (isCountedAnew || goesOn)) {
          this.#note({ written: next.numbering, numbering });
          return;
        }
        if (change.numbering || isInOtherChapter) return;
        begun = [];
      } else if (change.numbering) begun.push(change);
      above = change;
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
    } else if (numbering) {
      this.isBelowHeading = false;
      if (change.numbering) this.#note({ written: change.numbering, numbering });
      if (change.isNew && change.numbering?.isOrdered && paragraph.number) {
        const count = this.#countOf(change, change.numbering);
        const clause = { ...paragraph, number: { ...paragraph.number, count } };
        this.clauses.push(clause);
        return clause;
      }
    }
    return paragraph;
  }

  #countOf(change: ChangedParagraph, { reference, start = 1 }: Numbering): number {
    const list = this.#changes.filter(({ numbering }) => numbering?.reference === reference);
    return start + list.indexOf(change);
  }

  /** Without a level for the first item, and without a list for one that begins another. */
  placeOf(written: Numbering): { level?: number; list?: Numbering; inner?: Numbering } {
    if (!this.#last) return {};
    const depth = ({ level = 0 }: Numbering) => level;
    const level = depth(this.#last.numbering) + depth(written) - depth(this.#last.written);
    const alike = [...this.#lists.values()].filter(
      ({ numbering }) => numbering.isOrdered === written.isOrdered,
    );
    const outer = alike.findLast(
      (item) =>
        depth(written) > depth(item.written) ||
        (written.start !== 1 && depth(written) === depth(item.written)),
    );
    const inner = written.start === 1 ? undefined : alike.at(-1);
    return {
      level: Math.max(0, level),
      list: (this.#lists.get(written.reference) ?? outer)?.numbering,
      inner: inner?.numbering,
    };
  }
}

const depthOf = ({ numbering }: Paragraph) => numbering?.level ?? 0;

/** Number 4 goes on from number 3 of the same depth, or of the outermost one where a list begins deeper. */
function clauseBefore(
  near: Paragraph,
  written: Numbering,
  models: Models,
  items: WrittenItems,
): Paragraph | undefined {
  const { start = 1, level = 0 } = written;
  if (start === 1) return undefined;
  const all = models();
  const clauses = [...all.slice(0, all.indexOf(near) + 1), ...items.clauses].filter(
    ({ heading, number }) => !heading && number?.count === start - 1,
  );
  const depth = Math.max(level, Math.min(...clauses.map(depthOf)));
  return clauses.findLast((clause) => depthOf(clause) === depth);
}

/** How deep the first new item stands below a paragraph that was quoted without its sign. */
function levelBelow(near: Numbering, { isOrdered, start, level = 0 }: Numbering): number {
  const outer = near.level ?? 0;
  if (level === 0) return outer;
  const isInner = isOrdered !== near.isOrdered || (isOrdered && start === 1);
  return isInner ? Math.max(level, outer + 1) : level;
}

/** Where headings are counted in the same list, the points below each of them begin with 1. */
function findPoints(paragraphs: Paragraph[], level = 0): Numbering | undefined {
  const chapters = new Set(
    paragraphs.flatMap(({ heading, number }) => (heading && number ? number.listId : [])),
  );
  const points = paragraphs.flatMap(({ heading, numbering, number }) =>
    !heading && numbering?.isOrdered && numbering.level && number && chapters.has(number.listId)
      ? numbering
      : [],
  );
  return points.find((point) => point.level === level) ?? points[0];
}

/** The list of a new item: that of the items around it, else of the clauses before it, else its own. */
export function listOf(
  near: Paragraph,
  written: Numbering,
  models: Models,
  items: WrittenItems,
): Numbering {
  const { level, list, inner } = items.placeOf(written);
  const beside = items.isBelowHeading || near.heading ? undefined : near.numbering;
  if (list) return { ...list, level };
  if (items.isBelowHeading && written.isOrdered && written.start === 1)
    return findPoints(models(), written.level) ?? { ...written, level: 0 };
  if (level === undefined && beside && beside.isOrdered === written.isOrdered)
    return { ...beside, level: levelBelow(beside, written) };
  const before = clauseBefore(near, written, models, items)?.numbering;
  if (before && (before.level ?? 0) === (level ?? before.level ?? 0)) return before;
  // The items of a list may also have a list of their own.
  if (inner) return { ...inner, level };
  const own = level ?? (beside ? levelBelow(beside, written) : 0);
  if (written.isOrdered) return { ...written, level: own };
  const bullet = nearestFirst(models(), near).find(
    ({ numbering }) => numbering && !numbering.isOrdered,
  );
  return { ...newList(written), ...bullet?.numbering, level: own };
}
