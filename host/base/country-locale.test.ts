import { expect, test } from "vitest";
import { findCountryLocale } from "./country-locale.ts";

test.each([
  [{ LANG: "en_US.UTF-8", LC_NUMERIC: "de_DE.UTF-8" }, "de-DE"],
  [{ LANG: "fr_CH@euro" }, "fr-CH"],
  [{ LANG: "C.UTF-8" }, undefined],
  [{}, undefined],
])("with %j numbers are written as in %s", (env, locale) => {
  expect(findCountryLocale("linux", env)).toBe(locale);
});
