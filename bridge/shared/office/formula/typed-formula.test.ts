import { afterAll, expect, test } from "vitest";
import { setUserCountry, userForms } from "../local-forms.ts";
import { toFileFormula } from "./typed-formula.ts";

const { locale: own } = userForms;
afterAll(() => setUserCountry(own));

test.each([
  ["it-IT", "=COLONNE(A1:C1)+RIF.COLONNA(A1)", "=COLUMNS(A1:C1)+COLUMN(A1)"],
  ["fr-FR", "=COLONNES(A1:C1)+COLONNE(A1)", "=COLUMNS(A1:C1)+COLUMN(A1)"],
  ["en-US", "=(1,500.5+A1)*2+SUM(1,500)", "=(1500.5+A1)*2+SUM(1,500)"],
  ["en-IN", "=1,50,000*2", "=150000*2"],
])("%s: %s means %s", (locale, typed, stored) => {
  setUserCountry(locale);
  expect(toFileFormula(typed)).toBe(stored);
});
