/*
 * Runs a paragraph change over the texts in a workbook's cells and gives back a new tree with the
 * formulas calculated again. The outer call reads the sheets and opens the workbook once. The
 * function it returns starts from those loaded sheets at each call, so one copy's texts do not
 * reach the next. Within a call, cells are changed sheet by sheet, the result is computed against
 * the opened workbook, and the values are written back into the tree.
 */
import { withDependents } from "#bridge/shared/office/formula/affected-cells.ts";
import { constantOf, isFormula } from "#bridge/shared/office/formula/cell-values.ts";
import { computeWorkbook, openWorkbook } from "#bridge/shared/office/formula/recalculate.ts";
import { type PlacedCell, placeCells } from "#bridge/shared/office/formula/sheet.ts";
import { readSheets, writeSheets } from "#bridge/shared/office/sheets/workbook.ts";
import { refuseUnclearNumber } from "#bridge/shared/office/typed-columns.ts";
import type { WorkbookTree } from "#bridge/shared/office/workbook-tree.ts";
import { withValue } from "./cell-value.ts";
import type { ChangeParagraphs } from "./replace-text.ts";

/** Opens a workbook once for many copies with other texts. Formulas count with what the texts became. */
export function openWorkbookTexts(tree: WorkbookTree) {
  // Both values are shared by the calls of the returned function, which builds new sheet objects
  // instead of writing into them.
  const loaded = readSheets(tree);
  const opened = openWorkbook(loaded);
  return (change: ChangeParagraphs): WorkbookTree => {
    const changed = loaded.map((sheet, index) => {
      const cells = sheet.grid.flatMap((line, row) =>
        line.flatMap((cell, col): PlacedCell[] => {
          // Empty cells and formulas become null, and a number fails the check below, so that just
          // texts are offered to the change.
          const old = cell.text === "" || isFormula(cell) ? null : constantOf(cell);
          if (typeof old !== "string") return [];
          // The lines of a cell stand for paragraphs: "a\nb" goes in as two texts and comes back
          // joined by a line break. Where the change gives undefined, the old text is kept and the
          // cell is skipped.
          const lines = change(old.split("\n"))?.map(({ text }) => text);
          const text = lines?.join("\n") ?? old;
          if (text === old) return [];
          const at = { sheet: index, row, col };
          // A new text such as "3.250" matters as a number once a formula depends on it. The list
          // from withDependents has to be longer than the one cell that was asked about.
          const isCounted =
            /^-?\d+\.\d+$/.test(text) && withDependents(loaded, [at], () => false).length > 1;
          const written = withValue(cell, text, sheet, col, isCounted);
          // In France, only a program means decimals by 3.250: a person's price may be a thousandfold.
          const value = constantOf(written);
          // If "3.250" was read as 3.25, it is below 1000 and refused as unclear. A value of
          // 1234.5 passes.
          if (isCounted && Math.abs(Number(value)) < 1000) refuseUnclearNumber(text, value);
          return [{ row, col, cell: written }];
        }),
      );
      // A sheet without changed cells is passed on as the same object.
      return cells.length > 0 ? { ...sheet, grid: placeCells(sheet.grid, cells) } : sheet;
    });
    const { workbook, values } = computeWorkbook(changed, opened);
    return writeSheets(tree, loaded, workbook, values);
  };
}
