/*
 * Checks for each path both the viewer kind and the category that follows from it. The rows cover
 * dots in folder names, dotfiles, upper-case and double extensions, and names that fall back to
 * code.
 */
import { expect, test } from "vitest";
import { fileCategory } from "./file-categories.tsx";
import { classifyFileKind } from "./file-kinds.ts";

test.each([
  ["src/App.tsx", "code", "code"],
  ["src/tools.old/Makefile", "code", "code"],
  [".env", "code", "code"],
  ["report.rtf", "code", "code"],
  ["README.md", "markdown", "document"],
  ["logo.svg", "svg", "image"],
  ["photo.JPG", "image", "image"],
  ["voice.opus", "audio", "audio"],
  ["site.tar.gz", "archive", "archive"],
  ["book.xlsm", "xlsx", "spreadsheet"],
  ["talk.key", "unsupported", "presentation"],
  ["LICENSE.txt", "code", "code"],
  ["src/App.vue", "code", "code"],
])("%s opens as %s and counts as %s", (path, kind, category) => {
  expect([classifyFileKind(path), fileCategory(path)]).toEqual([kind, category]);
});
