/*
 * Builds the small pieces of slide markup that are used again and again: fills, lines, frames and
 * the tree that holds the shapes. Each builder returns finished markup as a string. The fill and
 * line writers rest on the empty string that comes back for an unusable colour, which makes them
 * fall back to an explicit "no fill".
 */
import type { Fill, Frame } from "#bridge/shared/office/presentation-tree.ts";
import { namespaces, officeContentType } from "../office-package.ts";
import { hexColor, whole } from "../values.ts";
import { type Markup, tag, valueTag } from "../xml-writer.ts";

export const prefixes = {
  "xmlns:a": namespaces.drawing,
  "xmlns:p": namespaces.slides,
  "xmlns:r": namespaces.relationships,
};

export const contentType = (name: string): string =>
  officeContentType(`presentationml.${name}+xml`);

export const alignmentCodes = new Map([
  ["left", "l"],
  ["center", "ctr"],
  ["right", "r"],
  ["justify", "just"],
]);

export const anchorCodes = new Map([
  ["top", "t"],
  ["center", "ctr"],
  ["bottom", "b"],
]);

export const followMasterColors = tag("p:clrMapOvr", {}, tag("a:masterClrMapping"));

export function solidFill(color: string | undefined): string {
  const hex = hexColor(color);
  return hex ? tag("a:solidFill", {}, valueTag("a:srgbClr", hex)) : "";
}

/**
 * A fill of type "none" is written as such even when it still carries a colour.
 */
export const writeFill = (fill: Fill | undefined): string =>
  (fill?.type !== "none" && solidFill(fill?.color)) || tag("a:noFill");

/**
 * Widths are in EMU, of which 12,700 make one point, so a line without a width is one point thick.
 */
export function writeLine(name: string, color: string | undefined, width = 12_700): string {
  return tag(name, { w: whole(width) }, solidFill(color) || tag("a:noFill"));
}

export function writeFrame(
  name: string,
  { x = 0, y = 0, width = 0, height = 0 }: Partial<Frame>,
): string {
  // An extent cannot be negative in this format, while an offset may be, so just the sizes are
  // held at zero.
  const size = { cx: whole(Math.max(0, width)), cy: whole(Math.max(0, height)) };
  return tag(name, {}, tag("a:off", { x: whole(x), y: whole(y) }), tag("a:ext", size));
}

export function shapeTree(shapes: Markup = []): string {
  // The tree takes id 1 for itself, so the shapes passed in need other ids.
  const identity = [tag("p:cNvPr", { id: 1, name: "" }), tag("p:cNvGrpSpPr"), tag("p:nvPr")];
  return tag("p:spTree", {}, tag("p:nvGrpSpPr", {}, identity), tag("p:grpSpPr"), shapes);
}
