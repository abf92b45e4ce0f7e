// The pieces that documents are composed of, in the template palette.
import type {
  Border,
  DocumentBlock,
  HeaderOrFooter,
  PageSetup,
  Paragraph,
  ParagraphBlock,
  RunFormat,
  Shading,
  TableBlock,
  TableCell,
  Width,
} from "#bridge/shared/office/document-tree.ts";
import { templatePalette } from "./color-schemes.ts";
import { pageSize } from "../paper.ts";

/**
 * Pieces take their colours from here because replaceColorTokens swaps a text only when the whole
 * of it is a key of the colour map. A colour joined into a longer string would stay as drawn.
 */
const { primary, primaryText, surface, muted, border } = templatePalette;

export const standardTextWidth = 10_080;

/**
 * The text width must be in the unit of pageSize. What is left of the page is halved, so a page
 * 12_240 wide with 10_080 of text gets 1_080 on each side; a text wider than the page gives
 * negative margins.
 */
export function sideMargins(textWidth: number): { left: number; right: number } {
  const margin = (pageSize.width - textWidth) / 2;
  return { left: margin, right: margin };
}

export const standardPageSetup = {
  pageSize,
  pageMargin: {
    ...sideMargins(standardTextWidth),
    top: 900,
    bottom: 900,
    header: 708,
    footer: 708,
    gutter: 0,
  },
  grid: { linePitch: 360 },
} satisfies PageSetup;

export const twips = (size: number): Width => ({ size, type: "twips" });
export const shadedWith = (fill: string): Shading => ({ fill, color: "auto", type: "clear" });

/**
 * The key is left out when no space is given, but a space of 0 is kept, which a plain truth test
 * would drop.
 */
export function singleLine(color: string, size: number, space?: number): Border {
  return { style: "single", color, size, ...(space !== undefined && { space }) };
}

/**
 * Top and bottom share one object, as do left and right, so changing one in place changes the
 * other too.
 */
export function cellMargins(vertical: number, horizontal: number): TableCell["margins"] {
  const [top, left] = [twips(vertical), twips(horizontal)];
  return { top, left, bottom: top, right: left };
}

/** A paragraph of one run. */
export function textParagraph(
  text: string,
  format: RunFormat,
  fields: Paragraph = {},
): ParagraphBlock {
  // The children come after the spread fields, so any children passed in fields are replaced by
  // the single run.
  return { paragraph: { ...fields, children: [{ text, ...format }] } };
}

/**
 * Sets no font size, which leaves it to the Heading1 style; bold and colour are set on the run
 * itself.
 */
export function headingParagraph(text: string): ParagraphBlock {
  const fields = { heading: "Heading1", spacing: { after: 100 } };
  return textParagraph(text, { bold: true, color: primary }, fields);
}

/**
 * The format is spread after the default size, so a caller can override it: titleBlock passes 11
 * in place of 10.5.
 */
export function bodyParagraph(text: string, format: RunFormat = {}): ParagraphBlock {
  return textParagraph(text, { size: 10.5, ...format }, { spacing: { after: 160 } });
}

/** From the margin to the text of an item. */
export const listIndent = (level = 0): number => 500 + 360 * level;

/**
 * The default reference also serves listParagraph, which hands on undefined when its caller names
 * no list. Items with the same reference point to the same numbering.
 */
export function listItemFields(spacing: Paragraph["spacing"], reference = "list_1"): Paragraph {
  return { style: "ListParagraph", spacing, numbering: { reference, level: 0, autoStyle: false } };
}

export function listParagraph(text: string, reference?: string): ParagraphBlock {
  return textParagraph(text, { size: 10.5 }, listItemFields({ after: 60 }, reference));
}

/**
 * The rule is the bottom border of a paragraph without children, so it needs no drawing.
 */
export function ruleParagraph(
  line = singleLine(primary, 6, 4),
  spacing: Paragraph["spacing"] = { after: 200 },
): ParagraphBlock {
  return { paragraph: { spacing, border: { bottom: line } } };
}

export const spacerParagraph = (after = 160): ParagraphBlock => ({
  paragraph: { spacing: { after } },
});

export function textCell(text: string, width: number, format: RunFormat = {}): TableCell {
  const children = [textParagraph(text, { size: 9, ...format })];
  return { width: twips(width), margins: cellMargins(80, 120), children };
}

/**
 * Returns a new cell and leaves the given one as it was; shading that the cell already had is
 * replaced.
 */
export const shadedCell = (cell: TableCell, fill = surface): TableCell => ({
  ...cell,
  shading: shadedWith(fill),
});

/** A cell that stays on one page with the row below it. */
function captionCell(text: string, width: number, fill: string, format: RunFormat): TableCell {
  // keepNext holds this paragraph on the page of the one that follows, which keeps a caption from
  // being stranded at the foot of a page.
  const children = [textParagraph(text, { bold: true, ...format }, { keepNext: true })];
  // The empty textCell only supplies the width and margins; its children are replaced.
  return shadedCell({ ...textCell("", width), children }, fill);
}

export function headerCell(text: string, width: number): TableCell {
  return captionCell(text, width, primary, { color: primaryText, size: 9 });
}

export function labelCell(text: string, width: number): TableCell {
  return captionCell(text, width, surface, { color: primary, size: 8, characterSpacing: 8 });
}

export function linesCell(lines: string[], width: number, format: RunFormat = {}): TableCell {
  const children = lines.map((line) =>
    textParagraph(line, { size: 9, ...format }, { spacing: { after: 20 } }),
  );
  return { ...textCell("", width), children };
}

/**
 * The table's width is the sum of its columns: [2_000, 8_080] gives 10_080, the standard text
 * width. Cells carry widths of their own that are not compared with columnWidths, so callers must
 * pass the same numbers to both.
 */
export function gridTable(
  columnWidths: number[],
  rows: TableCell[][],
  lineColor = border,
): TableBlock {
  const line = singleLine(lineColor, 4);
  return {
    table: {
      width: twips(columnWidths.reduce((sum, width) => sum + width, 0)),
      borders: {
        top: line,
        left: line,
        bottom: line,
        right: line,
        insideHorizontal: line,
        insideVertical: line,
      },
      columnWidths,
      rows: rows.map((cells) => ({ cells })),
    },
  };
}

export function titleParagraph(text: string, { size = 24, after = 40, color = primary } = {}) {
  return textParagraph(text, { bold: true, color, size }, { spacing: { after } });
}

/**
 * An empty subtitle is left out just like a missing one, so no blank paragraph stands between
 * title and rule.
 */
export function titleBlock(title: string, subtitle?: string): DocumentBlock[] {
  return [
    titleParagraph(title),
    ...(subtitle ? [bodyParagraph(subtitle, { color: muted, italic: true, size: 11 })] : []),
    ruleParagraph(),
  ];
}

/**
 * The part name depends on the kind alone: each header made here is header1.xml and each footer
 * footer1.xml.
 */
export function marginText(kind: "header" | "footer", block: ParagraphBlock): HeaderOrFooter {
  return { default: [block], partNames: { default: `${kind}1.xml` } };
}

export function rightAlignedHeader(text: string): HeaderOrFooter {
  return marginText(
    "header",
    textParagraph(text, { color: muted, size: 8 }, { alignment: "right", spacing: { after: 120 } }),
  );
}

/**
 * Both texts are joined into one centred run, so neither is set against a margin.
 */
export function centeredFooter(left: string, right: string): HeaderOrFooter {
  const text = `${left}  •  ${right}`;
  return marginText(
    "footer",
    textParagraph(text, { color: muted, size: 8 }, { alignment: "center" }),
  );
}
