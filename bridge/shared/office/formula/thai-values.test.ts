/*
 * Pins how typed text becomes a cell value, and how that value is shown and edited, while the
 * user's country is Thailand. Thai years run 543 ahead, so 31/12/2569 is 31 December 2026, the
 * serial number 46387. The country is state shared by the tests, set once before them.
 */
import { expect, onTestFinished, test } from "vitest";
import { setUserCountry } from "../local-forms.ts";
import { withTypedText } from "../sheets/typed-cell.ts";
import { constantOf, editTextOf, readTypedCell, shownText } from "./cell-values.ts";

setUserCountry("th-TH");

test.each([
  [undefined, "31/12/2569"],
  ["dd/mm/yyyy", "31/12/2026"],
  ["dd/mm/bbbb", "31/12/2569"],
  ["[$-107041E]d mmm yy;@", "31 ธ.ค. 69"],
  ["[$-D070000]d/m/yyyy", "31/12/2569"],
  ["[$-41E]d mmm yyyy", "31 ธ.ค. 2026"],
])("a Thai date that is typed into a cell with the format %s is shown as %s", (code, shown) => {
  const cell = withTypedText({ text: "", style: { numberFormat: code } }, "31/12/2569", []);
  expect([constantOf(cell), shownText(cell, constantOf(cell))]).toEqual([46_387, shown]);
});

// Digits of a script count as a number unless the format "@" keeps the text as typed.
test.each([
  ["#,##0.00", "๑๙,๐๐๐.๕๐", 19_000.5],
  ["dd/mm/bbbb", "๓๑/๑๒/๒๕๖๙", 46_387],
  ["@", "๑๐๑", "๑๐๑"],
  [undefined, "๑๐๑", 101],
])("in a cell with the format %s, %s is the value %s", (code, typed, value) => {
  const cell = withTypedText({ text: "", style: { numberFormat: code } }, typed, []);
  expect(constantOf(cell)).toBe(value);
});

test("in Bangladesh, numbers in Bengali digits count in any cell", () => {
  setUserCountry("bn-BD");
  // Restores the country even when the expectation fails; the Thai dates below depend on it.
  onTestFinished(() => setUserCountry("th-TH"));
  // The second text, 01712, keeps its leading zero by staying a text.
  const typed = ["১,২৫০", "০১৭১২", "১০১"];
  const values = typed.map((text) => constantOf(withTypedText({ text: "" }, text, [])));
  expect(values).toEqual([1250, "০১৭১২", 101]);
});

// Typed here, 31/12/2569 means 2026, so serial 244714, in the Gregorian year 2569, is edited year
// first.
test.each([
  ["dd/mm/yyyy", 46_387, "31/12/2026"],
  ["dd/mm/bbbb", 46_387, "31/12/2569"],
  ["dd/mm/bbbb", 46_387.5, "31/12/2569 12:00"],
  ["dd/mm/yyyy", 46_387 + 30_645 / 86_400, "31/12/2026 08:30:45"],
  ["dd/mm/yyyy", 244_714, "2569-12-31"],
  ["dd/mm/bbbb", 2_958_465, "31/12/9999"],
])("a date in the format %s, %d, is edited as %s, which means the same", (code, value, text) => {
  expect(editTextOf(value, code)).toBe(text);
  expect(readTypedCell(text).value).toBe(value);
});
