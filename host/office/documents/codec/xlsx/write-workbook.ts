import { createSheetNamer } from "#bridge/shared/office/sheet-names.ts";
import { collectOfficeText } from "#bridge/shared/office/text.ts";
import type { WorkbookTree, Worksheet } from "#bridge/shared/office/workbook-tree.ts";
import { paper } from "../../paper.ts";
import { isRightToLeft } from "#bridge/shared/office/direction.ts";
import { namespaces, officeContentType, OfficePackage } from "../office-package.ts";
import { child, toNumber } from "../xml-reader.ts";
import { rewrite, setChildren, tag, words } from "../xml-writer.ts";
import { findArrayMark } from "./array-mark.ts";
import { clearUnusedTexts, usedPivotCaches } from "./deleted-data.ts";
import { chartPart, refreshChart } from "./chart-values.ts";
import { type ParsedWorkbook, parseWorkbookParts, type SheetEntry } from "./read-workbook.ts";
import { moveSheetParts } from "./move-parts.ts";
import {
  changeParts,
  followColumnNames,
  followDeletedColumns,
  followSheetNames,
  followSheetPositions,
  readTables,
} from "./sheet-list.ts";
import { StyleSheet } from "./style-sheet.ts";
import type { WriteContext } from "./write-cells.ts";
import { writeSheet } from "./write-sheet.ts";

const prefixes = { xmlns: namespaces.sheet, "xmlns:r": namespaces.relationships };
const contentType = (name: string) => officeContentType(`spreadsheetml.${name}+xml`);

const workbookOrder = words(`fileVersion fileSharing workbookPr workbookProtection bookViews sheets
  functionGroups externalReferences definedNames calcPr oleSize customWorkbookViews pivotCaches
  smartTagPr smartTagTypes webPublishing fileRecoveryPr webPublishObjects extLst`);

/** As wide as the editor shows it. In the narrower columns of other programs, a date is only "###". */
const defaultColWidth = 13.57;

/** The sheet prints one page wide. Of a Hebrew table, column A stands at the right. */
function emptySheetFor({ rows }: Worksheet): string {
  const isMirrored = isRightToLeft(collectOfficeText(rows.slice(0, headerRows)).join(" "));
  return tag(
    "worksheet",
    { xmlns: namespaces.sheet },
    tag("sheetPr", {}, tag("pageSetUpPr", { fitToPage: true })),
    isMirrored && tag("sheetViews", {}, tag("sheetView", { rightToLeft: true, workbookViewId: 0 })),
    tag("sheetFormatPr", { defaultColWidth, defaultRowHeight: 15 }),
    tag("sheetData"),
    tag("pageSetup", { paperSize: paper.sheetCode, fitToHeight: 0 }),
  );
}

const excelsOwnName = "history";

/** More than stand above the first word of a table. */
const headerRows = 20;

interface ListedSheet {
  name: string;
  /** As formulas of the tree write it: no file may hold "Costs/Sales". */
  wantedName: string;
  markup: string;
  old?: SheetEntry;
}

export function writeWorkbook(tree: WorkbookTree): Uint8Array {
  const { worksheets, source, isSealed = !source } = tree;
  if (!Array.isArray(worksheets)) throw new Error("It has no list of worksheets");
  const archive = source ? OfficePackage.open(source) : emptyWorkbook();
  const workbook = parseWorkbookParts(archive);
  const sheets = worksheets.length > 0 ? worksheets : [{ name: "Sheet1", rows: [] }];
  const tables = readTables(archive);
  moveSheetParts(archive, workbook.sheets, sheets);
  // Before another column may get the name, and once more after sheets were deleted.
  followDeletedColumns(archive, tables);
  const { listed, hasChangedSheet } = writeSheets(archive, workbook, sheets);
  followDeletedColumns(archive, tables);

  const newPositions = workbook.sheets.map((entry) => listed.findIndex(({ old }) => old === entry));
  const isSameList =
    listed.length === workbook.sheets.length &&
    listed.every(({ name, old }, index) => old === workbook.sheets[index] && name === old?.name);
  const hasMoves = sheets.some(({ moves = [] }) => moves.length > 0);
  if (isSameList && !hasChangedSheet && !hasMoves) return archive.toBytes({ isSealed });

  const root = archive.xml(workbook.path);
  const changes = {
    sheets: tag(
      "sheets",
      {},
      listed.map(({ markup }) => markup),
    ),
    calcPr: tag("calcPr", {
      ...child(root, "calcPr")?.attributes,
      fullCalcOnLoad: true,
      calcCompleted: true,
    }),
    ...followSheetPositions(root, newPositions),
    pivotCaches: usedPivotCaches(archive, workbook.path, root),
  };
  const content = setChildren(root, workbookOrder, changes);
  archive.setContent(workbook.path, content, { ...prefixes, ...root.attributes });
  // A cache of the cells that have formulas. A stale one counts as damage, a missing one is rebuilt.
  const calculationChain = archive.relatedPart(workbook.path, "calcChain");
  if (calculationChain) archive.remove(workbook.path, calculationChain);

  // An old name that is still in use may have been meant by a formula that was just edited.
  const namesInUse = new Set(listed.map(({ name }) => name.toLowerCase()));
  const newNames = [
    ...workbook.sheets.map(
      ({ name }, index) => [name, listed[newPositions[index] ?? -1]?.name ?? null] as const,
    ),
    // Of two that want the same name, the first is meant.
    ...listed.toReversed().map(({ wantedName, name }) => [wantedName, name] as const),
  ]
    .map(([name, newName]) => [name.toLowerCase(), newName] as const)
    .filter(([name]) => !namesInUse.has(name));
  followSheetNames(archive, new Map(newNames));
  clearUnusedTexts(archive, workbook.path);
  const shown = sheets.map(({ rows }, index) => ({ name: listed[index]?.name ?? "", rows }));
  changeParts(archive, chartPart, (chart) => refreshChart(chart, shown, workbook.epoch));
  return archive.toBytes({ isSealed });
}

function emptyWorkbook(): OfficePackage {
  const archive = OfficePackage.empty();
  archive.addMainPart("xl/workbook.xml", contentType("sheet.main"), tag("workbook", prefixes));
  return archive;
}

/** Writes, adds and removes the parts of the sheets, and returns the workbook's new list of them. */
function writeSheets(archive: OfficePackage, workbook: ParsedWorkbook, sheets: Worksheet[]) {
  let arrayMark: number | undefined;
  const context: WriteContext = {
    ...workbook,
    styleSheet: new StyleSheet(archive, workbook.path),
    renamedColumns: [],
    markArray: () => (arrayMark ??= findArrayMark(archive, workbook.path)),
  };
  const withoutCells = workbook.sheets.filter(({ path }) => !path);
  const unclaimed = new Map(workbook.sheets.flatMap((old) => (old.path ? [[old.path, old]] : [])));
  // Excel keeps one name for itself. A file that has it all the same is left alone.
  const isTaken = workbook.sheets.some(({ name }) => name.toLowerCase() === excelsOwnName);
  const reserved = [...withoutCells.map(({ name }) => name), ...(isTaken ? [] : [excelsOwnName])];
  const cleanName = createSheetNamer(reserved);
  const ids = workbook.sheets.map(({ element }) => toNumber(element.attributes.sheetId) ?? 0);
  let lastId = Math.max(0, ...ids);
  let hasChangedSheet = false;

  const listed = sheets.map((sheet): ListedSheet => {
    const names = { name: cleanName(sheet.name), wantedName: sheet.name ?? "" };
    const { name } = names;
    const old = unclaimed.get(sheet.sourceId ?? "");
    const path = old?.path ?? archive.freePath("xl/worksheets/sheet#.xml");
    unclaimed.delete(path);
    if (!old) archive.add(path, contentType("worksheet"), emptySheetFor(sheet));
    if (writeSheet(archive, path, sheet, context)) hasChangedSheet = true;
    if (old) return { ...names, old, markup: rewrite(old.element, { name }) };
    const id = archive.relate(workbook.path, "worksheet", path);
    return { ...names, markup: tag("sheet", { name, sheetId: ++lastId, "r:id": id }) };
  });
  for (const old of withoutCells) {
    const { name } = old;
    const entry = { name, wantedName: name, old, markup: rewrite(old.element, {}) };
    listed.splice(workbook.sheets.indexOf(old), 0, entry);
  }
  for (const path of unclaimed.keys()) archive.remove(workbook.path, path);
  context.styleSheet.save();
  followColumnNames(archive, context.renamedColumns);
  return { listed, hasChangedSheet };
}
