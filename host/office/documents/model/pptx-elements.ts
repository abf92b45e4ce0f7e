// The shapes that slides are composed of.
import {
  type Fill,
  type Frame,
  type Shape,
  type ShapeElement,
  type SlideElement,
  slideSizes,
  type TextFormat,
  type TextParagraph,
  type TextRun,
} from "#bridge/shared/office/presentation-tree.ts";

export const wideSlide = slideSizes["16:9"];
export const sideMargin = 685_800;
export const contentWidth = 10_820_400;

export type RunStyle = Omit<TextFormat, "fill"> & { color: string };
type ParagraphFormat = TextParagraph["properties"];

export const solid = (color: string): Fill => ({ type: "solid", color });

export function frameAt(x: number, y: number, width: number, height: number): Frame {
  return { x, y, width, height };
}

/** From margin to margin. */
export const contentFrame = (y: number, height: number): Frame =>
  frameAt(sideMargin, y, contentWidth, height);

const toPoints = (emu: number): number => emu / 12_700;
/** A text box has a margin on each side. */
const innerWidth = ({ width }: Frame): number => toPoints(width) - 16;
/** The width of a letter as a part of its font size, in running text and in bold titles. */
const [letterWidth, boldLetterWidth] = [0.5, 0.56];

/** Whether a bold text stays on one line. */
export const fits = (text: string, size: number, frame: Frame): boolean =>
  text.length * size * boldLetterWidth <= innerWidth(frame);

/** Whether the paragraphs fit into the frame. */
export function hasRoom(texts: string[], frame: Frame, size: number): boolean {
  const heightOf = (text: string) =>
    Math.ceil((text.length * size * letterWidth) / (innerWidth(frame) - 18)) * size * 1.2 + 14;
  return texts.reduce((height, text) => height + heightOf(text), 0) <= toPoints(frame.height);
}

/** The first of the sizes at which the paragraphs fit into the frame, or else the last. */
export function fittingSize(texts: string[], frame: Frame, sizes: number[]): number {
  return sizes.find((size) => hasRoom(texts, frame, size)) ?? sizes.at(-1) ?? 18;
}

export function slideRect(frame: Frame, color: string, fields: Partial<Shape> = {}): ShapeElement {
  return { shape: { ...frame, geometry: "rect", fill: solid(color), outline: {}, ...fields } };
}

export const slideBackdrop = (color: string): ShapeElement =>
  slideRect({ x: 0, y: 0, ...wideSlide }, color);

export function slideTopBar(height: number, color: string): ShapeElement {
  return slideRect(frameAt(0, 0, wideSlide.width, height), color);
}

export function slideTextBox(
  frame: Frame,
  paragraphs: TextParagraph[],
  anchor?: "center" | "top",
): ShapeElement {
  const textBody = { bodyProperties: anchor ? { anchor } : {}, paragraphs };
  return { shape: { ...frame, geometry: "rect", fill: { type: "none" }, textBody } };
}

export function slideRun(text: string, { color, ...format }: RunStyle): TextRun {
  return { text, ...format, fill: solid(color) };
}

/** A paragraph of one run. */
export function slideParagraph(
  text: string,
  style: RunStyle,
  properties?: ParagraphFormat,
): TextParagraph {
  return { ...(properties && { properties }), children: [slideRun(text, style)] };
}

export function slideText(frame: Frame, text: string, style: RunStyle): ShapeElement {
  return slideTextBox(frame, [slideParagraph(text, style)]);
}

export const centered = { alignment: "center" };

export function centeredSlideText(frame: Frame, text: string, style: RunStyle): ShapeElement {
  return slideTextBox(frame, [slideParagraph(text, style, centered)], "center");
}

export function bulletFormat(spaceAfter: number, char = "•", indent = 228_600): ParagraphFormat {
  return { bullet: { type: "char", char }, indent: -indent, marginIndent: indent, spaceAfter };
}

/** A filled box with text in its middle. */
export function slideCard(
  frame: Frame,
  color: string,
  paragraphs: TextParagraph[],
  outline: Shape["outline"] = {},
): ShapeElement {
  const textBody = { bodyProperties: { anchor: "center" }, paragraphs };
  return slideRect(frame, color, { outline, textBody });
}

/** The frame of one of `count` equal cards that fill a row. */
export function cardFrame(row: Frame, index: number, count: number, gap: number): Frame {
  const width = Math.floor((row.width - gap * (count - 1)) / count);
  return { ...row, x: row.x + index * (width + gap), width };
}

/** The first row is the header. */
export function slideTable(
  y: number,
  columnWidths: number[],
  [headers = [], ...rows]: string[][],
  headerColor: string,
): SlideElement {
  const headerRow = { cells: headers.map((text) => ({ text, fill: solid(headerColor) })) };
  const dataRows = rows.map((row) => ({ cells: row.map((text) => ({ text })) }));
  return { table: { ...contentFrame(y, 4_658_000), columnWidths, rows: [headerRow, ...dataRows] } };
}
