/*
 * Checks how the variables of a Linux system become a locale, and how a locale is cut down to
 * language, script and country. The environment is passed in, so the machine's own settings play
 * no part.
 */
import { expect, test } from "vitest";
import { plainLocale } from "#bridge/shared/plain-locale.ts";
import { findCountryLocale } from "./country-locale.ts";

test.each([
  [{ LANG: "en_US.UTF-8", LC_NUMERIC: "de_DE.UTF-8" }, "de-DE"],
  [{ LANG: "fr_CH@euro" }, "fr-CH"],
  [{ LANG: "sr_RS.UTF-8@latin" }, "sr-Latn-RS"],
  [{ LANG: "C.UTF-8" }, undefined],
  [{}, undefined],
])("with %j numbers are written as in %s", (env, locale) => {
  // "C.UTF-8" gives undefined because a language needs two or three small letters.
  expect(findCountryLocale("linux", env)).toBe(locale);
});

test.each([
  ["de-DE-x-lvariant-euro", "de-DE"],
  ["sr-RS-latin", "sr-Latn-RS"],
  ["ca-ES-valencia", "ca-ES"],
  ["zh-Hant-TW", "zh-Hant-TW"],
  ["es-419", "es-419"],
  ["eo", "eo"],
])("of %s, only %s is left, which Intl takes again", (locale, plain) => {
  expect(plainLocale(locale)).toBe(plain);
  expect(new Intl.Locale(plain).toString()).toBe(plain);
});
