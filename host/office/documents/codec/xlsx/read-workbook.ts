/*
 * Reads a whole xlsx package into the tree that the rest of the program works with.
 * `parseWorkbookParts` comes first, as cells can't be read without what it collects: shared
 * strings, date styles and the epoch. `readWorkbook` then parses the sheets one by one, turning
 * rows into tree rows while the parser runs, and adds merged and painted ranges. Defined names and
 * tables come last and are looked up through the same list of sheets.
 */
import type { CellRange } from "#bridge/shared/office/formula/addresses.ts";
import { rangeOf, readReference } from "#bridge/shared/office/formula/references.ts";
import type { SheetRow, StyleTables, WorkbookTree } from "#bridge/shared/office/workbook-tree.ts";
import { OfficePackage } from "../office-package.ts";
import { withoutUndefined } from "../values.ts";
import {
  child,
  childrenNamed,
  isTrue,
  parseXml,
  prefixedAttribute,
  type XmlElement,
} from "../xml-reader.ts";
import { readStringItem, readStruckOut } from "./cell-text.ts";
import { readFunctionNames } from "./formulas.ts";
import { epochOf, isDateFormat } from "./dates.ts";
import { findCoveredCells } from "./covered-cells.ts";
import { type CellContext, createRowReader, readColumns, readValidations } from "./read-sheet.ts";
import { readStyleTables } from "./read-styles.ts";
import { readTable } from "./read-table.ts";

export interface SheetEntry {
  /** The sheet's element in the workbook's list. */
  element: XmlElement;
  name: string;
  /** Absent for a sheet that has no cells, such as one that is a chart. */
  path?: string;
}

export interface ParsedWorkbook extends CellContext {
  path: string;
  sheets: SheetEntry[];
  styles: StyleTables;
}

export function readWorkbook(source: Uint8Array): WorkbookTree {
  const archive = OfficePackage.open(source);
  const workbook = parseWorkbookParts(archive);
  const worksheets = workbook.sheets.flatMap(({ name, path }) => {
    // Sheets without cells are left out here, so a position in `worksheets` can differ from one in
    // `workbook.sheets`.
    if (!path) return [];
    const rows: SheetRow[] = [];
    const readRow = createRowReader(workbook);
    // The elements of all cells at once would take several times the memory of the tree.
    const sheet = parseXml(archive.text(path), {
      from: "sheetData",
      take: (element) => rows.push(readRow(element).row),
    });
    const merges = childrenNamed(child(sheet, "mergeCells"), "mergeCell");
    const merged = readRanges(merges.map(({ attributes }) => attributes.ref));
    // Needs `rows` complete, which it is once `parseXml` has returned.
    const covered = findCoveredCells(merged, rows);
    const painted = findPaintedRanges(archive, path, sheet);
    return {
      name,
      columns: readColumns(sheet),
      rows,
      ...(merged.length > 0 && { merged }),
      ...(covered.length > 0 && { covered }),
      ...(painted.length > 0 && { painted }),
      dataValidations: readValidations(sheet),
      sourceId: path,
    };
  });
  const names = readNames(archive, workbook);
  return { worksheets, ...workbook.styles, ...(names && { names }), source };
}

/**
 * Missing and empty references are dropped, so callers can pass on attributes unchecked.
 */
const readRanges = (refs: (string | undefined)[]): CellRange[] =>
  refs.flatMap((ref) => (ref ? rangeOf(readReference("", ref)) : []));

/**
 * Collects the ranges whose look comes from a table, a pivot table or a conditional format. A
 * table has its `ref` on the root element, a pivot table on its `location` child.
 */
function findPaintedRanges(archive: OfficePackage, path: string, sheet: XmlElement): CellRange[] {
  const tables = archive
    .relationships(path)
    .filter(({ type }) => type === "table" || type === "pivotTable")
    .map(({ target }) => archive.xml(target))
    .map((table) => (child(table, "location") ?? table).attributes.ref);
  // One rule can cover several ranges: "A1:A5 C1:C5" gives two. A rule without `sqref` gives
  // undefined, which `readRanges` drops.
  const rules = childrenNamed(sheet, "conditionalFormatting").flatMap(({ attributes }) =>
    attributes.sqref?.split(/\s+/),
  );
  return readRanges([...tables, ...rules]);
}

/** Undefined when the workbook has none, as most. */
function readNames(archive: OfficePackage, { path, sheets }: ParsedWorkbook) {
  // Names with the prefix `_xlnm.` are those the format reserves for itself, such as print areas.
  // `localSheetId` counts all sheets of the workbook's list, also those without cells, so it is
  // looked up in `sheets`. It is text, so "0" passes the test and finds the first sheet.
  const defined = childrenNamed(child(archive.xml(path), "definedNames"), "definedName")
    .filter(({ attributes }) => !attributes.name?.startsWith("_xlnm."))
    .map(({ attributes, text }) => ({
      name: attributes.name ?? "",
      formula: readFunctionNames(text),
      sheet: attributes.localSheetId && sheets[Number(attributes.localSheetId)]?.name,
    }));
  // For a sheet without a path, the filter lets nothing through, whatever the empty path finds.
  const tables = sheets.flatMap((sheet) =>
    archive
      .relationships(sheet.path ?? "")
      .filter(({ type }) => sheet.path && type === "table")
      .map(({ target }) => readTable(archive.xml(target), sheet.name)),
  );
  return defined.length + tables.length > 0 ? { defined, tables } : undefined;
}

/** Everything but the sheets' own parts. */
export function parseWorkbookParts(archive: OfficePackage): ParsedWorkbook {
  const path = archive.mainPart("workbook");
  const root = archive.xml(path);
  const related = (type: string) => archive.relatedXml(path, type);
  const styles = readStyleTables(related("styles"), related("theme"));
  const calculation = child(root, "calcPr")?.attributes;
  // Holds only the codes that the file spells out. For another id `isDateFormat` gets undefined
  // and has the number alone to go by.
  const formatCodes = new Map(styles.numFmts.map((each) => [each.numFmtId, each.formatCode]));
  // Only worksheets get in, so a chart sheet finds no path below and counts as a sheet without
  // cells.
  const sheetPaths = new Map(
    archive
      .relationships(path)
      .filter(({ type }) => type === "worksheet")
      .map(({ id, target }) => [id, target]),
  );
  const sheets = childrenNamed(child(root, "sheets"), "sheet").map((element) => ({
    element,
    name: element.attributes.name ?? "",
    path: sheetPaths.get(prefixedAttribute(element, "id") ?? ""),
  }));
  const paths = sheets.flatMap((sheet) => sheet.path ?? []);
  // Sheets are told apart by path, also as the `sourceId` in the tree, so two entries for one part
  // could not be kept separate.
  if (new Set(paths).size < paths.length) throw new Error("Two of its sheets are the same part");
  // `isDateStyle` and `sharedStrings` keep the order of the file, because cells refer to both by
  // position. `hasOldResults` holds when the file asks for a full calculation on load and doesn't
  // say that the last one was completed.
  return {
    path,
    styles,
    sheets,
    characterCount: 0,
    hasOldResults: isTrue(calculation?.fullCalcOnLoad) && !isTrue(calculation?.calcCompleted),
    epoch: epochOf(isTrue(child(root, "workbookPr")?.attributes.date1904)),
    isDateStyle: styles.cellXfs.map(({ numFmtId }) =>
      isDateFormat(numFmtId, formatCodes.get(numFmtId)),
    ),
    sharedStrings: childrenNamed(related("sharedStrings"), "si").map((item, index) => {
      // An item with runs becomes an object that remembers its position in `sourceId`. With that,
      // `writeValue` in write-cells.ts can point an unchanged cell at the same entry again. An
      // item without runs is just its text.
      const text = readStringItem(item);
      return child(item, "r")
        ? withoutUndefined({ text, marked: readStruckOut(item), sourceId: String(index) })
        : text;
    }),
  };
}
