import { cellAddress, parseCellAddress } from "#bridge/shared/office/formula/addresses.ts";
import { shiftCell } from "#bridge/shared/office/formula/cell-values.ts";
import { moveSpan } from "#bridge/shared/office/formula/moves.ts";
import { findInputs } from "#bridge/shared/office/formula/references.ts";
import {
  cellAt,
  type Grid,
  isFormulaText,
  sheetIndexes,
  type Workbook,
} from "#bridge/shared/office/formula/sheet.ts";

interface AddedRows {
  sheet: number;
  /** So many rows stood above them before. */
  row: number;
}

/** Which formulas leave new last rows out, as only the model knows whether they should. */
export function describePassedRows(added: AddedRows[], workbook: Workbook): string[] {
  return added.flatMap(({ sheet: index, row }) => {
    const [above] = moveSpan([row - 1, row - 1], "row", workbook[index]?.moves ?? []) ?? [];
    return above === undefined ? [] : findClosing(workbook, index, above);
  });
}

/** A closing balance, as =F9, goes on reading the row that was the last one. */
function findClosing(workbook: Workbook, changed: number, last: number): string[] {
  const indexes = sheetIndexes(workbook);
  const isRepeated = (grid: Grid, row: number, col: number) =>
    [row - 1, row + 1].some((other) => {
      const { text } = cellAt(grid, { row, col });
      const copied = shiftCell(cellAt(grid, { row: other, col }), row - other, 0);
      return isFormulaText(text) && copied.text === text;
    });
  return workbook.flatMap(({ name, grid }, own) =>
    grid.flatMap((cells, row) =>
      cells.flatMap(({ text }, col) => {
        const [, read = ""] = /^=(?:.+!)?(\$?[A-Z]+\$?\d+)$/i.exec(text) ?? [];
        const from = parseCellAddress(read.replaceAll("$", ""));
        const isClosing =
          from?.row === last &&
          isRepeated(workbook[changed]!.grid, last, from.col) &&
          !isRepeated(grid, row, col);
        if (!isClosing) return [];
        const [sheet = null] = findInputs(text).references.map((each) => each.sheet);
        const index = sheet === null ? own : indexes.get(sheet.toLowerCase());
        return index === changed
          ? `${cellAddress({ row, col })} of ${JSON.stringify(name)} is still ${text}, from the row above the new one.`
          : [];
      }),
    ),
  );
}

/** As in other programs, SUM(Jan:Mar!B6) goes on reading row 6 when rows of these sheets have moved. */
export function describeSpans(moved: number[], workbook: Workbook): string[] {
  const indexes = sheetIndexes(workbook);
  const readsMoved = (name: string | null) => {
    const [from, to] = name?.split(":").map((end) => indexes.get(end.toLowerCase())) ?? [];
    return to !== undefined && moved.some((index) => index >= (from ?? to) && index <= to);
  };
  return workbook.flatMap(({ name, grid }) => {
    const cells = grid.flatMap((line, row) =>
      line.flatMap(({ text }, col) => {
        const isSpan =
          isFormulaText(text) &&
          text.includes("!") &&
          findInputs(text).references.some(({ sheet }) => readsMoved(sheet));
        return isSpan ? cellAddress({ row, col }) : [];
      }),
    );
    return cells.length > 0
      ? `Formulas that read several sheets at once have not followed the rows. Read them again, and correct those that mean another row now: ${cells.slice(0, 40).join(", ")} of ${JSON.stringify(name)}.`
      : [];
  });
}
