/*
 * Pins down how one typed name becomes a stored name, a folder and a repository, each with its own
 * rules. Rows near a limit matter most, since a cut can leave a dash at the end or split a
 * character.
 */
import { expect, test } from "vitest";
import {
  normalizeAppName,
  sanitizeAppFolderName,
  slugifyAppName,
  suggestRepoName,
  toRepoSlug,
  withAppSuffix,
} from "./app-names.ts";

test.each([
  ["  My\tCool\n App ", "My Cool App"],
  ["a \u0000 b\u001fc", "a bc"],
  [" \u0007 \n", "Untitled App"],
])("the app name %j is stored as %j", (typed, name) => {
  expect(normalizeAppName(typed)).toBe(name);
});

test("a name of any length is cut to what a window can show", () => {
  // Each of these characters takes two units, so a cut by units would keep only half as many.
  expect(normalizeAppName("𠀀".repeat(200_000))).toBe("𠀀".repeat(255));
});

/**
 * One short of the 80 characters of a folder name: with "-b" after it, the cut falls behind the
 * dash, which is then dropped. The last row meets the limit of 200 bytes first, at 50 characters
 * of four bytes.
 */
const tail = "x".repeat(79);
test.each([
  // typed, as a typed folder name, as the folder of a new app
  ["My Cool App!", "My Cool App!", "my-cool-app"],
  ["a/b:c", "a-b-c", "a-b-c"],
  ["..hidden.", "hidden", "hidden"],
  ["CON", "CON-app", "con-app"],
  ["aux.txt", "aux-app.txt", "aux-txt"],
  ["com0", "com0", "com0"],
  ["HTTPServer", "HTTPServer", "http-server"],
  ["myApp2Go", "myApp2Go", "my-app2-go"],
  ["Café Déjà Vu", "Café Déjà Vu", "cafe-deja-vu"],
  ["Мой ёж", "Мой ёж", "мой-ёж"],
  ["मेरा ऐप ❤️", "मेरा ऐप ❤️", "मेरा-ऐप"],
  ["日本語 アプリ", "日本語 アプリ", "日本語-アプリ"],
  ["ශ්‍රී 👩‍🎓 a\u200db", "ශ්‍රී 👩‍🎓 a\u200db", "ශ්‍රී-a-b"],
  ["?*", "untitled-app", "untitled-app"],
  [`${tail}xxx`, `${tail}x`, `${tail}x`],
  [`${tail}-b`, tail, tail],
  ["𝒳".repeat(81), "𝒳".repeat(50), "𝒳".repeat(50)],
])("%j gives the folders %j and %j", (typed, folder, slug) => {
  expect([sanitizeAppFolderName(typed), slugifyAppName(typed)]).toEqual([folder, slug]);
});

test("a reserved name keeps its extension", () => {
  // Only what stands before the first dot makes a name reserved, so a suffix at the very end
  // wouldn't help.
  expect(withAppSuffix("aux.config")).toBe("aux-app.config");
});

test.each([
  ["MyCoolApp", "my-cool-app"],
  ["Café", "caf"],
  ["Release 2.0 Final", "release-2-0-final"],
  ["", "untitled"],
  [`${"a".repeat(59)} b`, "a".repeat(59)],
])("%j is published as %j", (title, slug) => {
  expect(toRepoSlug(title)).toBe(slug);
});

// Accents go in `slugifyAppName`, and letters such as "ß" and "ə" are replaced before `toRepoSlug`
// would turn them into dashes.
test.each([
  ["Café Olé", "cafe-ole"],
  ["Straßenfest Łódź", "strassenfest-lodz"],
  ["Kadıköy & Sønderborg", "kadikoy-sonderborg"],
  ["Şəhla: yuma/təmir", "sehla-yuma-temir"],
])("the suggested name of a repository keeps the letters of %j", (name, expected) => {
  expect(suggestRepoName(name)).toBe(expected);
});

test("a name of very many capitals does not block the host", () => {
  // The name is cut only after all the replacements, so these must get through its full length
  // quickly.
  expect(slugifyAppName("A".repeat(2_000_000))).toBe("a".repeat(80));
});
