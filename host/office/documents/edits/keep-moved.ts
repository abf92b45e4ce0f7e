import type { DocumentTree, Paragraph } from "#bridge/shared/office/document-tree.ts";
import { likeness, type Words, wordsOf } from "../codec/align-lines.ts";
import { runsOf } from "./change-paragraphs.ts";
import { textOf } from "./written-text.ts";

/** Less is another clause, which must not get the notes of one that was deleted. */
const leastLikeness = 2 / 3;
const maxPairs = 40_000;

const paragraphsOf = ({ sections }: DocumentTree): Paragraph[] =>
  sections
    .flatMap(({ children }) => children)
    .flatMap((block) => ("paragraph" in block ? block.paragraph : []));

const read = (paragraph: Paragraph) => textOf(runsOf(paragraph));

/** A clause is known by its words, whatever its number and amounts are now. */
const withWords = (paragraph: Paragraph): { paragraph: Paragraph; words: Words } => ({
  paragraph,
  words: wordsOf(read(paragraph).replaceAll(/\d+/g, " ")),
});

/**
 * A clause that was moved, and got another amount on the way, comes as a new one, or in the place of another. It still
 * is that clause: references find it, and its notes and the remarks of others come along.
 */
export function keepMoved(before: DocumentTree, after: DocumentTree): DocumentTree {
  const old = new Map(paragraphsOf(before).map((each) => [each.sourceId, each]));
  const isChanged = (each: Paragraph) => {
    const origin = each.sourceId && old.get(each.sourceId);
    return !each.hasObjects && read(each) !== (origin ? read(origin) : "");
  };
  const { changed = [], settled = [] } = Object.groupBy(paragraphsOf(after), (each) =>
    isChanged(each) ? "changed" : "settled",
  );
  const kept = new Set(settled.map(({ sourceId }) => sourceId));
  const free = [...old.values()].filter(
    (each) => each.sourceId && !kept.has(each.sourceId) && read(each),
  );
  if (changed.length * free.length > maxPairs) return after;

  const candidates = free.map(withWords);
  const pairs = changed
    .map(withWords)
    .flatMap(({ paragraph, words }) =>
      candidates.map((origin) => ({
        each: paragraph,
        origin: origin.paragraph,
        value: likeness(words, origin.words),
        isSame: paragraph.sourceId === origin.paragraph.sourceId,
      })),
    )
    .filter(({ value }) => value >= leastLikeness)
    .toSorted((a, b) => b.value - a.value || Number(b.isSame) - Number(a.isSame));
  const origins = new Map<Paragraph, string | undefined>();
  const taken = new Set<string | undefined>();
  for (const { each, origin } of pairs) {
    if (origins.has(each) || taken.has(origin.sourceId)) continue;
    origins.set(each, origin.sourceId);
    taken.add(origin.sourceId);
  }
  const identify = (paragraph: Paragraph): Paragraph => {
    const { sourceId } = paragraph;
    const origin = origins.get(paragraph);
    if (origin) return origin === sourceId ? paragraph : { ...paragraph, sourceId: origin };
    return sourceId && taken.has(sourceId)
      ? { ...paragraph, sourceId: undefined, follows: sourceId }
      : paragraph;
  };
  const sections = after.sections.map((section) => ({
    ...section,
    children: section.children.map((block) => {
      if (!("paragraph" in block)) return block;
      const paragraph = identify(block.paragraph);
      return paragraph === block.paragraph ? block : { paragraph };
    }),
  }));
  return { ...after, sections };
}
