// When rows or columns were inserted or deleted, all that a tree does not show has to follow: merges,
// notes, rules, filters, tables, charts, names. It is done before the tree's sheets are written.
import {
  cellAddress,
  parseCellAddress,
  rangeLabel,
} from "#bridge/shared/office/formula/addresses.ts";
import {
  moveFormula,
  moveOwnCell,
  moveRanges,
  moveRule,
  moveSpan,
  type SheetMove,
} from "#bridge/shared/office/formula/moves.ts";
import type { Worksheet } from "#bridge/shared/office/workbook-tree.ts";
import { columnFromOne, columnLettersFromOne } from "#bridge/shared/office/cell-references.ts";
import type { OfficePackage } from "../office-package.ts";
import {
  child,
  childrenNamed,
  decodeEntities,
  isTrue,
  toNumber,
  type XmlElement,
} from "../xml-reader.ts";
import {
  type Attributes,
  innerXml,
  outerXml,
  rewrite,
  withoutDeclaration,
  words,
} from "../xml-writer.ts";
import type { SheetEntry } from "./read-workbook.ts";
import { readTable } from "./read-table.ts";
import { changeFormulas, changePivotSources, writeAddressesFor } from "./sheet-list.ts";
import { moveFilter, moveTable } from "./move-table.ts";

type Moves = readonly SheetMove[];

export function moveSheetParts(
  archive: OfficePackage,
  sheets: readonly SheetEntry[],
  worksheets: readonly Worksheet[],
): void {
  for (const { name, path } of sheets) {
    const moves = worksheets.find(({ sourceId }) => sourceId === path)?.moves ?? [];
    if (!path || moves.length === 0) continue;
    for (const relationship of archive.relationships(path)) {
      const { type, target } = relationship;
      if (type === "comments" || type === "threadedComment") moveWholePart(archive, target, moves);
      if (type === "pivotTable") {
        moveWholePart(archive, target, moves);
        if (!child(archive.xml(target), "location")) archive.remove(path, target);
      }
      if (type === "drawing")
        archive.set(target, withoutDeclaration(moveAnchors(archive.text(target), moves)));
      if (type === "vmlDrawing") archive.set(target, moveNoteBoxes(archive.text(target), moves));
      if (type !== "table") continue;
      const table = readTable(archive.xml(target), name);
      if (!moveTable(archive, path, relationship, moves)) writeAddressesFor(archive, table);
    }
    // Rules tell which cells they are for, so these move last.
    moveFormulas(archive, path, name.toLowerCase(), moves);
    moveWholePart(archive, path, moves);
  }
}

function moveWholePart(archive: OfficePackage, path: string, moves: Moves): void {
  const children = archive.xml(path).children.map((each) => moveElement(each, moves));
  archive.setContent(path, children.join(""));
}

/** Only the sheet itself, with what lies on it, means itself by a bare reference. */
function moveFormulas(archive: OfficePackage, own: string, sheetName: string, moves: Moves): void {
  const ownParts = new Set([own, ...archive.relationships(own).map(({ target }) => target)]);
  changeFormulas(archive, (formula, path, cells) => {
    const isMoved = (sheet: string | null) =>
      sheet === null ? ownParts.has(path) : sheet.toLowerCase() === sheetName;
    return cells && path === own
      ? moveRule(formula, cells, moves, isMoved)
      : moveFormula(formula, moves, isMoved);
  });
  changePivotSources(archive, (source) => {
    const sheet = /\bsheet="([^"]*)"/.exec(source)?.[1];
    if (sheet === undefined || decodeEntities(sheet).toLowerCase() !== sheetName) return source;
    return source.replace(/(?<=\bref=")[^"]+/, (ref) => moveRanges(ref, moves) || ref);
  });
}

/** Attributes that hold cells and ranges. */
const rangeAttributes = words("ref sqref activeCell");
/** Elements that go on without their range. */
const alwaysKept = new Set(words("selection dimension f"));

/** Without them there is nothing left that the rest of their element could be for. */
const essential = new Set(words("sqref sparklines"));

/** What belongs to one cell, and goes with it when rows are sorted. */
const ownedByCell = new Set(words("comment threadedComment hyperlink"));

/** "" for a deleted cell. */
function moveCell(reference: string, moves: Moves): string {
  const position = parseCellAddress(reference);
  const moved = position && moveOwnCell(position, moves);
  return moved ? cellAddress(moved) : "";
}

/** Sorted entries take their merged cells along. Those that are parted share none: one would get the group of another. */
function moveMerge(ranges: string, moves: Moves): string {
  return moves.reduce((range, move) => {
    const [from, to = from] = range.split(":").map(parseCellAddress);
    if (!move.sorted || !from || !to) return moveRanges(range, [move]);
    const rows = Array.from(
      { length: to.row - from.row + 1 },
      (_, at) => moveOwnCell({ row: from.row + at, col: from.col }, [move])!.row,
    );
    const [row = from.row] = rows;
    const isTogether = rows.every((each, at) => each === row + at);
    return isTogether ? rangeLabel({ ...from, row }, { ...to, row: rows.at(-1) ?? row }) : "";
  }, ranges);
}

/** "" for what belonged to deleted cells. */
function moveElement(element: XmlElement, moves: Moves): string {
  const { name, attributes, children } = element;
  if (name === "sheetData") return rewrite(element, {}, moveRows(element, moves));
  if (name === "col") return moveColumn(element, moves);
  // Of a button, an embedded object or a note.
  if (name === "anchor") return moveAnchors(outerXml(element), moves);
  if (name === "rowBreaks" || name === "colBreaks") return moveBreaks(element, moves);
  if (name === "autoFilter") return moveFilter(element, moves);
  if (name === "pane") return movePane(element, moves);
  const changes: Attributes = {};
  for (const key of rangeAttributes) {
    const ranges = attributes[key];
    if (ranges === undefined) continue;
    const isOwned = ownedByCell.has(name) && isOneCell(ranges);
    // A rule is for a whole list, but no merge and no array formula may cover an inserted cell.
    const joined = key === "sqref" ? moves : moves.map((move) => ({ ...move, joins: undefined }));
    const isMerge = name === "mergeCell";
    const moveAll = isMerge ? moveMerge : moveRanges;
    const moved = isOwned ? moveCell(ranges, moves) : moveAll(ranges, joined);
    // A merge of a single cell is none.
    const isGone = moved === "" || (isMerge && isOneCell(moved));
    if (isGone && !alwaysKept.has(name)) return "";
    if (moved !== ranges) changes[key] = moved || "A1";
  }
  if (name === "sqref") {
    const moved = moveRanges(element.text, moves);
    return moved && rewrite(element, changes, moved);
  }
  const parts = children.map((each) => moveElement(each, moves));
  if (children.some((each, index) => essential.has(each.name) && !parts[index])) return "";
  const isSame = children.every((each, index) => outerXml(each) === parts[index]);
  if (isSame && Object.keys(changes).length === 0) return outerXml(element);
  const left = parts.filter(Boolean);
  // Excel refuses an empty list, but wants that of the notes also where the last one has gone.
  if (children.length > 0 && left.length === 0 && name !== "commentList") return "";
  if (attributes.count !== undefined) changes.count = left.length;
  return rewrite(element, changes, isSame ? innerXml(element) : left.join(""));
}

const isOneCell = (range: string) => new Set(range.split(":")).size === 1;

/** A filter hides rows by what they hold, so a sort takes that along. Undefined without one. */
function findHiddenRows(rows: XmlElement[], moves: Moves): Set<number | undefined> | undefined {
  const sorted = moves.find((move) => move.sorted)?.sorted;
  if (!sorted) return undefined;
  const rowMoves = moves.filter(({ axis }) => axis === "row");
  let row = 0;
  return new Set(
    rows.flatMap(({ attributes }) => {
      row = toNumber(attributes.r) ?? row + 1;
      const at = { row: row - 1, col: sorted.cols[0] };
      return isTrue(attributes.hidden) ? [moveOwnCell(at, rowMoves)?.row] : [];
    }),
  );
}

function moveRows(sheetData: XmlElement, moves: Moves): string {
  let row = 0;
  const rows = childrenNamed(sheetData, "row");
  const hiddenRows = findHiddenRows(rows, moves);
  return rows
    .map((element) => {
      row = toNumber(element.attributes.r) ?? row + 1;
      const newRow = moveSpan([row - 1, row - 1], "row", moves)?.[0];
      if (newRow === undefined) return "";
      let column = 0;
      const cells = childrenNamed(element, "c").map((cell) => {
        column = columnFromOne(cell.attributes.r ?? "") || column + 1;
        const newColumn = moveSpan([column - 1, column - 1], "col", moves)?.[0];
        if (newColumn === undefined) return "";
        const reference = columnLettersFromOne(newColumn + 1) + (newRow + 1);
        return rewrite(cell, { r: reference }, cell.children.map(moveFilledRange(moves)).join(""));
      });
      const hidden = hiddenRows && { hidden: hiddenRows.has(newRow) || undefined };
      return rewrite(element, { r: newRow + 1, spans: undefined, ...hidden }, cells.join(""));
    })
    .join("");
}

/** A formula that fills a range says which. */
const moveFilledRange = (moves: Moves) => (element: XmlElement) =>
  element.name === "f" && element.attributes.ref ? moveElement(element, moves) : outerXml(element);

function moveColumn(element: XmlElement, moves: Moves): string {
  const [min, max] = [toNumber(element.attributes.min), toNumber(element.attributes.max)];
  const moved = min && max && moveSpan([min - 1, max - 1], "col", moves);
  return moved ? rewrite(element, { min: moved[0] + 1, max: moved[1] + 1 }) : "";
}

/** A page break says after how many rows or columns it comes. */
function moveBreaks(list: XmlElement, moves: Moves): string {
  const axis = list.name === "rowBreaks" ? "row" : "col";
  const breaks = list.children.flatMap((element) => {
    const id = toNumber(element.attributes.id) ?? 0;
    const moved = moveSpan([id, id], axis, moves);
    return moved ? [rewrite(element, { id: moved[0] })] : [];
  });
  const count = breaks.length;
  return count > 0 ? rewrite(list, { count, manualBreakCount: count }, breaks) : "";
}

/** How many rows and columns stay in view, and which cell comes first beside them: one that is new there does, too. */
function movePane(element: XmlElement, moves: Moves): string {
  const { state, topLeftCell = "" } = element.attributes;
  const first = parseCellAddress(topLeftCell);
  const changes: Attributes = {};
  for (const [name, axis] of [
    ["xSplit", "col"],
    ["ySplit", "row"],
  ] as const) {
    const count = (state?.startsWith("frozen") && toNumber(element.attributes[name])) || 0;
    const split = count && (moveSpan([0, count - 1], axis, moves)?.[1] ?? count - 1) + 1;
    if (count) changes[name] = split;
    if (first) first[axis] += split - count;
  }
  if (first) changes.topLeftCell = cellAddress(first);
  return rewrite(element, changes);
}

/** The line itself, or the one that took its place. */
function moveLine(line: number, axis: SheetMove["axis"], moves: Moves): number {
  return moves.reduce((at, move) => {
    if (move.axis !== axis || at < move.at) return at;
    return Math.max(move.at, at + move.count);
  }, line);
}

/** Where pictures, charts and other things that lie on the cells begin and end. */
function moveAnchors(xml: string, moves: Moves): string {
  return xml.replaceAll(
    /(<(?:\w+:)?(row|col)>)(\d+)/g,
    (_, start: string, axis: "row" | "col", line) => start + moveLine(Number(line), axis, moves),
  );
}

/** The boxes of notes and the buttons, which older programs drew. Only notes have a cell. */
function moveNoteBoxes(text: string, moves: Moves): string {
  return withoutDeclaration(text).replaceAll(/<v:shape\b.*?<\/v:shape>/gs, (shape) => {
    const lineOf = (name: string) => toNumber(new RegExp(`<x:${name}>(\\d+)`).exec(shape)?.[1]);
    const [row, col] = [lineOf("Row"), lineOf("Column")];
    const isNote = row !== undefined && col !== undefined;
    const moved = isNote ? moveOwnCell({ row, col }, moves) : undefined;
    if (isNote && !moved) return "";
    const sortedBy = isNote && moved ? moved.row - moveLine(row, "row", moves) : 0;
    return shape
      .replace(/(?<=<x:Row>)\d+/, (old) => String(moved?.row ?? old))
      .replace(/(?<=<x:Column>)\d+/, (old) => String(moved?.col ?? old))
      .replace(/(<x:Anchor>)([^<]+)/, (_, start: string, anchor: string) => {
        const numbers = anchor.split(",").map(Number);
        return (
          start +
          numbers
            .map((number, index) => {
              if (index % 2) return number;
              if (index % 4 === 0) return moveLine(number, "col", moves);
              return Math.max(0, moveLine(number, "row", moves) + sortedBy);
            })
            .join(", ")
        );
      });
  });
}
