// Whoever writes a text without the signs of its notes, as a model does, doesn't say where they belong.
import type {
  DocumentBlock,
  DocumentTree,
  Paragraph,
  Run,
} from "#bridge/shared/office/document-tree.ts";
import { noteSigns, withoutNoteSigns } from "#bridge/shared/office/note-signs.ts";
import { findDeletions, findOwners } from "../text-owners.ts";
import { isSameData } from "../values.ts";
import type { ParsedDocument } from "./read-document.ts";
import { runsOf } from "./write-runs.ts";

type Change = (paragraph: Paragraph) => Paragraph;

/**
 * Goes down into nested blocks and table cells, so that paragraphs are met in reading order. The
 * given blocks are not altered: those with paragraphs are built anew.
 */
const changeParagraphs = (blocks: DocumentBlock[] | undefined, change: Change): DocumentBlock[] =>
  (blocks ?? []).map((block) => {
    if ("paragraph" in block) return { paragraph: change(block.paragraph) };
    if ("other" in block) {
      const { other } = block;
      return other?.blocks
        ? { other: { ...other, blocks: changeParagraphs(other.blocks, change) } }
        : block;
    }
    const rows = block.table.rows.map((row) => ({
      ...row,
      cells: row.cells.map((cell) => ({
        ...cell,
        children: changeParagraphs(cell.children, change),
      })),
    }));
    return { table: { ...block.table, rows } };
  });

type Texts = Pick<DocumentTree, "sections" | "margins">;

const changeTexts = <Tree extends Texts>(tree: Tree, change: Change): Tree => ({
  ...tree,
  sections: tree.sections.map((section) => ({
    ...section,
    children: changeParagraphs(section.children, change),
  })),
  margins: tree.margins?.map((margin) => ({
    ...margin,
    children: changeParagraphs(margin.children, change),
  })),
});

const textOf = (paragraph: Paragraph) =>
  runsOf(paragraph)
    .map(({ text }) => text)
    .join("");

/**
 * With `test`, a global pattern would go on from its last match; `search` starts at the beginning
 * each time.
 */
const hasSigns = (paragraph: Paragraph) => textOf(paragraph).search(noteSigns) >= 0;

const removeSigns: Change = (paragraph) =>
  hasSigns(paragraph)
    ? {
        ...paragraph,
        children: runsOf(paragraph).flatMap((run) => {
          const text = withoutNoteSigns(run.text);
          // A run that held nothing but signs is dropped, while one that was already empty stays.
          return text || text === run.text ? { ...run, text } : [];
        }),
      }
    : paragraph;

export const withoutSigns = (tree: DocumentTree): DocumentTree => changeTexts(tree, removeSigns);

/**
 * A full stop needs a blank behind it, so the one in 3.5 ends nothing. The sign 。 and a line break
 * end a sentence by themselves.
 */
const endOfSentence = /[.!?]["”»’)]*\s+|[。\n]/g;

/**
 * Where the sign that stood behind `before` belongs in the new text. It stays at its sentence when another one is
 * written behind that. Returns the sentence if that is gone.
 */
function findPlace(before: string, behind: string, newText: string): number | string {
  // For "We pay. You deliver." `end` is 19, behind the last letter, and `begin` is 8, behind the
  // first stop and its blank. The sentence is gone if one deletion covers 8 to 19, whatever
  // becomes of the final stop.
  const end = before.replace(/[^\p{L}\p{N}]*$/u, "").length;
  const former = [...before.slice(0, end).matchAll(endOfSentence)].at(-1);
  const begin = former ? former.index + former[0].length : 0;
  const isGone = findDeletions(before + behind, newText).some(
    ({ from, to, length }) => from <= begin && Math.min(to, begin) + length >= end,
  );
  // Where `before` has no letter or digit, as at the start of a paragraph, there is no sentence to
  // look for elsewhere.
  if (isGone && end > begin) return before.slice(begin);

  const text = newText.slice(0, findOwners([before, behind], newText).lastIndexOf(0) + 1);
  const word = before.slice(before.trimEnd().search(/(?<!\S)\S*$/));
  const found = text.startsWith(before) ? before.length - word.length : text.lastIndexOf(word);
  // A word that has grown keeps its sign at its end: with "10" before and "Pay 100 now" in `text`,
  // `found` is 4, `added` is 6 and the next blank is 1 further, so the sign goes to 7. Without the
  // word or a blank behind it, the end of `text` is taken.
  const added = found + word.length;
  const blank = /\s$/.test(word) ? 0 : text.slice(added).search(/\s/);
  return found < 0 || blank < 0 ? text.length : added + blank;
}

function insertSigns(paragraph: Paragraph, signs: { sign: string; at: number }[]): Paragraph {
  const runs = runsOf(paragraph);
  let start = 0;
  const children = (runs.length > 0 ? runs : [{ text: "" }]).map((run, index): Run => {
    const end = start + run.text.length;
    // A place between two runs belongs to the earlier one, so no sign is written twice: with runs
    // of 5 and 4 characters, 5 falls into the first. Only the first run also takes its own start,
    // or a sign at 0 would be lost.
    const own = signs
      .filter(({ at }) => at <= end && (at > start || index === 0))
      .toSorted((a, b) => a.at - b.at);
    let text = "";
    let from = start;
    for (const { sign, at } of own) {
      text += run.text.slice(from - start, at - start) + sign;
      from = at;
    }
    text += run.text.slice(from - start);
    start = end;
    return { ...run, text };
  });
  return paragraph.text === undefined
    ? { ...paragraph, children }
    : { ...paragraph, text: children.map(({ text }) => text).join("") };
}

/** Gives a tree that was read without signs those that its file has. */
export function placeSigns<Tree extends Texts>(tree: Tree, document: ParsedDocument): Tree {
  // Several new paragraphs may name the same source. The first one gets the signs, since a note
  // must not be referred to twice.
  const placed = new Set<Paragraph>();
  const homeless = new Map<string, string>();
  const formerOf = ({ sourceId }: Paragraph) =>
    document.modelOf<Paragraph>({ like: sourceId })?.node;
  const signed = changeTexts(tree, (paragraph) => {
    const old = formerOf(paragraph);
    if (!old || placed.has(old) || !hasSigns(old)) return paragraph;
    placed.add(old);
    // Nothing but the signs differs, so the old paragraph comes back with them exactly where they
    // were.
    if (isSameData(paragraph, removeSigns(old))) return old;
    const [before, newText] = [old, paragraph].map(textOf) as [string, string];
    const signs = [...before.matchAll(noteSigns)].flatMap(({ 0: sign, index }) => {
      const parts = [before.slice(0, index), before.slice(index)].map(withoutNoteSigns);
      const at = findPlace(parts[0]!, parts[1]!, newText);
      if (typeof at === "number") return { sign, at };
      homeless.set(sign, at);
      return [];
    });
    return insertSigns(paragraph, signs);
  });
  if (homeless.size === 0) return signed;

  // A sentence that now stands in another paragraph has taken its note along.
  return changeTexts(signed, (paragraph) => {
    const [old, text] = [formerOf(paragraph), textOf(paragraph)];
    const signs = [...homeless].flatMap(([sign, sentence]) => {
      const at = text.indexOf(sentence);
      // If the paragraph already had this sentence in the file, it is a repetition and not the one
      // that moved.
      if (at < 0 || (old && withoutNoteSigns(textOf(old)).includes(sentence))) return [];
      // The first paragraph with the sentence takes the sign; later ones no longer find it here.
      homeless.delete(sign);
      return { sign, at: at + sentence.length };
    });
    return signs.length > 0 ? insertSigns(paragraph, signs) : paragraph;
  });
}
