import { expect, test } from "vitest";
import { fillSeriesCell } from "./fill.ts";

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
  [["=A1"], ["=A2", "=A3", "=A4"]],
  [["2026-01-31"], ["2/1/2026", "2/2/2026", "2/3/2026"]],
])("filling down from %j gives %j", (texts, expected) => {
  const numberFormat = texts[0]?.startsWith("2026") ? "m/d/yyyy" : undefined;
  const sources = texts.map((text) => ({ text, style: { numberFormat } }));
  expect([1, 2, 3].map((step) => fillSeriesCell(sources, step, "row").text)).toEqual(expected);
});
