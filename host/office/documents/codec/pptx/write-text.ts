/*
 * Writes the text of shapes as DrawingML, from the body through its paragraphs and runs down to
 * the character format. The direction is judged once for the whole body and handed to each
 * paragraph, which weighs it against its own text.
 */
import type {
  TextFormat,
  TextParagraph,
  TextRun,
} from "#bridge/shared/office/presentation-tree.ts";
import { isMostlyRightToLeft, isRightToLeft } from "#bridge/shared/office/direction.ts";
import { whole } from "../values.ts";
import { escapeXml, tag, valueTag } from "../xml-writer.ts";
import { alignmentCodes, solidFill } from "./markup.ts";

export function writeTextFormat(name: string, format: TextFormat): string {
  const { size, bold, italic, underline, fill, font } = format;
  // Sizes count in hundredths of a point, so 10.5 becomes 1050.
  const attributes = { sz: whole(size, 100), b: bold, i: italic, u: underline ? "sng" : undefined };
  const typefaces = ["a:latin", "a:ea", "a:cs"].map(
    (slot) => font && tag(slot, { typeface: font }),
  );
  return tag(name, attributes, solidFill(fill?.color), typefaces);
}

function writeRun({ text = "", ...format }: Partial<TextRun>): string {
  const properties = writeTextFormat("a:rPr", format);
  // A run cannot hold a line break, so each line becomes a run of its own with the same format.
  // "a\n\nb" gives a run, two breaks and a run, as an empty line writes none.
  return text
    .split(/\r?\n/)
    .map((line) => line && tag("a:r", {}, properties, tag("a:t", {}, escapeXml(line))))
    .join(tag("a:br", {}, properties));
}

const spacing = (name: string, points: number | undefined) =>
  points !== undefined && tag(name, {}, valueTag("a:spcPts", whole(points, 100)));

const textOf = ({ children = [] }: Partial<TextParagraph>) =>
  children.map(({ text }) => text).join("");

export function writeTextParagraph(
  paragraph: Partial<TextParagraph>,
  isAmongRightToLeft = false,
): string {
  const { properties = {}, children = [] } = paragraph;
  const text = textOf(paragraph);
  // A point has its sign where the others have theirs.
  const isMirrored =
    isRightToLeft(text, isAmongRightToLeft) ||
    (isAmongRightToLeft && properties.bullet !== undefined);
  // Among texts that begin at the right, so do figures.
  const isAtRight = isMirrored || (isAmongRightToLeft && !/\p{L}/u.test(text));
  // An alignment that the paragraph states wins over the one that follows from its direction.
  const { alignment = isAtRight ? "right" : "", bullet, indent, marginIndent } = properties;
  const { spaceBefore, spaceAfter } = properties;
  // The schema fixes the order of these children: spacing before, spacing after, font of the
  // bullet, then its character.
  const format = tag(
    "a:pPr",
    {
      marL: whole(marginIndent),
      indent: whole(indent),
      algn: alignmentCodes.get(alignment),
      rtl: isMirrored || undefined,
    },
    spacing("a:spcBef", spaceBefore),
    spacing("a:spcAft", spaceAfter),
    bullet && [
      tag("a:buFont", { typeface: "Arial" }),
      tag("a:buChar", { char: bullet.char ?? "•" }),
    ],
  );
  return tag("a:p", {}, format, children.map(writeRun));
}

export function writeTextBody(
  name: string,
  bodyProperties: string,
  paragraphs: TextParagraph[],
  isMirrored = isMostlyRightToLeft(paragraphs.map(textOf).join(" ")),
) {
  // A text body needs at least one paragraph.
  const content =
    paragraphs.map((paragraph) => writeTextParagraph(paragraph, isMirrored)).join("") || tag("a:p");
  return tag(name, {}, bodyProperties, tag("a:lstStyle"), content);
}
