/*
 * Carries the ids and looks of old clauses and tables over to a changed tree in which they stand
 * elsewhere. `keepMoved` splits the new paragraphs into changed and settled ones, has
 * `pairClauses` match the changed ones with old ones whose id no settled paragraph holds, and then
 * walks the blocks in document order to hand out ids. `keepMovedTables` works by itself and puts
 * the old block back in place of a rewritten copy. Both reuse the blocks that they have no reason
 * to replace.
 */
import type {
  DocumentBlock,
  DocumentTree,
  Paragraph,
} from "#bridge/shared/office/document-tree.ts";
import { officeTextLines } from "#bridge/shared/office/text.ts";
import { pairClauses } from "../codec/pair-clauses.ts";
import { withoutUndefined } from "../codec/values.ts";
import { emphasise, runsOf, saysNothingNew } from "./emphasis.ts";
import { looseMatcher } from "./find-text.ts";
import { textOf } from "./written-text.ts";

const paragraphsOf = ({ sections }: DocumentTree): Paragraph[] =>
  sections
    .flatMap(({ children }) => children)
    .flatMap((block) => ("paragraph" in block ? block.paragraph : []));

const read = (paragraph: Paragraph) => textOf(runsOf(paragraph));

/**
 * Missing parts join as empty: a plain paragraph gives ",,", and one at level 0 of a list "a"
 * gives ",a,0", so level 0 is not taken for no numbering.
 */
const kindOf = ({ heading, numbering }: Paragraph) =>
  [heading, numbering?.reference, numbering?.level].join();

/** Its new place has given it other looks. */
function withWordsOf(paragraph: Paragraph, former: Paragraph): Paragraph {
  // Only the runs of the new paragraph come through, and those of a heading without bold, italic
  // and strike. The rest is that of `former`, its `sourceId` included.
  const old = runsOf(former);
  const runs = runsOf(paragraph).map(({ text, bold, italic, strike }) =>
    paragraph.heading ? { text } : withoutUndefined({ text, bold, italic, strike }),
  );
  return saysNothingNew(old, runs)
    ? former
    : { ...former, text: undefined, children: emphasise(old, runs) };
}

/**
 * A clause that a model has moved may come in the place of another. It still is itself: references find it, and its
 * looks, notes and the remarks of others come along.
 */
export function keepMoved(before: DocumentTree, after: DocumentTree): DocumentTree {
  const old = new Map(paragraphsOf(before).map((each) => [each.sourceId, each]));
  // Paragraphs with objects are settled whatever they say, so they keep their own id. Without an
  // origin the text is compared with "", which settles a new empty paragraph too.
  const isChanged = (each: Paragraph) => {
    const origin = each.sourceId && old.get(each.sourceId);
    return !each.hasObjects && read(each) !== (origin ? read(origin) : "");
  };
  const { changed = [], settled = [] } = Object.groupBy(paragraphsOf(after), (each) =>
    isChanged(each) ? "changed" : "settled",
  );
  const kept = new Set(settled.map(({ sourceId }) => sourceId));
  // An old clause whose id a settled paragraph still has is not on offer, or two paragraphs would
  // end up with one id.
  const free = [...old.values()].filter(
    (each) => each.sourceId && !kept.has(each.sourceId) && read(each),
  );
  const ids = free.map(({ sourceId }) => sourceId);
  const own = changed.map(({ sourceId }) => ids.indexOf(sourceId));
  const places = pairClauses(changed.map(read), free.map(read), {
    own,
    kept: settled.map(read),
  });
  // Without a pair, index -1 reads `undefined`: with ids [a, b] and places [1, undefined], the
  // first paragraph gets b and the second gets none.
  const origins = new Map(changed.map((each, index) => [each, ids[places[index] ?? -1]]));
  const taken = new Set(origins.values());
  // A paragraph paired with another old clause takes its looks if both are of one kind, else just
  // its id. One without a pair gives up its own id if a moved clause has claimed it, and names it
  // in `follows` instead.
  const identify = (paragraph: Paragraph): Paragraph => {
    const { sourceId } = paragraph;
    const origin = origins.get(paragraph);
    const former = origin && origin !== sourceId && old.get(origin);
    if (former && kindOf(former) === kindOf(paragraph)) return withWordsOf(paragraph, former);
    if (former) return { ...paragraph, sourceId: origin };
    if (origin) return paragraph;
    return sourceId && taken.has(sourceId)
      ? { ...paragraph, sourceId: undefined, follows: sourceId }
      : paragraph;
  };
  // Below another old clause than before, "See 5.1" is hardly the old sentence, though that said the same.
  const isFilled = (each: Paragraph) => read(each).trim() !== "";
  const filled = [...old.values()].filter(isFilled).map(({ sourceId }) => sourceId);
  // For old clauses a, b, c this holds a: none, b: a, c: b. If they now come as a, c, b, then c
  // stands below a and b below c, so both count as moved.
  const above = new Map(filled.map((id, at) => [id, filled[at - 1]]));
  let last: string | undefined;
  const settle = (paragraph: Paragraph): Paragraph => {
    const identified = identify(paragraph);
    const { sourceId } = identified;
    const isInPlace = above.get(sourceId) === last;
    // This has to come after the comparison above. New and empty paragraphs do not become `last`,
    // so a clause below an insertion is still in place.
    if (isFilled(identified) && sourceId) last = sourceId;
    return isInPlace || !sourceId || old.get(sourceId) === paragraph
      ? identified
      : { ...identified, hasWrittenNumbers: true };
  };
  const sections = after.sections.map((section) => ({
    ...section,
    children: section.children.map((block) => {
      if (!("paragraph" in block)) return block;
      const paragraph = settle(block.paragraph);
      return paragraph === block.paragraph ? block : { paragraph };
    }),
  }));
  return { ...after, sections };
}

const linesOf = (block: DocumentBlock) => officeTextLines([block]).join("\n").trim();

/** A table is moved by deleting its rows, and writing it anew in another place. */
export function keepMovedTables(before: DocumentTree, after: DocumentTree): DocumentTree {
  const isEmptied = (block: DocumentBlock) => "table" in block && block.table.rows.length === 0;
  const emptied = new Set(
    after.sections
      .flatMap(({ children }) => children.filter(isEmptied))
      .map((block) => "table" in block && block.table.sourceId),
  );
  if (emptied.size === 0) return after;
  const gone = before.sections
    .flatMap(({ children }) => children)
    .filter((block) => "table" in block && emptied.has(block.table.sourceId));
  const sections = after.sections.map((section) => ({
    ...section,
    children: section.children.flatMap((block) => {
      if (isEmptied(block)) return [];
      if (!("table" in block) || block.table.sourceId) return block;
      // The first match has to cover the old table in full, so a new table with just a part of its
      // text does not bring it back.
      const match = looseMatcher(linesOf(block));
      const at = gone.findIndex((each) => match(linesOf(each))[0]?.text === linesOf(each));
      // Splicing takes the old block out of `gone`, so two equal copies cannot both become it.
      // `flatMap` unpacks the array of one.
      return at < 0 ? block : gone.splice(at, 1);
    }),
  }));
  return { ...after, sections };
}
