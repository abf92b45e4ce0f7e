/*
 * Checks in a real browser how texts are looked up, formatted and shown again after a change of
 * language, and that the catalogs agree with the English one. The tests share one i18next instance
 * and the module state of `translator.ts`, so each starts from English and puts back what it
 * replaced. Most go through `useTranslator`, as views do; the date tests call `formatsOf`
 * directly, and the last one reads the catalogs through their loaders without i18next.
 */
import { changeLanguage } from "i18next";
import { beforeEach, expect, test, vi } from "vitest";
import { render, renderHook } from "vitest-browser-react";
import { en } from "./en/index.ts";
import { formatsOf } from "./formats.ts";
import { translations } from "./resources.ts";
import { richText } from "./rich-text.tsx";
import { phrase, showLanguage, useTranslator, verbatim } from "./translator.ts";

// Sets i18next alone; the language that `showLanguage` remembers stays as it was. The test of
// `showLanguage` therefore has to end in English by its own call.
beforeEach(() => changeLanguage("en"));

/**
 * With `home` first, bare keys are looked up there and then in `common`. The result is live:
 * `current` has to be read again after a change of language.
 */
const translator = async () => (await renderHook(() => useTranslator(["home", "common"]))).result;

test("texts show their values as given, count in words, and reach other namespaces", async () => {
  const { t } = (await translator()).current;
  // The markup in the value comes back unchanged because `escapeValue` is off; escaping is left to
  // React.
  expect(t("failedCreateApp", { error: "<b> & co" })).toBe("Failed to create app: <b> & co");
  // English has two plural forms, and 0 takes the `_other` one, as 2 does.
  expect([0, 1, 2].map((count) => t("preview.match", { count }))).toEqual([
    "0 matches",
    "1 match",
    "2 matches",
  ]);
  expect(t("common:cancel")).toBe("Cancel");
  // A string as second argument is a default text, not a set of values; such a lookup goes
  // straight to i18next and is not kept in the `found` map.
  expect(t("chat:transcribing", "Transcribing...")).toBe("Transcribing...");
});

test.each([
  ["en-KE", "30/12/2026, 02:10:00"],
  ["nl", "30/12/2026, 02:10:00"],
  ["fr-TN", "30/12/2026, 2:10:00 am"],
  ["ko-KR", "12/30/26, 2:10:00 AM"],
])("English dates have the form of the system's country: %s", (locale, expected) => {
  // Copies the real options and replaces the locale alone. This has to come before the spy, which
  // takes over the very method that is called here.
  const options = { ...new Intl.NumberFormat().resolvedOptions(), locale };
  const system = vi.spyOn(Intl.NumberFormat.prototype, "resolvedOptions").mockReturnValue(options);
  // Months count from 0, so 11 is December. The date is built in local time, which keeps the
  // expected text the same in every time zone.
  expect(formatsOf("en").date(new Date(2026, 11, 30, 2, 10))).toBe(expected);
  system.mockRestore();
});

test.each([
  ["en", "sq-AL", "30/12/2026"],
  ["en", "en-VN", "30/12/2026"],
  ["es", "es-PA", "30/12/26"],
])(
  "dates in %s begin with the day where only the browser does not: %s",
  (shown, locale, expected) => {
    const options = { ...new Intl.NumberFormat().resolvedOptions(), locale };
    const system = vi
      .spyOn(Intl.NumberFormat.prototype, "resolvedOptions")
      .mockReturnValue(options);
    // The sample date of the host has the day as its first part, whatever order the browser would
    // choose for that locale.
    vi.stubGlobal("hostBridge", { localeFacts: { date: [{ type: "day", value: "1" }] } });
    const date = formatsOf(shown).date(new Date(2026, 11, 30), { dateStyle: "short" });
    expect(date).toBe(expected);
    vi.unstubAllGlobals();
    system.mockRestore();
  },
);

test("a view follows the language, with its plurals, numbers and dates", async () => {
  const view = await translator();
  // Made once, before any change of language. It stores the key and values, not the finished text,
  // so the same object reads differently in each round below. `verbatim` keeps "npm" out of the
  // lookup.
  const working = phrase("home:browser.running", { name: verbatim("npm") });
  // Each row holds the language, a counted text, a phrase, a number and a long date, in the order
  // in which the loop compares them.
  const cases = [
    ["ko", "오류 1개", "npm 실행 중…", "12,345", "2026년 3월 5일"],
    ["pt-BR", "1 erro", "Executando npm…", "12.345", "5 de março de 2026"],
    ["es", "1 error", "Ejecutando npm…", "12.345", "5 de marzo de 2026"],
    ["zh-CN", "1 个错误", "正在运行 npm…", "12,345", "2026年3月5日"],
    // Japanese has no catalog.
    ["ja", "1 error", "Running npm…", "12,345", "March 5, 2026"],
  ] as const;
  for (const [language, ...texts] of cases) {
    await changeLanguage(language);
    // The catalog has loaded once `changeLanguage` resolves, but React may render the view later,
    // so the test waits until the view itself reports the new language.
    await expect.poll(() => view.current.language).toBe(language);
    const { t, format } = view.current;
    expect([
      t("preview.problems_panel.error", { count: 1 }),
      t(working),
      format.number(12_345),
      format.date(new Date(2026, 2, 5), { dateStyle: "long" }),
    ]).toEqual(texts);
    // `toString` uses the translator of `common`; the text is still found because the key brings
    // its `home:` prefix.
    expect(String(working)).toBe(texts[1]);
  }
});

test("marked words of a text become elements, and values that look like markup stay", async () => {
  const link = <a href="#x" />;
  // `richText` splits this into "Open ", "link", "it", " in ", "b", "a" and "". For `link` there
  // is an element, which gets "it" as its child; for `b` there is none, so `<b>a</b>` is put back
  // as text and React escapes it.
  const screen = await render(<p>{richText("Open <link>it</link> in <b>a</b>", { link })}</p>);
  expect(screen.container.innerHTML).toBe(
    '<p>Open <a href="#x">it</a> in &lt;b&gt;a&lt;/b&gt;</p>',
  );
});

test("asking for the shown language renders no view again", async () => {
  const { result, act } = await renderHook(() => useTranslator());
  const before = result.current;
  // `undefined` is read as English, which is already remembered as shown, so i18next is not
  // called. A call would raise `languageChanged`, empty the map of translators and give the view a
  // new object, and `toBe` below would fail.
  await act(() => showLanguage(undefined));
  expect(result.current).toBe(before);

  await act(() => showLanguage("es"));
  expect(result.current.language).toBe("es");
  // Also sets the remembered language back to English, which `beforeEach` does not do.
  await act(() => showLanguage("en"));
  expect(result.current.language).toBe("en");
});

type Tree = { [name: string]: string | Tree };

/**
 * Flattens a catalog into pairs of dotted key and text: `{ preview: { match_one: "x" } }` gives
 * `["preview.match_one", "x"]`. Plural endings stay, so each form is compared by itself.
 */
function textsOf(tree: Tree, path = ""): [key: string, text: string][] {
  return Object.entries(tree).flatMap(([name, value]): [string, string][] =>
    typeof value === "string" ? [[path + name, value]] : textsOf(value, `${path}${name}.`),
  );
}

/**
 * Sorted, because a translation may put its placeholders in another order: "{{name}} in
 * {{folderName}}" gives "{{folderName}},{{name}}". Repeated ones count each time, and a format
 * such as `, number` is part of what is compared. The default covers a key that English lacks.
 */
const placeholdersOf = (text = "") =>
  (text.match(/\{\{[^}]+\}\}|<\/?\w+>/g) ?? []).toSorted().join();

test("every translated text keeps the placeholders and marks of the English one", async () => {
  const english = new Map(textsOf(en));
  for (const [language, load] of Object.entries(translations)) {
    // Walks the keys of the translation, so a key that it lacks goes unnoticed here; the
    // `Translation` type catches that when compiling.
    const changed = textsOf(await load()).filter(
      ([key, text]) => placeholdersOf(text) !== placeholdersOf(english.get(key)),
    );
    // Comparing with an empty list makes a failure print the keys and texts that differ, with the
    // language as its message.
    expect(changed, language).toEqual([]);
  }
});
