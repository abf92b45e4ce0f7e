/*
 * Checks the forms that are derived for a country: its signs, date order, money and month names,
 * and that numbers and days written with them are read back as the same value. Some tests ask
 * formsOfLocale for a country without touching the user's, others switch userForms itself. The
 * last one loads the module anew, because userForms gets its first content at import.
 */
import { expect, test, vi } from "vitest";
import { formatWithCode } from "./formula/number-formats.ts";
import { formsOfLocale, setUserCountry, userForms } from "./local-forms.ts";
import { type LocaleFacts, readLocaleFacts } from "./locale-facts.ts";
import { readTypedText } from "./typed-text.ts";

test.each([
  ["en-US", ".", "m/d/yyyy", "$#,##0.00"],
  ["en-GB", ".", "dd/mm/yyyy", "£#,##0.00"],
  ["de-DE", ",", "dd.mm.yyyy", "#,##0.00 €"],
  ["de-CH", ".", "dd.mm.yyyy", "[$CHF] #,##0.00"],
  ["fr-FR", ",", "dd/mm/yyyy", "#,##0.00 €"],
  ["fr-CH", ".", "dd.mm.yyyy", "#,##0.00 [$CHF]"],
  ["nl-BE", ",", "dd/mm/yyyy", "€#,##0.00"],
  ["sv-SE", ",", "yyyy-mm-dd", "#,##0.00 [$kr]"],
  ["ko", ".", "yyyy-mm-dd", "₩#,##0"],
  ["hu-HU", ",", "yyyy.mm.dd.", "#,##0.00 [$Ft]"],
  ["sr-Latn-RS", ",", "dd.mm.yyyy", "#,##0.00 [$RSD]"],
  ["sr-RS-latin", ",", "dd.mm.yyyy", "#,##0.00 [$RSD]"],
  ["ca-ES-valencia", ",", "dd/mm/yyyy", "#,##0.00 €"],
  ["mg-MG", ",", "dd/mm/yyyy", "#,##0.00 [$Ar]"],
  ["ha-NG", ".", "dd/mm/yyyy", "₦#,##0.00"],
  ["ht-HT", ",", "dd/mm/yyyy", "#,##0.00 [$G]"],
  ["nb-SJ", ",", "dd.mm.yyyy", "#,##0.00 [$kr]"],
  ["en-TV", ".", "dd/mm/yyyy", "$#,##0.00"],
  ["kab-DZ", ",", "dd/mm/yyyy", "#,##0.00 [$DA]"],
])("%s has the decimal sign %j, dates as %s and amounts as %s", (locale, ...forms) => {
  const { decimalSign, dateFormat, currencyFormat } = formsOfLocale(locale);
  expect([decimalSign, dateFormat, currencyFormat]).toEqual(forms);
});

// Goes both ways: the text has to give back the number and also the very currency format it was
// written with.
test.each([
  ["en-IN", "₹12,34,567.50"],
  ["en-AU", "$1,234,567.50"],
  ["en-ZA", "R1 234 567,50"],
  ["pt-BR", "R$ 1.234.567,50"],
  ["nb-NO", "1 234 567,50 kr"],
  ["th-TH", "฿1,234,567.50"],
  ["fr-CH", "1’234’567.50 CHF"],
  ["fr-BE", "1.234.567,50 €"],
  ["ru-RU", "1 234 567,50 ₽"],
])("an amount in the money of %s is shown and read as %s", (locale, text) => {
  // Has to come before the format is taken from userForms, which this call overwrites in place.
  setUserCountry(locale);
  const { currencyFormat: format } = userForms;
  const shown = formatWithCode(format, 1_234_567.5, userForms);
  // Blanks of other kinds, such as those that don't break, become plain ones to match the table.
  expect(shown.replaceAll(/\s/g, " ")).toBe(text);
  expect(readTypedText(text)).toEqual({ value: 1_234_567.5, format });
});

test("an exclamation mark in a Chinese format is not shown: with it, 0!.0 has tens of thousands", () => {
  const shown = ["zh-CN", "en-US"].map((locale) =>
    formatWithCode('0!.0,"万!"', 1_133_000, formsOfLocale(locale)),
  );
  // The comma after the digits divides by a thousand, which leaves 1133. In China the point is
  // then a mere sign before the last digit, hence 113.3; elsewhere it is a decimal point, and the
  // exclamation mark stays. The one in quotes is shown in both.
  expect(shown).toEqual(["113.3万!", "1133!.0万!"]);
});

// Day 46,331 is 5 November 2026, and 46,388 is 1 January 2027, the month whose name in Austria and
// Syria differs from that of other countries with their language.
test.each([
  ["mk-MK", "четврток, 5 ноември 2026"],
  ["et-EE", "neljapäev, 5 november 2026"],
  ["sr-RS", "четвртак, 5 новембар 2026"],
  ["de-AT", "Freitag, 1 Jänner 2027", 46_388],
  ["ar-SY", "الجمعة, 1 كانون الثاني 2027", 46_388],
])("a day in %s is %s, and is read without its weekday", (locale, text, day = 46_331) => {
  const forms = formsOfLocale(locale);
  expect(formatWithCode("dddd, d mmmm yyyy", day, forms)).toBe(text);
  // The forms are passed along, so the month is read in the language of the row and not in the
  // user's.
  expect(readTypedText(text.replace(/^.*, /, ""), forms).value).toBe(day);
});

test("a window takes the user's forms from the host", async () => {
  // Through JSON, so the facts must work as plain data.
  const localeFacts = JSON.parse(JSON.stringify(readLocaleFacts("ka-GE"))) as LocaleFacts;
  vi.stubGlobal("hostBridge", { localeFacts });
  // Without this the import would return the module loaded above, which has already read its
  // facts. The stub has to be in place by then too.
  vi.resetModules();
  const { userForms: inWindow } = await import("./local-forms.ts");
  expect(inWindow).toEqual(formsOfLocale("ka-GE"));
  vi.unstubAllGlobals();
});
