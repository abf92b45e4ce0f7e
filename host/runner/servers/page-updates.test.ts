/*
 * Gives findPageChange lists of changed paths and compares its answer with what the open pages
 * should lack.
 */
import { expect, test } from "vitest";
import { findPageChange } from "./page-updates.ts";

test.each([
  ["README.md letter.docx", "none"],
  ["src/app/app.html", "modules"],
  ["NOTES.md src/a.ts", "modules"],
  ["package.json bun.lock dist/index.html", "modules"],
  ["", "modules"],
  ["content/post.md src/a.ts", "any"],
  ["server/books.js", "any"],
  ["public/a.js", "any"],
  [undefined, "any"],
])("after a change of %s, pages lack %s", (paths, change) => {
  // An empty text becomes an empty list, which counts as modules, unlike undefined.
  expect(findPageChange(paths?.split(" ").filter(Boolean))).toBe(change);
});
