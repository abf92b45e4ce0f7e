// What a reader doesn't see in a file, or sees in another way than its text says.
import { columnLettersFromOne, maxSheetColumns } from "#bridge/shared/office/cell-references.ts";
import type { OfficePackage } from "../office-package.ts";
import { child, descendants, isTrue, parseXml, type XmlElement } from "../xml-reader.ts";
import { type Place, textIn } from "./places.ts";

/** Words that a reader doesn't see, or sees struck out, where their tree can't say so. */
export function unlikeTheRest(archive: OfficePackage, { path, name }: Place): string[] {
  const text = archive.text(path);
  if (!/\sstrike="|<(?:\w+:)?cNvPr\s[^>]*\shidden="/.test(text)) return [];
  const root = archive.xml(path);
  const place = name && ` on ${name}`;
  const runs = descendants(root, "r").map((run) => ({ run, format: child(run, "rPr") }));
  const note = (what: string, found: XmlElement[]) => {
    const words = found.map(textIn).filter((each) => each.trim());
    return words.length > 0
      ? [`${what}${place}: ${words.map((each) => JSON.stringify(each)).join(", ")}`]
      : [];
  };
  return [
    ...note(
      "Hidden text",
      ["sp", "grpSp", "graphicFrame"]
        .flatMap((kind) => descendants(root, kind))
        .filter(({ children: [head] }) => isTrue(child(head, "cNvPr")?.attributes.hidden)),
    ),
    ...note(
      "Struck out",
      runs
        .filter(({ format }) => /^(?:sng|dbl)Strike$/.test(format?.attributes.strike ?? ""))
        .map(({ run }) => run),
    ),
  ];
}

/** In characters. In a narrower one, nobody sees any. */
const narrowestColumn = 0.3;

/** A price list for customers is not to hold what somebody has hidden in its source. */
export function hiddenIn(
  archive: OfficePackage,
  { path, name, state = "visible" }: Place,
): string[] {
  if (state !== "visible") return [`The sheet ${name} is hidden`];
  const text = archive.text(path);
  if (/<(?:\w+:)?sld\s(?:[^>]*\s)?show="(?:0|false)"/.test(text)) return [`${name} is hidden`];
  const head = text.slice(0, text.search(/<(?:\w+:)?sheetData\b/));
  const [list] = /<(?:\w+:)?cols>.*<\/(?:\w+:)?cols>/s.exec(head) ?? [];
  return (list ? parseXml(list).children : []).flatMap(({ attributes }) => {
    const { min, max, hidden, width = narrowestColumn } = attributes;
    const isHidden = isTrue(hidden) || Number(width) < narrowestColumn;
    // Many hide all that is empty at the right.
    if (!isHidden || Number(max) >= maxSheetColumns) return [];
    const [first, last] = [min, max].map((column) => columnLettersFromOne(Number(column)));
    return `${name}!${first}:${last} is hidden`;
  });
}
