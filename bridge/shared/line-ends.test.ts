/*
 * Takes file texts to plain line feeds and back, with and without an edit between, then does the
 * same for whole texts from a model.
 */
import { expect, test } from "vitest";
import { keepForm, toFileText, toPlainText } from "./line-ends.ts";

test.each([
  ["line feeds", "a\nb\n", "a\nnew\nb\n"],
  ["a byte-order mark and CRLF", "\uFEFFa\r\nb", "\uFEFFa\r\nnew\r\nb"],
  ["mixed line ends", "a\nb\r\n\r\nc\r\n\n", "a\nnew\r\nb\r\n\r\nc\r\n\n"],
  ["no line end", "b", "new\nb"],
])("a file with %s changes only by the inserted line", (_what, original, expected) => {
  const shown = toPlainText(original);
  expect(shown).not.toMatch(/[\r\uFEFF]/);
  expect(toFileText(shown, original)).toBe(original);
  // In the mixed row CRLF leads by three to two, so the new line gets it while the line before
  // keeps its line feed.
  expect(toFileText(shown.replace("b", "new\nb"), original)).toBe(expected);
});

test.each([
  ["\uFEFFold\r\nold\r\n", "new\nold", "\uFEFFnew\r\nold\r\n"],
  ["old\n", "new\r\nold\r\n", "new\nold\n"],
  ["old", "new\n", "new\n"],
  ["old\r\n", "\uFEFFold\n", "\uFEFFold\r\n"],
  ["old\n", "", ""],
])("a model's text in place of %j keeps its form", (original, text, expected) =>
  expect(keepForm(text, original)).toBe(expected),
);
