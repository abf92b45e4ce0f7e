/*
 * Checks what filling down yields: first for a lone series through fillSeriesCell, one to three
 * places beyond its last cell, then for a selection in a grid through fillRangeCells, which
 * decides whether both cells or just the lower one feed the series.
 */
import { expect, test } from "vitest";
import { createGrid, placeCells } from "#bridge/shared/office/formula/sheet.ts";
import { withTypedText } from "#bridge/shared/office/sheets/typed-cell.ts";
import { fillRangeCells, fillSeriesCell } from "./fill.ts";

/** As in LibreOffice, but for the second one. */
test.each([
  [["0.1"], ["1.1", "2.1", "3.1"]],
  [
    ["1", "2", "4"],
    ["5.5", "7", "8.5"],
  ],
  [
    ["a", "b"],
    ["a", "b", "a"],
  ],
  [["Box 008"], ["Box 009", "Box 010", "Box 011"]],
  [["إيصال ٠٠٩"], ["إيصال ٠١٠", "إيصال ٠١١", "إيصال ٠١٢"]],
  [
    ["٠٠١٣", "٠٠١٤"],
    ["٠٠١٥", "٠٠١٦", "٠٠١٧"],
  ],
  [
    ["2026/008", "2026/010"],
    ["2026/012", "2026/014", "2026/016"],
  ],
  [
    ["Box 02", "Box 01"],
    ["Box 00", "Box 01", "Box 02"],
  ],
  [["=A1"], ["=A2", "=A3", "=A4"]],
  [
    ["=A1*2", "=A1*3"],
    ["=A3*2", "=A3*3", "=A5*2"],
  ],
  [["1/31/2026"], ["2/1/2026", "2/2/2026", "2/3/2026"]],
  [
    ["1/31/2026", "2/28/2026"],
    ["3/31/2026", "4/30/2026", "5/31/2026"],
  ],
  [
    ["1/15/2026", "4/15/2026"],
    ["7/15/2026", "10/15/2026", "1/15/2027"],
  ],
  [
    ["1/5/2026", "1/12/2026"],
    ["1/19/2026", "1/26/2026", "2/2/2026"],
  ],
  [["8:00"], ["8:00", "8:00", "8:00"]],
  [["5%"], ["6%", "7%", "8%"]],
])("filling down from %j gives %j", (texts, expected) => {
  const sources = texts.map((text) => withTypedText({ text: "" }, text, createGrid(1, 1)));
  // Without a style, the format has to be read from the text itself, so that 5% still steps by
  // 0.01 to 6%.
  const inFile = texts.map((text) => ({ text }));
  for (const cells of [sources, inFile])
    expect([1, 2, 3].map((step) => fillSeriesCell(cells, step, "row").text)).toEqual(expected);
});

test.each([
  ["=A1", "=B1+A2", ["=B2+A3", "=B3+A4", "=B4+A5"]],
  ["100", "=B1*1.05", ["=B2*1.05", "=B3*1.05", "=B4*1.05"]],
  ["=A1", "=B1*1.19", ["=A3", "=B3*1.19", "=A5"]],
])("%s and %s are filled down together", (first, second, expected) => {
  const cells = [first, second].map((text, row) => ({ row, col: 1, cell: { text } }));
  const source = { minRow: 0, maxRow: 1, minCol: 1, maxCol: 1 };
  // The target includes the source rows 0 and 1, but just rows 2 to 4 come back.
  const filled = fillRangeCells(source, { ...source, maxRow: 4 }, placeCells([], cells));
  expect(filled.map(({ cell }) => cell.text)).toEqual(expected);
});
