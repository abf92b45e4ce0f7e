// What must follow in a workbook when its sheets are added, renamed, reordered or deleted.
import {
  deletedColumns,
  withoutColumns,
  withoutNames,
} from "#bridge/shared/office/formula/names.ts";
import type { TableRange } from "#bridge/shared/office/workbook-tree.ts";
import type { OfficePackage } from "../office-package.ts";
import { child, decodeEntities, type XmlElement } from "../xml-reader.ts";
import { escapeXml, rewrite, withoutDeclaration } from "../xml-writer.ts";
import { readTable } from "./read-table.ts";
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

const partWithFormulas =
  /(workbook|worksheets\/[^/]+|charts\/[^/]+|ctrlProps\/[^/]+)\.xml$|vmlDrawing\d*\.vml$/;
/** In elements, and in the attributes of buttons, lists and check boxes. */
const formulaText =
  /(<(?:\w+:)?(?:f|formula[12]?|definedName|FmlaLink|FmlaRange)(?:\s[^>]*[^/>])?>|\s(?:fmlaLink|fmlaRange|linkedCell|listFillRange)=")((?<=>)[^<]+|(?<=")[^"]+)/g;
const ruleMarkup =
  /<((?:\w+:)?(?:conditionalFormatting|dataValidation))(?:\s[^>]*)?(?<!\/)>.*?<\/\1>/gs;
const cellsOfRule = /(?<=\ssqref="|:sqref>)[^"<]+/;
const pivotPart = /pivotCacheDefinition\d*\.xml$/;
const pivotSource = /<(?:\w+:)?worksheetSource\s[^>]*>/g;

/**
 * `change` gets each formula with the path of its part: of cells, rules, names, charts and controls. Of a rule, it also
 * gets the cells.
 */
export function changeFormulas(
  archive: OfficePackage,
  change: (formula: string, path: string, cells?: string) => string,
): void {
  changeParts(archive, partWithFormulas, (content, path) => {
    const changeIn = (markup: string, cells?: string) =>
      markup.replace(
        formulaText,
        changedText((formula) => change(formula, path, cells)),
      );
    let [changed, at] = ["", 0];
    for (const { 0: rule, index } of content.matchAll(ruleMarkup)) {
      changed += changeIn(content.slice(at, index)) + changeIn(rule, cellsOfRule.exec(rule)?.[0]);
      at = index + rule.length;
    }
    return changed + changeIn(content.slice(at));
  });
}

/** `change` gets each element that names the cells of a pivot table. */
export const changePivotSources = (archive: OfficePackage, change: (source: string) => string) =>
  changeParts(archive, pivotPart, (content) => content.replace(pivotSource, change));

export function changeParts(
  archive: OfficePackage,
  parts: RegExp,
  change: (content: string, path: string) => string,
): void {
  for (const path of archive.paths.filter((each) => parts.test(each))) {
    const content = withoutDeclaration(archive.text(path));
    const changed = change(content, path);
    if (changed !== content) archive.set(path, changed);
  }
}

const changedText =
  (change: (formula: string) => string) => (match: string, start: string, text: string) => {
    const formula = decodeEntities(text);
    const changed = change(formula);
    return changed === formula ? match : start + escapeXml(changed);
  };

/** In formulas and pivot tables. `newNames` is as `renameSheetsInFormula` takes it. */
export function followSheetNames(
  archive: OfficePackage,
  newNames: ReadonlyMap<string, string | null>,
): void {
  if (newNames.size === 0) return;
  changeFormulas(archive, (formula) => renameSheetsInFormula(formula, newNames));
  changePivotSources(archive, (source) =>
    source.replace(/(?<=\bsheet=")[^"]*/, (sheet) => {
      const name = newNames.get(decodeEntities(sheet).toLowerCase());
      return name ? escapeXml(name) : sheet;
    }),
  );
}

const sheetPart = /worksheets\/[^/]+\.xml$/;
const tablePart = /tables\/[^/]+\.xml$/;
const columnFormula = /(<(?:\w+:)?(?:calculatedColumn|totalsRow)Formula(?:\s[^>]*)?>)([^<]+)/g;

const tableName = (archive: OfficePackage, path: string): string => {
  const { displayName, name = "" } = archive.xml(path).attributes;
  return displayName ?? name;
};

const tablesOf = (archive: OfficePackage, sheet: string): string[] =>
  archive.relationships(sheet).flatMap(({ type, target }) => (type === "table" ? target : []));

function changeTableFormulas(
  archive: OfficePackage,
  change: (formula: string, table: string) => string,
): void {
  changeParts(archive, tablePart, (content, path) => {
    const table = tableName(archive, path);
    return content.replace(
      columnFormula,
      changedText((formula) => change(formula, table)),
    );
  });
}

/** In formulas, also those of the tables themselves. */
export function followColumnNames(archive: OfficePackage, columns: readonly RenamedColumn[]): void {
  if (columns.length === 0) return;
  // Beside its own table, a formula may leave out the name.
  const sheets = archive.paths.filter((path) => sheetPart.test(path));
  const ownTables = new Map(
    sheets.flatMap((path) => {
      const [table, other] = tablesOf(archive, path);
      return table && !other ? [[path, tableName(archive, table)]] : [];
    }),
  );
  changeFormulas(archive, (formula, path) =>
    renameColumnsInFormula(formula, columns, ownTables.get(path)),
  );
  changeTableFormulas(archive, (formula, table) => renameColumnsInFormula(formula, columns, table));
}

export const readTables = (archive: OfficePackage): TableRange[] =>
  archive.paths
    .filter((path) => sheetPart.test(path))
    .flatMap((path) => tablesOf(archive, path))
    .map((path) => readTable(archive.xml(path)));

/** A file whose formulas read a table or a column that is gone counts as damaged. */
export function followDeletedColumns(archive: OfficePackage, former: readonly TableRange[]): void {
  const deleted = deletedColumns(former, readTables(archive));
  if (deleted.size === 0) return;
  changeFormulas(archive, (formula) => withoutColumns(formula, deleted));
  changeTableFormulas(archive, (formula) => withoutColumns(formula, deleted));
}

/** To be called when the table has just been removed, while its cells are still in their places. */
export const writeAddressesFor = (archive: OfficePackage, table: TableRange): void =>
  changeFormulas(archive, (formula) =>
    // What reads its own row stands in a cell, and the tree tells what is in there now.
    /#this row/i.test(formula)
      ? formula
      : (withoutNames(formula, { defined: [], tables: [table] }, { sheet: "", row: 0 }) ?? formula),
  );
