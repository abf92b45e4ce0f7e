// A DOCX file. Font sizes are in points, border sizes in eighths of a point, other lengths in
// twips (1,440 an inch). Colours are six hex digits or "auto".
import type { ClauseNumber, Numbering } from "./clause-numbers.ts";
import type { WithSource, WithSourceId } from "./source.ts";

export interface DocumentTree extends WithSource {
  title?: string;
  sections: DocumentSection[];
  /** Parsed only. */
  numbering?: Numbering;
  /** The headers, footers, notes and text boxes of a parsed file, which stand beside the body. */
  margins?: MarginText[];
  /** For an editor: its texts hold the signs of notes and comments, too (see `note-signs.ts`). */
  hasNoteSigns?: boolean;
  /**
   * For a model: its texts hold a character for each picture, chart, equation and text box. By these characters, the
   * marks that a model reads.
   */
  objects?: Record<string, string>;
  /** For a model: the new items of lists that have got another number than it has written. */
  renumbered?: string[];
  /** Word marks each change of the file, for others to accept. We do not: for reading. */
  marksChanges?: boolean;
}

export interface MarginText extends WithSourceId {
  kind: "header" | "footer" | "footnote" | "endnote" | "textBox";
  /** That of a note in the text, and the words before it. */
  sign?: string;
  after?: string;
  /** Parsed only: no page shows it. */
  hidden?: boolean;
  children: DocumentBlock[];
}

export interface PageSetup {
  pageSize?: { width: number; height: number; orientation?: string };
  pageMargin?: Partial<Record<Side | "header" | "footer" | "gutter", number>>;
  grid?: { linePitch: number };
}

export interface DocumentSection extends PageSetup, WithSourceId {
  /** Read like the page setup on the section itself. */
  properties?: PageSetup;
  headers?: HeaderOrFooter;
  footers?: HeaderOrFooter;
  children: DocumentBlock[];
}

export interface HeaderOrFooter {
  default: DocumentBlock[];
  partNames?: { default: string };
}

export type ParagraphBlock = { paragraph: Paragraph };
export type TableBlock = { table: Table };
export type DocumentBlock = ParagraphBlock | TableBlock | { other: OtherNode };

/** What a file holds besides paragraphs and tables, such as a table of contents. */
export interface OtherNode extends WithSourceId {
  text?: string;
  /** A marker that takes no room on the page, such as the end of a bookmark. */
  hidden?: boolean;
  /** What a form or a table of contents has inside. */
  blocks?: DocumentBlock[];
}

/**
 * When the text of a parsed paragraph changes, the codec aligns it with the old text: links,
 * pictures, footnotes, fonts and colours stay in place, and the new runs need only their text and
 * `bold`, `italic`, `underline` and `strike`.
 */
export interface Paragraph extends WithSourceId {
  /** The `sourceId` of the paragraph that this one was split off from, with its links, notes and pictures. */
  restOf?: string;
  /** The `sourceId`s of the paragraphs that were joined to the end of this one, with their links, notes and pictures. */
  joined?: string[];
  /** The `sourceId` of the paragraph that this new one goes on from, with its tab stops and whatever else the tree lacks. */
  follows?: string;
  /** "Heading1" to "Heading4"; a parsed file may have deeper levels. */
  heading?: string;
  style?: string;
  /** Parsed only: its style is the one for the title of a document, for the line below that, or for that of a figure. */
  isTitle?: boolean;
  spacing?: { before?: number; after?: number; line?: number; lineRule?: string };
  alignment?: string;
  /** Parsed only: it runs from right to left, so a number or sign before it stands at the right. */
  isMirrored?: boolean;
  /** No page break comes between it and the next paragraph. */
  keepNext?: boolean;
  numbering?: {
    reference: string;
    level?: number;
    autoStyle?: boolean;
    /** Numbers, not signs, stand before the items. */
    isOrdered?: boolean;
    /** The number of a new list's first item. */
    start?: number;
  };
  bullet?: { level: number };
  /** Its references show the numbers that stand there, and lead to the clauses that have these now. */
  hasWrittenNumbers?: boolean;
  /** Parsed only: its number in its list, and how that is shown before the text, as "2.1" or "(a)". */
  number?: ClauseNumber;
  border?: Partial<Record<Side, Border>>;
  shading?: Shading;
  indent?: { left?: number; right?: number };
  /** The whole text, in place of `children`. */
  text?: string;
  children?: (Run | string)[];
  /** Parsed only: the paragraph holds pictures or equations that its runs do not show, or only a page break. */
  hasObjects?: boolean;
}

export interface RunFormat {
  bold?: boolean;
  italic?: boolean;
  underline?: boolean;
  strike?: boolean;
  allCaps?: boolean;
  size?: number;
  color?: string;
  font?: Partial<Record<"name" | "ascii" | "eastAsia" | "hAnsi" | "complexScript", string>>;
  shading?: Shading;
  characterSpacing?: number;
  sizeComplexScript?: number;
  boldComplexScript?: boolean;
  italicComplexScript?: boolean;
}

export interface Run extends RunFormat {
  /** "\n" is a line break and "\t" a tab. */
  text: string;
  /** Parsed only: what is chosen at this place of a form, such as "ticked". Its text is empty. */
  choice?: string;
  /** Parsed only: no reader of the document sees it. */
  hidden?: boolean;
  /** The address that a new run leads to. Those of a parsed file stay without being read. */
  link?: string;
}

export interface Table extends WithSourceId {
  width?: Width;
  borders?: Partial<Record<Side | "insideHorizontal" | "insideVertical", Border>>;
  columnWidths?: number[];
  /** Parsed only: the first column stands at the right. */
  isMirrored?: boolean;
  rows: TableRow[];
}

export interface TableRow extends WithSourceId {
  /** Parsed only: so many columns before its first cell are free. */
  freeColumns?: number;
  cells: TableCell[];
}

export interface TableCell extends WithSourceId {
  width?: Width;
  columnSpan?: number;
  borders?: Partial<Record<Side, Border>>;
  shading?: Shading;
  margins?: Partial<Record<Side, Width>>;
  children: DocumentBlock[];
}

type Side = "top" | "left" | "bottom" | "right";
export type Width = { size: number; type: "twips" };
export type Border = { style: string; color?: string; size?: number; space?: number };
export type Shading = { fill: string; color?: string; type?: string };
