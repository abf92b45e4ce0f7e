import { raiseFigures } from "../raised-figures.ts";
import {
  type CellPosition,
  firstOfRange,
  isInRange,
  lastOfRange,
} from "#bridge/shared/office/formula/addresses.ts";
import { findInputs } from "#bridge/shared/office/formula/references.ts";
import type { Grid, PlacedCell, SheetCell, Workbook } from "#bridge/shared/office/formula/sheet.ts";
import { shiftCell } from "#bridge/shared/office/formula/cell-values.ts";
import type { SpreadsheetSession } from "./session.ts";

/** The last copy, with the formulas and styles that the system's clipboard does not get. */
export interface CopiedCells {
  from: SpreadsheetSession;
  cells: Grid;
  /** What would be typed to get the values of the cells. */
  results: string[][];
  origin: CellPosition;
  text: string;
  /** Where they were, and the workbook that copying or cutting them left. */
  leftBehind: { workbook: Workbook; sheetId: string };
  /** Once they are pasted, or the cut is undone, they are a copy. */
  isCut?: boolean;
}

const withLineFeeds = (text: string) => text.replace(/\r\n?/g, "\n");

// Unlike in CSV, a quote counts only at the start of a field: programs leave 5" disk unquoted.
const toField = (text: string) =>
  /^"|[\t\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text;

export const gridToTsv = (rows: string[][]): string =>
  rows.map((row) => row.map(toField).join("\t")).join("\n");

export function parseTsv(text: string): string[][] {
  const source = withLineFeeds(text);
  const rows: string[][] = [];
  let row: string[] = [];
  for (const match of source.matchAll(/(?:"([^"]*(?:""[^"]*)*)"?)?([^\t\n]*)(\t|\n|$)/g)) {
    const [whole, quoted = "", rest = "", end] = match;
    if (whole === "" && row.length === 0 && rows.length > 0) break;
    row.push(quoted.replaceAll('""', '"') + rest);
    if (end === "\t") continue;
    rows.push(row);
    row = [];
  }
  return rows;
}

async function readCopiedPage(): Promise<string> {
  const [item] = await navigator.clipboard.read();
  return item?.types.includes("text/html") ? (await item.getType("text/html")).text() : "";
}

export async function readClipboard(): Promise<string> {
  const text = await navigator.clipboard.readText().catch(() => "");
  const html = await readCopiedPage().catch(() => "");
  return html.includes("sup")
    ? raiseFigures(text, new DOMParser().parseFromString(html, "text/html"))
    : text;
}

export const isHeldBy = (clipboardText: string, copied: Pick<CopiedCells, "text">): boolean =>
  clipboardText === "" || withLineFeeds(clipboardText) === withLineFeeds(copied.text);

/** Whether a copied formula, such as a total, reads nothing but what was copied with it. */
export function readsOnlyCopied(formula: string, { cells, origin }: CopiedCells): boolean {
  const { references, readsUnknown, readsPlaces } = findInputs(formula);
  const [height, width] = [cells.length, cells[0]?.length ?? 1];
  const copied = {
    minRow: origin.row,
    maxRow: origin.row + height - 1,
    minCol: origin.col,
    maxCol: origin.col + width - 1,
  };
  return (
    !readsUnknown &&
    !readsPlaces &&
    references.every(
      ({ sheet, range }) =>
        sheet === null &&
        [firstOfRange(range), lastOfRange(range)].every((corner) => isInRange(copied, corner)),
    )
  );
}

/** The editor's own copy while the clipboard still holds its text, else the clipboard's text. */
export function cellsToPaste(
  text: string,
  copied: Pick<CopiedCells, "cells" | "origin" | "text"> | null,
  at: CellPosition,
  typedCell: (text: string, at: CellPosition) => SheetCell,
): PlacedCell[] {
  const place = (cells: Grid) =>
    cells.flatMap((line, row) =>
      line.map((cell, col) => ({ row: at.row + row, col: at.col + col, cell })),
    );
  if (copied && isHeldBy(text, copied)) {
    const [rows, cols] = [at.row - copied.origin.row, at.col - copied.origin.col];
    return place(copied.cells.map((row) => row.map((cell) => shiftCell(cell, rows, cols))));
  }
  if (text === "") return [];
  return place(
    parseTsv(text).map((fields, row) =>
      fields.map((field, col) => typedCell(field, { row: at.row + row, col: at.col + col })),
    ),
  );
}
