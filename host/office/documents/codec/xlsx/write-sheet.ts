/*
 * Brings a sheet's XML part into line with its tree and leaves alone what does not differ. The
 * part is read again, each piece is compared as data, and the markup of those that differ gathers
 * in one record, spliced into the root at the end. Row changes go through a map of placed rows
 * that the helpers share: table headers are named in it first, and dimension, cells, hyperlinks,
 * merges and table columns are then derived from it. Renamed table columns leave through the
 * context, for the caller to carry into formulas.
 */
import { columnFromOne, columnLettersFromOne } from "#bridge/shared/office/cell-references.ts";
import type {
  CellValue,
  ColumnWidth,
  DataValidation,
  Worksheet,
} from "#bridge/shared/office/workbook-tree.ts";
import { parseCellAddress } from "#bridge/shared/office/formula/addresses.ts";
import { formatWithCode } from "#bridge/shared/office/formula/number-formats.ts";
import { userForms } from "#bridge/shared/office/local-forms.ts";
import { serialEpoch } from "#bridge/shared/office/typed-text.ts";
import { namespaces, type OfficePackage } from "../office-package.ts";
import { followText } from "../shown-addresses.ts";
import { isSameData, whole } from "../values.ts";
import { child, childrenNamed, type XmlElement } from "../xml-reader.ts";
import { escapeXml, replaceInside, rewrite, setChildren, tag, words } from "../xml-writer.ts";
import { textOfValue } from "./cell-text.ts";
import { dateToSerial } from "./dates.ts";
import { readColumns, readRows, readValidations } from "./read-sheet.ts";
import type { RenamedColumn } from "./formulas.ts";
import { writeMerges } from "./write-merges.ts";
import { type PlacedRow, placeRows, type WriteContext, writeRows } from "./write-cells.ts";

/**
 * SpreadsheetML fixes the sequence of a worksheet's children, so a newly added element has to be
 * placed by this list and not appended.
 */
const sheetOrder = words(`sheetPr dimension sheetViews sheetFormatPr cols sheetData sheetCalcPr
  sheetProtection protectedRanges scenarios autoFilter sortState dataConsolidate customSheetViews
  mergeCells phoneticPr conditionalFormatting dataValidations hyperlinks printOptions pageMargins
  pageSetup headerFooter rowBreaks colBreaks customProperties cellWatches ignoredErrors smartTags
  drawing legacyDrawing legacyDrawingHF picture oleObjects controls webPublishItems tableParts
  extLst`);

/** Rewrites what differs from the sheet's part, and returns whether there was any such thing. */
export function writeSheet(
  archive: OfficePackage,
  path: string,
  sheet: Worksheet,
  context: WriteContext,
): boolean {
  const root = archive.xml(path);
  const oldRows = readRows(root, context);
  const changes: Record<string, string> = {};

  const columns = sheet.cols ?? sheet.columns;
  if (columns && !isSameData(columns, readColumns(root))) changes.cols = writeColumns(columns);

  // Missing validations count as an empty list and so take away those of the part, whereas missing
  // columns leave the part's own alone.
  const validations = sheet.dataValidations ?? [];
  if (!isSameData(validations, readValidations(root)))
    changes.dataValidations = writeValidations(validations, root);

  const rowsAsRead = oldRows.map(({ row }) => row);
  // The new column of a table has no header yet.
  const hasMoved = Boolean(sheet.moves?.length);
  if (context.hasOldResults || hasMoved || !isSameData(sheet.rows, rowsAsRead)) {
    const rows = placeRows(sheet.rows);
    const tables = archive.relationships(path).filter(({ type }) => type === "table");
    // Comes before the range, the cells and the links are derived, because it adds or alters
    // header cells in the map itself. The header of an inserted column would otherwise be missing
    // from them.
    for (const { target } of tables) nameTableHeaders(archive.xml(target), rows);
    changes.dimension = tag("dimension", { ref: usedRange(rows) });
    changes.sheetData = tag("sheetData", {}, writeRows(rows, oldRows, context));
    const links = followLinks(archive, path, { before: placeRows(rowsAsRead), now: rows });
    if (links !== undefined) changes.hyperlinks = links;
    const merges = writeMerges(root, rows, oldRows);
    if (merges !== undefined) changes.mergeCells = merges;
    // Reads the header texts settled above. The list in the context is shared by all sheets, as a
    // formula on one may name a table on another.
    for (const { target } of tables)
      context.renamedColumns.push(...renameTableColumns(archive, target, rows));
  }

  if (Object.keys(changes).length === 0) return false;
  const attributes = { xmlns: namespaces.sheet, ...root.attributes };
  archive.setContent(path, setChildren(root, sheetOrder, changes), attributes);
  return true;
}

/** Undefined when all lead to where they did. */
function followLinks(
  archive: OfficePackage,
  path: string,
  rows: Record<"before" | "now", Map<number, PlacedRow>>,
): string | undefined {
  const list = child(archive.xml(path), "hyperlinks");
  const followed = childrenNamed(list, "hyperlink").flatMap((element) => {
    const place = parseCellAddress(element.attributes.ref ?? "");
    // Parsed addresses count from zero and the maps from one: A3 is row 2 and column 0 here, and
    // is looked up as row 3, cell 1. A cell that is not found gives an empty text.
    const textIn = (all: Map<number, PlacedRow>) =>
      place ? textOfValue(all.get(place.row + 1)?.cells.get(place.col + 1)?.value) : "";
    const texts = { before: textIn(rows.before), now: textIn(rows.now) };
    return followText(archive, path, { element, ...texts });
  });
  return list && followed.length > 0 ? rewrite(list, {}, replaceInside(list, followed)) : undefined;
}

/**
 * Spans from A1 to the outermost row and column that hold a cell: with cells in B2 and D7 it is
 * A1:D7, with none A1:A1. A row without cells does not extend it.
 */
function usedRange(rows: Map<number, PlacedRow>): string {
  let [lastRow, lastColumn] = [1, 1];
  for (const [rowNumber, { cells }] of rows) {
    if (cells.size === 0) continue;
    lastRow = Math.max(lastRow, rowNumber);
    lastColumn = Math.max(lastColumn, ...cells.keys());
  }
  return `A1:${columnLettersFromOne(lastColumn)}${lastRow}`;
}

function writeColumns(columns: ColumnWidth[]): string {
  const entries = columns.map(({ min, max, width, style }) =>
    tag("col", { min: whole(min), max: whole(max), width, style, customWidth: true }),
  );
  return entries.length > 0 ? tag("cols", {}, entries) : "";
}

/**
 * A sourceId is the position of the old element, which is rewritten so that what the tree lacks
 * stays, such as a second formula. Without a sourceId the position is NaN, no element is found and
 * a new one is made.
 */
function writeValidations(validations: DataValidation[], sheet: XmlElement): string {
  const oldElements = childrenNamed(child(sheet, "dataValidations"), "dataValidation");
  const entries = validations.map(({ sourceId, type, sqref, allowBlank, formula1 }) => {
    const attributes = { type, allowBlank, sqref };
    const formula = formula1 && tag("formula1", {}, escapeXml(formula1));
    const old = oldElements[Number(sourceId)];
    if (!old) return tag("dataValidation", { ...attributes, showErrorMessage: true }, formula);
    return rewrite(
      old,
      attributes,
      setChildren(old, ["formula1", "formula2"], { formula1: formula }),
    );
  });
  return entries.length > 0 ? tag("dataValidations", { count: entries.length }, entries) : "";
}

const isRichText = (value: CellValue | undefined) =>
  typeof value === "object" && !(value instanceof Date);

const textOfHeading = (value: CellValue | undefined) =>
  value instanceof Date
    ? formatWithCode(userForms.dateFormat, dateToSerial(value, serialEpoch))
    : textOfValue(value);

/**
 * In a table, each header cell has a text of its own. Else the file counts as damaged, and the table is lost with the
 * repair. So 2026 becomes a text, a second "Price" becomes "Price2", and an empty cell, such as one that was just
 * inserted, gets the name of its column.
 */
function nameTableHeaders(table: XmlElement, rows: Map<number, PlacedRow>): void {
  const { ref = "", headerRowCount } = table.attributes;
  // The first digits of the range are its top row: B3:D9 gives 3. Without a range the lookup is
  // for NaN and finds no row.
  const placed = rows.get(Number(/\d+/.exec(ref)?.[0]));
  if (headerRowCount === "0" || !placed) return;
  const header = placed.cells;
  const columns = childrenNamed(child(table, "tableColumns"), "tableColumn").map(
    ({ attributes: { name = "" } }, index) => {
      const column = columnFromOne(ref) + index;
      const text = textOfHeading(header.get(column)?.value) || name;
      return { column, text, isOld: text === name };
    },
  );
  const taken = new Set<string>();
  // Columns that keep their name go first, so the newcomer gets the number wherever it stands. If
  // Qty is changed to Price to the left of an old Price, the left one becomes Price2. Case does
  // not count, so price clashes with Price too.
  for (const { column, text } of columns.toSorted((a, b) => Number(b.isOld) - Number(a.isOld))) {
    let value = text;
    // The number follows the original text, not the last attempt: a third Price becomes Price3,
    // not Price23.
    for (let number = 2; taken.has(value.toLowerCase()); number++) value = text + number;
    taken.add(value.toLowerCase());
    const cell = header.get(column);
    // A text with formats of its own keeps them.
    const isKept = isRichText(cell?.value) && textOfValue(cell?.value) === value;
    // The formula goes because a header holds fixed text. The rest of the cell, such as its style,
    // is carried over.
    if (!isKept) header.set(column, { ...cell, formula: undefined, value });
  }
  // Else the row of the file would be taken as it is.
  placed.row = { ...placed.row, cells: [...header.values()] };
}

/** A table repeats the texts of its header cells, and a file where they differ counts as damaged. */
function renameTableColumns(
  archive: OfficePackage,
  path: string,
  rows: Map<number, PlacedRow>,
): RenamedColumn[] {
  const table = archive.xml(path);
  const { ref = "", headerRowCount, name = "", displayName = name } = table.attributes;
  const header = rows.get(Number(/\d+/.exec(ref)?.[0]))?.cells;
  if (headerRowCount === "0" || !header) return [];
  const columns = childrenNamed(child(table, "tableColumns"), "tableColumn").map(
    (element, index) => {
      const from = element.attributes.name ?? "";
      const text = textOfValue(header.get(columnFromOne(ref) + index)?.value);
      // A line break is spelled out in the name of a column, so a header of Net, a break and Price
      // gives Net_x000a_Price. An empty header leaves the name as it was.
      return { element, from, to: text.replaceAll("\n", "_x000a_") || from };
    },
  );
  const renamed = columns.filter(({ from, to }) => from !== to);
  if (renamed.length === 0) return [];
  const changes = renamed.map(
    ({ element, to }) => [element, rewrite(element, { name: to })] as const,
  );
  archive.setContent(path, replaceInside(table, changes));
  return renamed.map(({ from, to }) => ({ table: displayName, from, to }));
}
