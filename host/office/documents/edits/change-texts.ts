// Changes the texts of a parsed file wherever they stand. All that is not touched stays the very same
// object, so that the codec copies it from the file.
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
import { losesLook, createBlock, createParagraph, writeParagraph } from "./change-paragraphs.ts";
import { runsOf, saysNothingNew } from "./emphasis.ts";
import { type Models, withDepth, WrittenItems } from "./item-places.ts";
import { columnsOf, refuseCoveredText } from "../model/row-columns.ts";
import { sideNote } from "../model/side-notes.ts";
import type { ChangedParagraph, ChangeParagraphs } from "./replace-text.ts";
import { textOf } from "./written-text.ts";

/** Returns the list itself when nothing in it was changed. */
export function changeEach<Item>(
  items: readonly Item[],
  change: (item: Item, index: number) => Item,
): Item[] {
  const changed = items.map(change);
  return isSameList(changed, items) ? (items as Item[]) : changed;
}

/** What stands behind a quote goes on behind the new text. In another paragraph, hidden words would be seen. */
function refuseShownWords(paragraphs: Paragraph[], changes: ChangedParagraph[]): void {
  for (const [at, paragraph] of paragraphs.entries())
    for (const { text, hidden } of runsOf(paragraph)) {
      const words = text.trim();
      if (!hidden || !words) continue;
      const holders = changes.filter((each) => each.from === at && each.text.includes(words));
      if (holders.length > 0 && holders.every(({ isNew }) => isNew))
        throw new Error(`Quote the whole line, which also has ${sideNote("hidden", words)}.`);
    }
}

/** The depth of a new item is known beside that of the quote, which the model may have left out. */
function refuseUnclearDepth(paragraphs: Paragraph[], changes: ChangedParagraph[]): void {
  if (!changes.some(({ isNew }) => isNew)) return;
  for (const { from, quotedDepth } of changes) {
    const { heading, numbering } = paragraphs[from] ?? {};
    if (
      !heading &&
      numbering &&
      quotedDepth !== undefined &&
      quotedDepth !== (numbering.level ?? 0)
    )
      throw new Error(
        "It is unclear how deep the new items stand: quote the whole line before them as you have read it, with its indent and its number or sign.",
      );
  }
}

function changeBlocks(
  blocks: DocumentBlock[],
  change: ChangeParagraphs,
  models: Models,
  isCell = false,
): DocumentBlock[] {
  const changed: DocumentBlock[] = [];
  let neighbours: ParagraphBlock[] = [];
  const finish = () => {
    const paragraphs = neighbours.map(({ paragraph }) => paragraph);
    const texts = paragraphs.map((paragraph) => textOf(runsOf(paragraph)));
    const taken = new Set<number>();
    /** What the new text says once more. It is no longer the very same where others beside it have changed. */
    const repeated = new Set<DocumentBlock>();
    const changes = change(texts, isCell ? "cell" : "document");
    refuseShownWords(paragraphs, changes ?? []);
    // The lines of a cell are read without their indent.
    if (!isCell) refuseUnclearDepth(paragraphs, changes ?? []);
    const items = new WrittenItems(paragraphs, changes ?? []);
    const written = changes?.flatMap((each): DocumentBlock[] => {
      const old = neighbours[each.from];
      if (!old) return [];
      if (each.block) return [createBlock(old.paragraph, each.block, models)];
      const isOld = !each.isNew && !taken.has(each.from);
      // To a model, a page break is an empty line.
      if (isOld && old.paragraph.hasObjects && !texts[each.from] && each.text) {
        taken.add(each.from);
        const near = neighbours[each.from - 1]?.paragraph ?? old.paragraph;
        return [{ paragraph: items.add(each, createParagraph(near, each, models, items)) }, old];
      }
      if (!isOld || losesLook(old.paragraph, each)) {
        const created = createParagraph(old.paragraph, each, models, items);
        const { sourceId, hasObjects } = isOld ? old.paragraph : {};
        if (isOld) taken.add(each.from);
        return [{ paragraph: items.add(each, { ...created, sourceId, hasObjects }) }];
      }
      taken.add(each.from);
      const paragraph = items.add(each, withDepth(each, writeParagraph(old.paragraph, each)));
      if (paragraph !== old.paragraph) return [{ paragraph }];
      if (each.isWritten) repeated.add(old);
      return [old];
    });
    const isChanged = written && !isSameList(written, neighbours);
    changed.push(
      ...(isChanged
        ? written.map((block) =>
            "paragraph" in block && repeated.has(block)
              ? { paragraph: { ...block.paragraph } }
              : block,
          )
        : neighbours),
    );
    neighbours = [];
  };
  for (const block of blocks) {
    if ("paragraph" in block) {
      neighbours.push(block);
      continue;
    }
    finish();
    if (!("table" in block)) {
      const inner = block.other.blocks && changeBlocks(block.other.blocks, change, models);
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
        const covered = cell ? undefined : changes?.[column]?.([""])?.find(({ text }) => text);
        if (covered) throw refuseCoveredText(covered.text);
      }
      const cells = changeEach(row.cells, (cell) => {
        const own = changes?.[columns.indexOf(cell)] ?? change;
        const children = changeBlocks(cell.children, own, models, true);
        return children === cell.children ? cell : { ...cell, children };
      });
      return cells === row.cells ? row : { ...row, cells };
    });
    changed.push(rows === block.table.rows ? block : { table: { ...block.table, rows } });
  }
  finish();
  return isSameList(changed, blocks) ? blocks : changed;
}

/** The tree itself when nothing in it was changed. */
export function changeDocumentTexts(tree: DocumentTree, change: ChangeParagraphs): DocumentTree {
  const models = () =>
    tree.sections.flatMap(({ children }) =>
      children.flatMap((block) => ("paragraph" in block ? block.paragraph : [])),
    );
  const changeChildren = <Part extends { children: DocumentBlock[] }>(part: Part): Part => {
    const children = changeBlocks(part.children, change, models);
    return children === part.children ? part : { ...part, children };
  };
  const sections = changeEach(tree.sections, changeChildren);
  const margins = tree.margins && changeEach(tree.margins, changeChildren);
  return sections === tree.sections && margins === tree.margins
    ? tree
    : { ...tree, sections, margins };
}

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
    if (each.isNew || taken.has(from)) return [{ like: old.sourceId ?? old.like, children }];
    taken.add(from);
    return [saysNothingNew(old.children, runs) ? old : { ...old, children }];
  });
  if (!changed || isSameList(changed, paragraphs)) return element;
  return { shape: { ...element.shape, textBody: { ...textBody, paragraphs: changed } } };
}

const isSameList = <Item>(a: readonly Item[], b: readonly Item[]) =>
  a.length === b.length && a.every((item, index) => item === b[index]);

export function changeSlideTexts(slide: Slide, change: ChangeParagraphs): Slide {
  const children = changeEach(slide.children, (element) => changeElement(element, change));
  const notes = slide.notes && changeLines(slide.notes, change);
  return children === slide.children && notes === slide.notes
    ? slide
    : { ...slide, children, notes };
}

export const changePresentationTexts = (
  tree: PresentationTree,
  change: ChangeParagraphs,
): PresentationTree => ({
  ...tree,
  slides: changeEach(tree.slides, (slide) => changeSlideTexts(slide, change)),
});
