import { changeLanguage } from "i18next";
import { beforeEach, expect, test } from "vitest";
import { renderHook } from "vitest-browser-react";
import { en } from "./en/index.ts";
import { translations } from "./resources.ts";
import { showLanguage, useTranslator } from "./translator.ts";

beforeEach(() => changeLanguage("en"));

const translator = async () => (await renderHook(() => useTranslator(["home", "common"]))).result;

test("texts show their values as given, count in words, and reach other namespaces", async () => {
  const { t } = (await translator()).current;
  expect(t("errors:failedToCreate", { error: "<b> & co" })).toBe("Failed to create: <b> & co");
  expect([0, 1, 2].map((count) => t("preview.match", { count }))).toEqual([
    "0 matches",
    "1 match",
    "2 matches",
  ]);
  expect(t("common:cancel")).toBe("Cancel");
  expect(t("chat:transcribing", "Transcribing...")).toBe("Transcribing...");
});

test("a view follows the language and its plurals, and shows English where it has no text", async () => {
  const view = await translator();
  const cases = [
    ["ko", "오류 1개", "변경 사항을 불러오는 중...", "Commit changes"],
    ["pt-BR", "1 erro", "Carregando alterações...", "Fazer commit das alterações"],
    ["es", "1 error", "Cargando cambios...", "Confirmar cambios"],
    ["zh-CN", "1 个错误", "Loading changes...", "Commit changes"],
    ["ja", "1 error", "Loading changes...", "Commit changes"],
  ] as const;
  for (const [language, oneError, loading, commit] of cases) {
    await changeLanguage(language);
    await expect.poll(() => view.current.language).toBe(language);
    const { t } = view.current;
    expect([
      t("preview.problems_panel.error", { count: 1 }),
      t("preview.loadingChanges"),
      t("preview.commitChanges"),
    ]).toEqual([oneError, loading, commit]);
  }
});

test("Spanish counts uncommitted changes, and falls back to English without a count", async () => {
  await changeLanguage("es");
  const { t } = (await translator()).current;
  expect(t("chat:uncommittedChanges", { count: 2 })).toBe("2 cambios sin confirmar");
  expect(t("chat:uncommittedChanges")).toBe("Uncommitted changes");
});

test("asking for the shown language renders no view again", async () => {
  const { result, act } = await renderHook(() => useTranslator());
  const before = result.current;
  await act(() => showLanguage(undefined));
  expect(result.current).toBe(before);

  await act(() => showLanguage("es"));
  expect(result.current.language).toBe("es");
  await act(() => showLanguage("en"));
  expect(result.current.language).toBe("en");
});

type Tree = { [name: string]: string | Tree };

function textsOf(tree: Tree, path = ""): [key: string, text: string][] {
  return Object.entries(tree).flatMap(([name, value]): [string, string][] =>
    typeof value === "string" ? [[path + name, value]] : textsOf(value, `${path}${name}.`),
  );
}

const placeholdersOf = (text = "") => (text.match(/\{\{\w+\}\}/g) ?? []).toSorted().join();

test("every translated text keeps the placeholders of the English one", async () => {
  const english = new Map(textsOf(en));
  for (const [language, load] of Object.entries(translations)) {
    const changed = textsOf(await load())
      .filter(([key]) => english.has(key))
      .filter(([key, text]) => placeholdersOf(text) !== placeholdersOf(english.get(key)));
    expect(changed, language).toEqual([]);
  }
});
