/*
 * Checks the texts that useTranslator gives to a rendered hook.
 */
import { changeLanguage } from "i18next";
import { afterEach, expect, test } from "vitest";
import { renderHook } from "vitest-browser-react";
import { useTranslator } from "./translator.ts";

// The language belongs to the shared i18next instance and would outlast a test.
afterEach(() => changeLanguage("en"));

test("texts fill their placeholders as typed, count in words, and cross namespaces", async () => {
  const { result } = await renderHook(() => useTranslator(["home", "errors"]));
  const { t } = result.current;
  expect(t("errors:failedToCreate", { error: "<b> & co" })).toBe("Failed to create: <b> & co");
  // A key without a prefix is looked up in "home", the first namespace; only 1 takes the singular.
  expect([0, 1, 2].map((count) => t("preview.match", { count }))).toEqual([
    "0 matches",
    "1 match",
    "2 matches",
  ]);
  expect(t("common:cancel")).toBe("Cancel");
  expect(t("chat:transcribing", "Transcribing...")).toBe("Transcribing...");
});
