/*
 * Pins down how cells travel through the clipboard as tab-separated text, and how a copy made here
 * is told from foreign text.
 */
import { expect, test } from "vitest";
import { cellsToPaste, gridToTsv, parseTsv } from "./clipboard.ts";

// A quote counts only at the start of a cell, and a final line end adds no row.
test.each([
  ["", [[""]]],
  ["a\t\r\n\r\nb\r\n", [["a", ""], [""], ["b"]]],
  ['"x\n""y""\t"z\t5" disk\t', [['x\n"y"\tz', '5" disk', ""]]],
])("%j is read as %j", (text, rows) => {
  expect(parseTsv(text)).toEqual(rows);
});

test("copied cells have quotes only where they would be read otherwise", () => {
  const rows = [['5" disk', '"new"', "two\nlines", 'a\t"b"', ""]];
  const text = gridToTsv(rows);
  expect(text.split("\t")[0]).toBe('5" disk');
  expect(parseTsv(text)).toEqual(rows);
});

// From row 1, column 1 to row 3, column 2 moves =A1 to =B3. Text that differs from the copy is
// taken as typed.
test("an own copy is recognised after the system changed its line ends, and its formulas move", () => {
  const copied = {
    cells: [[{ text: "=A1" }], [{ text: "x" }]],
    origin: { row: 1, col: 1 },
    text: "1\nx",
  };
  const pasted = (text: string) =>
    cellsToPaste(text, copied, { row: 3, col: 2 }, (typed) => ({ text: typed })).map(
      ({ cell }) => cell.text,
    );
  expect(pasted("1\r\nx")).toEqual(["=B3", "x"]);
  expect(pasted("=A1")).toEqual(["=A1"]);
  expect(cellsToPaste("", null, { row: 0, col: 0 }, (typed) => ({ text: typed }))).toEqual([]);
});
