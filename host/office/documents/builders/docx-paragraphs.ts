// The paragraphs and tables of the document builder, in a colour scheme.
import type {
  DocumentBlock,
  Paragraph,
  ParagraphBlock,
  RunFormat,
  TableCell,
} from "#bridge/shared/office/document-tree.ts";
import { bodyTextColor, type OfficeColorScheme } from "../model/color-schemes.ts";
import {
  cellMargins,
  gridTable,
  listIndent,
  listItemFields,
  shadedWith,
  singleLine,
  spacerParagraph,
  standardTextWidth,
  twips,
} from "../model/docx-elements.ts";
import { longestRow, widthsOf } from "./loose-input.ts";
import { codeFormat, type MarkedText, markdownRuns } from "./markdown.ts";

/**
 * Shared by paragraphs, empty lines, list items and code, so a change here reaches them all.
 * Headings, callouts and table cells set their own sizes and colours.
 */
const bodyFormat = { size: 10.5, color: bodyTextColor };

export function styledHeading(
  text: MarkedText,
  level: number,
  spacing: Paragraph["spacing"],
  scheme: OfficeColorScheme,
): ParagraphBlock {
  // Levels count from 1: 17 for level 1, 14 for level 2 and 12 below that. Levels 3 and 4 have the
  // same size, and only the colour tells them apart.
  const size = [17, 14][level - 1] ?? 12;
  const color = level === 3 ? scheme.secondary : scheme.primary;
  const children = markdownRuns(text, { bold: true, size, color });
  return { paragraph: { heading: `Heading${level}`, spacing, children } };
}

/**
 * An empty line keeps this line height but sets the space after to 0, so several in a row add up
 * to whole lines without extra gaps.
 */
const textSpacing = { after: 140, line: 276, lineRule: "auto" };

/** A line break of the text, as in an address, stays one. */
export const styledParagraph = (text: MarkedText, alignment?: string): ParagraphBlock => ({
  paragraph: {
    spacing: textSpacing,
    ...(alignment && { alignment }),
    children: markdownRuns(text, bodyFormat, "\n"),
  },
});

/** Room for a signature, for example. */
export const emptyLine = (): ParagraphBlock => ({
  paragraph: { spacing: { ...textSpacing, after: 0 }, children: [{ ...bodyFormat, text: "" }] },
});

interface ListItemLook {
  /** Numbered items belong to one list when they have the same reference. */
  numbering?: Paragraph["numbering"];
  /** A further paragraph of the item above. */
  isContinued?: boolean;
  /** Stands before the text, such as the box of a task. */
  mark?: string;
}

export function styledListItem(text: MarkedText, look: ListItemLook = {}): ParagraphBlock {
  const fields = listItemFields({ after: 60, line: 260, lineRule: "auto" });
  // A caller that gives no numbering, as for the bullets of loose blocks, gets the one from
  // listItemFields.
  const { numbering = fields.numbering, isContinued, mark } = look;
  // The mark is a run of its own that skips the Markdown reading, so "3. " stays literal text.
  const children = [
    ...(mark ? [{ ...bodyFormat, text: mark }] : []),
    ...markdownRuns(text, bodyFormat, "\n"),
  ];
  // The undefined is deliberate: this is spread after the fields, so it overrides the numbering
  // they bring. Left out, a further paragraph would get a bullet of its own. The indent still
  // follows the level of the list.
  const place = isContinued
    ? { numbering: undefined, indent: { left: listIndent(numbering?.level) } }
    : { numbering };
  return { paragraph: { ...fields, ...place, children } };
}

export function styledCallout(text: MarkedText, scheme: OfficeColorScheme): ParagraphBlock {
  return {
    paragraph: {
      spacing: { before: 140, after: 160 },
      shading: shadedWith(scheme.surface),
      border: { left: singleLine(scheme.secondary, 24, 14) },
      indent: { left: 240, right: 240 },
      children: markdownRuns(text, { size: 10, color: scheme.muted }, "\n"),
    },
  };
}

/**
 * The code goes in as one run without being read as Markdown, so asterisks and the like stay
 * visible. Its shading is set on the paragraph as well as on the run, which fills the block and
 * not just the letters.
 */
export function codeParagraph(code: string): ParagraphBlock {
  const format = codeFormat(bodyFormat);
  return {
    paragraph: {
      spacing: { before: 80, after: 160 },
      shading: format.shading,
      indent: { left: 120, right: 120 },
      children: [{ ...format, text: code }],
    },
  };
}

/**
 * The widths come unchecked from loose input and go through widthsOf before use. Alignments go by
 * column, and null or a missing entry sets none.
 */
interface TableLook {
  columnWidths?: unknown;
  alignments?: (string | null)[];
}

/** The table and the space after it. */
export function styledDocxTable(
  headers: MarkedText[],
  rows: MarkedText[][],
  scheme: OfficeColorScheme,
  { columnWidths, alignments = [] }: TableLook = {},
): DocumentBlock[] {
  const count = longestRow([headers, ...rows]);
  // Without usable widths the columns share the text width equally, rounded down to whole units.
  const widths =
    widthsOf(columnWidths, count) ??
    Array<number>(count).fill(Math.floor(standardTextWidth / count));
  // Walks the widths and not the texts, so that all rows have the same number of cells: in a table
  // of 3 columns, a row of 2 texts ends with an empty cell.
  const cellsOf = (texts: MarkedText[], fill: string, padding: number, format: RunFormat) =>
    widths.map((width, column): TableCell => ({
      width: twips(width),
      shading: shadedWith(fill),
      margins: cellMargins(padding, 140),
      children: [
        {
          paragraph: {
            spacing: { before: 0, after: 0 },
            ...(alignments[column] && { alignment: alignments[column] }),
            children: markdownRuns(texts[column] ?? "", { size: 9.5, ...format }),
          },
        },
      ],
    }));
  const headerRow = cellsOf(headers, scheme.primary, 120, {
    bold: true,
    color: scheme.primaryText,
  });
  // The header is not counted here: the first data row is white, the second has the surface
  // colour, and so on.
  const dataRows = rows.map((row, index) =>
    cellsOf(row, index % 2 === 0 ? "FFFFFF" : scheme.surface, 80, { color: bodyTextColor }),
  );
  // Whatever width gridTable sets is replaced below by the full text width, also when the caller
  // chose the column widths.
  const { table } = gridTable(widths, [headerRow, ...dataRows], scheme.border);
  return [{ table: { ...table, width: twips(standardTextWidth) } }, spacerParagraph(120)];
}
