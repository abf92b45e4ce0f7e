// An XLSX file. Font sizes and row heights are in points, column widths in characters. Colours
// are six hex digits.
import type { SheetMove } from "./formula/moves.ts";
import type { CellRange } from "./formula/addresses.ts";
import type { WithSource, WithSourceId } from "./source.ts";

export interface WorkbookTree extends Partial<StyleTables>, WithSource {
  worksheets: Worksheet[];
  /** For reading. */
  names?: WorkbookNames;
}

/** What formulas can call by a name. */
export interface WorkbookNames {
  /** One that has a sheet counts only there. */
  defined: { name: string; formula: string; sheet?: string }[];
  tables: TableRange[];
}

export interface TableRange {
  name: string;
  sheet: string;
  ref: string;
  columns: string[];
  headerRows: number;
  totalsRows: number;
}

/** What the style index of a parsed cell refers to. For reading: the codec writes from `source`. */
export interface StyleTables {
  cellXfs: { fontId: number; fillId: number; numFmtId: number; alignment?: CellAlignment }[];
  fonts: CellFont[];
  fills: { color?: string }[];
  numFmts: { numFmtId: number; formatCode: string }[];
}

export interface Worksheet extends WithSourceId {
  name: string;
  columns?: ColumnWidth[];
  /** Read like `columns`. */
  cols?: ColumnWidth[];
  rows: SheetRow[];
  /** For reading: the merged cells. */
  merged?: CellRange[];
  /** For reading: the cells below a merged one that hold something. */
  covered?: string[];
  /** For reading: where tables and rules colour cells, too, whose own styles say nothing of it. */
  painted?: CellRange[];
  dataValidations?: DataValidation[];
  /** What was inserted and deleted since `source` was read. All that the tree does not show follows. */
  moves?: readonly SheetMove[];
}

/** Columns count from 1. The style is an index into `cellXfs`, for cells that the file does not hold. */
export type ColumnWidth = { min: number; max: number; width: number; style?: number };

export interface SheetRow {
  /** From 1. Without it the row follows the one before. */
  rowNumber?: number;
  height?: number;
  /** For reading. */
  hidden?: boolean;
  cells: SheetCell[];
}

export interface SheetCell {
  /** Such as "B3"; only its column counts. Without it the cell follows the one before. */
  reference?: string;
  /** With a formula: its stored result. */
  value?: CellValue;
  /** Without the leading "=". */
  formula?: string | { formula: string };
  /** For each cell of a range that one formula fills. */
  arrayRange?: string;
  error?: string;
  /** A number is an index into `cellXfs`. */
  style?: CellStyle | number;
}

export type CellValue = string | number | boolean | Date | RichText | null;

/** A text with formats of its own, which it keeps when it moves to another cell. */
export interface RichText extends WithSourceId {
  text?: string;
  /** Parsed only: the text with "~~" around the words that are struck out, where there are some. */
  marked?: string;
  runs?: { text: string }[];
}

export interface CellStyle {
  /** An index into `cellXfs`: what this record omits is taken from there; false or null removes it. */
  base?: number;
  font?: CellFont;
  fill?: { type?: "solid"; color: string } | null;
  border?: Partial<Record<"left" | "right" | "top" | "bottom", { style: string; color?: string }>>;
  alignment?: CellAlignment;
  numFmt?: string | null;
  /** Read like the formula of the cell. */
  formula?: string;
}

export interface CellFont {
  bold?: boolean;
  italic?: boolean;
  underline?: boolean;
  strike?: boolean;
  /** Parsed only: the font, if its letters stand for symbols. */
  symbols?: string;
  color?: string | null;
  size?: number;
}

export type CellAlignment = {
  horizontal?: string | null;
  vertical?: string | null;
  indent?: number;
};

export interface DataValidation extends WithSourceId {
  type?: string;
  /** Cells and ranges, separated by blanks. */
  sqref: string;
  formula1?: string;
  allowBlank?: boolean;
}
