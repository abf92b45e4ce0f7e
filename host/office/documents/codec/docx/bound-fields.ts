// The text of a form field may belong to another part of the file, as the title on a cover page belongs to the
// properties. Word shows what stands there, whatever the field itself holds.
import { withoutNoteSigns } from "#bridge/shared/office/note-signs.ts";
import type { OfficePackage } from "../office-package.ts";
import {
  child,
  childrenNamed,
  descendants,
  prefixedAttribute,
  type XmlElement,
} from "../xml-reader.ts";
import { escapeXml, innerXml, replaceInside, rewrite } from "../xml-writer.ts";
import { readRuns } from "./read-runs.ts";
import { replaceRuns, writeRun } from "./write-runs.ts";

/** An element of a part of the file. */
interface Place {
  part: string;
  element: XmlElement;
}

interface BoundField {
  /** Says where the text belongs. */
  binding: Place;
  /** Holds the text that other programs show. */
  content: XmlElement;
  text: string;
  mark: string;
  source: Place | undefined;
}

const textParts = new Set(["header", "footer", "footnotes", "endnotes"]);

/** By the ids that Word gives them. Any other is that of a part which somebody has added. */
const propertyParts = new Map([
  ["{6C3C8BC8-F283-45AE-878A-BAB7291924A1}", "core-properties"],
  ["{6668398D-A668-4E3E-A5EB-62B293D839F1}", "extended-properties"],
]);

/** Puts into the fields of a document what Word shows there. */
export function fillBoundFields(archive: OfficePackage, main: string): void {
  const changes = findBoundFields(archive, main).flatMap(({ binding, content, text, source }) => {
    const shown = source?.element.text;
    if (!shown || shown === text) return [];
    const [place = content] = descendants(content, "p");
    const runs = readRuns(place);
    const written =
      runs.length > 0
        ? replaceInside(place, replaceRuns(runs, { text: shown }))
        : innerXml(place) + writeRun({ text: shown });
    return { part: binding.part, element: place, markup: rewrite(place, {}, written) };
  });
  replace(archive, changes);
}

/** What the fields hold, to find those that are edited. */
export const noteFields = (archive: OfficePackage, main: string): Set<string> =>
  new Set(
    [...findBoundFields(archive, main), ...findPrompts(archive, main)].map(({ mark }) => mark),
  );

/** Has Word show what was written into fields, too. */
export function keepEditedFields(archive: OfficePackage, main: string, noted: Set<string>): void {
  const filled = findPrompts(archive, main).filter(({ mark }) => !noted.has(mark));
  replace(
    archive,
    filled.flatMap(({ signs }) => signs.map((sign) => ({ ...sign, markup: "" }))),
  );
  const fields = findBoundFields(archive, main);
  const changes = fields
    .filter(({ mark }) => !noted.has(mark))
    .map(({ binding, text, source }) => {
      const isSame = ({ source: other }: BoundField) =>
        other?.part === source?.part && other?.element === source?.element;
      // Where only one of several fields was edited, it goes its own way.
      return source && fields.filter(isSame).every((other) => other.text === text)
        ? { ...source, markup: rewrite(source.element, { "xsi:nil": undefined }, escapeXml(text)) }
        : { ...binding, markup: "" };
    });
  replace(archive, changes);
}

function replace(archive: OfficePackage, changes: (Place & { markup: string })[]): void {
  for (const [part, all] of Map.groupBy(changes, (change) => change.part)) {
    const markups = new Map(all.map(({ element, markup }) => [element, markup]));
    archive.setContent(part, replaceInside(archive.xml(part), [...markups]));
  }
}

/** The parts with fields of a kind: a large document is not searched for nothing. */
function findParts(archive: OfficePackage, main: string, kind: string): string[] {
  const others = archive.relationships(main).filter(({ type }) => textParts.has(type));
  return [main, ...others.map(({ target }) => target)].filter((part) =>
    archive.text(part).includes(`:${kind}`),
  );
}

function readField(content: XmlElement): string {
  const paragraphs = descendants(content, "p");
  return (paragraphs.length > 0 ? paragraphs : [content])
    .map((each) =>
      readRuns(each)
        .map(({ run }) => withoutNoteSigns(run.text))
        .join(""),
    )
    .join("\n");
}

const idOf = (properties: XmlElement | undefined) =>
  prefixedAttribute(child(properties, "id"), "val");

/**
 * Fields that ask for their text, as "Click to enter a name". What is written there would stay grey, and go with the
 * next click into it.
 */
function findPrompts(archive: OfficePackage, main: string): { signs: Place[]; mark: string }[] {
  return findParts(archive, main, "showingPlcHdr").flatMap((part) => {
    const read = (element: XmlElement): { signs: Place[]; mark: string }[] => {
      const [properties, content] = [child(element, "sdtPr"), child(element, "sdtContent")];
      const sign = child(properties, "showingPlcHdr");
      if (!sign || !content) return element.children.flatMap(read);
      const signs = [sign, ...descendants(content, "rStyle")].map((one) => ({
        part,
        element: one,
      }));
      return [{ signs, mark: `prompt ${idOf(properties)} ${readField(content)}` }];
    };
    return read(archive.xml(part));
  });
}

function findBoundFields(archive: OfficePackage, main: string): BoundField[] {
  return findParts(archive, main, "dataBinding").flatMap((part) => {
    const read = (element: XmlElement): BoundField[] => {
      const properties = child(element, "sdtPr");
      const [content, binding] = [child(element, "sdtContent"), child(properties, "dataBinding")];
      // The rows of a list are bound as a whole, and the fields in them, too.
      if (!content || !binding || child(properties, "repeatingSection"))
        return element.children.flatMap(read);
      const text = readField(content);
      // A date or a choice is stored in another form than it is shown.
      const source = child(properties, "text") && findSource(archive, main, binding);
      return [
        {
          binding: { part, element: binding },
          content,
          text,
          mark: `${idOf(properties)} ${text}`,
          source,
        },
      ];
    };
    return read(archive.xml(part));
  });
}

function findSource(archive: OfficePackage, main: string, binding: XmlElement): Place | undefined {
  const id = prefixedAttribute(binding, "storeItemID") ?? "";
  const properties = propertyParts.get(id);
  const part = properties
    ? archive.relatedPart("", properties)
    : archive
        .relationships(main)
        .filter(({ type }) => type === "customXml")
        .map(({ target }) => target)
        .find(
          (each) => prefixedAttribute(archive.relatedXml(each, "customXmlProps"), "itemID") === id,
        );
  if (!part) return undefined;
  // Word writes paths such as /ns0:offer[1]/ns0:price[1].
  const [, ...steps] = (prefixedAttribute(binding, "xpath") ?? "").split("/");
  const root = archive.xml(part);
  let found: XmlElement | undefined = { ...root, children: [root] };
  for (const step of steps) {
    const [, name = "", number = 1] = /^(?:[^:]+:)?([^:[\]@()]+)(?:\[(\d+)\])?$/.exec(step) ?? [];
    found = childrenNamed(found, name)[Number(number) - 1];
  }
  return found && found !== root && found.children.length === 0
    ? { part, element: found }
    : undefined;
}
