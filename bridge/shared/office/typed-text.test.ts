import { expect, test } from "vitest";
import { findDecimalSign, readTypedText } from "./typed-text.ts";

test.each([
  ["-12.50", -12.5, undefined],
  ["1,234", 1234, "#,##0"],
  ["$1,000", 1000, "$#,##0.00"],
  ["-$200.00", -200, "$#,##0.00"],
  ["($5.25)", -5.25, "$#,##0.00"],
  ["€3", 3, "€#,##0.00"],
  ["-1.200 €", -1200, "#,##0.00 €"],
  ["1.234.567,89 €", 1_234_567.89, "#,##0.00 €"],
  ["1,234.50€", 1234.5, "#,##0.00 €"],
  ["-1.450,00", -1450, "#,##0.00"],
  ["1.450,00-", -1450, "#,##0.00"],
  ["−12.50", -12.5, undefined],
  ["1.450,00 EUR", 1450, "#,##0.00 [$EUR]"],
  ["CHF 1’450.50", 1450.5, "[$CHF] #,##0.00"],
  ["4%", 0.04, "0%"],
  ["19 %", 0.19, "0%"],
  ["-2.5 %", -0.025, "0.0%"],
  ["3/15/2026", 46_096, "m/d/yyyy"],
  ["2026-03-15 18:00", 46_096.75, "yyyy-mm-dd h:mm"],
  ["Mar 15, 2026", 46_096, "mmm d, yyyy"],
  ["9:30 pm", 0.895_833_333_333_333_4, "h:mm AM/PM"],
  ["38:30", 38.5 / 24, "[h]:mm"],
  ["TRUE", true, undefined],
  ["", null, undefined],
])("%j is the value %j in the format %j", (text, value, format) => {
  expect(readTypedText(text)).toEqual(format ? { value, format } : { value });
});

test.each([
  "00501",
  "4111111111111111",
  "3-4",
  "1/2",
  "16:90",
  "1,23",
  "--5",
  "$5%",
  "2026-02-30",
  "2026-03-15 25:00",
  "5 apples",
  "192.168.178.100",
  "030 123 456",
  "123 456",
  "5-",
  " ",
])("%j stays a text", (text) => expect(readTypedText(text)).toEqual({ value: text }));

test("the system's order of dates decides what 3/4/2026 means", () => {
  const [english, spanish] = [{}, { isDayFirst: true }].map((local) =>
    readTypedText("3/4/2026", local),
  );
  expect([english?.value, spanish?.value]).toEqual([46_085, 46_115]);
});

test.each([
  ["12,50", 12.5],
  ["-1.500", -1500],
  ["1,234", 1.234],
  ["0,125", 0.125],
  ["-1.234,5", -1234.5],
  ["1.234.567", 1_234_567],
  ["1 234,56", 1234.56],
  ["12 500", 12_500],
  ["1,234.50", 1234.5],
  ["7,5 %", 0.075],
  ["12.5", 12.5],
  ["0.125", 0.125],
  ["1,2,3", "1,2,3"],
  ["00,5", "00,5"],
])("where decimals stand behind a comma, %j is %j", (text, value) => {
  expect(readTypedText(text, { decimalSign: "," }).value).toBe(value);
});

test.each([
  [["-1.450,00", "800"], ","],
  [["1.500", "12,5"], ","],
  [["1.500", "2.300"], undefined],
  [["1.234.567"], ","],
  [["$1,250.00", "3,000"], "."],
  [["0.125"], "."],
  [["01.03.2026", "02.03.2026", "1'450.50"], "."],
  [["Müller, Hans", "12. Mai"], undefined],
])("the numbers in %j show the decimal sign %j", (texts, sign) => {
  expect(findDecimalSign(texts)).toBe(sign);
});
