import { expect, test } from "vitest";
import { formsOfLocale } from "./local-forms.ts";

test.each([
  ["en-US", ".", "m/d/yyyy", "$#,##0.00"],
  ["en-GB", ".", "dd/mm/yyyy", "£#,##0.00"],
  ["de-DE", ",", "dd.mm.yyyy", "#,##0.00 €"],
  ["de-CH", ".", "dd.mm.yyyy", "[$CHF] #,##0.00"],
  ["fr-FR", ",", "dd/mm/yyyy", "#,##0.00 €"],
  ["sv-SE", ",", "yyyy-mm-dd", "#,##0.00 [$kr]"],
  ["ko", ".", "yyyy-mm-dd", "₩#,##0"],
])("%s has the decimal sign %j, dates as %s and amounts as %s", (locale, ...forms) => {
  const { decimalSign, dateFormat, currencyFormat } = formsOfLocale(locale);
  expect([decimalSign, dateFormat, currencyFormat]).toEqual(forms);
});
