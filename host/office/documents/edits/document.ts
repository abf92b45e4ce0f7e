// Single changes of a document. All else stays as the file has it.
import type {
  DocumentBlock,
  DocumentTree,
  Table,
  TableCell,
  TableRow,
} from "#bridge/shared/office/document-tree.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { collectOfficeText, officeTextLines } from "#bridge/shared/office/text.ts";
import { mapTexts } from "#host/base/map-texts.ts";
import { objectSigns, readMarks, writeMarks } from "../model/object-marks.ts";
import { changeDocumentTexts } from "./change-texts.ts";
import { columnsOf, refuseCoveredText } from "../model/row-columns.ts";
import { withHiddenTexts } from "../model/side-notes.ts";
import { looseMatcher } from "./find-text.ts";
import { keepMoved, keepMovedTables } from "./keep-moved.ts";
import { readCells, type Replacement, replaceOnce } from "./replace-once.ts";
import { readWords, textOf } from "./written-text.ts";

export interface DocumentChange {
  find?: string;
  replace?: string;
  all?: boolean;
  after_row?: string;
  delete_row?: string;
  cells?: string[];
}

interface ChangedDocument {
  tree: DocumentTree;
  /** What the deleted table rows held, and what the user has to know. */
  replaced: string[];
}

/** Whoever negotiates a contract trusts that each change of the other is marked. */
const unmarkedChange =
  "Track Changes is on in this document, but this change is not marked in it. Say so in your answer: the user may have to tell others what has changed.";

/**
 * A model reads a mark in the place of each picture, chart, equation and text box, which stands wherever it writes that
 * mark. It deletes one by replacing it, or a text with it, by nothing; a new text that only lacks the mark is refused.
 */
export function changeDocument(tree: DocumentTree, changes: DocumentChange[]): ChangedDocument {
  const { objects } = tree;
  const given = mapTexts(changes, (text) => readMarks(text, objects));
  try {
    const changed = changeTexts(tree, given);
    return { ...changed, replaced: changed.replaced.map((line) => writeMarks(line, objects)) };
  } catch (error) {
    throw new Error(writeMarks(errorMessage(error), objects), { cause: error });
  }
}

const signsIn = (parts: unknown) =>
  collectOfficeText(parts).flatMap((text): string[] => text.match(objectSigns) ?? []);

/** The signs that stand less often in the second of two versions. */
function findLost(before: unknown, after: unknown): string[] {
  const left = Map.groupBy(signsIn(after), (sign) => sign);
  return [...new Set(signsIn(before).filter((sign) => !left.get(sign)?.pop()))];
}

const holdsOnlySigns = (text = "") =>
  /\S/.test(text) && !/\S/.test(text.replaceAll(objectSigns, ""));

const isDeletion = ({ find, replace }: DocumentChange) =>
  replace?.trim() === "" || (holdsOnlySigns(find) && find?.trim().length === 1);

function changeTexts(tree: DocumentTree, changes: DocumentChange[]): ChangedDocument {
  const gone: TableRow[] = [];
  const changeOnce = (before: DocumentTree, change: DocumentChange) =>
    // A change before it has left the mark out, and this one says that this was meant.
    holdsOnlySigns(change.find) &&
    !change.replace &&
    signsIn([change.find]).every((sign) => findLost(tree.sections, before.sections).includes(sign))
      ? before
      : changePlace(before, change, gone);
  const changed = keepMovedTables(tree, keepMoved(tree, changes.reduce(changeOnce, tree)));
  const [misplaced] = findLost(changed.margins, tree.margins);
  if (misplaced)
    throw new Error(`${misplaced} can stand only in the text itself, and not beside that.`);
  const lost = findLost(tree.sections, changed.sections);
  const deleted = signsIn([changes.filter(isDeletion).map(({ find }) => find), gone]);
  const forgotten = lost.filter((sign) => !deleted.includes(sign));
  if (forgotten.length > 0)
    throw new Error(
      `Nothing was changed: your new text lacks ${forgotten.join(", ")}. Write each such mark where it belongs. If it is to be deleted, add a last change that has the mark alone as "find", and "" as "replace".`,
    );
  const replaced = [
    ...(tree.marksChanges ? [unmarkedChange] : []),
    ...(lost.length > 0
      ? [`Gone from the document, say so in your answer: ${lost.join(", ")}`]
      : []),
    ...(changed.renumbered?.length
      ? [
          `In its list, this has another number than you have written: ${changed.renumbered.join(" | ")}`,
        ]
      : []),
    ...gone.map((row) => `Row that is gone: ${textsOf(row).join(" | ")}`),
  ];
  return { tree: changed, replaced };
}

/** As Markdown writes a note, and as a model reads those that the file has. */
const noteSign = /^[^\S\n]*\[\^[^\]\s]+\]:|^(?:Foot|End)note after "/m;

/** What should stand at the foot of the page would stand in the middle of the text. */
function refuseNewNotes({ find = "", replace = "", cells = [] }: DocumentChange): void {
  if (noteSign.test([replace, ...cells].join("\n")) && !noteSign.test(find))
    throw new Error(
      "No footnote can be added here. Write its words into the text, or leave it out and say in your answer that the user has to add it.",
    );
}

const newPicture = /!\[[^\]]*\]\(/;

function changePlace(tree: DocumentTree, change: DocumentChange, gone: TableRow[]): DocumentTree {
  const { find, replace, all, after_row: afterRow, delete_row: deletedRow, cells } = change;
  refuseNewNotes(change);
  if (holdsOnlySigns(find) && newPicture.test(replace ?? ""))
    throw new Error(
      `Nothing was changed: no other picture can be put in the place of ${find}. Say in your answer that the user has to do that.`,
    );
  if (find !== undefined && replace !== undefined) {
    const replacement = { find, replace, all };
    return (
      writeBehindTable(tree, replacement) ?? replaceOnce(tree, replacement, changeDocumentTexts)
    );
  }
  if (deletedRow !== undefined)
    return changeRow(tree, deletedRow, (row) => {
      gone.push(row);
      return [];
    });
  if (afterRow !== undefined && cells)
    return changeRow(tree, afterRow, (row) => [row, rowLike(row, cells)]);
  throw new Error(
    'A change is { "find", "replace" }, { "after_row", "cells" } or { "delete_row" }.',
  );
}

function rowLike(row: TableRow, texts: string[]): TableRow {
  // Some models leave out the columns in which no cell begins.
  const columns = texts.length === row.cells.length ? row.cells : columnsOf(row);
  const covered = texts.find((text, column) => text.trim() && !columns[column]);
  if (covered) throw refuseCoveredText(covered);
  const cells = row.cells.map((cell): TableCell => {
    const { sourceId: like, ...look } = cell;
    const first = cell.children.find((block) => "paragraph" in block)?.paragraph;
    const paragraph = { ...first, sourceId: undefined, like: first?.sourceId };
    return {
      ...look,
      like,
      children: [
        {
          paragraph: {
            ...paragraph,
            text: undefined,
            children: readWords(texts[columns.indexOf(cell)] ?? "", true),
          },
        },
      ],
    };
  });
  return { cells, like: row.sourceId };
}

const textsOf = ({ cells }: TableRow) =>
  cells.map((cell) => officeTextLines(cell.children).join(" "));

/** The row is known by a text in it. */
function changeRow(
  tree: DocumentTree,
  quote: string,
  change: (row: TableRow) => TableRow[],
): DocumentTree {
  const changed = changeTable(tree, quote, (table, at) => {
    const rows = table.rows.flatMap((row, index) => (index === at ? change(row) : row));
    return [{ table: { ...table, rows } }];
  });
  if (changed) return changed;
  throw new Error(`No table row has the text ${JSON.stringify(quote)}.`);
}

/** Undefined when no table has the row. */
function changeTable(
  tree: DocumentTree,
  quote: string,
  change: (table: Table, at: number) => DocumentBlock[],
): DocumentTree | undefined {
  const cells = readCells(withHiddenTexts(quote, quote)[0]).map((cell) => textOf(readWords(cell)));
  const matcher = looseMatcher(cells.join(" ").trim());
  let count = 0;
  const changeTables = (blocks: DocumentBlock[]): DocumentBlock[] =>
    blocks.flatMap((block) => {
      if ("other" in block && block.other.blocks)
        return { other: { ...block.other, blocks: changeTables(block.other.blocks) } };
      if (!("table" in block)) return block;
      const { rows } = block.table;
      const places = [...rows.keys()].filter(
        (at) => matcher(textsOf(rows[at]!).join(" ")).length > 0,
      );
      count += places.length;
      return places.length === 1 ? change(block.table, places[0]!) : block;
    });
  const sections = tree.sections.map((section) => ({
    ...section,
    children: changeTables(section.children),
  }));
  if (count > 1)
    throw new Error(
      `${count} table rows have the text ${JSON.stringify(quote)}: quote more of the row.`,
    );
  return count === 1 ? { ...tree, sections } : undefined;
}

const isRow = (text: string) =>
  text
    .trim()
    .split("\n")
    .every((line) => line.includes("|"));

/** What a model writes below the last row of a table stands behind that, and not in its last cell. */
function writeBehindTable(
  tree: DocumentTree,
  { find, replace, all }: Replacement,
): DocumentTree | undefined {
  const [rows = "", ...texts] = replace.trim().split(/\n\s*\n/);
  if (texts.length === 0 || !isRow(find) || !isRow(rows)) return undefined;
  const edit = (before: DocumentTree, from: string, to: string) =>
    replaceOnce(before, { find: from, replace: to, all }, changeDocumentTexts);
  // As below a title, a new text has the looks of the nearest one.
  const place = "\uFFFC";
  const quote = find.trim().split("\n").at(-1)!;
  const open = changeTable(tree, quote, (table, at) => {
    if (at < table.rows.length - 1)
      throw new Error("A text can't stand between the rows of a table: quote its last row.");
    return [{ table }, { paragraph: { isTitle: true, text: place } }];
  });
  if (!open) return undefined;
  const changed = rows === find.trim() ? open : edit(open, find, rows);
  return edit(edit(changed, place, [place, ...texts].join("\n\n")), place, "");
}
