/*
 * Translates the property elements of runs, paragraphs and pages into the plain formats of the
 * document tree. Small readers for switches, numbers, shading and borders serve the larger ones,
 * which put their results together. No state is kept here: what a style or a list means for a
 * paragraph is asked of the definitions passed in.
 */
import type {
  Border,
  PageSetup,
  Paragraph,
  RunFormat,
  Shading,
  Width,
} from "#bridge/shared/office/document-tree.ts";
import { hexColor, withoutUndefined } from "../values.ts";
import { child, prefixedAttribute, toNumber, type XmlElement } from "../xml-reader.ts";
import { type Definitions, readListPlace } from "./definitions.ts";
import { mirrorAlignment, numberAttribute, valueAt } from "./markup.ts";

type Properties = XmlElement | undefined;

const offValues = new Set(["0", "false", "off", "none"]);

/**
 * A bare element counts as on, since its missing value is not among the off ones. Off and absent
 * both give undefined, never false, so callers can chain with ?? and leave the key out of a
 * format.
 */
export function readSwitch(properties: Properties, name: string): true | undefined {
  return child(properties, name) && !offValues.has(valueAt(properties, name) ?? "")
    ? true
    : undefined;
}

/** Whether a paragraph with these properties runs so. */
export const isFromRightToLeft = (properties: Properties): boolean =>
  readSwitch(properties, "bidi") === true;

function readNumbers<Name extends string>(element: Properties, ...names: Name[]) {
  if (!element) return undefined;
  const entries = names.map((name) => [name, numberAttribute(element, name)]);
  return withoutUndefined(Object.fromEntries(entries) as Partial<Record<Name, number>>);
}

export function readShading(properties: Properties): Shading | undefined {
  const fill = hexColor(prefixedAttribute(child(properties, "shd"), "fill"));
  return fill ? { fill } : undefined;
}

export function readWidth(element: Properties): Width | undefined {
  const size = numberAttribute(element, "w");
  // Only a size in "dxa", twentieths of a point, becomes a width; a percentage, an automatic width
  // or a size of 0 gives undefined.
  return size && prefixedAttribute(element, "type") === "dxa" ? { size, type: "twips" } : undefined;
}

function readBorders(element: Properties): Record<string, Border> | undefined {
  if (!element) return undefined;
  const edges = element.children.map((edge): [string, Border] => [
    edge.name,
    withoutUndefined({
      style: valueAt(edge) ?? "single",
      color: prefixedAttribute(edge, "color"),
      size: numberAttribute(edge, "sz"),
      space: numberAttribute(edge, "space"),
    }),
  ]);
  return Object.fromEntries(edges);
}

/** A text from right to left has looks of its own, beside those that a Latin one in its place would have. */
export function readRunFormat(properties: Properties): RunFormat {
  // Text marked as right-to-left or complex script takes its bold, italic and size from bCs, iCs
  // and szCs, and its font from "cs". The other looks have one element for both kinds.
  const isComplex = readSwitch(properties, "rtl") ?? readSwitch(properties, "cs");
  const script = isComplex ? "Cs" : "";
  // The file counts in half points, so 21 becomes a size of 10.5.
  const halfPoints = toNumber(valueAt(properties, `sz${script}`));
  const name = prefixedAttribute(child(properties, "rFonts"), isComplex ? "cs" : "ascii");
  return withoutUndefined({
    bold: readSwitch(properties, `b${script}`),
    italic: readSwitch(properties, `i${script}`),
    underline: readSwitch(properties, "u"),
    strike: readSwitch(properties, "strike") ?? readSwitch(properties, "dstrike"),
    allCaps: readSwitch(properties, "caps"),
    size: halfPoints && halfPoints / 2,
    color: hexColor(valueAt(properties, "color")),
    font: name ? { name } : undefined,
    shading: readShading(properties),
  });
}

export function readParagraphFormat(properties: Properties, definitions: Definitions): Paragraph {
  const style = valueAt(properties, "pStyle");
  const alignment = valueAt(properties, "jc");
  const heading = style && definitions.headingOf(style);
  // The paragraph's own place comes first, then that of its style, but a heading does not take the
  // style's list. An id of 0 stands for no list and leaves the numbering undefined.
  const { listId = 0, level = 0 } =
    readListPlace(properties) ?? (heading ? undefined : definitions.listOfStyle(style)) ?? {};
  // Where firstNumberOf gives undefined, the list is not marked as ordered. A start of 1 sets only
  // `isOrdered`, while 5 adds `start: 5`.
  const start = listId && definitions.firstNumberOf(listId, level);
  const spacing = child(properties, "spacing");
  // A mirrored paragraph without an alignment is handed to mirrorAlignment as "left"; any other
  // keeps its alignment as stated, or undefined.
  const isMirrored = isFromRightToLeft(properties);
  return {
    heading,
    style: heading ? undefined : style,
    isTitle: definitions.isTitle(style) || undefined,
    alignment: isMirrored ? mirrorAlignment(alignment ?? "left") : alignment,
    isMirrored: isMirrored || undefined,
    numbering: listId
      ? {
          reference: `list_${listId}`,
          level,
          ...(start !== undefined && { isOrdered: true }),
          ...(start !== undefined && start !== 1 && { start }),
        }
      : undefined,
    spacing:
      spacing &&
      withoutUndefined({
        ...readNumbers(spacing, "before", "after", "line"),
        lineRule: prefixedAttribute(spacing, "lineRule"),
      }),
    indent: readNumbers(child(properties, "ind"), "left", "right"),
    border: readBorders(child(properties, "pBdr")),
    shading: readShading(properties),
  };
}

export function readPageSetup(properties: Properties): PageSetup {
  const size = child(properties, "pgSz");
  // Both must be present and not 0, or the page size stays undefined. They are passed on as
  // stated, whatever the orientation.
  const { w: width, h: height } = readNumbers(size, "w", "h") ?? {};
  const orientation = prefixedAttribute(size, "orient") ?? "portrait";
  const margins = child(properties, "pgMar");
  return {
    pageSize: width && height ? { width, height, orientation } : undefined,
    pageMargin: readNumbers(
      margins,
      "top",
      "right",
      "bottom",
      "left",
      "header",
      "footer",
      "gutter",
    ),
  };
}
