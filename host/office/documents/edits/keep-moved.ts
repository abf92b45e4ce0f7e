import type { DocumentTree, Paragraph } from "#bridge/shared/office/document-tree.ts";
import { likenessOfWords } from "../codec/align-lines.ts";
import { runsOf } from "./change-paragraphs.ts";
import { textOf } from "./written-text.ts";

/** Less is another clause, which must not get the notes of one that was deleted. */
const leastLikeness = 2 / 3;
const maxPairs = 40_000;

const paragraphsOf = ({ sections }: DocumentTree): Paragraph[] =>
  sections
    .flatMap(({ children }) => children)
    .flatMap((block) => ("paragraph" in block ? block.paragraph : []));

const wordsOf = (paragraph: Paragraph) => textOf(runsOf(paragraph));

/**
 * A clause that was moved, and got another amount on the way, comes as a new one. It still is that clause: references
 * find it, and its notes and the remarks of others come along.
 */
export function keepMoved(before: DocumentTree, after: DocumentTree): DocumentTree {
  const paragraphs = paragraphsOf(after);
  const kept = new Set(paragraphs.map(({ sourceId }) => sourceId));
  const gone = paragraphsOf(before).filter((each) => !kept.has(each.sourceId) && wordsOf(each));
  const added = paragraphs.filter((each) => !each.sourceId && wordsOf(each));
  if (gone.length * added.length > maxPairs) return after;

  const pairs = added
    .flatMap((each) =>
      gone.map((old) => ({ each, old, likeness: likenessOfWords(wordsOf(each), wordsOf(old)) })),
    )
    .filter(({ likeness }) => likeness >= leastLikeness)
    .toSorted((a, b) => b.likeness - a.likeness);
  const origins = new Map<Paragraph, Paragraph>();
  const taken = new Set<Paragraph>();
  for (const { each, old } of pairs) {
    if (origins.has(each) || taken.has(old)) continue;
    origins.set(each, old);
    taken.add(old);
  }
  if (origins.size === 0) return after;
  const identify = (paragraph: Paragraph): Paragraph => {
    const old = origins.get(paragraph);
    return old ? { ...paragraph, sourceId: old.sourceId } : paragraph;
  };
  const sections = after.sections.map((section) => ({
    ...section,
    children: section.children.map((block) =>
      "paragraph" in block ? { paragraph: identify(block.paragraph) } : block,
    ),
  }));
  return { ...after, sections };
}
