import { noteSigns, readNoteSign } from "#bridge/shared/office/note-signs.ts";
import type { OfficePackage } from "../office-package.ts";
import { child, prefixedAttribute, type XmlElement } from "../xml-reader.ts";
import { innerXml, outerXml, rewrite } from "../xml-writer.ts";
import { readNoteReference } from "./read-runs.ts";

const reference = /<\w+:(comment|footnote|endnote)Reference\b[^>]*?\b\w+:id="([^"]+)"/g;
const commentRange = /<\w+:commentRange(?:Start|End)\b[^>]*?\b\w+:id="([^"]+)"[^>]*?\/>/g;
/** What stands within a text is a letter of it. */
const textOrSign = new RegExp(String.raw`<(?:\w+:)?t\b[^>]*>[^<]*|${noteSigns.source}`, "gu");

const findShown = (markup: string) =>
  new Set(Array.from(markup.matchAll(reference), ([, kind, id]) => `${kind} ${id}`));

const runsIn = (element: XmlElement): XmlElement[] =>
  element.children.flatMap((each) => [...(each.name === "r" ? [each] : []), ...runsIn(each)]);

/** Returns the id of the copy. */
function copyNote(archive: OfficePackage, path: string, kind: string, id: number): string {
  const part = archive.relatedPart(path, `${kind}s`);
  const notes = part ? archive.xml(part).children : [];
  const idOf = (note: XmlElement) => Number(prefixedAttribute(note, "id"));
  const note = notes.find((each) => idOf(each) === id);
  if (!part || !note) return "";
  const copy = String(Math.max(...notes.map(idOf)) + 1);
  const own = Object.keys(note.attributes).find((name) => name.endsWith(":id")) ?? "";
  // A second paragraph or place of the same name would make the file invalid.
  const markup = rewrite(note, { [own]: copy }).replaceAll(
    /\s\w+:(?:paraId|textId)="[^"]*"|<\w+:bookmark(?:Start|End)\b[^>]*>/g,
    "",
  );
  archive.setContent(part, innerXml(archive.xml(part)) + markup);
  return copy;
}

/** Writes the references of the notes whose signs stand elsewhere than in `former`. A copied sign gets a copy of the note. */
export function writeNoteSigns(archive: OfficePackage, path: string, former: XmlElement): void {
  const markup = innerXml(archive.xml(path));
  const [before, inPlace] = [findShown(former.source), findShown(markup)];
  let runs: Map<string, string> | undefined;
  const shown = new Set(inPlace);
  const written = markup.replaceAll(textOrSign, (sign) => {
    if (sign.startsWith("<")) return sign;
    const { kind, id } = readNoteSign(sign);
    runs ??= readNoteRuns(former);
    const run = runs.get(sign) ?? "";
    const isCopy = shown.has(`${kind} ${id}`);
    shown.add(`${kind} ${id}`);
    if (!isCopy) return run;
    const copy = copyNote(archive, path, kind, id);
    return copy && run.replace(/(Reference\b[^>]*?\b\w+:id=")[^"]+/, `$1${copy}`);
  });
  // The words that somebody has commented are gone from there.
  const left = written.replaceAll(commentRange, (mark, id: string) =>
    before.has(`comment ${id}`) && !inPlace.has(`comment ${id}`) ? "" : mark,
  );
  if (left !== markup) archive.setContent(path, left);
}

/** The run of each sign, with its looks and without other text. */
const readNoteRuns = (root: XmlElement): Map<string, string> =>
  new Map(
    runsIn(root).flatMap((run) =>
      run.children.flatMap((each): [string, string][] => {
        const sign = readNoteReference(each);
        const look = child(run, "rPr");
        return sign ? [[sign, rewrite(run, {}, [look && outerXml(look), outerXml(each)])]] : [];
      }),
    ),
  );
