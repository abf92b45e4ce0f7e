/*
 * Carries one table of a sheet along when rows or columns are inserted or deleted. The entry point
 * shifts the table's range first and then decides from the result whether a table is left. If not,
 * the table's part and its entry in the sheet are taken out, while cell contents are not touched
 * here. Otherwise the filter, the column list and the column formulas are rewritten against the
 * old and new range and stored with it in one go. Positions are zero-based throughout, although
 * ranges are written one-based.
 */
import { columnFromOne } from "#bridge/shared/office/cell-references.ts";
import {
  moveFormula,
  moveRanges,
  moveSpan,
  type SheetMove,
} from "#bridge/shared/office/formula/moves.ts";
import type { OfficePackage, Relationship } from "../office-package.ts";
import {
  child,
  childrenNamed,
  decodeEntities,
  descendants,
  prefixedAttribute,
  toNumber,
  type XmlElement,
} from "../xml-reader.ts";
import {
  escapeXml,
  innerXml,
  outerXml,
  replaceInside,
  rewrite,
  setChildren,
  tag,
} from "../xml-writer.ts";

type Moves = readonly SheetMove[];

/** Filters count their columns from the first one of their range. */
export function moveFilter(filter: XmlElement, moves: Moves): string {
  const ref = filter.attributes.ref ?? "";
  const moved = moveRanges(ref, moves);
  if (!moved) return "";
  // The minus one turns the one-based column into the zero-based index that moveSpan works with.
  const [oldStart, newStart] = [ref, moved].map((range) => columnFromOne(range) - 1);
  const columns = filter.children.map((each) => {
    const at = (oldStart ?? 0) + (toNumber(each.attributes.colId) ?? 0);
    const newAt = moveSpan([at, at], "col", moves);
    if (each.name !== "filterColumn") return outerXml(each);
    // In A3:D6 a colId of 2 means column C. After one column is inserted before B, that column is
    // at index 3 and the range still starts at 0, so colId becomes 3. When the column itself is
    // deleted, its filter goes too.
    return newAt ? rewrite(each, { colId: newAt[0] - (newStart ?? 0) }) : "";
  });
  return rewrite(filter, { ref: moved }, columns.join(""));
}

const rowsOf = (range: string) => (range.match(/\d+/g) ?? []).map((row) => Number(row) - 1);

/** A table without its header or without any row is no table any more; its cells stay. Returns whether it still is. */
export function moveTable(
  archive: OfficePackage,
  sheetPath: string,
  { id, target }: Relationship,
  moves: Moves,
): boolean {
  const table = archive.xml(target);
  const { ref = "", headerRowCount = "1", totalsRowCount = "0" } = table.attributes;
  // What is inserted below its totals is no part of a table.
  const isBelow = ({ axis }: SheetMove) => axis === "row" && totalsRowCount !== "0";
  const joined = moves.map((move) => (isBelow(move) ? { ...move, joins: undefined } : move));
  const moved = moveRanges(ref, joined);
  const [headerRow = 0] = rowsOf(ref);
  const [firstRow = 0, lastRow = 0] = rowsOf(moved);
  // A header needs at least one row below it, so A3:C3 is given up with a header but kept without
  // one. The header row is also followed by itself, because a range that lost its first row would
  // otherwise pass with a data row as its header.
  const hasHeader = headerRowCount !== "0";
  if (
    !moved ||
    lastRow - firstRow < Number(hasHeader) ||
    (hasHeader && !moveSpan([headerRow, headerRow], "row", moves))
  ) {
    removeTable(archive, sheetPath, id, target);
    return false;
  }

  const filter = child(table, "autoFilter");
  const columns = child(table, "tableColumns");
  const changes = {
    ...(filter && { autoFilter: moveFilter(filter, moves) }),
    // Excel makes a new one with the next sort.
    sortState: "",
    ...(columns && { tableColumns: moveTableColumns(columns, ref, moved, moves) }),
  };
  archive.setContent(
    target,
    setChildren(
      table,
      table.children.map(({ name }) => name),
      changes,
    ),
    {
      ref: moved,
    },
  );
  return true;
}

function removeTable(archive: OfficePackage, sheetPath: string, id: string, path: string): void {
  const sheet = archive.xml(sheetPath);
  const parts = descendants(sheet, "tablePart");
  // The sheet refers to a table by relationship id, not by path, so the id picks the entry to
  // drop.
  const left = parts.filter((part) => prefixedAttribute(part, "id") !== id);
  const list = child(sheet, "tableParts");
  if (list) {
    // The count has to match the entries that are left, and the list goes altogether with the last
    // one.
    const markup = left.length > 0 ? rewrite(list, { count: left.length }, left.map(outerXml)) : "";
    archive.setContent(sheetPath, replaceInside(sheet, [[list, markup]]));
  }
  archive.remove(sheetPath, path);
}

function moveTableColumns(list: XmlElement, ref: string, moved: string, moves: Moves): string {
  const old = childrenNamed(list, "tableColumn");
  const [oldStart, newStart] = [ref, moved].map((range) => columnFromOne(range) - 1);
  const lastColumn = columnFromOne(moved.split(":")[1] ?? moved) - 1;
  // Old columns are keyed by their new index, so each gap in the new range stands for an inserted
  // column, and deleted ones are absent.
  const byPlace = new Map<number, XmlElement>();
  for (const [index, column] of old.entries()) {
    const at = (oldStart ?? 0) + index;
    const place = moveSpan([at, at], "col", moves);
    if (place) byPlace.set(place[0], column);
  }
  // Names are compared in lower case, since headings that differ only in case count as the same.
  const names = new Set(old.map(({ attributes }) => attributes.name?.toLowerCase()));
  // New ids continue after the highest old one. With ids 1 to 3 and a column inserted second, the
  // new one gets id 4 and the name Column2, or the next free number if that name is taken.
  let lastId = Math.max(0, ...old.map(({ attributes }) => toNumber(attributes.id) ?? 0));
  const columns = Array.from({ length: lastColumn - (newStart ?? 0) + 1 }, (_, index) => {
    const column = byPlace.get((newStart ?? 0) + index);
    if (column) return rewrite(column, {}, moveColumnFormulas(column, moves));
    let number = index + 1;
    while (names.has(`column${number}`)) number++;
    names.add(`column${number}`);
    return tag("tableColumn", { id: ++lastId, name: `Column${number}` });
  });
  return rewrite(list, { count: columns.length }, columns);
}

/**
 * Only references without a sheet name are moved. The text is decoded first and escaped again
 * afterwards, so that an operator such as > is read as one.
 */
const moveColumnFormulas = (column: XmlElement, moves: Moves) =>
  innerXml(column).replaceAll(
    /(>)([^<]+)(?=<\/(?:\w+:)?\w+Formula>)/g,
    (_, start: string, text: string) =>
      start + escapeXml(moveFormula(decodeEntities(text), moves, (sheet) => sheet === null)),
  );
