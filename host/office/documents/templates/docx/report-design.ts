// What the four report designs share.
import type {
  DocumentBlock,
  Paragraph,
  RunFormat,
  TableCell,
} from "#bridge/shared/office/document-tree.ts";
import {
  gridTable,
  listItemFields,
  singleLine,
  textParagraph,
  twips,
} from "../../model/docx-elements.ts";

/**
 * Each prompt is one placeholder as a whole, brackets included, so rewording it changes the key
 * under which a value is matched. A prompt must not contain a closing bracket inside, where the
 * placeholder would end, nor exceed 500 characters between its brackets.
 */
export const reportPrompts = {
  summary:
    "[Give a short overview of the purpose, the key findings and the recommendations. It should be readable on its own.]",
  findings: [
    "[State the first finding clearly and back it with data.]",
    "[Second key finding.]",
    "[Third key finding.]",
  ],
  methodology: "[Describe the sources, data, time frame and methods, and the limits of the scope.]",
  analysis: "[Explain the causes, context and implications of the findings, with supporting data.]",
  risks: ["[First risk or limitation to be aware of.]", "[Second risk or open question.]"],
  recommendations: [
    "[First actionable recommendation.]",
    "[Second recommendation.]",
    "[Third recommendation.]",
  ],
  nextSteps: "[List the immediate actions with their owners and target dates.]",
};

export const metricsTable = [
  ["Metric", "Current", "Target"],
  ["[Metric one]", "[value]", "[value]"],
  ["[Metric two]", "[value]", "[value]"],
  ["[Metric three]", "[value]", "[value]"],
];

export function typeface(name: string): RunFormat {
  // Word picks the font by the script of each character, so all four slots get the same name. With
  // only the first set, accented or Asian letters could fall back to another font.
  return { font: { ascii: name, eastAsia: name, hAnsi: name, complexScript: name } };
}

/**
 * Sets no format of its own, so the look comes from the Heading1 style.
 */
export const plainHeading = (text: string): DocumentBlock => ({
  paragraph: { heading: "Heading1", text },
});

export function justified(text: string, after: number, format: RunFormat = {}): DocumentBlock {
  // The format is spread after the size, so a caller can override 10.5. "both" is Word's term for
  // justified text.
  return textParagraph(text, { size: 10.5, ...format }, { alignment: "both", spacing: { after } });
}

export function reportList(
  items: string[],
  after: number,
  format: RunFormat = {},
): DocumentBlock[] {
  return items.map((item) =>
    textParagraph(item, { size: 10.5, ...format }, listItemFields({ after }, "list_2")),
  );
}

export function closingRule(
  color: string,
  space: number,
  spacing: Paragraph["spacing"],
): DocumentBlock {
  // The visible line is the top border of a paragraph without text.
  return { paragraph: { spacing, border: { top: singleLine(color, 4, space) } } };
}

/**
 * Leaves out width and children because reportTable computes them for each cell.
 */
export interface CellLook extends Omit<TableCell, "children" | "width"> {
  format: RunFormat;
}

/** Equal columns. The first row is the header. */
export function reportTable(
  width: number,
  rows: string[][],
  looks: { header: CellLook; data: CellLook },
  lineColor = "auto",
) {
  const count = rows[0]?.length ?? 1;
  const cells = rows.map((row, index) => {
    // The format belongs to the text and the rest to the cell, so they are separated before the
    // rest is spread into the cell.
    const { format, ...look } = index === 0 ? looks.header : looks.data;
    return row.map((text) => ({
      width: twips(width / count),
      ...look,
      children: [textParagraph(text, format)],
    }));
  });
  // The columns get the same width as the cells above: 9360 with three headers gives 3120 each.
  return gridTable(Array<number>(count).fill(width / count), cells, lineColor);
}
