// The paragraphs and tables of the document builder, in a colour scheme.
import type {
  DocumentBlock,
  Paragraph,
  ParagraphBlock,
  Run,
  RunFormat,
  TableCell,
} from "#bridge/shared/office/document-tree.ts";
import { bodyTextColor, type OfficeColorScheme } from "../model/color-schemes.ts";
import {
  cellMargins,
  gridTable,
  listItemFields,
  shadedWith,
  singleLine,
  spacerParagraph,
  standardTextWidth,
  textParagraph,
  twips,
} from "../model/docx-elements.ts";
import { longestRow, widthsOf } from "./loose-input.ts";

const markedText = /(\*\*\*[^*]+\*\*\*|\*\*[^*]+\*\*|\*[^*]+\*|`[^`]+`)/;

/** Bold, italic and code. A marker without a partner is plain text. */
function inlineMarkdownRuns(text: string, size = 10.5, color = bodyTextColor): Run[] {
  const runs = text.split(markedText).map((piece, index): Run => {
    if (index % 2 === 0) return { text: piece, size, color };
    if (piece.startsWith("`")) {
      const code = { size: size * 0.9, font: { name: "Consolas" }, shading: { fill: "F1F5F9" } };
      return { text: piece.slice(1, -1), color, ...code };
    }
    const stars = piece.search(/[^*]/);
    const emphasis = { ...(stars > 1 && { bold: true }), ...(stars !== 2 && { italic: true }) };
    return { text: piece.slice(stars, -stars), size, color, ...emphasis };
  });
  return text ? runs.filter((run) => run.text) : runs;
}

export function styledHeading(
  text: string,
  level: number,
  spacing: Paragraph["spacing"],
  scheme: OfficeColorScheme,
): ParagraphBlock {
  const size = [17, 14][level - 1] ?? 12;
  const color = level === 3 ? scheme.secondary : scheme.primary;
  return textParagraph(text, { bold: true, size, color }, { heading: `Heading${level}`, spacing });
}

export function styledParagraph(text: string, alignment?: string): ParagraphBlock {
  const spacing = { after: 140, line: 276, lineRule: "auto" };
  return {
    paragraph: { spacing, ...(alignment && { alignment }), children: inlineMarkdownRuns(text) },
  };
}

export interface ListPlace {
  /** Numbered items belong to one list when they have the same reference. */
  numberedList?: string;
  level?: number;
}

export function styledListItem(
  text: string,
  { numberedList, level = 0 }: ListPlace = {},
): ParagraphBlock {
  const { numbering, ...fields } = listItemFields({ after: 60, line: 260, lineRule: "auto" });
  const list = numberedList ? { reference: numberedList, isOrdered: true } : numbering!;
  return {
    paragraph: { ...fields, numbering: { ...list, level }, children: inlineMarkdownRuns(text) },
  };
}

export function styledCallout(text: string, scheme: OfficeColorScheme): ParagraphBlock {
  return {
    paragraph: {
      spacing: { before: 140, after: 160 },
      shading: shadedWith(scheme.surface),
      border: { left: singleLine(scheme.secondary, 24, 14) },
      indent: { left: 240, right: 240 },
      children: inlineMarkdownRuns(text, 10, scheme.muted),
    },
  };
}

/** The table and the space after it. */
export function styledDocxTable(
  headers: string[],
  rows: string[][],
  scheme: OfficeColorScheme,
  columnWidths?: unknown,
): DocumentBlock[] {
  const count = longestRow([headers, ...rows]);
  const widths =
    widthsOf(columnWidths, count) ??
    Array<number>(count).fill(Math.floor(standardTextWidth / count));
  const cellsOf = (texts: string[], fill: string, padding: number, format: RunFormat) =>
    widths.map((width, column): TableCell => ({
      width: twips(width),
      shading: shadedWith(fill),
      margins: cellMargins(padding, 140),
      children: [
        textParagraph(
          texts[column] ?? "",
          { size: 9.5, ...format },
          { spacing: { before: 0, after: 0 } },
        ),
      ],
    }));
  const headerRow = cellsOf(headers, scheme.primary, 120, {
    bold: true,
    color: scheme.primaryText,
  });
  const dataRows = rows.map((row, index) =>
    cellsOf(row, index % 2 === 0 ? "FFFFFF" : scheme.surface, 80, { color: bodyTextColor }),
  );
  const { table } = gridTable(widths, [headerRow, ...dataRows], scheme.border);
  return [{ table: { ...table, width: twips(standardTextWidth) } }, spacerParagraph(120)];
}
