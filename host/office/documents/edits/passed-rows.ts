/*
 * Writes the notes that tell a model which formulas may not fit after rows or columns were added
 * or moved. The functions read the workbook as it is after the edit, and map old positions to
 * present ones with the moves of a sheet or a given shift. `describePassedRows` looks for sums and
 * closing cells that stop short of new rows, `describeOldReads` for formulas in new rows that read
 * old rows elsewhere, and the other two for references that did not follow and totals beside new
 * columns. They return lines of text and correct nothing themselves.
 */
import {
  type CellRange,
  cellAddress,
  parseCellAddress,
} from "#bridge/shared/office/formula/addresses.ts";
import { formulasOfRow } from "#bridge/shared/office/formula/affected-cells.ts";
import { isTotalRow } from "#bridge/shared/office/formula/column-formulas.ts";
import { hasFigure, shiftCell } from "#bridge/shared/office/formula/cell-values.ts";
import {
  isTotalAt,
  moveOwnCell,
  moveSpan,
  type SheetMove,
  type Span,
} from "#bridge/shared/office/formula/moves.ts";
import {
  findInputs,
  rewriteReferences,
  sheetOfPrefix,
} from "#bridge/shared/office/formula/references.ts";
import {
  cellAt,
  formulaIn,
  type Grid,
  isFormulaText,
  type SheetCell,
  type SheetModel,
  sheetIndexes,
  uneditedOrigin,
  type Workbook,
} from "#bridge/shared/office/formula/sheet.ts";

interface AddedRows {
  sheet: number;
  /** So many rows stood above them before. */
  row: number;
  /**
   * One array for each row, with a value for each column. In `describeOldReads`, null or a missing
   * value means that the cell was left to be filled with a formula.
   */
  rows: unknown[][];
}

/** Which formulas leave new last rows out, as only the model knows whether they should. */
export function describePassedRows(added: AddedRows[], workbook: Workbook): string[] {
  return added.flatMap(({ sheet: index, row, rows }) => {
    // The row above the insertion is looked up at its present place, and the new rows are counted
    // from there. With `row` 9, two new rows and nothing else moved, `above` is 8 and the span is
    // 9 to 10. If that row is gone, there is nothing to measure from, and no note.
    const [above] = moveSpan([row - 1, row - 1], "row", workbook[index]?.moves ?? []) ?? [];
    return above === undefined
      ? []
      : [
          ...findClosing(workbook, index, above),
          ...findShortSums(workbook[index]!, [above + 1, above + rows.length]),
        ];
  });
}

/** Below a new subtotal, a sum leaves out the discount that was added with it, and that of a group what is new above it. */
function findShortSums({ name, grid }: SheetModel, [first, last]: Span): string[] {
  // Only a figure that is not itself a total counts as left out, so new rows with labels or
  // subtotals alone give no note.
  const isEntry = (row: number, col: number) => {
    const cell = cellAt(grid, { row, col });
    return hasFigure(cell) && !isTotalAt(formulaIn(cell), "row", row);
  };
  const hasTotal = isTotalRow(grid, last);
  return grid.flatMap((cells, row) =>
    formulasOfRow(cells).flatMap(({ col, references }) => {
      // Two cases count: a range that ends right above the new rows, read from below them, and one
      // that starts right below them, unless the last new row is a total that closes its own
      // group. With new rows at indexes 9 and 10, =SUM(D2:D9) in D12 ends at index 8 and is
      // reported. Ranges of a single row are left to `findClosing`, and entries are looked for in
      // the first column of the range.
      const isShort = references.some(
        ({ sheet, range }) =>
          sheet === null &&
          ((range.maxRow === first - 1 && row > last) ||
            (range.minRow === last + 1 && !hasTotal)) &&
          range.minRow < range.maxRow &&
          grid.slice(first, last + 1).some((_, at) => isEntry(first + at, range.minCol)),
      );
      return isShort
        ? `${cellAddress({ row, col })} of ${JSON.stringify(name)} is still ${cells[col]!.text}, without the new rows.`
        : [];
    }),
  );
}

/** A closing balance, as =F9, goes on reading the row that was the last one. */
function findClosing(workbook: Workbook, changed: number, last: number): string[] {
  const indexes = sheetIndexes(workbook);
  // A formula is repeated if that of the row above or below, shifted to this row, gives the same
  // text, as in a column that was filled down.
  const isRepeated = (grid: Grid, row: number, col: number) =>
    [row - 1, row + 1].some((other) => {
      const { text } = cellAt(grid, { row, col });
      const copied = shiftCell(cellAt(grid, { row: other, col }), row - other, 0);
      return isFormulaText(text) && copied.text === text;
    });
  return workbook.flatMap(({ name, grid }, own) =>
    grid.flatMap((cells, row) =>
      cells.flatMap(({ text }, col) => {
        // Matches a formula that is nothing but one cell, with or without a sheet before it. =F9
        // and =Bank!$F$9 fit, =F9+1 does not.
        const [, read = ""] = /^=(?:.+!)?(\$?[A-Z]+\$?\d+)$/i.exec(text) ?? [];
        const from = parseCellAddress(read.replaceAll("$", ""));
        // The cell read has to be part of a running column, and the reader must not be, since a
        // column of such links goes on by itself row after row.
        const isClosing =
          from?.row === last &&
          isRepeated(workbook[changed]!.grid, last, from.col) &&
          !isRepeated(grid, row, col);
        if (!isClosing) return [];
        // The address alone does not tell which sheet is read, so a cell at the same place of
        // another sheet is ruled out here.
        const [sheet = null] = findInputs(text).references.map((each) => each.sheet);
        const index = sheet === null ? own : indexes.get(sheet.toLowerCase());
        return index === changed
          ? `${cellAddress({ row, col })} of ${JSON.stringify(name)} is still ${text}, from the row above the new one.`
          : [];
      }),
    ),
  );
}

/**
 * An item that is new in January and in the summary goes on there with the formulas above it, also with =Feb!B6, where
 * February has its total. `workbook` has all new rows, and still those to be deleted.
 */
export function describeOldReads(
  added: (AddedRows & { shift: number })[],
  workbook: Workbook,
): string[] {
  const indexes = sheetIndexes(workbook);
  // `row` counts as before the edit, and `shift` brings it to the present grid: for row 5, shift 2
  // and three new rows, indexes 7 to 9 are new.
  const isNew = (index: number, at: number) =>
    added.some(({ sheet, row, shift, rows }) => {
      const first = row + shift;
      return sheet === index && at >= first && at < first + rows.length;
    });
  // Keyed by the pair of sheets, so that many cells with the same doubt give one line, with the
  // first formula found as its example.
  const lines = new Map<string, string>();
  for (const { sheet: own, row, shift, rows } of added)
    for (const [offset, given] of rows.entries())
      for (const [col, { text }] of (workbook[own]!.grid[row + shift + offset] ?? []).entries()) {
        // Values that were given are meant as they are. Only formulas in cells that were left
        // blank can have been continued from another row.
        if ((given[col] ?? null) !== null || !isFormulaText(text)) continue;
        // Used here just to visit the references: each goes back unchanged, and the rewritten text
        // is not used.
        rewriteReferences(text, (reference) => {
          const { prefix, from, to } = reference;
          const index = indexes.get(sheetOfPrefix(prefix)?.toLowerCase() ?? "") ?? own;
          // Ranges and references with a mark on their row are passed over, as they do not go on
          // from row to row.
          const isOld = !to && from.row && !from.row.mark && !isNew(index, from.row.at);
          const [name, other] = [own, index].map((each) => JSON.stringify(workbook[each]!.name));
          const key = `${name} ${other}`;
          if (index !== own && isOld && !lines.has(key))
            lines.set(
              key,
              `A new row of ${name} goes on with ${text}, but ${other} has no new row there. Correct it, and others like it, if that is another entry.`,
            );
          return reference;
        });
      }
  return [...lines.values()];
}

/**
 * As in other programs, SUM(Jan:Mar!B6) goes on reading B6 when rows or columns of these sheets have moved, and so
 * does INDIRECT(A2&"!B6"), and VLOOKUP or INDEX the third column when another one is put before it.
 */
export function describeUnmoved(
  moved: number[],
  workbook: Workbook,
  axis: SheetMove["axis"] = "row",
): string[] {
  const indexes = sheetIndexes(workbook);
  // Only a name with a colon gives a `to`, so a plain sheet name is never meant here. With Jan at
  // 0 and Mar at 2, Jan:Mar covers a change in sheet 1, though the formula does not name it.
  const readsMoved = (name: string | null) => {
    const [from, to] = name?.split(":").map((end) => indexes.get(end.toLowerCase())) ?? [];
    return to !== undefined && moved.some((index) => index >= (from ?? to) && index <= to);
  };
  return workbook.flatMap(({ name, grid }, own) => {
    const isMeant = (cell: SheetCell) => {
      const text = formulaIn(cell);
      // The address is put together from text, so its target cannot be read from the formula. Any
      // move at all is reason enough to list it.
      if (isFormulaText(text) && /\bINDIRECT\(/i.test(text)) return moved.length > 0;
      const countsColumns = axis === "col" && /\b(?:VLOOKUP|INDEX)\(/i.test(text);
      if (!isFormulaText(text) || !(countsColumns || text.includes("!"))) return false;
      // A lookup counts only if it reads a range of several columns on a sheet that has moved. A
      // reference without a known sheet is taken to be to the formula's own.
      return findInputs(text).references.some(
        ({ sheet, range }) =>
          readsMoved(sheet) ||
          (countsColumns &&
            range.minCol < range.maxCol &&
            moved.includes(indexes.get(sheet?.toLowerCase() ?? "") ?? own)),
      );
    };
    const cells = grid.flatMap((line, row) =>
      line.flatMap((cell, col) => (isMeant(cell) ? cellAddress({ row, col }) : [])),
    );
    // The list stops at 40 addresses: of 43 cells, the last three become "and 3 more".
    const more = cells.length > 40 ? ` and ${cells.length - 40} more` : "";
    return cells.length > 0
      ? `Formulas that read several sheets at once, count columns or have addresses in texts have not followed. Read them again, and correct those that mean other cells now: ${cells.slice(0, 40).join(", ")}${more} of ${JSON.stringify(name)}.`
      : [];
  });
}

/** Which totals count a new column: an average before them is no amount, but another month before the first one is. */
export function describeNewColumns(
  added: { sheet: number; at: number }[],
  workbook: Workbook,
): string[] {
  const indexes = sheetIndexes(workbook);
  // New columns stand directly left of the one they were put before. If two are added at 3, the
  // old column 3 is now at 5: the first entry counts two from itself on and gets 5 - 2 = 3, the
  // second gets 5 - 1 = 4.
  const places = added.flatMap(({ sheet, at }, index) => {
    const next = moveOwnCell({ row: 0, col: at }, workbook[sheet]?.moves ?? []);
    const here = added.slice(index).filter((other) => other.sheet === sheet && other.at === at);
    return next ? { sheet, col: next.col - here.length } : [];
  });
  const findTotals = (isMeant: (range: CellRange, col: number) => boolean) =>
    workbook.flatMap(({ name, grid }, own) => {
      const [first, ...others] = grid.flatMap((cells, row) =>
        formulasOfRow(cells).flatMap(({ col, references }) => {
          // The text comes from the unedited origin, so a total that was written in this edit is
          // not questioned.
          const isTotal = /\b(?:SUM|AVERAGE)/i.test(uneditedOrigin(cells[col]!)?.text ?? "");
          const isFound = references.some(({ sheet, range }) => {
            const index = sheet === null ? own : indexes.get(sheet.toLowerCase());
            // Only sums along a row can gain or miss a column, so ranges of one column or several
            // rows are passed over.
            const isOfRow = range.minRow === range.maxRow && range.minCol < range.maxCol;
            return isOfRow && places.some((at) => at.sheet === index && isMeant(range, at.col));
          });
          return isTotal && isFound ? cellAddress({ row, col }) : [];
        }),
      );
      const more = others.length > 0 ? ` and ${others.length} more` : "";
      return first ? `${first}${more} of ${JSON.stringify(name)}` : [];
    });
  // Positions are those after the insertion. For a new column 4, a range over columns 1 to 7
  // counts it, while 1 to 3 and 5 to 7 just touch it and are listed as passing.
  const counting = findTotals(({ minCol, maxCol }, col) => minCol <= col && col <= maxCol);
  const passing = findTotals(({ minCol, maxCol }, col) => minCol === col + 1 || maxCol === col - 1);
  return [
    ...counting.map(
      (cells) =>
        `${cells} will count what you write in a new column, also an average or a rate. Correct them if they should not.`,
    ),
    ...passing.map(
      (cells) => `${cells} will leave out a new column. Correct them if they should count it.`,
    ),
  ];
}
