/*
 * Feeds typed texts to `readTypedText` with the forms of a named locale and compares the value and
 * the number format that come back. The reader tries a time first, then a date, then a number, and
 * gives the text back if none fits, so a row also guards against an earlier reader claiming what
 * belongs to a later one. Dates are expected as "m/d/yyyy" for German or Korean rows too: that
 * format is a constant of the reader's module and does not come from the forms passed in.
 */
import { expect, test } from "vitest";
import { formsOfLocale } from "./local-forms.ts";
import { readTypedText } from "./typed-text.ts";

/** As LibreOffice reads them with the settings of the country. */
test.each([
  ["de-DE", "1.000.000,00", 1_000_000, "#,##0.00"],
  ["de-DE", "-1.450,00", -1450, "#,##0.00"],
  ["de-DE", "1.450,00-", -1450, "#,##0.00"],
  ["de-DE", "(1.200,00)", -1200, "#,##0.00"],
  ["de-DE", "1.500", 1500, "#,##0"],
  ["de-DE", "12,5", 12.5, undefined],
  ["de-DE", "12,5 %", 0.125, "0.0%"],
  ["de-DE", "3,5 €", 3.5, "#,##0.00 €"],
  ["de-DE", "31.12.26", 46_387, "m/d/yyyy"],
  ["de-DE", "1. März 2026", 46_082, "m/d/yyyy"],
  ["de-DE", "8:30", 8.5 / 24, "h:mm"],
  ["de-DE", "120:30", 120.5 / 24, "[h]:mm"],
  ["en-GB", "1,250.50", 1250.5, "#,##0.00"],
  ["en-GB", "£5.50", 5.5, "£#,##0.00"],
  ["en-GB", "07/01/2027", 46_394, "m/d/yyyy"],
  ["en-GB", "9:30 pm", 21.5 / 24, "h:mm AM/PM"],
  ["en-GB", "2026-03-15 18:00", 46_096.75, "yyyy-mm-dd h:mm"],
  ["en-US", "3/15/2026", 46_096, "m/d/yyyy"],
  ["en-US", "−$1,000", -1000, "$#,##0.00"],
  ["en-US", "1 1/2", 1.5, "# ?/?"],
  ["es-ES", "31/12/2026", 46_387, "m/d/yyyy"],
  ["es-ES", "1.234.567", 1_234_567, "#,##0"],
  ["fr-FR", "1 234,56", 1234.56, "#,##0.00"],
  ["fr-FR", "12 500 €", 12_500, "#,##0.00 €"],
  ["fr-FR", "12\u202F500,50\u00A0€", 12_500.5, "#,##0.00 €"],
  ["fr-MA", "1.234,50", 1234.5, "#,##0.00"],
  ["fr-MA", "1 234,50", 1234.5, "#,##0.00"],
  ["fr-MA", "12 500", 12_500, "#,##0"],
  ["de-AT", "1.234,50", 1234.5, "#,##0.00"],
  ["de-CH", "1'450.50", 1450.5, "#,##0.00"],
  ["et-EE", "12,5", 12.5, undefined],
  ["en-IN", "05-04-2027", 46_482, "m/d/yyyy"],
  ["en-US", "05-Apr-27", 46_482, "m/d/yyyy"],
  ["en-IN", "12,34,567.00", 1_234_567, "#,##0.00"],
  ["en-IN", "(₹1,25,000)", -125_000, "₹#,##0.00"],
  ["hu-HU", "2026. 11. 05.", 46_331, "m/d/yyyy"],
  ["hu-HU", "2026.\u00A011.\u00A05.", 46_331, "m/d/yyyy"],
  ["hu-HU", "2026.11.05. 12:00", 46_331.5, "m/d/yyyy h:mm"],
  ["hu-HU", "2026. november 5.", 46_331, "m/d/yyyy"],
  ["hu-HU", "78,50 Ft", 78.5, "#,##0.00 [$Ft]"],
  ["hu-HU", "3 500 Ft", 3500, "#,##0 [$Ft]"],
  ["id-ID", "Rp 15.000", 15_000, "[$Rp] #,##0"],
  ["hr-HR", "05.11.2026.", 46_331, "m/d/yyyy"],
  ["hr-HR", "5. studenoga 2026.", 46_331, "m/d/yyyy"],
  ["cs-CZ", "5. listopadu 2026", 46_331, "m/d/yyyy"],
  ["pl-PL", "5 LISTOPADA 2026", 46_331, "m/d/yyyy"],
  ["pt-BR", "5 novembro 2026", 46_331, "m/d/yyyy"],
  ["ja-JP", "2026年05月11日 8:30", 46_153 + 8.5 / 24, "m/d/yyyy h:mm"],
  ["zh-CN", "￥1,280.50", 1280.5, "¥#,##0.00"],
  ["zh-CN", "-￥20", -20, "¥#,##0.00"],
  ["ja-JP", "１，２８０．５", 1280.5, "#,##0.00"],
  ["de-DE", "１，２８０．５", 1280.5, "#,##0.00"],
  ["ja-JP", "２０２６／０５／１１", 46_153, "m/d/yyyy"],
  ["vi-VN", "5 tháng 11, 2026", 46_331, "m/d/yyyy"],
  ["ko-KR", "2026. 11. 5.", 46_331, "m/d/yyyy"],
  ["da-DK", "5.11.2026", 46_331, "m/d/yyyy"],
  ["bg-BG", "5.11.2026 г.", 46_331, "m/d/yyyy"],
])("in %s, %j is the value %j in the format %j", (locale, text, value, format) => {
  // In German, "1.450,00-" splits at the comma into "1.450" and "00"; the point parts thousands,
  // and the minus behind counts only because decimals were typed. "120:30" is 120.5 hours, about
  // 5.02 days, and takes "[h]" because the hour is above 23.
  const read = readTypedText(text, formsOfLocale(locale));
  // The tolerance is 5e-10 of a day, far less than a second. An undefined format is compared as
  // well, so "12,5" fails if it gains one.
  expect([read.value, read.format]).toEqual([expect.closeTo(value, 9), format]);
});

// 2569 less 543 is 2026. The subtraction has to come before the date is parsed: 2567 is no leap
// year, but 2024 is, so 29 February exists only after it. Years outside 2400 to 2699 are left as
// they are, also in Thailand.
test.each([
  ["th-TH", "31/12/2569", 46_387, "[$-1070000]dd/mm/yyyy"],
  ["th-TH", "29/02/2567 08:30", 45_351 + 8.5 / 24, "[$-1070000]dd/mm/yyyy h:mm"],
  ["th-TH", "31/12/2026", 46_387, "m/d/yyyy"],
  ["en-GB", "31/12/2569", 244_714, "m/d/yyyy"],
])("in %s, the year of %s is of the calendar there", (locale, text, value, format) => {
  // Exact equality holds for the time as well, since 30600/86400 and 8.5/24 are the same fraction,
  // each divided once.
  expect(readTypedText(text, formsOfLocale(locale))).toEqual({ value, format });
});

// The texts of a row are parted by blanks, so one that holds a blank itself can't stand here.
// "4111111111111111" has 16 digits where 15 are the most, and "12E4" lacks the sign that an
// exponent needs.
test.each([
  [
    "de-DE",
    "0049 01067 192.168.1.10 +34612345678 12.5 50.9271 1.5000,5 3-4 1.März 31.12. 1.2.3 07/01/2027 1.82 $5 5a",
  ],
  [
    "en-GB",
    "00501 4111111111111111 3-4 1/2 1,23 1,0834 12E4 16:90 2026-02-30 31.12.2026 €5 5p %5 -",
  ],
  ["es-ES", "12.5 1-2-26 9:30pm 1,234.50"],
  ["fr-FR", "1.234,56 mai"],
  ["hr-HR", "3.2.1. 2026. 31.studenoga.2026."],
  ["ja-JP", "2026年11月 11月5日 2026年13月5日 令和8年11月5日"],
  ["zh-CN", "（１） １． 1、 3，4 １号 ０１２ 3月5日 1.2万"],
  ["en-IN", "$1,250.50 1,23 1,23,45 12,34.567"],
  ["hu-HU", "2026.11. 2026.11.31. 11.05. 05.11.2026. 1.234.567 12345676-2-04"],
])("in %s, each of these stays a text: %s", (locale, texts) => {
  // These four hold blanks and are tried in each locale of the table. The text must come back as
  // it was written: " " is trimmed for reading only.
  for (const text of [...texts.split(" "), "+34 612 345 678", "06 12 34 56 78", "5 apples", " "])
    expect(readTypedText(text, formsOfLocale(locale))).toEqual({ value: text });
});
