import type { Paragraph, Run, RunFormat } from "#bridge/shared/office/document-tree.ts";
import { findOwners } from "../text-owners.ts";
import { isSameData } from "../values.ts";
import { child } from "../xml-reader.ts";
import { escapeXml, outerXml, type Replacement } from "../xml-writer.ts";
import { w } from "./markup.ts";
import { type ParsedRun, textOfRunChild } from "./read-runs.ts";
import { runProperties, writeProperties } from "./write-properties.ts";

/** Where a paragraph was split. No file can hold this character. */
export const paragraphBreak = "\uFFFF";

const specialCharacters = new Map([
  ["\n", w("br")],
  ["\t", w("tab")],
  ["\u2011", w("noBreakHyphen")],
  ["\u00ad", w("softHyphen")],
]);

/** An edited run says whether it has these. What else it omits comes from the run that was read. */
const withoutEmphasis: RunFormat = { bold: false, italic: false, underline: false, strike: false };

export function runsOf({ text, children = [] }: Paragraph): Run[] {
  if (text !== undefined) return [{ text }];
  return children.map((run) => (typeof run === "string" ? { text: run } : run));
}

export function writeRun(
  { text, ...format }: Run,
  properties = writeProperties("rPr", runProperties(format)),
): string {
  if (text === paragraphBreak) return text;
  const pieces = (text ?? "")
    .replaceAll("\r", "")
    .split(/([\n\t\u2011\u00ad])/)
    .filter(Boolean)
    .map(
      (piece) =>
        specialCharacters.get(piece) ?? w("t", { "xml:space": "preserve" }, escapeXml(piece)),
    );
  return pieces.length > 0 ? w("r", {}, properties, pieces) : "";
}

/**
 * Spreads the edited text of a paragraph over the runs that it had, so that each word keeps its
 * font and its link, and whatever stands between the runs stays in place.
 */
export function replaceRuns(oldRuns: ParsedRun[], paragraph: Paragraph): Replacement[] {
  const runs = runsOf(paragraph);
  const newText = runs.map(({ text }) => text).join("");
  const owners = findOwners(
    oldRuns.map(({ run }) => run.text),
    newText,
  ).map((owner, at, all) => (newText[at] === paragraphBreak ? (all[at + 1] ?? owner) : owner));
  const emphasis = paragraph.text === undefined ? withoutEmphasis : {};
  const pieces = oldRuns.map((): Run[] => []);
  let offset = 0;
  for (const run of runs) {
    let start = 0;
    for (let end = 1; end <= run.text.length; end++) {
      const owner = owners[offset + start] ?? 0;
      if (end < run.text.length && owners[offset + end] === owner) continue;
      const text = run.text.slice(start, end);
      pieces[owner]?.push({ ...oldRuns[owner]?.run, ...emphasis, ...run, text });
      start = end;
    }
    offset += run.text.length;
  }
  return oldRuns.map((old, index) => [old.element, rewriteRun(old, pieces[index] ?? [])]);
}

function rewriteRun({ element, run }: ParsedRun, pieces: Run[]): string {
  const asRead = runProperties(run);
  const [only] = pieces;
  if (pieces.length === 1 && only?.text === run.text && isSameData(runProperties(only), asRead))
    return outerXml(element);

  const old = { element: child(element, "rPr"), asRead };
  const write = (piece: Run) => writeRun(piece, writeProperties("rPr", runProperties(piece), old));

  // What is typed behind a word leaves the reading that stands above that.
  const isMoreThanText = element.children.some(({ name }) =>
    /^(ruby|AlternateContent)$/.test(name),
  );
  const [first, ...others] = pieces;
  if (
    isMoreThanText &&
    first?.text.startsWith(run.text) &&
    isSameData(runProperties(first), asRead)
  )
    return [
      outerXml(element),
      write({ ...first, text: first.text.slice(run.text.length) }),
      ...others.map(write),
    ].join("");

  const content = element.children.filter((each) => each !== old.element);
  const firstText = content.findIndex((each) => textOfRunChild(each) !== undefined);
  return content
    .flatMap((each, index) => {
      if (textOfRunChild(each) === undefined)
        return w("r", {}, old.element && outerXml(old.element), outerXml(each));
      if (index !== firstText) return [];
      return pieces.map(write);
    })
    .join("");
}
