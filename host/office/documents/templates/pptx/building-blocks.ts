/*
 * Supplies the parts from which the template decks are put together: two deck constructors, a
 * blank-layout slide, text and circle helpers, and column widths for tables. The constructors
 * differ in colour map and in whether the deck brings its own slide master.
 */
import type {
  Frame,
  ShapeElement,
  Slide,
  SlideElement,
} from "#bridge/shared/office/presentation-tree.ts";
import type { TemplateColorMap } from "../../model/color-schemes.ts";
import { defaultSlideMaster } from "../../model/default-slide-master.ts";
import {
  centeredSlideText,
  frameAt,
  type RunStyle,
  slideParagraph,
  slideRect,
  slideTextBox,
  solid,
} from "../../model/pptx-elements.ts";
import {
  type PptxTemplate,
  presentationTemplateColorMap,
  type TemplateLabel,
} from "../template.ts";

/** A deck of the slide forms in the template palette. */
export function builtDeck(label: TemplateLabel, slides: Slide[]): PptxTemplate {
  // The label is spread first, so the fixed fields after it win over any of the same name.
  return { ...label, colorMap: presentationTemplateColorMap, size: "16:9", slides };
}

/** A deck with colours and layouts of its own. */
export function designedDeck(
  label: TemplateLabel,
  colorMap: TemplateColorMap,
  slides: Slide[],
): PptxTemplate {
  // Slides from designedSlide refer to this master by name, so the deck that holds them has to
  // list it.
  return { ...label, colorMap, size: "16:9", masters: [defaultSlideMaster], slides };
}

export function designedSlide(
  background: string,
  ...children: (SlideElement | SlideElement[])[]
): Slide {
  // Flattening goes one level deep: elements and arrays of elements may be mixed, deeper nesting
  // may not.
  return {
    background: { fill: solid(background) },
    children: children.flat(),
    layout: "blank",
    master: defaultSlideMaster.name,
    notes: "",
  };
}

export function textAt(
  frame: Frame,
  text: string,
  style: RunStyle,
  anchor: "center" | "top" = "center",
): ShapeElement {
  // The style comes after the default font, so a caller's font replaces Calibri.
  return slideTextBox(frame, [slideParagraph(text, { font: "Calibri", ...style })], anchor);
}

export function circle(x: number, y: number, diameter: number, color: string): ShapeElement {
  return slideRect(frameAt(x, y, diameter, diameter), color, { geometry: "ellipse" });
}

/** A circle with the number of an item, whose index counts from 0. */
export function numberBadge(x: number, y: number, index: number, color: string): ShapeElement[] {
  // The number's frame repeats the circle's 594,360 square to stay centred on it. The zero is a
  // fixed prefix: index 0 gives "01" and index 8 gives "09", the last with two digits.
  const badge = circle(x, y, 594_360, color);
  const style = { font: "Calibri", size: 16, bold: true, color: "FFFFFF" };
  return [badge, centeredSlideText(frameAt(x, y, 594_360, 594_360), `0${index + 1}`, style)];
}

/**
 * One width per column, so these suit tables of three columns; they add up to 10,820,000, the
 * thirds to 10,800,000.
 */
export const timelineWidths = [4_200_000, 3_200_000, 3_420_000];
export const equalThirds = [3_600_000, 3_600_000, 3_600_000];
