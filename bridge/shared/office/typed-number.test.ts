/*
 * Writes five numbers with Intl in the styles, digits and locales that it knows, and reads each
 * text back in two ways: typed into a cell on its own, and in a column with the other four. Both
 * must return exactly the number that was written. Mismatches are collected, so one run shows them
 * all.
 */
import { expect, test } from "vitest";
import { constantOf } from "./formula/cell-values.ts";
import { setUserCountry, userForms } from "./local-forms.ts";
import { withTypedText } from "./sheets/typed-cell.ts";
import { readTypedColumns } from "./typed-columns.ts";

/** Of each country and each language that `Intl` knows. */
function allLocales(): string[] {
  const letters = Array.from("ABCDEFGHIJKLMNOPQRSTUVWXYZ");
  const codes = letters.flatMap((first) => letters.map((second) => first + second));
  // Without this fallback, unknown codes would be returned as their own names and pass the filter
  // below.
  const countries = new Intl.DisplayNames("en", { type: "region", fallback: "none" });
  const tags = [
    ...codes.filter((code) => countries.of(code)).map((code) => `und-${code}`),
    ...Intl.NumberFormat.supportedLocalesOf(codes),
  ];
  // Fills in the likely language or region: und-CH becomes de-Latn-CH. The set below then merges
  // doubles, such as those from de and und-DE.
  const likely = tags.map((tag) => new Intl.Locale(tag).maximize());
  const locales = new Set(likely.map(({ language, region }) => `${language}-${region}`));
  // In Cape Verde, the escudo stands in place of the decimal sign.
  return Intl.NumberFormat.supportedLocalesOf([...locales]).filter((tag) => !tag.endsWith("-CV"));
}

const numbers = [0.5, 1234.5, -1234.56, 12_500, 1_234_567.89];

test("whatever people anywhere write as a number is that number, typed and in a table", () => {
  const locales = allLocales();
  const others: unknown[] = [];
  for (const locale of locales) {
    setUserCountry(locale);
    const amount = { style: "currency", currency: userForms.currencyCode } as const;
    const styles: Intl.NumberFormatOptions[] = [
      {},
      { style: "percent" },
      amount,
      { ...amount, currencyDisplay: "code" },
      { ...amount, currencySign: "accounting" },
    ];
    for (const numberingSystem of ["latn", "native"])
      for (const style of styles) {
        // Currencies without cents, such as the yen, would otherwise round 1234.5 to a whole
        // number.
        const all = { ...style, numberingSystem, minimumFractionDigits: 2 };
        const { format } = new Intl.NumberFormat(userForms.locale, all);
        const texts = numbers.map((number) => format(number));
        const typed = texts.map((text) => constantOf(withTypedText({ text: "" }, text, [])));
        const [column = []] = readTypedColumns([texts]);
        for (const [at, number] of numbers.entries())
          if (typed[at] !== number || column[at]?.value !== number)
            others.push([locale, texts[at], typed[at], column[at]?.value]);
      }
  }
  // With no locales the list of mismatches would be empty too, and the test would pass without
  // checking anything.
  expect(locales.length).toBeGreaterThan(300);
  expect(others).toEqual([]);
});
