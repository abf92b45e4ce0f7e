/*
 * Checks which formula continueColumn gives a row that was just inserted into a list, going by the
 * rows around it, and that typed amounts or one lone calculation give none. The expected texts
 * name cells as they are after the insertion, so the total in A$5 is read as A$6.
 */
import { expect, test } from "vitest";
import { sheetOf } from "../test-support/sheets.ts";
import { continueColumn } from "./column-formulas.ts";
import { moveWorkbook } from "./move-workbook.ts";
import { openWorkbook } from "./recalculate.ts";
import type { SheetModel } from "./sheet.ts";

test.each([
  ["a balance", ["=A1", "=B1+A2", "=B2+A3"], 2, "=B2+A3"],
  ["a balance below the first entry", ["=A1", "=B1+A2", "=B2+A3"], 1, "=B1+A2"],
  ["a balance with the newest on top", ["=B2+A1", "=B3+A2", "=A3"], 1, "=B3+A2"],
  ["shares of a total below", ["=A1/A$5", "=A2/A$5", "=A3/A$5"], 1, "=A2/A$6"],
  ["an amount that was calculated", ["=2*4"], 1, undefined],
  ["typed amounts", ["7", "=A2", "8"], 1, undefined],
])("%s goes on in a new row", (_, formulas, at, expected) => {
  const sheet = sheetOf(formulas.map((formula) => ["1", formula]));
  const move = { axis: "row", at, count: 1, joins: "before" } as const;
  const [{ grid }] = moveWorkbook(openWorkbook([sheet]), 0, move, at - 1).workbook as [SheetModel];
  expect(continueColumn(grid, { row: at, col: 1 })?.text).toBe(expected);
});
