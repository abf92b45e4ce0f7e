/*
 * Checks that text survives the way into the editor and back, unedited and with one inserted line.
 */
import { expect, test } from "vitest";
import { toEditorText, toFileText } from "./line-ends.ts";

test.each([
  ["line feeds", "a\nb\n", "a\nnew\nb\n"],
  ["a byte-order mark and CRLF", "\uFEFFa\r\nb", "\uFEFFa\r\nnew\r\nb"],
  ["mixed line ends", "a\nb\r\n\r\nc\r\n\n", "a\nnew\r\nb\r\n\r\nc\r\n\n"],
  ["no line end", "b", "new\nb"],
])("a file with %s changes only by the inserted line", (_what, original, expected) => {
  const shown = toEditorText(original);
  expect(shown).not.toMatch(/[\r\uFEFF]/);
  expect(toFileText(shown, original)).toBe(original);
  // In the mixed case CRLF leads by three to two, so the new line gets CRLF.
  expect(toFileText(shown.replace("b", "new\nb"), original)).toBe(expected);
});
