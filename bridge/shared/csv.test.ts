/*
 * Runs parseCsvRows over texts with a byte-order mark, inch marks, lone carriage returns and blank
 * lines, and compares whole rows.
 */
import { expect, test } from "vitest";
import { parseCsvRows } from "./csv.ts";

// Without a delimiter option it is guessed: "1,5" before a tab splits at the tab, as quoted commas
// don't count.
test.each([
  ["", {}, []],
  [
    '\uFEFFa, b\r\n\r\n"1,""2""\n3",\n',
    {},
    [
      ["a", " b"],
      ['1,"2"\n3', ""],
    ],
  ],
  ['27" monitor, "a,b"\nnext', {}, [['27" monitor', " a,b"], ["next"]]],
  [
    '5" a;b\r1;"x\ry"\r',
    {},
    [
      ['5" a', "b"],
      ["1", "x\ry"],
    ],
  ],
  [
    "a,b\r\r\n1,2\r\r\n",
    { keepBlankLines: true },
    [
      ["a", "b"],
      ["1", "2"],
    ],
  ],
  ['"1,5"\t"b"\n  \n"2,5"\t"c"', {}, [["1,5", "b"], ["  "], ["2,5", "c"]]],
  ["a,b\tc\n\nd", { delimiter: "\t", keepBlankLines: true }, [["a,b", "c"], [""], ["d"]]],
])("%j is read with %j", (text, options, rows) => {
  expect(parseCsvRows(text, options)).toEqual(rows);
});
