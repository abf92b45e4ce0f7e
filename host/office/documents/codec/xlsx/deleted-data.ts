// Beside its cells, a workbook stores texts and the sources of pivot tables. What was deleted must go there, too:
// the user may send the file to somebody who is not to know it.
import type { OfficePackage } from "../office-package.ts";
import { child, childrenNamed, prefixedAttribute, type XmlElement } from "../xml-reader.ts";
import { outerXml, replaceInside, rewrite } from "../xml-writer.ts";

const sharedText = /<(?:\w+:)?c\s[^>]*?\bt=["']s["'][^>]*>.*?<(?:\w+:)?v>(\d+)</gs;

/** Cells name their texts by number, so the others keep their places. */
export function clearUnusedTexts(archive: OfficePackage, workbookPath: string): void {
  const path = archive.relatedPart(workbookPath, "sharedStrings");
  if (!path) return;
  const used = new Set(
    pathsOf(archive, workbookPath, "worksheet").flatMap((sheet) =>
      Array.from(archive.text(sheet).matchAll(sharedText), ([, index]) => Number(index)),
    ),
  );
  const texts = archive.xml(path);
  const unused = childrenNamed(texts, "si").filter(
    (item, index) => item.children.length > 0 && !used.has(index),
  );
  if (unused.length === 0) return;
  const cleared = unused.map((item) => [item, rewrite(item, {}, "<t/>")] as const);
  archive.setContent(path, replaceInside(texts, cleared));
}

/** The list without the sources that no pivot table has any more. */
export function usedPivotCaches(
  archive: OfficePackage,
  workbookPath: string,
  workbook: XmlElement,
): string | undefined {
  const list = child(workbook, "pivotCaches");
  if (!list) return undefined;
  const tables = pathsOf(archive, workbookPath, "worksheet").flatMap((sheet) =>
    pathsOf(archive, sheet, "pivotTable"),
  );
  const used = new Set(tables.flatMap((table) => pathsOf(archive, table, "pivotCacheDefinition")));
  const ids = new Set(
    archive.relationships(workbookPath).flatMap(({ id, target }) => (used.has(target) ? id : [])),
  );
  const left = list.children.filter((cache) => ids.has(prefixedAttribute(cache, "id") ?? ""));
  return left.length > 0 ? rewrite(list, {}, left.map(outerXml)) : "";
}

const pathsOf = (archive: OfficePackage, from: string, wanted: string) =>
  archive.relationships(from).flatMap(({ type, target }) => (type === wanted ? target : []));
