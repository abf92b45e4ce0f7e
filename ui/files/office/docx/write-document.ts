import type {
  DocumentBlock,
  DocumentTree,
  Paragraph,
  TableCell,
} from "#bridge/shared/office/document-tree.ts";
import { cellId, type DocxBlock, lookOf, type TextBlock } from "./blocks.ts";
import { likeParagraph, paragraphToHtml, readRuns, textOf, withRuns } from "./runs.ts";

/** The editable areas, by the ids of their blocks and cells. They hold what the user typed. */
export type Areas = Map<string, HTMLElement>;

/** Without one, a paragraph takes that of its style, and a Hebrew one begins at the right. */
const writtenAlignments = { left: "left", center: "center", right: "right", justify: "both" };

/** A field that the user did not change keeps its value, also one that the editor cannot show. */
function writeParagraph({ paragraph, look }: TextBlock, area?: HTMLElement): Paragraph {
  const loaded = lookOf(paragraph);
  const { headingLevel, alignment, bulleted } = look;
  const isRaised = headingLevel > loaded.headingLevel;
  const runs = area && readRuns(area.childNodes);
  // It has the looks of its style, and none of the text around. In a list it has its number.
  const { restOf, numbering, bullet } = paragraph;
  const base = isRaised && !paragraph.sourceId ? { restOf, numbering, bullet } : paragraph;
  return {
    ...(runs && !isRaised ? withRuns(base, runs) : base),
    ...(runs && isRaised && { text: undefined, children: runs }),
    ...(headingLevel !== loaded.headingLevel && {
      heading: headingLevel ? `Heading${headingLevel}` : undefined,
      style: undefined,
    }),
    ...(alignment !== loaded.alignment && { alignment: writtenAlignments[alignment] }),
    ...(bulleted !== loaded.bulleted && {
      bullet: bulleted ? { level: 0 } : undefined,
      numbering: undefined,
      // That of an item made room for its sign.
      indent: bulleted ? paragraph.indent : undefined,
    }),
  };
}

/** Each paragraph of a cell is a line that names its place, so that it can be found when saving. */
export const cellToHtml = ({ children }: TableCell): string =>
  children
    .map((child, index) =>
      "paragraph" in child
        ? `<div data-child="${index}" style="text-align:${lookOf(child.paragraph).alignment}">${paragraphToHtml(child.paragraph)}</div>`
        : "",
    )
    .join("") || "<br>";

export const textOfCell = ({ children }: TableCell): string =>
  children.map((child) => ("paragraph" in child ? textOf(child.paragraph) : "")).join("");

function writeCell(cell: TableCell, area?: HTMLElement): TableCell {
  if (!area) return cell;
  const nodes = [...area.childNodes];
  const lines = nodes.filter((node) => node instanceof HTMLDivElement);
  // Enter copies a line with its mark. When all text was replaced, the lines may be gone.
  const written =
    lines.length === nodes.length && lines.length > 0
      ? lines.map((line) => ({
          place: Number(line.dataset.child ?? -1),
          runs: readRuns(line.childNodes),
        }))
      : [{ place: -1, runs: readRuns(nodes) }];
  let place = Math.max(
    0,
    cell.children.findIndex((child) => "paragraph" in child),
  );
  const byPlace = Map.groupBy(written, (line) => (place = Math.max(place, line.place)));

  const children = (cell.children.length > 0 ? cell.children : [{ paragraph: {} }]).flatMap(
    (child, index): DocumentBlock[] => {
      if (!("paragraph" in child)) return [child];
      const { paragraph } = child;
      // The page does not show the pictures of a cell, so who replaces its text does not mean them.
      const kept = paragraph.hasObjects ? [{ runs: [] }] : [];
      return (byPlace.get(index) ?? kept).map(({ runs }, at) => ({
        paragraph: at === 0 ? withRuns(paragraph, runs) : likeParagraph(paragraph, runs),
      }));
    },
  );
  return { ...cell, children };
}

/** What the page shows around a callout and as a divider is printed, too. */
const line = { style: "single", color: "auto", size: 4, space: 4 };
const box = { top: line, bottom: line, left: line, right: line };

function writeBlock(block: DocxBlock, areas: Areas): DocumentBlock {
  if (block.kind === "other") return block.raw;
  if (block.kind === "divider") return { paragraph: { text: "", border: { bottom: line } } };
  if (block.kind !== "table") {
    const paragraph = writeParagraph(block, areas.get(block.id));
    return { paragraph: block.kind === "callout" ? { ...paragraph, border: box } : paragraph };
  }
  const rows = block.table.rows.map((record, row) => ({
    ...record,
    cells: record.cells.map((cell, col) => writeCell(cell, areas.get(cellId(block, row, col)))),
  }));
  return { table: { ...block.table, rows } };
}

export function writeDocument(tree: DocumentTree, blocks: DocxBlock[], areas: Areas): DocumentTree {
  const bySection = Map.groupBy(blocks, ({ sectionIndex }) => sectionIndex);
  const sections = (tree.sections.length > 0 ? tree.sections : [{}]).map((section, index) => ({
    ...section,
    children: (bySection.get(index) ?? []).map((block) => writeBlock(block, areas)),
  }));
  return { ...tree, sections };
}
