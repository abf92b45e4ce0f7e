// Changes the texts of a shape or table in their old markup, so that all looks stay.
import type {
  SlideElement,
  SlideTable,
  TextFormat,
  TextParagraph,
  TextRun,
} from "#bridge/shared/office/presentation-tree.ts";
import { alignLines } from "../align-lines.ts";
import { findOwners } from "../text-owners.ts";
import { isSameData } from "../values.ts";
import { child, childrenNamed, descendants, isTrue, type XmlElement } from "../xml-reader.ts";
import {
  escapeXml,
  innerXml,
  outerXml,
  replaceInside,
  replaceList,
  type Replacement,
  rewrite,
  tag,
} from "../xml-writer.ts";
import { textOf } from "./read-text.ts";
import { writeTextParagraph } from "./write-text.ts";

/** Undefined when the elements differ in more than their texts. */
export function patchTexts(
  element: XmlElement,
  old: SlideElement,
  edited: SlideElement,
): string | undefined {
  // An empty list still counts as a success here and gives the old markup back; undefined alone
  // means that the element cannot be patched.
  const replacements = findChanges(element, old, edited);
  return replacements && rewrite(element, {}, replaceInside(element, replacements));
}

function findChanges(element: XmlElement, old: SlideElement, edited: SlideElement) {
  if ("shape" in old && "shape" in edited) {
    const [before, after] = [old.shape.textBody, edited.shape.textBody];
    const body = child(element, "txBody");
    // The text body is swapped for its body properties, so that place, fill, outline and anchor
    // are compared while the paragraphs are left out.
    const hasSameFrame = isSameData(
      { ...old.shape, textBody: before?.bodyProperties },
      { ...edited.shape, textBody: after?.bodyProperties },
    );
    if (!before || !after || !body || !hasSameFrame) return undefined;
    return patchParagraphs(body, before.paragraphs, after.paragraphs);
  }
  if ("table" in old && "table" in edited) return patchCells(element, old.table, edited.table);
  return undefined;
}

function patchCells(element: XmlElement, old: SlideTable, edited: SlideTable) {
  // Rows stay nested lists of fills, so an added row or a removed cell counts as a difference too.
  // That keeps the flat text lists below equally long.
  const withoutTexts = ({ rows, ...table }: SlideTable) => ({
    ...table,
    rows: rows.map(({ cells }) => cells.map(({ fill }) => fill)),
  });
  if (!isSameData(withoutTexts(old), withoutTexts(edited))) return undefined;
  const texts = edited.rows.flatMap(({ cells }) => cells.map(({ text }) => text));
  const oldTexts = old.rows.flatMap(({ cells }) => cells.map(({ text }) => text));
  // Cells are matched by their position in reading order: in a table of two columns, the first
  // cell of the second row has index 2 in all three lists.
  return descendants(element, "tc").flatMap((cell, index): Replacement[] => {
    const [text = "", body] = [texts[index], child(cell, "txBody")];
    return body && text !== oldTexts[index] ? patchPlainText(body, text) : [];
  });
}

/** Each line has the looks of the old one that it changes, and a new one those of its neighbour. */
export function patchPlainText(body: XmlElement, text: string): Replacement[] {
  const old = childrenNamed(body, "p").map((paragraph) => paragraph.children.map(textOf).join(""));
  const lines = text.split("\n");
  // Holds for each new line the index of the old paragraph whose place it takes, or undefined when
  // it has none.
  const places = alignLines(old, lines);
  const edited: { at: number; isNew?: boolean; lines: string[] }[] = [];
  for (const [index, line] of lines.entries()) {
    const [place, last] = [places[index], edited.at(-1)];
    // An old paragraph may hold several lines, parted by breaks. When a line takes the place of
    // "A\nB", breaks is 2, so one following line without a place joins it, and the next one starts
    // a paragraph of its own.
    const breaks = last && !last.isNew ? (old[last.at]?.split("\n").length ?? 0) : 0;
    if (place !== undefined) edited.push({ at: place, lines: [line] });
    else if (last && last.lines.length < breaks) last.lines.push(line);
    else edited.push({ at: last?.at ?? 0, isNew: true, lines: [line] });
  }
  const toParagraph = (at: number, own: string): TextParagraph => ({
    sourceId: String(at),
    children: [{ text: own }],
  });
  // A paragraph with "like" borrows the looks of an old one, while one with a sourceId is that old
  // one changed. The difference decides which way patchParagraphs takes.
  const paragraphs = edited.map(({ at, isNew, lines: own }) => {
    const paragraph = toParagraph(at, own.join("\n"));
    return isNew ? { like: paragraph.sourceId, children: paragraph.children } : paragraph;
  });
  const before = old.map((each, at) => toParagraph(at, each));
  return patchParagraphs(body, before, paragraphs) ?? [];
}

/** Undefined when runs were given other looks. */
function patchParagraphs(
  body: XmlElement,
  old: TextParagraph[],
  edited: TextParagraph[],
): Replacement[] | undefined {
  const elements = childrenNamed(body, "p");
  const written = edited.map((paragraph) => {
    // The fallback of -1 finds no element, so a paragraph without "like" goes on to its own
    // source, and one without either is written from scratch.
    const model = elements[Number(paragraph.like ?? -1)];
    if (model) return writeLikeParagraph(model, paragraph);
    const at = Number(paragraph.sourceId ?? -1);
    const element = elements[at];
    if (!element) return writeTextParagraph(paragraph);
    const before = old[at];
    if (isSameData(paragraph, before)) return outerXml(element);
    // Old markup can take over changed words, bold and italic. A run that states anything more,
    // such as a size, makes the whole patch fail.
    const isPlain = paragraph.children.every((run) =>
      isSameData(run, { text: run.text, bold: run.bold, italic: run.italic }),
    );
    const hasSameFormat = !before || isSameData(paragraph.properties, before.properties);
    if (!isPlain || !hasSameFormat) return undefined;
    return patchParagraph(element, paragraph.children);
  });
  // One paragraph that cannot be patched gives up the whole body, so that no half of an edit is
  // written.
  if (!written.every((markup) => markup !== undefined)) return undefined;
  // A text body must hold at least one paragraph, so an emptied one gets a blank.
  return replaceList(elements, written.length > 0 ? written : [tag("a:p")]);
}

/** All of its text looks like the plain words of the other one. */
function writeLikeParagraph(model: XmlElement, { children }: TextParagraph): string {
  const [properties, end] = [child(model, "pPr"), child(model, "endParaRPr")];
  const formats = childrenNamed(model, "r").map((run) => child(run, "rPr"));
  const format = formats.find((each) => !isTrue(each?.attributes.b)) ?? formats[0];
  // The order is fixed by the format: paragraph properties come first, and those of the
  // paragraph's end last.
  return rewrite(model, {}, [
    properties && outerXml(properties),
    children.map((run) => withoutLinks(writeLines(run.text, writeFormat(format, run)))),
    end && outerXml(end),
  ]);
}

/**
 * Links of a shape or its words. All of them where it comes into another slide, since they lead to what only
 * the old one is related to.
 */
export const withoutLinks = (markup: string, isGone = (_relationshipId: string) => true): string =>
  markup.replaceAll(
    /<a:(hlink\w+)\b(?:[^>]*?\sr:id="([^"]*)")?[^>]*?(?:\/>|>.*?<\/a:\1>)/gs,
    (link, _name, id = "") => (isGone(id) ? "" : link),
  );

/**
 * Gives each character of the new text to one of the old runs, then lets every run rewrite itself
 * with the pieces it got. Whatever stands between the runs stays as it is.
 */
function patchParagraph(element: XmlElement, children: TextRun[]): string {
  const runs = element.children.filter(({ name }) => ["r", "br", "fld"].includes(name));
  // An empty paragraph has no run to borrow from, so its end properties lend their format. The new
  // runs go in before that element, or at the end when there is none.
  if (runs.length === 0) {
    const end = child(element, "endParaRPr");
    const written = children.map((run) => writeLines(run.text, writeFormat(end, run)));
    const content = element.children.map((each) =>
      each === end ? [written, outerXml(each)] : outerXml(each),
    );
    return rewrite(element, {}, [content, !end && written]);
  }
  // One entry for each character of the joined new text, naming the old run that it belongs to.
  const owners = findOwners(runs.map(textOf), children.map(({ text }) => text).join(""));
  let at = 0;
  /** For each old run the pieces of the new ones that it gets. */
  const pieces = runs.map((): TextRun[] => []);
  // The position runs on over all new runs, since the owners refer to their joined text, while the
  // index starts again with each run.
  for (const { text, ...emphasis } of children)
    for (const [index, character] of text.split("").entries()) {
      const owned = pieces[owners[at++] ?? 0];
      const last = owned?.at(-1);
      // At this point the position is already one ahead, so the two entries compared are those of
      // the previous character and this one. With owners 0, 0, 1, the text "abc" becomes "ab" for
      // the first run and "c" for the second. A new run always starts a new piece, since its
      // emphasis may differ.
      if (index > 0 && last && owners[at - 2] === owners[at - 1]) last.text += character;
      else owned?.push({ ...emphasis, text: character });
    }
  const changes = runs.map((run, index) => [run, patchRun(run, pieces[index] ?? [])] as const);
  return rewrite(element, {}, replaceInside(element, changes));
}

/**
 * A run that got no pieces has an empty text and vanishes, unless it was empty before.
 */
function patchRun(run: XmlElement, pieces: TextRun[]): string {
  const text = pieces.map((piece) => piece.text).join("");
  const format = child(run, "rPr");
  const isPlain = pieces.every(({ bold, italic }) => (bold ?? italic) === undefined);
  if (!isPlain)
    return pieces.map((piece) => writeLines(piece.text, writeFormat(format, piece))).join("");
  const oldText = textOf(run);
  // An untouched run goes back as it was, with its links and all else inside it.
  if (text === oldText) return outerXml(run);
  // What is written behind an exponent is none.
  if (format && Number(format.attributes.baseline ?? 0) !== 0 && text.startsWith(oldText)) {
    // When "⁶" becomes "⁶ people", the old run stays raised, and " people" follows in a run with
    // the same format but without the baseline.
    const plain = { ...format, attributes: { ...format.attributes, baseline: undefined } };
    return outerXml(run) + writeLines(text.slice(oldText.length), writeFormat(plain));
  }
  const content = child(run, "t");
  // PowerPoint would put the date of the day back into its field.
  const isToday = run.attributes.type?.startsWith("datetime");
  // Exchanging just the text element keeps the rest of the run. It cannot hold a line break, and
  // an empty text should leave no run behind, so both go the other way.
  if (text && !text.includes("\n") && content && !isToday)
    return rewrite(run, {}, replaceInside(run, [[content, rewrite(content, {}, escapeXml(text))]]));
  // A date field ends here as well and becomes an ordinary run.
  return writeLines(text, format && outerXml(format));
}

/** The properties of a run as those of the element, with what a change says of its words. */
function writeFormat(
  element: XmlElement | undefined,
  { bold, italic }: TextFormat = {},
): string | undefined {
  // What the change says wins, even when it is false: bold set to false overrides an old b="1",
  // while undefined keeps it.
  const { b, i, ...others } = element?.attributes ?? {};
  const attributes = { ...others, b: bold ?? b, i: italic ?? i };
  // Without old properties and without emphasis there is nothing to state, so the run gets no
  // properties element.
  if (!element && (bold ?? italic) === undefined) return undefined;
  return tag("a:rPr", attributes, element && innerXml(element));
}

/**
 * An empty line gives no run but keeps its break: "a\n\nb" becomes a run, two breaks and another
 * run.
 */
const writeLines = (text: string, format: string | undefined) =>
  text
    .split("\n")
    .map((line) => line && tag("a:r", {}, format, tag("a:t", {}, escapeXml(line))))
    .join(tag("a:br", {}, format));
