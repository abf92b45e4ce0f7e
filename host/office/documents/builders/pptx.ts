/*
 * Turns loosely shaped slide specs into a presentation tree, and tells a model which texts a slide
 * left out. A spec that already is a slide tree passes through as it is; the others lose their
 * Markdown marks, are matched to a layout and drawn in the color scheme. The check for left-out
 * texts compares a spec with its built slide, so it comes after the build. For a presentation with
 * its own design, the same specs are read into words instead.
 */
import type {
  PresentationTree,
  Slide,
  SlideElement,
} from "#bridge/shared/office/presentation-tree.ts";
import { collectOfficeText } from "#bridge/shared/office/text.ts";
import { type ColorChoice, resolveColorScheme } from "../model/color-schemes.ts";
import { mapTexts } from "#host/base/map-texts.ts";
import { fittingSize } from "../codec/pptx/write-shapes.ts";
import { hasRoom, wideSlide } from "../model/pptx-elements.ts";
import { describeMissing } from "./describe-missing.ts";
import { hasChildWith, isFilledList, type LooseRecord, recordOf, textOf } from "./loose-input.ts";
import { withoutPictures } from "./markdown.ts";
import {
  bulletsLayout,
  closingLayout,
  coverLayout,
  outlineOf,
  quoteLayout,
  sectionLayout,
  type SlideLayout,
  splitLayout,
  statsLayout,
  tableLayout,
} from "./pptx-layouts.ts";
import { tableRowsOf } from "./table-rows.ts";

export interface PresentationInput extends ColorChoice {
  title?: string;
  slides?: unknown[];
}

/** The first that a slide names or whose fields it has is taken. */
const layouts: { names: string[]; fits?(spec: LooseRecord): unknown; build: SlideLayout }[] = [
  { names: [], fits: (spec) => tableRowsOf(spec).length > 0, build: tableLayout },
  { names: ["title", "cover"], fits: ({ cover }) => cover, build: coverLayout },
  {
    names: ["stats", "metrics", "numbers"],
    fits: ({ stats }) => Array.isArray(stats),
    build: statsLayout,
  },
  {
    names: ["split", "two_column", "comparison"],
    fits: ({ left, right }) => left && right,
    build: splitLayout,
  },
  {
    names: ["quote", "callout"],
    fits: ({ quote }) => typeof quote === "string",
    build: quoteLayout,
  },
  { names: ["section", "divider"], build: sectionLayout },
  { names: ["closing", "end", "thank_you"], fits: ({ closing }) => closing, build: closingLayout },
];

export function buildPptxFromToolInput(input: PresentationInput): PresentationTree {
  const scheme = resolveColorScheme(input);
  // Without a filled list there is still one slide: the cover flag makes the layout search pick
  // the cover for it.
  const specs = isFilledList(input.slides) ? input.slides : [{ cover: true, title: input.title }];
  const slides = specs.map((spec) => buildSlide(spec, scheme));
  return { title: input.title, size: wideSlide, slides };
}

/**
 * What is drawn already must skip the cleaning of texts and the choice of a layout.
 */
const isSlideTree = (spec: unknown): spec is Slide => hasChildWith(spec, "shape", "table");

/** Models write Markdown, whose marks a slide would show. Inside of 2**10 they are none. */
const withoutMarks = (text: string) =>
  withoutPictures(text).replaceAll(/(?<![\w/])(\*\*|`)(?=\S)(.*?\S)\1(?![\w/])/gs, "$2");

/** For the model: which of its texts a slide has no place for. Empty when it shows all. */
export function describeUnshown(spec: unknown, slide: Slide | undefined, name: string): string {
  if (isSlideTree(spec)) return "";
  // The marks are removed as in buildSlide, or "**Total**" would be looked for where the slide has
  // "Total". Notes count as a place for a text.
  const missing = describeMissing(
    recordOf(spec),
    [...collectOfficeText(slide), slide?.notes].join(""),
    { name, linesOf: (text) => [withoutMarks(text)] },
  );
  const isTooFull = slide?.children.some(isCutOff);
  return [
    missing,
    isTooFull &&
      `${name} is too full: its last lines are below its edge. Spread them over several slides.`,
  ]
    .filter(Boolean)
    .join(" ");
}

/** Whether a table or a list is too long at its smallest size. */
function isCutOff(element: SlideElement): boolean {
  if ("table" in element) return fittingSize(element.table) === undefined;
  if (!("shape" in element)) return false;
  const { shape } = element;
  const points = shape.textBody?.paragraphs.filter(({ properties }) => properties?.bullet) ?? [];
  // The first run of the first bullet stands for the size of the whole list. Without bullets or a
  // size there, the shape does not count as cut off.
  const size = points[0]?.children[0]?.size;
  const texts = points.map(({ children }) => children.map(({ text }) => text).join(""));
  return size !== undefined && !hasRoom(texts, shape, size);
}

/** A slide in words, for a presentation with a design of its own. Undefined for one that is drawn. */
export function readOutline(given: unknown) {
  if (isSlideTree(given)) return undefined;
  const spec = recordOf(mapTexts(given, withoutMarks));
  // Only a missing or null title gives way to the heading; an empty one does not.
  const title = textOf(spec.title ?? spec.heading);
  return { title, ...outlineOf(spec), notes: textOf(spec.notes) || undefined };
}

export function buildSlide(given: unknown, scheme = resolveColorScheme({})): Slide {
  if (isSlideTree(given)) return given;
  const spec = recordOf(mapTexts(given, withoutMarks));
  // The order of the layouts outranks the name: { layout: "quote", stats: [...] } becomes a stats
  // slide, as that entry stands earlier, and table rows win over any name.
  const layout = layouts.find(
    ({ names, fits }) => names.includes(textOf(spec.layout)) || fits?.(spec),
  );
  const texts = {
    title: textOf(spec.title ?? spec.heading),
    subtitle: textOf(spec.subtitle ?? spec.desc),
  };
  // The texts are spread last, so that a layout finds a heading under title and a desc under
  // subtitle. A spec that matches no layout becomes bullets.
  return {
    children: (layout?.build ?? bulletsLayout)({ ...spec, ...texts }, scheme),
    notes: textOf(spec.notes) || undefined,
  };
}
