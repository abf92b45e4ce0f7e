import type { Run } from "#bridge/shared/office/document-tree.ts";
import { isNoteSign, type NoteKind, noteSignOf } from "#bridge/shared/office/note-signs.ts";
import {
  child,
  childrenNamed,
  prefixedAttribute,
  toNumber,
  type XmlElement,
} from "../xml-reader.ts";
import { raiseText } from "#bridge/shared/office/raised-text.ts";
import { readSymbols, symbolOf } from "../symbols.ts";
import { valueAt } from "./markup.ts";
import { readRunFormat, readSwitch } from "./read-properties.ts";

/** Elements around runs that are part of the visible text; tracked deletions are not. */
const runContainers = new Set([
  "ins",
  "moveTo",
  "smartTag",
  "customXml",
  "fldSimple",
  "sdt",
  "sdtContent",
  "dir",
  "bdo",
  // The alternative to a choice is for old programs.
  "AlternateContent",
  "Choice",
]);

const characterElements = new Map([
  ["tab", "\t"],
  // Headers place their middle and right texts with it.
  ["ptab", "\t"],
  ["cr", "\n"],
  ["noBreakHyphen", "\u2011"],
  ["softHyphen", "\u00ad"],
]);

const noteReferences = new Map<string, NoteKind>([
  ["footnoteReference", "footnote"],
  ["endnoteReference", "endnote"],
  ["commentReference", "comment"],
]);

/** Undefined for an element that is none, or whose sign follows it as a text. */
export function readNoteReference(element: XmlElement): string | undefined {
  const kind = noteReferences.get(element.name);
  return kind && !prefixedAttribute(element, "customMarkFollows")
    ? noteSignOf(kind, prefixedAttribute(element, "id"))
    : undefined;
}

/** Undefined for the children of a run that are no text, such as a picture or a page break. */
export function textOfRunChild(element: XmlElement): string | undefined {
  if (element.name === "t") return element.text;
  if (element.name === "sym") {
    const [font, code = ""] = ["font", "char"].map((name) => prefixedAttribute(element, name));
    return symbolOf(font, Number.parseInt(code, 16));
  }
  if (element.name === "ruby") return textOfRuns(child(element, "rubyBase"));
  if (element.name === "AlternateContent") return textOfChoice(element);
  if (element.name !== "br")
    return characterElements.get(element.name) ?? readNoteReference(element);
  const type = prefixedAttribute(element, "type") ?? "textWrapping";
  return type === "textWrapping" ? "\n" : undefined;
}

const textOfRuns = (container: XmlElement | undefined) =>
  container &&
  readRuns(container)
    .map(({ run }) => run.text)
    .join("");

/** Undefined unless all of it is text. Word writes emoji as symbols, with their text for old programs. */
function textOfChoice(element: XmlElement): string | undefined {
  const choice = child(element, "Choice");
  const shown = child(choice, "symEx") ? child(element, "Fallback") : choice;
  const texts = shown?.children.map(textOfRunChild) ?? [];
  return texts.length === 0 || texts.includes(undefined) ? undefined : texts.join("");
}

export interface ParsedRun {
  element: XmlElement;
  run: Run;
  isHidden?: boolean;
  /** A link, an exponent, an ending as in 1st, an index, or the sign of a note. */
  isApart: boolean;
}

/** Whether words that are typed beside it look like it. The editor shows none of the other looks. */
export const isLikeText = ({ isHidden, isApart }: ParsedRun): boolean => !isHidden && !isApart;

/** The runs of a paragraph that hold text; for reading also those that begin a box or a list of a form. */
export function readRuns(container: XmlElement, withChoices = false): ParsedRun[] {
  return container.children.flatMap((element) => {
    if (element.name === "hyperlink")
      return readRuns(element, withChoices).map((run) => ({ ...run, isApart: true }));
    if (runContainers.has(element.name)) return readRuns(element, withChoices);
    if (element.name !== "r") return [];
    const properties = child(element, "rPr");
    const font = prefixedAttribute(child(properties, "rFonts"), "ascii");
    const plain = readSymbols(
      element.children.map((each) => textOfRunChild(each) ?? "").join(""),
      font,
    );
    const place = valueAt(properties, "vertAlign") ?? "baseline";
    const text = place === "superscript" ? raiseText(plain) : plain;
    const choice = withChoices ? readChoice(child(element, "fldChar", "ffData")) : undefined;
    return text || choice
      ? [
          {
            element,
            run: { text, ...(choice && { choice }), ...readRunFormat(properties) },
            isApart: place !== "baseline" || isNoteSign(text),
          },
        ]
      : [];
  });
}

/** What has been chosen in a form, which no text of the file says. */
function readChoice(field: XmlElement | undefined): string | undefined {
  const [box, list] = [child(field, "checkBox"), child(field, "ddList")];
  if (box) {
    const state = ["checked", "default"].find((name) => child(box, name)) ?? "";
    return readSwitch(box, state) ? "ticked" : "not ticked";
  }
  const chosen = toNumber(valueAt(list, "result") ?? valueAt(list, "default")) ?? 0;
  return prefixedAttribute(childrenNamed(list, "listEntry")[chosen], "val");
}
