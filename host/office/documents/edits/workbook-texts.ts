import { constantOf, isFormula } from "#bridge/shared/office/formula/cell-values.ts";
import { computeWorkbook, openWorkbook } from "#bridge/shared/office/formula/recalculate.ts";
import {
  type PlacedCell,
  placeCells,
  type SheetCell,
} from "#bridge/shared/office/formula/sheet.ts";
import { readSheets, writeSheets } from "#bridge/shared/office/sheets/workbook.ts";
import type { WorkbookTree } from "#bridge/shared/office/workbook-tree.ts";
import { withValue } from "./cell-value.ts";
import type { ChangeParagraphs } from "./replace-text.ts";

/** Opens a workbook once for many copies with other texts. Formulas count with what the texts became. */
export function openWorkbookTexts(tree: WorkbookTree) {
  const loaded = readSheets(tree);
  const opened = openWorkbook(loaded);
  const textOf = (cell: SheetCell) => {
    const value = cell.text === "" || isFormula(cell) ? null : constantOf(cell);
    return typeof value === "string" ? value : undefined;
  };
  // In a form, other texts of the column don't tell what a cell holds. Below a phone number, or beside the field
  // "[Hours 2]", the first hours would become a text, which no total counts.
  const withoutTexts = loaded.map((sheet) => ({
    ...sheet,
    grid: sheet.grid.map((line) =>
      line.map((cell) => (textOf(cell) === undefined ? cell : { text: "-" })),
    ),
  }));
  return (change: ChangeParagraphs): WorkbookTree => {
    const changed = loaded.map((sheet, index) => {
      const cells = sheet.grid.flatMap((line, row) =>
        line.flatMap((cell, col): PlacedCell[] => {
          const old = textOf(cell);
          if (old === undefined) return [];
          const lines = change(old.split("\n"))?.map(({ text }) => text);
          const text = lines?.join("\n") ?? old;
          const filled = () => withValue(cell, text, withoutTexts[index]!, col);
          return text === old ? [] : [{ row, col, cell: filled() }];
        }),
      );
      return cells.length > 0 ? { ...sheet, grid: placeCells(sheet.grid, cells) } : sheet;
    });
    const { workbook, values } = computeWorkbook(changed, opened);
    return writeSheets(tree, loaded, workbook, values);
  };
}
