/*
 * Turns the paragraphs of a text body into the paragraphs and runs of the presentation tree, or
 * into plain text. Formatting is found by asking a list of elements in order of precedence: the
 * run's own format first, then the defaults of its paragraph, then those of the list styles for
 * the paragraph's level. Numbered lists need more than one paragraph, so readParagraphs hands the
 * same array of running lists to each paragraph in turn; the numbers are right only if paragraphs
 * are read in document order.
 */
import type { TextParagraph, TextRun } from "#bridge/shared/office/presentation-tree.ts";
import { raiseText } from "#bridge/shared/office/raised-text.ts";
import { readSymbols } from "../symbols.ts";
import { withoutUndefined } from "../values.ts";
import { child, childrenNamed, isTrue, toNumber, type XmlElement } from "../xml-reader.ts";
import { alignmentCodes } from "./markup.ts";
import { type ColorReader, readFill } from "./read-colors.ts";

/** Elements that may say how a text looks; the first that does holds. */
type Cascade = (XmlElement | undefined)[];

/**
 * Only undefined passes the question on. An empty string, 0 or "0" from a nearer element ends the
 * search, so a run with b="0" stays light within a bold paragraph.
 */
export function firstOf<T>(cascade: Cascade, read: (element: XmlElement) => T | undefined) {
  for (const element of cascade) {
    const value = element && read(element);
    if (value !== undefined) return value;
  }
  return undefined;
}

/**
 * The map leads from name to code, so this searches it backwards. If two names share a code, the
 * one inserted first is returned.
 */
export function nameOfCode(codes: Map<string, string>, code: string | undefined) {
  return [...codes].find(([, each]) => each === code)?.[0];
}

/**
 * Takes whatever stands in a paragraph: an element without text gives "", which readParagraphs
 * uses to skip it. Only a baseline above 0 in the element's own format raises the text; lowered
 * text comes out plain.
 */
export function textOf(element: XmlElement): string {
  if (element.name === "br") return "\n";
  const format = child(element, "rPr");
  const text = textInFont(child(element, "t")?.text ?? "", format);
  const place = toNumber(format?.attributes.baseline) ?? 0;
  return place > 0 ? raiseText(text) : text;
}

/** A word that was typed behind a symbol keeps its font for symbols, and does not show it. */
function textInFont(text: string, format: XmlElement | undefined): string {
  const [latin, symbols] = ["latin", "sym"].map((name) => child(format, name)?.attributes.typeface);
  // The symbol font counts only where the text is a single character, apart from spaces around it.
  // Anything longer is read in the latin font, even if a symbol font is set.
  return readSymbols(text, text.trim().length === 1 ? (symbols ?? latin) : latin);
}

/**
 * A line break within a paragraph and the end of a paragraph both become a newline, so the result
 * does not tell them apart.
 */
export function readPlainText(body: XmlElement | undefined): string {
  return childrenNamed(body, "p")
    .map((paragraph) => paragraph.children.map(textOf).join(""))
    .join("\n");
}

/** `listStyles` hold the defaults by paragraph level, those of the shape first. */
export function readParagraphs(
  body: XmlElement,
  listStyles: Cascade,
  readColor: ColorReader,
): TextParagraph[] {
  const scale = toNumber(child(body, "bodyPr", "normAutofit")?.attributes.fontScale) ?? 100_000;

  function readRun(element: XmlElement, defaults: Cascade): TextRun {
    const formats = [child(element, "rPr"), ...defaults];
    const attribute = (name: string) => firstOf(formats, ({ attributes }) => attributes[name]);
    // Sizes are in hundredths of a point and the scale is 100,000 for full size, hence the
    // division by 10,000,000 below: 1800 at a scale of 90,000 gives 16.2 points.
    const size = toNumber(attribute("sz"));
    const font = firstOf(formats, (format) => child(format, "latin")?.attributes.typeface);
    // A setting that is off and one that is missing both end as undefined, so a reader of the tree
    // sees bold, italic or underline only where it applies.
    return withoutUndefined({
      text: textOf(element),
      bold: isTrue(attribute("b")) || undefined,
      italic: isTrue(attribute("i")) || undefined,
      underline: (attribute("u") ?? "none") !== "none" || undefined,
      size: size && (size * scale) / 10_000_000,
      // A name with "+" refers to the theme.
      font: font?.startsWith("+") ? undefined : font,
      fill: firstOf(formats, (format) => readFill(format, readColor)),
    });
  }

  const lists: OrderedList[] = [];
  return childrenNamed(body, "p").map((paragraph, index) => {
    const own = child(paragraph, "pPr");
    // The attribute counts levels from 0, the names of the elements from 1: lvl="1" leads to
    // lvl2pPr.
    const level = `lvl${(toNumber(own?.attributes.lvl) ?? 0) + 1}pPr`;
    const formats = [own, ...listStyles.map((style) => child(style, level))];
    const defaults = formats.map((format) => child(format, "defRPr"));
    // A break survives this filter because its newline is not empty; paragraph properties and
    // empty runs drop out.
    const runs = paragraph.children.filter(textOf).map((run) => readRun(run, defaults));
    const properties = readParagraphFormat(formats, lists);
    return { properties, children: runs, sourceId: String(index) };
  });
}

/**
 * `start` is where the list began, and `number` is that of its latest item.
 */
type OrderedList = { type?: string; start: number; number: number };

/** `lists` holds the one that each level may continue. */
function readParagraphFormat(formats: Cascade, lists: OrderedList[]): TextParagraph["properties"] {
  const attribute = (name: string) => firstOf(formats, ({ attributes }) => attributes[name]);
  const points = (name: string) => {
    const hundredths = firstOf(formats, (each) =>
      toNumber(child(each, name, "spcPts")?.attributes.val),
    );
    return hundredths && hundredths / 100;
  };
  // buNone is among the matches so that a paragraph can switch off an inherited bullet: it ends
  // the search, and is turned into no bullet further down.
  const bullet = firstOf(formats, ({ children }) =>
    children.find(({ name }) => /^bu(None|Char|AutoNum|Blip)$/.test(name)),
  );
  const bulletFont = firstOf(formats, (format) => child(format, "buFont")?.attributes.typeface);
  const char = readSymbols(bullet?.attributes.char ?? "•", bulletFont);
  const level = toNumber(attribute("lvl")) ?? 0;
  const list = bullet?.name === "buAutoNum" ? nextInList(bullet, lists[level]) : undefined;
  // Keeps the lists of outer levels, and drops the one of this level and all deeper ones before
  // the current list goes in. Numbered items at levels 0, 1, 1, 0, 1 thus get 1, 1, 2, 2, 1. A
  // paragraph without a number ends the list at its level.
  lists.splice(level, Infinity, ...(list ? [list] : []));
  return withoutUndefined({
    alignment: nameOfCode(alignmentCodes, attribute("algn")),
    bullet:
      bullet && bullet.name !== "buNone"
        ? { type: "char" as const, char, ...(list && { number: list.number }) }
        : undefined,
    indent: toNumber(attribute("indent")),
    marginIndent: toNumber(attribute("marL")),
    spaceBefore: points("spcBef"),
    spaceAfter: points("spcAft"),
  });
}

/**
 * A list goes on only while both its type and its start stay the same. With startAt="3" the items
 * get 3, 4, 5; an item of another type begins again at its own start.
 */
function nextInList({ attributes }: XmlElement, last?: OrderedList): OrderedList {
  const { type } = attributes;
  const start = toNumber(attributes.startAt) ?? 1;
  const goesOn = last?.type === type && last?.start === start;
  return { type, start, number: goesOn ? last.number + 1 : start };
}
