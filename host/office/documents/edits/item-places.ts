// To which list of a document a new item belongs. Somebody reads the document from its start on, with the item in each of
// the lists around it, and it stays where its number and depth are nearest to what was written. Where none of them goes
// on with that number, it begins a list of its own.
import { randomUUID } from "node:crypto";
import { ClauseCounter, type ListPlace } from "#bridge/shared/office/clause-numbers.ts";
import type { DocumentTree, Paragraph } from "#bridge/shared/office/document-tree.ts";
import { isDate } from "../builders/markdown.ts";
import { formOfNumber } from "./change-paragraphs.ts";
import { isBold, runsOf } from "./emphasis.ts";
import { textOf } from "./written-text.ts";

type Numbering = NonNullable<Paragraph["numbering"]>;

/** An item of a new text. */
export interface WrittenItem {
  /** With its own number and depth, as they are written. */
  numbering: Numbering;
  /** Where the quoted line stands. The new text may leave out its depth, and so that of all items in it. */
  quoted?: Numbering;
  /** It has no sign of an item, but may begin with the number that the next one beside the quoted line has. */
  isTyped?: boolean;
  /** For a new one, which takes its place with it. */
  settle?(numbering?: Numbering): void;
}

/** In each direction. */
const mostPlaces = 5;

const levelOf = ({ level = 0 }: Numbering) => level;

const newLevel = { format: "decimal", text: "", hasPlainDigits: false, goesOn: false };

/** What stands between items: others, a text or a heading. */
function gapOf(paragraph: Paragraph): number {
  if (paragraph.heading) return 2;
  return Number(!paragraph.numbering && !paragraph.bullet && /\S/.test(textOf(runsOf(paragraph))));
}

/** The steps in the text of a clause are no titles. */
const looksLike = (a: Paragraph, b: Paragraph) => isBold(runsOf(a)) === isBold(runsOf(b));

/** The titles of a manual may have typed numbers, above steps that are counted. */
const isTypedAlike = (each: Paragraph, line: Paragraph, form: string) =>
  !each.numbering &&
  !each.number &&
  (each.heading ?? looksLike(each, line)) &&
  formOfNumber(textOf(runsOf(each))) === form;

/** The paragraphs of a document as somebody reads them from its start on. */
class Reading {
  readonly #before: readonly Paragraph[];
  readonly #paragraphs: readonly Paragraph[];
  readonly #items: ReadonlyMap<Paragraph, WrittenItem>;
  readonly #lists: NonNullable<DocumentTree["numbering"]>["lists"];
  readonly #newLists = new Map<string, number>();
  readonly #counter: ClauseCounter;
  /** The items that have no place yet. */
  readonly #open: Set<Paragraph>;
  #at = 0;

  constructor(
    before: readonly Paragraph[],
    paragraphs: readonly Paragraph[],
    items: ReadonlyMap<Paragraph, WrittenItem>,
    numbering: DocumentTree["numbering"],
  ) {
    this.#before = before;
    this.#paragraphs = paragraphs;
    this.#items = items;
    this.#lists = { ...numbering?.lists };
    this.#open = new Set(paragraphs.filter((each) => items.get(each)?.settle));
    this.#counter = new ClauseCounter(this.#lists);
  }

  settle(): string[] {
    const renumbered: string[] = [];
    if (this.#open.size === 0) return renumbered;
    for (const [at, paragraph] of this.#paragraphs.entries()) {
      this.#at = at;
      const item = this.#items.get(paragraph);
      item?.settle?.(
        item.isTyped ? this.#findTyped(paragraph, item) : this.#choose(paragraph, item),
      );
      this.#open.delete(paragraph);
      const { count = item?.numbering.start } = this.#counter.next(this.#placeOf(paragraph)) ?? {};
      if (item?.settle && !item.isTyped && count !== item.numbering.start)
        renumbered.push(`${count}. ${textOf(runsOf(paragraph))}`);
    }
    return renumbered;
  }

  #placeOf({ numbering, number }: Paragraph): ListPlace | undefined {
    if (!numbering) return number;
    const { reference, isOrdered, start = 1 } = numbering;
    const level = levelOf(numbering);
    const [, id] = /^list_(\d+)$/.exec(reference) ?? [];
    if (id) return { listId: Number(id), level };
    if (!isOrdered) return undefined;
    const listId = this.#newLists.get(reference) ?? -1 - this.#newLists.size;
    this.#newLists.set(reference, listId);
    this.#lists[listId] ??= {
      design: reference,
      levels: Array.from({ length: 9 }, () => ({ ...newLevel, start })),
      restarts: {},
    };
    return { listId, level };
  }

  /** Also as an outer clause, or as the first point below the quoted line. */
  #findTyped(line: Paragraph, { quoted }: WrittenItem): Numbering | undefined {
    const text = textOf(runsOf(line));
    // Neither "3 keys" nor "3. Mai" is a clause.
    if (!quoted || /^\d+\s/.test(text) || isDate(text)) return undefined;
    const form = formOfNumber(text);
    const above = this.#paragraphs.slice(0, this.#at);
    if (form && above.some((each) => isTypedAlike(each, line, form))) return undefined;
    const own = levelOf(quoted);
    return Array.from({ length: own + 2 }, (_, level) => ({ ...quoted, level })).find(
      (numbering) => {
        const place = this.#placeOf({ numbering });
        const { shown, count } = (place && this.#counter.peek(place)) ?? {};
        // Below an item, "1." may begin anything.
        if (numbering.level > own && text.startsWith("1. ")) return false;
        return [shown, `${shown}.`, `${count}.`].some((sign) => text.startsWith(`${sign} `));
      },
    );
  }

  /** The list with the nearest reading, and among equal ones the nearest list. */
  #choose(item: Paragraph, { numbering: written, quoted }: WrittenItem): Numbering {
    const { isOrdered, start = 1 } = written;
    const above = this.#paragraphs.slice(0, this.#at).toReversed();
    const below = this.#paragraphs.slice(this.#at + 1);
    const last = above.find((each) => /\S/.test(textOf(runsOf(each))));
    const lastPlace = last?.numbering ?? last?.number;
    const lastLevel = lastPlace ? (lastPlace.level ?? 0) : Infinity;
    const shift = this.#shiftIn(above) ?? this.#shiftIn(below);
    const level = Math.min(lastLevel + 1, Math.max(0, levelOf(written) + (shift ?? 0)));
    const isBelowItem = last?.numbering?.isOrdered && lastLevel === level;
    // In Markdown, a list below a heading has no depth, nor has one below a title whose number is typed.
    const isTitle = (each: Paragraph) =>
      each.heading ?? (each.numbering && this.#items.get(each)?.isTyped);
    const heading = levelOf(written) === 0 && above.find(isTitle);
    const chapter = heading ? this.#placeOf(heading) : undefined;

    const isOutdented = quoted && shift === undefined && levelOf(written) < levelOf(quoted);
    const beside = isOutdented ? [quoted] : [];
    const used = [above, below].flatMap((side) => this.#placesIn(side));
    const deeper = level > 0 ? used.map((numbering) => ({ ...numbering, level })) : [];
    const readings = [...beside, ...used, ...deeper].flatMap((numbering) => {
      const place = this.#placeOf({ numbering });
      const count = place && this.#counter.peek(place)?.count;
      if (Boolean(isOrdered) !== (count !== undefined)) return [];
      const depths = [level, Math.min(lastLevel + 1, levelOf(written)), ...beside.map(levelOf)];
      if (chapter && chapter.listId === place?.listId) depths.push(chapter.level + 1);
      const distance = Math.min(...depths.map((each) => Math.abs(levelOf(numbering) - each)));
      // A 1 may begin a list anywhere, and so says nothing of its depth.
      if (distance > 0 && start === 1) return [];
      if (!place || !isOrdered) return { numbering, distance };

      const isRight = count === start;
      const [before, after] = [above, below].map((side) => this.#besides(side, place));
      const isFirst = !before?.isPeer;
      // Not all models count: below an item, "1." is the next one.
      if (!isRight && (isFirst || (start === 1 && !isBelowItem))) return [];
      const peer = isFirst ? after : before;
      const isInOther = !peer?.isPeer && before && before.listId !== place.listId;
      if (isInOther || (isFirst && peer?.isPeer && !this.#begins(item, peer, below))) return [];
      const isOther = peer?.isPeer && !looksLike(peer.paragraph, item);
      return { numbering, distance: distance + (isRight ? 0 : 0.75) + (isOther ? 0.5 : 0) };
    });
    const [nearest] = readings.toSorted((a, b) => a.distance - b.distance);
    return nearest?.numbering ?? { ...written, reference: isOrdered ? randomUUID() : "", level };
  }

  /** The nearest places of items. */
  #placesIn(paragraphs: readonly Paragraph[]): Numbering[] {
    const places = new Map<string, Numbering>();
    for (const each of paragraphs) {
      const { heading, numbering } = each;
      const key = numbering && `${numbering.reference} ${levelOf(numbering)}`;
      if (key && !heading && !places.has(key) && !this.#open.has(each)) places.set(key, numbering);
      if (places.size === mostPlaces) break;
    }
    return [...places.values()];
  }

  /** How much deeper than they are written the items of a new text stand, where the nearest others in it tell. */
  #shiftIn(paragraphs: Paragraph[]): number | undefined {
    for (const each of paragraphs) {
      const item = this.#items.get(each);
      if (each.heading || (each.numbering && !item)) return undefined;
      if (each.numbering && item && !this.#open.has(each))
        return levelOf(each.numbering) - levelOf(item.numbering);
    }
    return undefined;
  }

  /** The nearest item of the same list and depth, or the one below which all of these stand. */
  #besides(paragraphs: readonly Paragraph[], { listId, level }: ListPlace) {
    for (const paragraph of paragraphs) {
      const place = this.#open.has(paragraph) ? undefined : this.#placeOf(paragraph);
      const isPeer = !paragraph.heading && place?.listId === listId && place.level === level;
      if (isPeer || (place && place.level < level)) return { ...place, paragraph, isPeer };
    }
    return undefined;
  }

  /**
   * Whether a first item is counted with those below: only if the text says so, or as much stands between others there.
   * Steps above the first chapter are none of its own.
   */
  #begins(
    item: Paragraph,
    { paragraph: next, ...place }: ListPlace & { paragraph: Paragraph },
    below: readonly Paragraph[],
  ): boolean {
    const [last = 1, number] = [below[below.indexOf(next) - 1], next].map(
      (each = item) => this.#items.get(each)?.numbering.start,
    );
    // In "1, 2, 1", the last one begins another list.
    if (number && Math.max(last, number) > 1) return number > 1;
    if (!looksLike(next, item)) return false;
    let [widest, gap] = [0, Infinity];
    for (const each of this.#before) {
      const beside = this.#besides([each], place);
      if (beside?.isPeer && gap < Infinity) widest = Math.max(widest, gap);
      if (beside) gap = beside.isPeer ? 0 : Infinity;
      else if (gap < 2) gap = Math.max(gap, gapOf(each));
    }
    const between = below.slice(0, below.indexOf(next)).map(gapOf);
    return Math.max(0, ...between) <= widest;
  }
}

/**
 * Gives each new item of a text its place in a list. `before` is the document without that text. Returns the items that
 * have got another number than was written for them.
 */
export const settleItems = (
  before: readonly Paragraph[],
  paragraphs: readonly Paragraph[],
  items: ReadonlyMap<Paragraph, WrittenItem>,
  numbering?: DocumentTree["numbering"],
): string[] => new Reading(before, paragraphs, items, numbering).settle();
