// What the toolbar, the menus and the keys do to a session. Each is one step of the history.
import {
  cellAddress,
  type CellPosition,
  type CellRange,
  columnLetters,
  firstOfRange,
  lastOfRange,
  rangeBetween,
} from "#bridge/shared/office/formula/addresses.ts";
import { fillRangeCells } from "./fill.ts";
import {
  blankCell,
  cellAt,
  type CellStyle,
  createSheet,
  ensureGridSize,
  type Grid,
  gridWidth,
  isFormulaText,
  type PlacedCell,
  placeCells,
  type SheetCell,
  sheetIndexes,
  sliceRange,
  type Workbook,
} from "#bridge/shared/office/formula/sheet.ts";
import {
  changeReferences,
  constantOf,
  editTextOf,
  isFormula,
  isLikeFormula,
  shiftCell,
  shownText,
  textMark,
} from "#bridge/shared/office/formula/cell-values.ts";
import { mapFormulas } from "#bridge/shared/office/formula/move-workbook.ts";
import {
  type Reference,
  rewriteReferences,
  sheetOfPrefix,
  sheetPrefix,
} from "#bridge/shared/office/formula/references.ts";
import { createSheetNamer } from "#bridge/shared/office/sheet-names.ts";
import { isNumberFormat } from "#bridge/shared/office/formula/number-formats.ts";
import { formatAbove, textToEdit } from "#bridge/shared/office/sheets/typed-cell.ts";
import type { FormulaValue } from "#bridge/shared/office/formula/values.ts";
import { type CountryForms, userForms } from "#bridge/shared/office/local-forms.ts";
import { findForms, formsOfNumber, minusReader } from "#bridge/shared/office/typed-columns.ts";
import { showWarning } from "#ui/base/toasts/toasts.tsx";
import { phrase } from "#ui/base/translations/translator.ts";
import { asUserWrites, figureOf } from "../foreign-values.ts";
import { undo } from "../history.ts";
import {
  cellsToPaste,
  type CopiedCells,
  gridToTsv,
  isHeldBy,
  parseTsv,
  readClipboard,
  readsOnlyCopied,
} from "./clipboard.ts";
import { findCells, mapRange, replaceInCell } from "./grid-operations.ts";
import { followCopied, joinBalances, moveCells, type TakenCells } from "./move-cells.ts";
import { findSharedCell, findTableRows, orderOfRows, readElsewhere, sortRows } from "./sort.ts";
import { defaultColumnWidth, type SpreadsheetSession as Session } from "./session.ts";

/** The looks stay, as in other spreadsheet programs: an invoice is emptied to be filled again. */
export function clearSelection(session: Session): void {
  const { grid, range } = session;
  const withoutText = (cell: SheetCell) =>
    cell.text === "" ? cell : session.typed(cell, "", firstOfRange(range));
  session.updateGrid(mapRange(grid, range, withoutText));
}

export function setStyle(session: Session, change: CellStyle): void {
  session.updateGrid(
    mapRange(session.grid, session.range, (cell) => ({
      ...cell,
      style: { ...cell.style, ...change },
    })),
  );
}

/** Without a format, a date is the number that the file has for it: it would be shown as such after the next save. */
export function setNumberFormat(session: Session, numberFormat: string | undefined): void {
  const change = (cell: SheetCell): SheetCell => {
    const value = isFormula(cell) ? null : constantOf(cell);
    const isPlain = !numberFormat && typeof value === "number";
    const text = isPlain ? editTextOf(value, undefined) : cell.text;
    return { ...cell, text, style: { ...cell.style, numberFormat } };
  };
  session.updateGrid(mapRange(session.grid, session.range, change));
}

export function toggleStyle(session: Session, name: "bold" | "italic" | "underline"): void {
  setStyle(session, { [name]: !session.cell.style?.[name] });
}

export const readDropdownOptions = (text: string): string[] => [
  ...new Set(
    text
      .split(",")
      .map((entry) => entry.trim())
      .filter(Boolean),
  ),
];

/** Excel calls a file with a longer list damaged, and its repair removes all lists of the sheet. */
export const isTooLongForList = (options: readonly string[]): boolean =>
  options.join(",").length > 255;

/** Among figures, "0.075" is one everywhere, as a file's list of rates has it. Beside it, "1.125" is no 1125. */
export function chooseOption(session: Session, option: string): void {
  const { numberFormat, options = [] } = session.cell.style ?? {};
  const format = numberFormat ?? formatAbove(session.grid, session.position) ?? "";
  const forms = [option, ...options].map(formsOfNumber).find((each) => each !== userForms);
  const isForeign = isNumberFormat(format) && forms;
  session.setText(session.position, isForeign ? asUserWrites(option, forms) : option);
}

export function setDropdownOptions(session: Session, options: readonly string[]): void {
  setStyle(session, { options: options.length > 0 ? options : undefined });
}

/**
 * As it is shown. But programs take the amounts of others for texts, which a sum leaves out, where these part thousands
 * by another kind of blank or apostrophe. All read a typed blank, but in Lithuania and Switzerland only amounts without
 * any sign. And a text that somebody has entered into a form would come to life there as a formula, and could send the
 * cells beside it to a site.
 */
function copiedText(cell: SheetCell, value: FormulaValue): string {
  const shown = shownText(cell, value);
  if (typeof value === "string" && isLikeFormula(shown)) return textMark + shown;
  const sign = /^lt|-(?:CH|LI)$/.test(userForms.locale) ? "" : " ";
  return typeof value === "number" ? shown.replaceAll(/(?<=\d)[\s’](?=\d{3})/g, sign) : shown;
}

/** In whichever file of this window. */
let lastCopied: CopiedCells | null = null;

export function copy(session: Session): void {
  const { range } = session;
  const values = sliceRange(session.values, range);
  const cells = sliceRange(session.grid, range);
  const textsBy = (write: (cell: SheetCell, value: FormulaValue) => string) =>
    cells.map((line, row) => line.map((cell, col) => write(cell, values[row]?.[col] ?? null)));
  const text = gridToTsv(textsBy(copiedText));
  const results = textsBy(({ style }, value) => editTextOf(value, style?.numberFormat));
  const leftBehind = { workbook: session.workbook, sheetId: session.sheet.id };
  lastCopied = { from: session, cells, results, origin: firstOfRange(range), text, leftBehind };
  // Without the system's clipboard, pasting within the editor still works.
  navigator.clipboard.writeText(text).catch(() => {});
}

export function cut(session: Session): void {
  copy(session);
  session.updateGrid(mapRange(session.grid, session.range, () => blankCell));
  const { workbook, sheet } = session;
  const leftBehind = { workbook, sheetId: sheet.id };
  lastCopied &&= { ...lastCopied, leftBehind, isCut: true };
}

/** Undefined when their sheet was deleted, or is one of another file. */
function takenCells(session: Session, copied: CopiedCells): TakenCells | undefined {
  const { from, leftBehind, cells, origin } = copied;
  if (from !== session) return undefined;
  const sheet = session.workbook.find(({ id }) => id === leftBehind.sheetId);
  return sheet && { cells, origin, sheet, leftBehind: leftBehind.workbook };
}

/** Moves cells that were cut. Returns false for a copy. */
function pasteCut(session: Session, { isCut, ...copied }: CopiedCells): boolean {
  const { workbook, sheet } = session;
  const { past, present } = session.state.history;
  const taken = takenCells(session, copied);
  if (!isCut || !taken || ![...past, present].includes(taken.leftBehind)) return false;
  const origin = firstOfRange(session.range);
  const moved = moveCells(workbook, taken, sheet, origin);
  // One undo takes back the whole move: after half of it, the cells would be in neither place.
  if (taken.leftBehind === present) session.travel(undo);
  session.updateGrid(sheet.grid, () => moved);
  const end = { row: copied.cells.length - 1, col: (copied.cells[0]?.length ?? 1) - 1 };
  const pasted = rangeBetween(origin, { row: origin.row + end.row, col: origin.col + end.col });
  const leftBehind = { workbook: session.workbook, sheetId: sheet.id };
  const cells = sliceRange(session.grid, pasted);
  lastCopied = { ...copied, origin, cells, leftBehind };
  return true;
}

/** Where a block begins that fills the selected rows, columns or both without a rest. */
function repeatInRange(block: PlacedCell[], range: CellRange): CellPosition[] {
  const [{ minRow, maxRow, minCol, maxCol }, last] = [range, block.at(-1)];
  const height = (last?.row ?? minRow) - minRow + 1;
  const width = Math.max(1, block.filter(({ row }) => row === minRow).length);
  const stepsOf = (size: number, from: number, to: number) =>
    Array.from(
      { length: (to - from + 1) % size === 0 ? (to - from + 1) / size : 1 },
      (_, at) => from + at * size,
    );
  return stepsOf(height, minRow, maxRow).flatMap((row) =>
    stepsOf(width, minCol, maxCol).map((col) => ({ row, col })),
  );
}

/**
 * At the upper left of the selection, wherever that was begun, and as often as it fits into that. With Shift as
 * well, spreadsheet programs paste the results of formulas in their place.
 */
export async function paste(session: Session, areResults = false): Promise<void> {
  const { range } = session;
  const text = await readClipboard();
  const { grid } = session;
  let copied = lastCopied && isHeldBy(text, lastCopied) ? lastCopied : null;
  // The shown text of 33.74 % is not all of it.
  const isElsewhere = copied !== null && copied.from !== session;
  if (copied && !areResults && pasteCut(session, copied)) return;
  const left = copied && takenCells(session, copied);
  const taken = left && followCopied(left, session.workbook);
  if (copied && taken) copied = { ...copied, cells: taken.cells, origin: taken.origin };
  let forms: CountryForms | undefined;
  let withMinus: ReturnType<typeof minusReader> | undefined;
  const cellOf = (field: string, at: CellPosition, among: Grid): SheetCell => {
    withMinus ??= minusReader(parseTsv(text).flat());
    // LibreOffice parts thousands by a point for Lithuanians, and other tables are from abroad.
    forms ??= findForms(parseTsv(text).flat().map(figureOf));
    const typed = (written: string) => session.typed(cellAt(grid, at), written, at, among);
    const own = asUserWrites(withMinus(field), forms);
    const cell = typed(own);
    // An amount in another currency may stay a text, and then as it was.
    return own === field || typeof constantOf(cell) === "number" ? cell : typed(field);
  };
  let hasResults = false;
  /** In another file, a formula stays one where it reads the same there. */
  const textAt = (start: CellPosition, source: SheetCell, result: string): string => {
    if (!copied || !isFormulaText(source.text)) return source.text;
    const [rows, cols] = [start.row - copied.origin.row, start.col - copied.origin.col];
    const isSameFile = session.hasFile(copied.from.options.file);
    if (isSameFile || readsOnlyCopied(source.text, copied))
      return textToEdit(shiftCell(source, rows, cols, !isSameFile));
    hasResults = true;
    return result;
  };
  const blockAt = (start: CellPosition, among: Grid): PlacedCell[] =>
    copied && (areResults || (isElsewhere && session.options.allowFormatting))
      ? copied.cells.flatMap((line, row) =>
          line.map((source, col) => {
            const at = { row: start.row + row, col: start.col + col };
            const result = copied.results[row]![col]!;
            const cell = areResults
              ? session.typed(cellAt(grid, at), result, at)
              : session.typed({ text: "", style: source.style }, textAt(start, source, result), at);
            return { ...at, cell };
          }),
        )
      : cellsToPaste(text, isElsewhere ? null : copied, start, (typed, at) =>
          cellOf(typed, at, among),
        );
  const read = (among: Grid) => {
    const block = blockAt(firstOfRange(range), among);
    const starts = repeatInRange(block, range);
    const blocks = starts.length === 1 ? [block] : starts.map((at) => blockAt(at, among));
    return blocks.flatMap((each, index) =>
      taken ? joinBalances(each, starts[index]!, taken, blocks.length > 1 ? among : grid) : each,
    );
  };
  const cells = read(grid);
  // The result of a formula looks like the cells that it reads, and those may come with it.
  const hasFormula = cells.some(({ cell }) => isFormulaText(cell.text));
  const pasted = hasFormula ? read(placeCells(grid, cells)) : cells;
  if (cells.length > 0) session.place(pasted);
  if (hasResults) showWarning(phrase("home:files.office.pastedResults"));
}

export function finishFill(session: Session): void {
  const { range, grid } = session;
  const target = session.state.fillTarget ?? range;
  session.set({ fillTarget: null });
  const cells = fillRangeCells(range, target, grid);
  if (cells.length === 0) return;
  session.place(cells);
  session.select(firstOfRange(target), lastOfRange(target));
}

export function replaceAll(session: Session, find: string, replacement: string): void {
  const { grid, values } = session;
  const cells = findCells(grid, values, find).flatMap((position): PlacedCell[] => {
    const cell = cellAt(grid, position);
    const value = values[position.row]?.[position.col] ?? null;
    const text = replaceInCell(cell, value, find, replacement);
    if (text === textToEdit(cell)) return [];
    return [{ ...position, cell: session.typed(cell, text, position) }];
  });
  if (cells.length > 0) session.place(cells);
}

export function sortByColumn(session: Session, col: number, direction: 1 | -1): void {
  const elsewhere = readElsewhere(session.workbook, session.sheet);
  const rows = findTableRows(session.grid, { row: session.position.row, col }, elsewhere);
  const order = orderOfRows(session.values, rows, col, direction);
  if (order.every((row, index) => row === index)) return;
  const shared = findSharedCell(session.sheet, rows);
  if (shared) {
    showWarning(phrase("home:files.office.sortMerged", { cell: cellAddress(shared) }));
    return;
  }
  const grid = sortRows(session.grid, rows, order);
  const sorted = { order, cols: rows.cols };
  const sort = { axis: "row", at: rows.from, count: 0, sorted } as const;
  const { id } = session.sheet;
  // An entry without an amount may have stood below those that are added up, and another is there now.
  session.updateGrid(grid, (edited) =>
    edited.map((sheet) =>
      sheet.id === id ? { ...sheet, moves: [...(sheet.moves ?? []), sort] } : sheet,
    ),
  );
  // Behind an empty column may be another table, or notes on the entries that have moved.
  const [first, last] = rows.cols;
  const hasMore = grid
    .slice(rows.from, rows.to + 1)
    .some((cells) => cells.some(({ text }, at) => text !== "" && (at < first || at > last)));
  const columns = rows.cols.map(columnLetters).join(":");
  if (hasMore) showWarning(phrase("home:files.office.sortedColumns", { columns }));
}

/** What is typed next belongs to the first new row. */
export function appendRows(session: Session, count: number): void {
  const [row, { col }] = [session.grid.length, session.position];
  session.updateGrid(ensureGridSize(session.grid, row + count, 0));
  session.select({ row, col });
  session.focusGrid();
}

export function appendColumn(session: Session): void {
  const [col, { row }] = [gridWidth(session.grid), session.position];
  session.updateGrid(ensureGridSize(session.grid, 0, col + 1));
  session.select({ row, col });
  session.focusGrid();
}

/** The new row looks like the one that it was asked for beside. */
export function insertRow(session: Session, at: number, beside: number): void {
  session.moveLines({ axis: "row", at, count: 1 }, beside);
}

/** With all others that are selected together with it. */
export function deleteRow(session: Session, row: number): void {
  const rows = session.rowsWith(row);
  const [at = row] = rows;
  // A sheet has to have a row.
  const count = Math.min(rows.length, session.grid.length - 1);
  if (count > 0) session.moveLines({ axis: "row", at, count: -count }, at);
}

export function insertColumn(session: Session, at: number, beside: number): void {
  session.setWidths(session.widths.toSpliced(at, 0, defaultColumnWidth));
  session.moveLines({ axis: "col", at, count: 1 }, beside);
}

export function deleteColumn(session: Session, col: number): void {
  if (gridWidth(session.grid) === 1) return;
  session.setWidths(session.widths.toSpliced(col, 1));
  session.moveLines({ axis: "col", at: col, count: -1 }, col);
}

export function addSheet(session: Session): void {
  const { workbook } = session;
  let number = workbook.length + 1;
  while (sheetIndexes(workbook).has(`sheet${number}`)) number++;
  session.commit([...workbook, createSheet(`Sheet${number}`)], workbook.length);
}

export function deleteSheet(session: Session, index: number): void {
  const rest = session.workbook.toSpliced(index, 1);
  const { activeIndex } = session.state;
  const next = activeIndex === index ? Math.max(0, index - 1) : activeIndex;
  session.commit(rest, Math.min(next, rest.length - 1));
}

export function renameSheet(session: Session, index: number, text: string): void {
  const [sheet, wished] = [session.workbook[index], text.trim()];
  if (!sheet || wished === "" || wished === sheet.name) return;
  const others = session.workbook.filter((each) => each !== sheet);
  // Formulas and charts of the file would go over to this sheet with the former name of another.
  const name = createSheetNamer([...sheetIndexes(others).keys()])(wished);
  const renamed = session.workbook.with(index, { ...sheet, name });
  // Formulas from the file go on with the name that it had there.
  const isKnown = sheet.name === sheet.loadedName;
  session.commit(isKnown ? renamed : followName(renamed, sheet.name, name));
}

function followName(workbook: Workbook, from: string, to: string): Workbook {
  const prefix = sheetPrefix(to);
  const follow = (reference: Reference) =>
    sheetOfPrefix(reference.prefix)?.toLowerCase() === from.toLowerCase()
      ? { ...reference, prefix }
      : reference;
  return workbook.map((sheet) => ({
    ...sheet,
    grid: mapFormulas(sheet.grid, (cell) =>
      changeReferences(cell, (formula) => rewriteReferences(formula, follow)),
    ),
  }));
}

export function moveSheet(session: Session, from: number, to: number): void {
  const sheet = session.workbook[from];
  if (sheet && from !== to)
    session.commit(session.workbook.toSpliced(from, 1).toSpliced(to, 0, sheet), to);
}
