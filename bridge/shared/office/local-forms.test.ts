import { expect, test } from "vitest";
import { formsOfLocale } from "./local-forms.ts";

test.each([
  ["en-US", ".", "m/d/yyyy"],
  ["en-GB", ".", "dd/mm/yyyy"],
  ["de-DE", ",", "dd.mm.yyyy"],
  ["de-CH", ".", "dd.mm.yyyy"],
  ["fr-FR", ",", "dd/mm/yyyy"],
  ["sv-SE", ",", "yyyy-mm-dd"],
])("%s has the decimal sign %j and the date %s", (locale, decimalSign, dateFormat) => {
  expect(formsOfLocale(locale)).toMatchObject({ decimalSign, dateFormat });
});
