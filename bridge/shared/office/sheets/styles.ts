import type {
  CellStyle as XlsxStyle,
  SheetCell as XlsxCell,
  WorkbookTree,
} from "../workbook-tree.ts";
import { colorToHex } from "../colors.ts";
import type { CellStyle, SheetCell } from "../formula/sheet.ts";
import { numberFormatCode } from "../formula/tree-results.ts";

/** What the editor shows of each entry of a parsed workbook's style table. */
export function readCellStyles(tree: WorkbookTree): CellStyle[] {
  const defaultColor = tree.fonts?.[0]?.color;
  return (tree.cellXfs ?? []).map(({ fontId, fillId, numFmtId, alignment }) => {
    const { bold, italic, underline, strike, color } = tree.fonts?.[fontId] ?? {};
    return {
      bold,
      italic,
      underline,
      strike,
      // The workbook's ordinary black follows the theme; it could not be read in the dark one.
      color: color === defaultColor || color === "000000" ? undefined : colorToHex(color),
      fill: colorToHex(tree.fills?.[fillId]?.color),
      align: (["left", "center", "right"] as const).find((side) => side === alignment?.horizontal),
      numberFormat: numberFormatCode(tree, numFmtId),
    };
  });
}

const hexToXlsxColor = (color: string | undefined) => colorToHex(color)?.slice(1).toUpperCase();

/** Only what the user changed, on top of the loaded style: borders, fonts and custom formats stay. */
export function writeCellStyle({ style = {}, loaded }: SheetCell): XlsxCell["style"] {
  const base = loaded?.record?.style;
  const isChanged = (name: keyof CellStyle) =>
    (style[name] || null) !== (loaded?.style?.[name] || null);
  const changes: XlsxStyle = {};
  for (const name of ["bold", "italic", "underline", "strike"] as const)
    if (isChanged(name)) changes.font = { ...changes.font, [name]: Boolean(style[name]) };
  if (isChanged("color"))
    changes.font = { ...changes.font, color: hexToXlsxColor(style.color) ?? null };
  if (isChanged("fill")) {
    const color = hexToXlsxColor(style.fill);
    changes.fill = color ? { type: "solid", color } : null;
  }
  if (isChanged("align")) changes.alignment = { horizontal: style.align ?? null };
  if (isChanged("numberFormat")) changes.numFmt = style.numberFormat ?? null;
  if (Object.keys(changes).length === 0) return base;
  return typeof base === "number" ? { base, ...changes } : changes;
}
