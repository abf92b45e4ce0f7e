// A PPTX file. Font sizes and paragraph spacing are in points, other lengths in EMU (914,400 an
// inch). Colours are six hex digits.
import type { SlideMaster } from "./slide-master.ts";
import type { WithSource, WithSourceId } from "./source.ts";

export const slideSizes = {
  "16:9": { width: 12_192_000, height: 6_858_000 },
  "4:3": { width: 9_144_000, height: 6_858_000 },
} as const;

export type SlideSize = keyof typeof slideSizes | { width: number; height: number };

/** 16:9 unless the size says otherwise. */
export function slideSizeInEmu(size: SlideSize | undefined): { width: number; height: number } {
  if (typeof size === "object") return size;
  return slideSizes[size === "4:3" ? size : "16:9"];
}

/** Many keep old figures or hints there, which nobody sees in a show. */
export function isBesideSlide(
  { x, y, width, height }: Frame,
  size: SlideSize | undefined,
): boolean {
  const slide = slideSizeInEmu(size);
  const isOutside = x >= slide.width || y >= slide.height || x + width <= 0 || y + height <= 0;
  return width > 0 && height > 0 && isOutside;
}

export interface PresentationTree extends WithSource {
  title?: string;
  size?: SlideSize;
  masters?: SlideMaster[];
  slides: Slide[];
}

export interface Slide extends WithSourceId {
  background?: { fill: Fill };
  children: SlideElement[];
  /** The names of a master and one of its layouts; the first of each when unknown. */
  master?: string;
  layout?: string;
  notes?: string;
  /** The `sourceId` of a parsed slide, of which a new one takes the design and the shapes. */
  like?: string;
}

export type ShapeElement = { shape: Shape };
export type SlideElement = ShapeElement | { table: SlideTable } | { chart: ColumnChart };

export type Fill = { type: "solid" | "none"; color?: string };
export type Frame = { x: number; y: number; width: number; height: number };

export interface Shape extends Frame, WithSourceId {
  /** Such as "rect", "roundRect" or "ellipse". */
  geometry?: string;
  fill?: Fill;
  outline?: { color?: string; width?: number };
  /** The direction is in degrees, the opacity in percent. */
  shadow?: { blur: number; distance: number; direction: number; color: string; opacity: number };
  textBody?: { bodyProperties?: { anchor?: string }; paragraphs: TextParagraph[] };
  /** For reading: what the shape is for, such as "title" or "body". */
  placeholder?: string;
}

/**
 * When the text of a parsed paragraph changes, it keeps its looks, and so do its words. Several may have
 * the same `sourceId`: each looks like that paragraph.
 */
export interface TextParagraph extends WithSourceId {
  properties?: {
    alignment?: string;
    /** A parsed item of a numbered list has its number. */
    bullet?: { type: "char"; char: string; number?: number };
    indent?: number;
    marginIndent?: number;
    spaceAfter?: number;
    spaceBefore?: number;
  };
  children: TextRun[];
  /** The `sourceId` of another paragraph of the shape, whose looks a new one has. */
  like?: string;
}

export interface TextFormat {
  bold?: boolean;
  italic?: boolean;
  underline?: boolean;
  size?: number;
  font?: string;
  /** The colour of the text. */
  fill?: Fill;
}

export interface TextRun extends TextFormat {
  /** "\n" is a line break. */
  text: string;
}

export interface SlideTable extends Frame, WithSourceId {
  columnWidths: number[];
  rows: { cells: { text: string; fill?: Fill }[] }[];
  /** A new one in the colours of the file's theme. */
  isThemed?: boolean;
}

/** A column chart of one series. */
export interface ColumnChart extends Frame {
  title: TextRun;
  categories: string[];
  series: { name: string; values: number[]; color: string };
  valueLabels: TextFormat & { numFmt: string };
  axes: { color: string; gridlineColor: string; labels: TextFormat };
}
