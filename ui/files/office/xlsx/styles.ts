/*
 * Translates cell styles between the workbook tree and the few properties that the editor shows.
 * Reading keeps the order of the style table, so the style number of a cell also finds its entry
 * in the result. Writing compares a cell with what was loaded and gives only the differences, so
 * details that the editor cannot show survive an edit.
 */
import type {
  CellStyle as XlsxStyle,
  SheetCell as XlsxCell,
  WorkbookTree,
} from "#bridge/shared/office/workbook-tree.ts";
import { colorToHex } from "../color.ts";
import type { CellStyle, NumberFormat, SheetCell } from "../formula/sheet.ts";

const numberFormatCodes: Record<NumberFormat, string | null> = {
  general: null,
  number: "#,##0.00",
  integer: "#,##0",
  currency: "$#,##0.00",
  percent: "0.00%",
  date: "mm/dd/yyyy",
};

/**
 * Both ends are included. An id in no range, such as 0 or 12, has no kind.
 */
const builtinFormats: [from: number, to: number, NumberFormat][] = [
  [1, 4, "number"],
  [5, 8, "currency"],
  [9, 10, "percent"],
  [14, 22, "date"],
];

function numberFormatKindFromCode(code: string): NumberFormat {
  // A locale such as [$-409] is no currency.
  const shown = code.replace(/\[\$-[^\]]*\]/g, "");
  // The order decides: "$#,##0.00" also contains a 0 and has to be tested for its currency first.
  // Likewise "[Red]0.00" is a number because the 0 is found before the d could make it a date.
  if (shown.includes("%")) return "percent";
  if (/[$€£¥]/.test(shown)) return "currency";
  if (shown.includes("0")) return "number";
  return /[dmy]/i.test(shown) ? "date" : "general";
}

function numberFormatKind(tree: WorkbookTree, id: number): NumberFormat | undefined {
  // A format defined in the workbook wins, even if its id falls within a built-in range.
  const custom = tree.numFmts?.find(({ numFmtId }) => numFmtId === id);
  if (custom) return numberFormatKindFromCode(custom.formatCode);
  return builtinFormats.find(([from, to]) => id >= from && id <= to)?.[2];
}

/** What the editor shows of each entry of a parsed workbook's style table. */
export function readCellStyles(tree: WorkbookTree): CellStyle[] {
  const defaultColor = tree.fonts?.[0]?.color;
  return (tree.cellXfs ?? []).map(({ fontId, fillId, numFmtId, alignment }) => {
    const { bold, italic, underline, color } = tree.fonts?.[fontId] ?? {};
    return {
      bold,
      italic,
      underline,
      // The workbook's ordinary black follows the theme; it could not be read in the dark one.
      color: color === defaultColor || color === "000000" ? undefined : colorToHex(color),
      fill: colorToHex(tree.fills?.[fillId]?.color),
      align: (["left", "center", "right"] as const).find((side) => side === alignment?.horizontal),
      numberFormat: numberFormatKind(tree, numFmtId),
    };
  });
}

const hexToXlsxColor = (color: string | undefined) => colorToHex(color)?.slice(1).toUpperCase();

/** Only what the user changed, on top of the loaded style: borders, fonts and custom formats stay. */
export function writeCellStyle({ style = {}, loaded }: SheetCell): XlsxCell["style"] {
  const base = loaded?.record?.style;
  // False, undefined and an empty string count as the same, so bold switched on and off again is
  // no change.
  const isChanged = (name: keyof CellStyle) =>
    (style[name] || null) !== (loaded?.style?.[name] || null);
  const changes: XlsxStyle = {};
  for (const name of ["bold", "italic", "underline"] as const)
    if (isChanged(name)) changes.font = { ...changes.font, [name]: Boolean(style[name]) };
  if (isChanged("color"))
    changes.font = { ...changes.font, color: hexToXlsxColor(style.color) ?? null };
  if (isChanged("fill")) {
    const color = hexToXlsxColor(style.fill);
    changes.fill = color ? { type: "solid", color } : null;
  }
  if (isChanged("align")) changes.alignment = { horizontal: style.align ?? null };
  if (isChanged("numberFormat"))
    changes.numFmt = numberFormatCodes[style.numberFormat ?? "general"];
  // An unchanged cell gets its old style number back. Making a cell of style 7 bold gives { base:
  // 7, font: { bold: true } }.
  if (Object.keys(changes).length === 0) return base;
  return typeof base === "number" ? { base, ...changes } : changes;
}
