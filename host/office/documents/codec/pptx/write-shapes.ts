/*
 * Writes the markup for shapes, for tables and for the frames that hold a table or a chart. A
 * table is planned before it is written: column widths, row height and text direction are settled
 * for the whole table, and the text size is the largest that an estimate says will fit. Its cells
 * then take one of two ways: a themed table leaves colours and lines to the table style, while any
 * other sets them cell by cell. Frames are measured in EMU but text in points, 12,700 EMU each.
 */
import type { Fill, Frame, Shape, SlideTable } from "#bridge/shared/office/presentation-tree.ts";
import { isRightToLeft } from "#bridge/shared/office/direction.ts";
import { namespaces } from "../office-package.ts";
import { colorChannels, hexColor, whole } from "../values.ts";
import { tag, valueTag } from "../xml-writer.ts";
import { anchorCodes, writeFill, writeFrame, writeLine } from "./markup.ts";
import { writeTextBody } from "./write-text.ts";

/**
 * In EMU, about 50 points or 0.7 inch.
 */
const maxRowHeight = 640_000;
const tableLineColor = "D5DAE1";

export function writeShape(shape: Shape, id: number): string {
  const { geometry = "rect", fill, outline, shadow, textBody } = shape;
  const identity = [
    tag("p:cNvPr", { id, name: `${textBody ? "Text" : "Shape"} ${id - 2}` }),
    tag("p:cNvSpPr"),
    tag("p:nvPr"),
  ];
  // A missing or unknown anchor puts the text at the top.
  const anchor = anchorCodes.get(textBody?.bodyProperties?.anchor ?? "") ?? "t";
  // A long title shrinks rather than run into the text below it.
  const bodyProperties = tag("a:bodyPr", { wrap: "square", anchor }, tag("a:normAutofit"));
  // The schema fixes the order within the shape's properties: position, geometry, fill, line,
  // effects.
  return tag(
    "p:sp",
    {},
    tag("p:nvSpPr", {}, identity),
    tag(
      "p:spPr",
      {},
      writeFrame("a:xfrm", shape),
      tag("a:prstGeom", { prst: geometry }, tag("a:avLst")),
      writeFill(fill),
      writeLine("a:ln", outline?.color, outline?.width),
      shadow && tag("a:effectLst", {}, writeShadow(shadow)),
    ),
    textBody && writeTextBody("p:txBody", bodyProperties, textBody.paragraphs),
  );
}

/**
 * Converts to the units of the format: 60,000 to a degree and 1000 to a percent. A direction of 45
 * becomes 2700000 and an opacity of 40 becomes 40000.
 */
export function writeShadow(shadow: NonNullable<Shape["shadow"]>, alignment = "bl"): string {
  const { blur, distance, direction, color, opacity } = shadow;
  return tag(
    "a:outerShdw",
    {
      blurRad: whole(blur),
      dist: whole(distance),
      dir: whole(direction, 60_000),
      algn: alignment,
      rotWithShape: false,
    },
    tag("a:srgbClr", { val: hexColor(color) }, valueTag("a:alpha", whole(opacity, 1000))),
  );
}

/** Holds a table or a chart. */
export function writeGraphicFrame(
  identity: { id: number; name: string },
  frame: Frame,
  uri: string,
  content: string,
): string {
  // The `uri` tells a program what kind of content to expect. The position goes into p:xfrm here,
  // where a shape has a:xfrm.
  return tag(
    "p:graphicFrame",
    {},
    tag(
      "p:nvGraphicFramePr",
      {},
      tag("p:cNvPr", identity),
      tag("p:cNvGraphicFramePr"),
      tag("p:nvPr"),
    ),
    writeFrame("p:xfrm", frame),
    tag("a:graphic", {}, tag("a:graphicData", { uri }, content)),
  );
}

export function writeTable(table: SlideTable, id: number): string {
  const { rows } = table;
  const widths = widthsOf(table);
  // A table without rows or without cells has no columns and ends here, so the divisions by the
  // number of rows below are never by zero.
  if (widths.length === 0) return "";
  // The frame is the room that the table may take: few rows are not stretched to fill it.
  const rowHeight = Math.floor(Math.min(table.height / rows.length, maxRowHeight));
  const texts = rows.flatMap(({ cells }) => cells.map(({ text }) => text));
  // Decided once from the text of all cells, so that the order of columns and the direction of
  // paragraphs agree across the table.
  const isMirrored = isRightToLeft(texts.join(" "));
  // If no size fits, the smallest is used all the same, and the table may then grow beyond its
  // frame.
  const size = fittingSize(table) ?? smallestSize;
  // Cells are written by column, not by what a row holds, so a short row is filled up: with three
  // columns, a row of two gets a blank third cell.
  const content = tag(
    "a:tbl",
    {},
    tag(
      "a:tblPr",
      { rtl: isMirrored || undefined, firstRow: true, bandRow: table.isThemed },
      table.isThemed && themedStyle,
    ),
    tag(
      "a:tblGrid",
      {},
      widths.map((width) => tag("a:gridCol", { w: whole(width) })),
    ),
    rows.map(({ cells }, row) =>
      tag(
        "a:tr",
        { h: rowHeight },
        widths.map((_, column) =>
          table.isThemed
            ? writePlainCell(cells[column]?.text, size, isMirrored)
            : writeCell(cells[column] ?? {}, { size, bold: row === 0 }, isMirrored),
        ),
      ),
    ),
  );
  // The frame shrinks to the rows. For a height of 3,000,000 and three rows, each is held to
  // 640,000 and the frame becomes 1,920,000 high.
  const frame = { ...table, height: rowHeight * rows.length };
  return writeGraphicFrame({ id, name: `Table ${id - 2}` }, frame, namespaces.table, content);
}

/** Every row must have one cell for each column. */
function widthsOf({ rows, columnWidths, width }: SlideTable): number[] {
  // The longest row sets the number of columns. Given widths count only if there is one for each;
  // otherwise a width of 9,000,000 over three columns gives 3,000,000 to each.
  const columnCount = rows.reduce((most, { cells }) => Math.max(most, cells.length), 0);
  return Array.from({ length: columnCount }, (_, column) =>
    columnWidths?.length === columnCount ? columnWidths[column]! : width / columnCount,
  );
}

const smallestSize = 9;

/**
 * In points. A row is as high as its cell with the most lines, and what is below the slide nobody sees. Undefined
 * if the table has too many rows for any size.
 */
export function fittingSize(table: SlideTable): number | undefined {
  const { rows, height } = table;
  const widths = widthsOf(table);
  // Takes a character to be half as wide as the text is high, and 15 points of a column to be
  // margin. The lower bound keeps the divisor positive in a very narrow column. With 100
  // characters of size 15 in a column of 200 points, 750 / 185 rounds up to 5 lines.
  const linesOf = (text: string, column: number, size: number) =>
    Math.ceil((text.length * size * 0.5) / Math.max(size, widths[column]! / 12_700 - 15));
  // A line takes 1.2 times the text size and a row 8 points more: 5 lines of size 15 make 98
  // points. A row with no text still counts as one line.
  const heightAt = (size: number) =>
    rows.reduce((sum, { cells }) => {
      const lines = cells.map(({ text }, column) => linesOf(text, column, size));
      return sum + Math.max(1, ...lines) * size * 1.2 + 8;
    }, 0);
  // Must run from large to small, as the first size that fits is taken. More than six columns
  // leave too little width to try the larger ones.
  const sizes = widths.length > 6 ? [11, smallestSize] : [15, 13, 11, smallestSize];
  return sizes.find((size) => heightAt(size) <= height / 12_700);
}

/** The style that a new table has by itself. Office programs know it by this number. */
const themedStyle = tag("a:tableStyleId", {}, "{5C22544A-7EE6-4342-B048-85BDC9FD1C3A}");

/**
 * Sets no fill, line or text colour, since any of these would override the table style.
 */
const writePlainCell = (text = "", size: number, isMirrored: boolean) =>
  tag(
    "a:tc",
    {},
    writeTextBody("a:txBody", tag("a:bodyPr"), [{ children: [{ text, size }] }], isMirrored),
    tag("a:tcPr", { anchor: "ctr" }),
  );

function writeCell(
  { text = "", fill }: { text?: string; fill?: Fill },
  format: { size: number; bold: boolean },
  isMirrored: boolean,
): string {
  // Cells have no text colour of their own.
  const color = isDark(fill?.color) ? "FFFFFF" : "1E293B";
  const children = [{ text, ...format, fill: { type: "solid" as const, color } }];
  // Lines are written for all four sides in the order of the schema, before the fill; only those
  // above and below get a colour, which leaves rows ruled without lines between columns.
  return tag(
    "a:tc",
    {},
    writeTextBody("a:txBody", tag("a:bodyPr"), [{ children }], isMirrored),
    tag(
      "a:tcPr",
      { marL: 137_160, marR: 137_160, anchor: "ctr" },
      ["a:lnL", "a:lnR"].map((side) => writeLine(side, undefined)),
      ["a:lnT", "a:lnB"].map((side) => writeLine(side, tableLineColor)),
      writeFill(fill),
    ),
  );
}

/**
 * Weighs the channels by how bright they look. With channels up to 255, pure red comes to about 76
 * and is dark, so its text is white; yellow comes to about 226 and gets dark text. A cell without
 * a colour counts as white.
 */
function isDark(color: string | undefined): boolean {
  const [red = 0, green = 0, blue = 0] = colorChannels(hexColor(color) ?? "FFFFFF");
  return 0.299 * red + 0.587 * green + 0.114 * blue < 150;
}
