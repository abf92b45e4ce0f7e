// Changes the texts of a parsed file wherever they stand. All that is not touched stays the very same
// object, so that the codec copies it from the file.
import { isDeepStrictEqual } from "node:util";
import type {
  DocumentBlock,
  DocumentTree,
  Paragraph,
  ParagraphBlock,
} from "#bridge/shared/office/document-tree.ts";
import type {
  PresentationTree,
  Slide,
  SlideElement,
  TextParagraph,
} from "#bridge/shared/office/presentation-tree.ts";
import { officeTextLines } from "#bridge/shared/office/text.ts";
import {
  losesLook,
  createBlock,
  createParagraph,
  type Models,
  writeParagraph,
} from "./change-paragraphs.ts";
import { runsOf, saysNothingNew } from "./emphasis.ts";
import { settleItems, type WrittenItem } from "./item-places.ts";
import { columnsOf, refuseCoveredText } from "../model/row-columns.ts";
import { sideNote } from "../model/side-notes.ts";
import type { ChangedParagraph, ChangeParagraphs } from "./replace-text.ts";
import { textOf } from "./written-text.ts";

/** Returns the list itself when nothing in it was changed. */
export function changeEach<Item>(
  items: readonly Item[],
  change: (item: Item, index: number) => Item,
): Item[] {
  // An item counts as unchanged only when `change` returns the very same object, so callers must
  // hand back their input rather than an equal copy. Returning the old list then lets each level
  // above compare with `===` and keep its own object too.
  const changed = items.map(change);
  return isSameList(changed, items) ? (items as Item[]) : changed;
}

/** What stands behind a quote goes on behind the new text. In another paragraph, hidden words would be seen. */
function refuseShownWords(paragraphs: Paragraph[], changes: ChangedParagraph[]): void {
  // Hidden words may be dropped, or stay in a change that keeps the old paragraph's place. The
  // error comes only when they turn up in changes made from this paragraph and all of those are
  // new paragraphs.
  for (const [at, paragraph] of paragraphs.entries())
    for (const { text, hidden } of runsOf(paragraph)) {
      const words = text.trim();
      // Blank hidden runs must be skipped, because every text includes an empty string.
      if (!hidden || !words) continue;
      const holders = changes.filter((each) => each.from === at && each.text.includes(words));
      if (holders.length > 0 && holders.every(({ isNew }) => isNew))
        throw new Error(`Quote the whole line, which also has ${sideNote("hidden", words)}.`);
    }
}

const hasText = (paragraph: Paragraph) => /\S/.test(textOf(runsOf(paragraph)));

/**
 * No numbering counts as unordered, so a paragraph with just a `bullet` matches an unordered list.
 */
const isOrdered = (numbering: Paragraph["numbering"]) => Boolean(numbering?.isOrdered);

/**
 * Adjacent paragraphs are gathered in `neighbours` and given to `change` together, so one change
 * can span several of them. A table or other block ends the group. Cells and nested blocks go
 * through the same function, and `items` collects list items from all levels.
 */
function changeBlocks(
  blocks: DocumentBlock[],
  change: ChangeParagraphs,
  file: { models: Models; items: Map<Paragraph, WrittenItem> },
  isCell = false,
): DocumentBlock[] {
  const { models, items } = file;
  const changed: DocumentBlock[] = [];
  let neighbours: ParagraphBlock[] = [];
  const finish = () => {
    const paragraphs = neighbours.map(({ paragraph }) => paragraph);
    const texts = paragraphs.map((paragraph) => textOf(runsOf(paragraph)));
    // Positions of old paragraphs that a change has already claimed. If two changes come from
    // position 2, the first rewrites that paragraph and the second becomes a new one after it.
    const taken = new Set<number>();
    /** What the new text says once more. It is no longer the very same where others beside it have changed. */
    const repeated = new Set<DocumentBlock>();
    // This also runs with an empty list, for instance between two tables that touch.
    const changes = change(texts, isCell ? "cell" : "document");
    refuseShownWords(paragraphs, changes ?? []);
    /** A new item gets its list and its looks once the whole document is known. */
    const add = (
      { numbering, runs = [], from }: ChangedParagraph,
      write: (list?: Paragraph["numbering"]) => Paragraph,
    ): ParagraphBlock => {
      const beside = paragraphs[from];
      // A typed clause may also stand between the last one and a signature.
      const isInText = !numbering && !beside?.numbering && !beside?.heading;
      // Blank paragraphs are passed over, so the new text takes after the last paragraph above it
      // that has words.
      const near = isInText ? paragraphs.slice(0, from).findLast(hasText) : beside;
      const quoted = near?.heading ? undefined : near?.numbering;
      const written = numbering ?? quoted;
      if (!written) return { paragraph: write() };
      const paragraph: Paragraph = { numbering, children: runs };
      // The map is keyed by object identity and the tree already holds this placeholder. So
      // `settle` has to fill the same object in place instead of returning another one.
      items.set(paragraph, {
        numbering: written,
        isTyped: !numbering,
        quoted,
        settle: (list) => Object.assign(paragraph, write(list)),
      });
      return { paragraph };
    };
    // The result holds just what the changes name: with three paragraphs and changes from 0 and 2,
    // the middle one is gone. A change whose `from` points at no paragraph is dropped.
    const written = changes?.flatMap((each): DocumentBlock[] => {
      const old = neighbours[each.from];
      if (!old) return [];
      if (each.block) return [createBlock(old.paragraph, each.block, models)];
      const isOld = !each.isNew && !taken.has(each.from);
      // To a model, a page break is an empty line.
      if (isOld && old.paragraph.hasObjects && !texts[each.from] && each.text) {
        // The paragraph with the objects stays, and the text goes before it as a paragraph of its
        // own, modelled on the one above.
        taken.add(each.from);
        const near = neighbours[each.from - 1]?.paragraph ?? old.paragraph;
        return [add(each, (list) => createParagraph(near, each, models, list)), old];
      }
      if (!isOld || losesLook(old.paragraph, each)) {
        // An old paragraph that loses its look still keeps its source and its objects. For a new
        // one both are undefined, so that no two paragraphs claim the same source.
        const { sourceId, hasObjects } = isOld ? old.paragraph : {};
        if (isOld) taken.add(each.from);
        return [
          add(each, (list) => ({
            ...createParagraph(old.paragraph, each, models, list),
            sourceId,
            hasObjects,
          })),
        ];
      }
      taken.add(each.from);
      const { heading, numbering, bullet } = old.paragraph;
      const isAlike = (numbering ?? bullet) && isOrdered(each.numbering) === isOrdered(numbering);
      const paragraph = writeParagraph(old.paragraph, each);
      // A heading keeps its own numbering here. Otherwise an item that was moved, or that turns
      // from a bullet into a number, waits for the list that is settled at the end.
      if (each.numbering && !heading && (!isAlike || each.isMoved))
        return [add(each, (list) => ({ ...paragraph, numbering: list }))];
      // Without `settle`, since this item keeps its place and its looks; it is registered so that
      // its written number is known.
      if (each.numbering) items.set(paragraph, { numbering: each.numbering });
      if (paragraph !== old.paragraph) return [{ paragraph }];
      if (each.isWritten) repeated.add(old);
      return [old];
    });
    const isChanged = written && !isSameList(written, neighbours);
    changed.push(
      ...(isChanged
        ? written.map((block) => {
            if (!("paragraph" in block) || !repeated.has(block)) return block;
            const paragraph = { ...block.paragraph };
            // The copy is a new key, so its item has to be registered again under it.
            const item = items.get(block.paragraph);
            if (item) items.set(paragraph, item);
            return { paragraph };
          })
        : neighbours),
    );
    neighbours = [];
  };
  for (const block of blocks) {
    if ("paragraph" in block) {
      neighbours.push(block);
      continue;
    }
    // Paragraphs before the table must be written out first, or they would land behind it.
    finish();
    if (!("table" in block)) {
      const inner = block.other.blocks && changeBlocks(block.other.blocks, change, file);
      changed.push(
        inner === block.other.blocks ? block : { other: { ...block.other, blocks: inner } },
      );
      continue;
    }
    const rows = changeEach(block.table.rows, (row) => {
      const columns = columnsOf(row);
      const texts = columns.map((cell) => officeTextLines(cell?.children ?? []).join("\n"));
      const changes = change.inRow?.(texts);
      for (const [column, cell] of columns.entries()) {
        // A column without a cell of its own is tried with an empty text. If the change would put
        // words there, they would have nowhere to go, so the edit is refused.
        const covered = cell ? undefined : changes?.[column]?.([""])?.find(({ text }) => text);
        if (covered) throw refuseCoveredText(covered.text);
      }
      const cells = changeEach(row.cells, (cell) => {
        // A row can have fewer cells than columns, so the cell's index in `row.cells` would pick
        // the wrong change.
        const own = changes?.[columns.indexOf(cell)] ?? change;
        const children = changeBlocks(cell.children, own, file, true);
        return children === cell.children ? cell : { ...cell, children };
      });
      return cells === row.cells ? row : { ...row, cells };
    });
    changed.push(rows === block.table.rows ? block : { table: { ...block.table, rows } });
  }
  // Writes out the paragraphs after the last table, which no later block would trigger.
  finish();
  return isSameList(changed, blocks) ? blocks : changed;
}

/** The tree itself when nothing in it was changed. */
export function changeDocumentTexts(tree: DocumentTree, change: ChangeParagraphs): DocumentTree {
  // Models come from the tree before the change, and only from the top level of its sections, not
  // from tables or margins.
  const models = () =>
    tree.sections.flatMap(({ children }) =>
      children.flatMap((block) => ("paragraph" in block ? block.paragraph : [])),
    );
  const items = new Map<Paragraph, WrittenItem>();
  const changeChildren = <Part extends { children: DocumentBlock[] }>(part: Part): Part => {
    const children = changeBlocks(part.children, change, { models, items });
    return children === part.children ? part : { ...part, children };
  };
  const sections = changeEach(tree.sections, changeChildren);
  const margins = tree.margins && changeEach(tree.margins, changeChildren);
  if (sections === tree.sections && margins === tree.margins) return tree;
  const changed = { ...tree, sections, margins };
  // Has to run before the comparison below, because until then new items are unfinished
  // placeholders.
  const renumbered = settleItems(paragraphsOf(tree), paragraphsOf(changed), items, tree.numbering);
  // Catches edits that made new objects with equal contents.
  if (isDeepStrictEqual([sections, margins], [tree.sections, tree.margins])) return tree;
  return { ...changed, renumbered: [...(tree.renumbered ?? []), ...renumbered] };
}

const paragraphsOf = ({ sections, margins = [] }: DocumentTree): Paragraph[] =>
  [...sections, ...margins].flatMap(({ children }) => paragraphsIn(children));

const paragraphsIn = (blocks: DocumentBlock[]): Paragraph[] =>
  blocks.flatMap((block) => {
    if ("paragraph" in block) return block.paragraph;
    if ("other" in block) return paragraphsIn(block.other.blocks ?? []);
    const cells = block.table.rows.flatMap((row) => row.cells);
    return cells.flatMap(({ children }) => paragraphsIn(children));
  });

/** One text that may have several lines, such as a cell's. */
const changeLines = (text: string, change: ChangeParagraphs) =>
  change(text.split("\n"), "cell")
    ?.map((line) => line.text)
    .join("\n") ?? text;

function changeElement(element: SlideElement, change: ChangeParagraphs): SlideElement {
  if ("table" in element) {
    const rows = changeEach(element.table.rows, (row) => {
      const changes = change.inRow?.(row.cells.map(({ text }) => text));
      const cells = changeEach(row.cells, (cell, index) => {
        const text = changeLines(cell.text, changes?.[index] ?? change);
        return text === cell.text ? cell : { ...cell, text };
      });
      return cells === row.cells ? row : { ...row, cells };
    });
    return rows === element.table.rows ? element : { table: { ...element.table, rows } };
  }
  if (!("shape" in element) || !element.shape.textBody) return element;
  const { textBody } = element.shape;
  const { paragraphs } = textBody;
  const texts = paragraphs.map(({ children }) => textOf(children));
  const taken = new Set<number>();
  const changed = change(texts)?.flatMap((each): TextParagraph[] => {
    const { text, runs = [{ text }], from, block } = each;
    // Nothing on a slide is struck out.
    const children = runs.map(({ strike: _strike, ...run }) => run);
    if (block)
      throw new Error('A text of a slide can hold no table: pass it as "content" of a new slide.');
    const old = paragraphs[from];
    if (!old) return [];
    // When the old paragraph has no source itself, the new one points to whatever that one was
    // modelled on.
    if (each.isNew || taken.has(from)) return [{ like: old.sourceId ?? old.like, children }];
    taken.add(from);
    return [saysNothingNew(old.children, runs) ? old : { ...old, children }];
  });
  if (!changed || isSameList(changed, paragraphs)) return element;
  return { shape: { ...element.shape, textBody: { ...textBody, paragraphs: changed } } };
}

/**
 * Compares by identity, not by contents: an equal copy counts as a change.
 */
const isSameList = <Item>(a: readonly Item[], b: readonly Item[]) =>
  a.length === b.length && a.every((item, index) => item === b[index]);

export function changeSlideTexts(slide: Slide, change: ChangeParagraphs): Slide {
  const children = changeEach(slide.children, (element) => changeElement(element, change));
  // Missing or empty notes are left as they are, without asking `change`.
  const notes = slide.notes && changeLines(slide.notes, change);
  return children === slide.children && notes === slide.notes
    ? slide
    : { ...slide, children, notes };
}

/**
 * The tree is a new object each time, but `slides` stays the same list when no slide was changed.
 */
export const changePresentationTexts = (
  tree: PresentationTree,
  change: ChangeParagraphs,
): PresentationTree => ({
  ...tree,
  slides: changeEach(tree.slides, (slide) => changeSlideTexts(slide, change)),
});
