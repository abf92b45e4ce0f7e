// Changes the texts of a parsed file wherever they stand. All that is not touched stays the very same
// object, so that the codec copies it from the file.
import type {
  DocumentBlock,
  DocumentTree,
  Paragraph,
} from "#bridge/shared/office/document-tree.ts";
import type {
  PresentationTree,
  Slide,
  SlideElement,
  TextParagraph,
} from "#bridge/shared/office/presentation-tree.ts";
import { officeTextLines } from "#bridge/shared/office/text.ts";
import { findDecimalSign, readTypedText } from "#bridge/shared/office/typed-text.ts";
import type { SheetCell, WorkbookTree } from "#bridge/shared/office/workbook-tree.ts";
import type { ChangeParagraphs } from "./replace-text.ts";

const textOfRuns = (runs: readonly ({ text: string } | string)[] = []) =>
  runs.map((run) => (typeof run === "string" ? run : run.text)).join("");

/** Returns the list itself when nothing in it was changed. */
function changeEach<Item>(
  items: readonly Item[],
  change: (item: Item, index: number) => Item,
): Item[] {
  const changed = items.map(change);
  return changed.every((item, index) => item === items[index]) ? (items as Item[]) : changed;
}

/** `copy` makes a further paragraph that looks like one of them. */
function changeParagraphs<Item extends { text?: string; children?: (string | { text: string })[] }>(
  paragraphs: readonly Item[],
  change: ChangeParagraphs,
  write: (paragraph: Item, text: string) => Item,
  copy = write,
): readonly Item[] {
  const texts = paragraphs.map(({ text, children }) => text ?? textOfRuns(children));
  const taken = new Set<number>();
  return (
    change(texts)?.flatMap(({ text, from }) => {
      const old = paragraphs[from];
      if (!old) return [];
      if (taken.has(from)) return copy(old, text);
      taken.add(from);
      return text === texts[from] ? old : write(old, text);
    }) ?? paragraphs
  );
}

const writeParagraph = (paragraph: Paragraph, text: string): Paragraph => ({
  ...paragraph,
  text,
  children: undefined,
});

/** With none of its bookmarks and pictures. */
function copyParagraph(paragraph: Paragraph, text: string): Paragraph {
  const { sourceId: _id, hasObjects: _objects, text: _text, children = [], ...look } = paragraph;
  const last = children.findLast((run) => typeof run === "object");
  return { ...look, children: [{ ...last, text }] };
}

function changeBlocks(blocks: DocumentBlock[], change: ChangeParagraphs): DocumentBlock[] {
  const changed: DocumentBlock[] = [];
  let neighbours: { block: DocumentBlock; paragraph: Paragraph }[] = [];
  const finish = () => {
    const paragraphs = neighbours.map(({ paragraph }) => paragraph);
    for (const paragraph of changeParagraphs(paragraphs, change, writeParagraph, copyParagraph))
      changed.push(neighbours[paragraphs.indexOf(paragraph)]?.block ?? { paragraph });
    neighbours = [];
  };
  for (const block of blocks) {
    if ("paragraph" in block) {
      neighbours.push({ block, paragraph: block.paragraph });
      continue;
    }
    finish();
    if (!("table" in block)) {
      const inner = block.other.blocks && changeBlocks(block.other.blocks, change);
      changed.push(
        inner === block.other.blocks ? block : { other: { ...block.other, blocks: inner } },
      );
      continue;
    }
    const rows = changeEach(block.table.rows, (row) => {
      const texts = row.cells.map((cell) => officeTextLines(cell.children).join("\n"));
      const changes = change.inRow?.(texts);
      const cells = changeEach(row.cells, (cell, index) => {
        const children = changeBlocks(cell.children, changes?.[index] ?? change);
        return children === cell.children ? cell : { ...cell, children };
      });
      return cells === row.cells ? row : { ...row, cells };
    });
    changed.push(rows === block.table.rows ? block : { table: { ...block.table, rows } });
  }
  finish();
  const isSame =
    changed.length === blocks.length && changed.every((block, index) => block === blocks[index]);
  return isSame ? blocks : changed;
}

export function changeDocumentTexts(tree: DocumentTree, change: ChangeParagraphs): DocumentTree {
  const changeChildren = <Part extends { children: DocumentBlock[] }>(part: Part): Part => ({
    ...part,
    children: changeBlocks(part.children, change),
  });
  return {
    ...tree,
    sections: tree.sections.map(changeChildren),
    margins: tree.margins?.map(changeChildren),
  };
}

/** One text that may have several lines, such as a cell's. */
const changeLines = (text: string, change: ChangeParagraphs) =>
  change(text.split("\n"))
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
  const write = (paragraph: TextParagraph, text: string) => ({
    ...paragraph,
    children: [{ text }],
  });
  const copy = ({ sourceId, like = sourceId }: TextParagraph, text: string): TextParagraph => ({
    like,
    children: [{ text }],
  });
  const paragraphs = changeParagraphs(textBody.paragraphs, change, write, copy);
  if (paragraphs === textBody.paragraphs) return element;
  return { shape: { ...element.shape, textBody: { ...textBody, paragraphs: [...paragraphs] } } };
}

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
  slides: tree.slides.map((slide) => changeSlideTexts(slide, change)),
});

function changeCell(cell: SheetCell, change: ChangeParagraphs): SheetCell {
  if (cell.formula) return cell;
  const { value } = cell;
  const old = typeof value === "object" && !(value instanceof Date) ? value?.text : value;
  const text = typeof old === "string" ? changeLines(old, change) : old;
  if (typeof text !== "string" || text === old) return cell;
  // An amount that fills a cell can be added up.
  return { ...cell, value: readTypedText(text, { decimalSign: findDecimalSign([text]) }).value };
}

export const changeWorkbookTexts = (
  tree: WorkbookTree,
  change: ChangeParagraphs,
): WorkbookTree => ({
  ...tree,
  worksheets: tree.worksheets.map((sheet) => ({
    ...sheet,
    rows: changeEach(sheet.rows, (row) => {
      const cells = changeEach(row.cells, (cell) => changeCell(cell, change));
      return cells === row.cells ? row : { ...row, cells };
    }),
  })),
});
