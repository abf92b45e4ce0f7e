/*
 * Reads one slide into a flat list of shapes and tables, each paired with the markup it came from.
 * Groups are dissolved on the way: their children move up into the list, with frames converted to
 * the coordinates of the slide. What a placeholder leaves out is looked up in its layout and then
 * in the master, so the nodes can be used without either.
 */
import type {
  Frame,
  Shape,
  Slide,
  SlideElement,
  SlideTable,
} from "#bridge/shared/office/presentation-tree.ts";
import type { OfficePackage } from "../office-package.ts";
import { refuseEndless } from "../refuse-endless.ts";
import { withoutUndefined } from "../values.ts";
import { child, childrenNamed, descendants, toNumber, type XmlElement } from "../xml-reader.ts";
import { anchorCodes } from "./markup.ts";
import { type ColorReader, createColorReader, fillOf, readFill } from "./read-colors.ts";
import { firstOf, nameOfCode, readParagraphs, readPlainText } from "./read-text.ts";

/**
 * The node at an index belongs to the element beside it, and the slide's children are these same
 * node objects in the same order.
 */
export interface ParsedSlide {
  path: string;
  slide: Slide;
  elements: {
    element: XmlElement;
    node: SlideElement;
    isGrouped: boolean;
    /** Has an alternative for old programs, beside which alone its markup is valid. */
    hasAlternative?: boolean;
  }[];
}

/** What the shapes of a slide inherit from. */
interface Design {
  layout: XmlElement | undefined;
  master: XmlElement | undefined;
  readColor: ColorReader;
}

/** From the coordinates of a group to those of the slide. */
type Placement = (frame: Frame) => Frame;

/**
 * Undefined for a shape that is no placeholder, which callers use as the test for one.
 */
const placeholderOf = (shape: XmlElement) => child(shape, "nvSpPr", "nvPr", "ph")?.attributes;

/** Shapes come with what they inherit from layout, master and theme filled in. */
export function readSlide(archive: OfficePackage, path: string): ParsedSlide {
  const root = archive.xml(path);
  refuseEndless(root);
  const layoutPath = archive.relatedPart(path, "slideLayout");
  // The chain runs from slide to layout to master to theme. Without a layout there is no master
  // path either.
  const masterPath = layoutPath && archive.relatedPart(layoutPath, "slideMaster");
  const layout = archive.relatedXml(path, "slideLayout");
  const master = archive.relatedXml(layoutPath, "slideMaster");
  const readColor = createColorReader(master, archive.relatedXml(masterPath, "theme"));

  const elements = readGroup(child(root, "cSld", "spTree"), { layout, master, readColor });
  // The id is the position in the flat list and not in the markup: after one lone shape, the two
  // shapes of a group get "1" and "2". It is set on the shape or table inside the node.
  for (const [index, { node }] of elements.entries())
    for (const part of Object.values(node)) part.sourceId = String(index);
  // The nearest background wins, that of the slide before those of layout and master. It either
  // holds its own fill or refers to the theme with a colour, which is taken as a solid fill.
  const background = firstOf([root, layout, master], (page) => child(page, "cSld", "bg"));
  const fill =
    readFill(child(background, "bgPr"), readColor) ?? fillOf(readColor(child(background, "bgRef")));
  const slide = withoutUndefined({
    background: fill && { fill },
    children: elements.map(({ node }) => node),
    notes: readPlainText(findNotes(archive.relatedXml(path, "notesSlide"))) || undefined,
    sourceId: path,
  });
  return { path, slide, elements };
}

/** What the speaker says, on the notes page of a slide. */
export const findNotes = (page: XmlElement | undefined): XmlElement | undefined =>
  child(
    descendants(page, "sp").find((shape) => placeholderOf(shape)?.type === "body"),
    "txBody",
  );

/**
 * Calls itself for nested groups and hands down a placement that already includes those of all
 * outer groups.
 */
function readGroup(
  group: XmlElement | undefined,
  design: Design,
  place: Placement = (frame) => frame,
): ParsedSlide["elements"] {
  // Everything but the slide's own tree counts as a group here, including the choice of an
  // alternative.
  const isGrouped = group?.name !== "spTree";
  return (group?.children ?? []).flatMap((element): ParsedSlide["elements"] => {
    if (element.name === "grpSp") return readGroup(element, design, placementOf(element, place));
    // A text with a formula, beside its picture for old programs.
    if (element.name === "AlternateContent")
      return readGroup(child(element, "Choice"), design, place).map((each) => ({
        ...each,
        hasAlternative: true,
      }));
    if (element.name === "sp")
      return [{ element, isGrouped, node: { shape: readShape(element, design, place) } }];
    // Elements that are neither shapes nor tables, such as pictures and charts, get no node and so
    // do not appear in the slide.
    const table = child(element, "graphic", "graphicData", "tbl");
    if (!table) return [];
    const frame = place(readFrame(child(element, "xfrm")));
    return [{ element, isGrouped, node: { table: readTable(table, frame, design.readColor) } }];
  });
}

/**
 * A missing transform or number gives zeros. The names can be changed, because a group states its
 * inner coordinates in a second pair of elements.
 */
function readFrame(transform: XmlElement | undefined, offset = "off", extent = "ext"): Frame {
  const number = (name: string, key: string) =>
    toNumber(child(transform, name)?.attributes[key]) ?? 0;
  return {
    x: number(offset, "x"),
    y: number(offset, "y"),
    width: number(extent, "cx"),
    height: number(extent, "cy"),
  };
}

/**
 * A group has a frame on the outside and a coordinate system of its own for its children. With an
 * outer x of 100 and width of 200, and an inner x of 0 and width of 400, the scale is 0.5, so a
 * child at 40 with width 80 lands at 120 with width 40. The result then goes through the placement
 * of the group around it.
 */
function placementOf(group: XmlElement, placeGroup: Placement): Placement {
  const transform = child(group, "grpSpPr", "xfrm");
  if (!transform) return placeGroup;
  const [outer, inner] = [readFrame(transform), readFrame(transform, "chOff", "chExt")];
  // An inner size of zero would divide by zero, so such a group keeps the scale of its children.
  const scaleX = inner.width ? outer.width / inner.width : 1;
  const scaleY = inner.height ? outer.height / inner.height : 1;
  return ({ x, y, width, height }) =>
    placeGroup({
      x: outer.x + (x - inner.x) * scaleX,
      y: outer.y + (y - inner.y) * scaleY,
      width: width * scaleX,
      height: height * scaleY,
    });
}

/** One for any content counts as one for text. */
function placeholderKind(shape: XmlElement): string | undefined {
  const own = placeholderOf(shape);
  return own && (own.type === undefined || own.type === "obj" ? "body" : own.type);
}

/** The master has one placeholder for all kinds of titles, and one for all kinds of content. */
function masterTypeOf(type = "body"): string {
  // Subtitles, pictures and other kinds not named here fall under "body", as does a placeholder
  // without a type.
  if (type === "title" || type === "ctrTitle") return "title";
  return ["dt", "ftr", "sldNum"].includes(type) ? type : "body";
}

/** The shape, then its placeholders in layout and master; and the master's text style for it. */
function inheritanceOf(shape: XmlElement, { layout, master }: Design) {
  const own = placeholderOf(shape);
  // An ordinary shape inherits from no other, and gets no text style of the master.
  if (!own) return { shapes: [shape] };
  const type = masterTypeOf(own.type);
  const placeholders = (page: XmlElement | undefined) =>
    childrenNamed(child(page, "cSld", "spTree"), "sp").filter(placeholderOf);
  const hasType = (other: XmlElement) => masterTypeOf(placeholderOf(other)?.type) === type;
  // The index comes first, since a layout may have several placeholders of one type. The type is
  // the fallback for an index that the layout lacks.
  const inLayout =
    placeholders(layout).find((other) => placeholderOf(other)?.idx === own.idx) ??
    placeholders(layout).find(hasType);
  // The order is from near to far, and those who search this list take the first hit. Places
  // without a match stay undefined.
  return {
    shapes: [shape, inLayout, placeholders(master).find(hasType)],
    textStyle: child(master, "txStyles", `${type}Style`),
  };
}

function readShape(element: XmlElement, design: Design, place: Placement): Shape {
  const { readColor } = design;
  const { shapes, textStyle } = inheritanceOf(element, design);
  const inherited = (...path: string[]) => shapes.map((shape) => child(shape, ...path));
  const styleFill = (name: string) => {
    const reference = child(element, "style", name);
    // Index 0 in a style reference stands for no fill or line, even when the reference holds a
    // colour.
    return reference?.attributes.idx === "0" ? undefined : fillOf(readColor(reference));
  };
  const line = child(element, "spPr", "ln");
  // A line with an explicit "no fill" has no colour, but still keeps the style's line from being
  // used, so the outline stays empty.
  const lineColor = (readFill(line, readColor) ?? styleFill("lnRef"))?.color;
  const body = child(element, "txBody");
  const anchor = firstOf(inherited("txBody", "bodyPr"), ({ attributes }) => attributes.anchor);
  // The frame comes as a whole from the nearest shape that has one, so position and size are never
  // mixed from two of them. Layouts and masters are searched for fill and anchor too, but the
  // outline is read from the shape and its style alone.
  return withoutUndefined<Shape>({
    ...place(readFrame(inherited("spPr", "xfrm").find(Boolean))),
    placeholder: placeholderKind(element),
    geometry: child(element, "spPr", "prstGeom")?.attributes.prst ?? "rect",
    fill: firstOf(inherited("spPr"), (each) => readFill(each, readColor)) ?? styleFill("fillRef"),
    outline: lineColor ? { color: lineColor, width: toNumber(line?.attributes.w) } : {},
    textBody: body && {
      bodyProperties: withoutUndefined({ anchor: nameOfCode(anchorCodes, anchor) }),
      paragraphs: readParagraphs(body, [...inherited("txBody", "lstStyle"), textStyle], readColor),
    },
  });
}

function readTable(table: XmlElement, frame: Frame, readColor: ColorReader): SlideTable {
  const columns = childrenNamed(child(table, "tblGrid"), "gridCol");
  const readCell = (cell: XmlElement) =>
    withoutUndefined({
      text: readPlainText(child(cell, "txBody")),
      fill: readFill(child(cell, "tcPr"), readColor),
    });
  // Each cell element gives one cell, in the order of the markup. The patching of table texts
  // relies on that when it matches cells by index. A column without a readable width counts as 0.
  return {
    ...frame,
    columnWidths: columns.map(({ attributes }) => toNumber(attributes.w) ?? 0),
    rows: childrenNamed(table, "tr").map((row) => ({
      cells: childrenNamed(row, "tc").map(readCell),
    })),
  };
}
