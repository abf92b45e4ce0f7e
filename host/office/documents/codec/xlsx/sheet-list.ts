// What must follow in a workbook when its sheets are added, renamed, reordered or deleted.
import type { OfficePackage } from "../office-package.ts";
import { child, decodeEntities, type XmlElement } from "../xml-reader.ts";
import { escapeXml, innerXml, rewrite } from "../xml-writer.ts";
import { renameColumnsInFormula, type RenamedColumn, renameSheetsInFormula } from "./formulas.ts";

/** Names and views refer to sheets by position. `newPositions` has -1 for a deleted sheet. */
export function followSheetPositions(
  workbook: XmlElement,
  newPositions: number[],
): Record<string, string> {
  if (newPositions.every((position, index) => position === index)) return {};
  const rewriteList = (name: string, rewriteEntry: (entry: XmlElement) => string) => {
    const list = child(workbook, name);
    const entries = list?.children.map(rewriteEntry).join("");
    return list && entries ? rewrite(list, {}, entries) : "";
  };
  return {
    bookViews: rewriteList("bookViews", (view) => {
      const activeTab = Math.max(0, newPositions[Number(view.attributes.activeTab ?? 0)] ?? 0);
      return rewrite(view, { activeTab, firstSheet: undefined });
    }),
    definedNames: rewriteList("definedNames", (name) => {
      const localSheetId = newPositions[Number(name.attributes.localSheetId)];
      return localSheetId === -1 ? "" : rewrite(name, { localSheetId });
    }),
  };
}

export const partWithFormulas =
  /(workbook|worksheets\/[^/]+|charts\/[^/]+|pivotCacheDefinition\d*)\.xml$/;
export const formulaText = /(<(?:\w+:)?(?:f|formula[12]?|definedName)(?:\s[^>]*[^/>])?>)([^<]+)/g;
const pivotSource = /(<(?:\w+:)?worksheetSource\s[^>]*?\bsheet=")([^"]*)/g;

/** In cells, rules, names, charts and pivot tables. `newNames` is as `renameSheetsInFormula` takes it. */
export function followSheetNames(
  archive: OfficePackage,
  newNames: ReadonlyMap<string, string | null>,
): void {
  if (newNames.size === 0) return;
  for (const path of archive.paths.filter((each) => partWithFormulas.test(each))) {
    const content = innerXml(archive.xml(path));
    const renamed = content
      .replace(formulaText, (match, start: string, text: string) => {
        const formula = decodeEntities(text);
        const newFormula = renameSheetsInFormula(formula, newNames);
        return newFormula === formula ? match : start + escapeXml(newFormula);
      })
      .replace(pivotSource, (match, start: string, sheet: string) => {
        const name = newNames.get(decodeEntities(sheet).toLowerCase());
        return name ? start + escapeXml(name) : match;
      });
    if (renamed !== content) archive.setContent(path, renamed);
  }
}

const tablePart = /tables\/[^/]+\.xml$/;
const columnFormula = /(<(?:\w+:)?(?:calculatedColumn|totalsRow)Formula(?:\s[^>]*)?>)([^<]+)/g;

/** In cells, rules, names, charts and the tables themselves. */
export function followColumnNames(archive: OfficePackage, columns: readonly RenamedColumn[]): void {
  if (columns.length === 0) return;
  for (const path of archive.paths) {
    const isTable = tablePart.test(path);
    if (!isTable && !partWithFormulas.test(path)) continue;
    const root = archive.xml(path);
    const content = innerXml(root);
    const own = isTable ? (root.attributes.displayName ?? root.attributes.name) : undefined;
    const renamed = content.replace(
      isTable ? columnFormula : formulaText,
      (match, start: string, text: string) => {
        const formula = decodeEntities(text);
        const newFormula = renameColumnsInFormula(formula, columns, own);
        return newFormula === formula ? match : start + escapeXml(newFormula);
      },
    );
    if (renamed !== content) archive.setContent(path, renamed);
  }
}
