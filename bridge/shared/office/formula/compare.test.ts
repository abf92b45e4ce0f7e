/*
 * Checks that orderOf and the text functions of formulas follow the language that setUserCountry
 * sets, which is shared state: each case has to set it before it compares or calculates.
 */
import { afterAll, expect, test } from "vitest";
import { setUserCountry, userForms } from "../local-forms.ts";
import { sheetOf } from "../test-support/sheets.ts";
import { orderOf } from "./compare.ts";
import { openWorkbook } from "./recalculate.ts";

const { locale: own } = userForms;
afterAll(() => setUserCountry(own));

test.each([
  ["zh-CN", ["安娜", "李四", "王五", "张三"]],
  ["sv-SE", ["Anna", "Zoe", "Åsa", "Örjan"]],
  ["en-US", ["Anna", "Åsa", "Örjan", "Zoe"]],
  ["sr-ME", ["Cuca", "Čarter", "Sveti", "Škrpjela", "Дуња", "Ђорђе", "Ема"]],
])("texts are ordered as in a phone book in %s", (locale, names) => {
  setUserCountry(locale);
  // Reversed first, since a stable sort would pass with an order that finds all names equal.
  expect(names.toReversed().toSorted(orderOf)).toEqual(names);
});

const bankLine = "GELEN EFT DENİZLİ BEZ PAZARI FATURA 2026/993";
const names = [["IĞDIR"], ["Iğdır"], ["İSTANBUL"], ["istanbul"], ["ÇİĞDEM GİYİM"], [bankLine]];

// The 8 in the last case needs a LOWER that keeps the length: toLowerCase alone makes two
// characters of "İ" and would give 9.
test.each([
  ["tr-TR", 'COUNTIF(A1:A6,"ığdır")', 2],
  ["tr-TR", 'COUNTIF(A1:A6,"istanbul")', 2],
  ["tr-TR", 'COUNTIF(A1:A6,"*denizli*")', 1],
  ["tr-TR", "UPPER(A4)&LOWER(A1)&PROPER(A5)", "İSTANBULığdırÇiğdem Giyim"],
  ["tr-TR", 'SEARCH("denizli",A6)', 11],
  ["tr-TR", 'SEARCH("gelen eft",A6)', 1],
  ["de-DE", 'MID(A6,SEARCH("fatura",A6)+7,8)', "2026/993"],
  ["de-DE", "PROPER(A5)&LEN(LOWER(A3))", "Çİğdem Gİyİm8"],
])("in %s, %s of Turkish names is %s", (locale, formula, result) => {
  setUserCountry(locale);
  const { values } = openWorkbook([sheetOf([...names, [`=${formula}`]])]);
  expect(values.get("Sheet1")?.[6]?.[0]).toBe(result);
});
