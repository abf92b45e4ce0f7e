/*
 * Checks how single status lines become entries, and how names that git has quoted are decoded,
 * both alone and on either side of a rename's arrow.
 */
import { expect, test } from "vitest";
import { parseStatusEntry, parseStatusPaths, unquoteGitPath } from "./status-lines.ts";

test.each([
  [" M src/App.tsx", { path: "src/App.tsx", status: "modified" }],
  ["?? new/", { path: "new/", status: "added" }],
  ["AM a.ts", { path: "a.ts", status: "added" }],
  [" D a.ts", { path: "a.ts", status: "deleted" }],
  ['?? "a -> b.ts"', { path: "a -> b.ts", status: "added" }],
  ["R  a.ts -> b.ts", { path: "b.ts", status: "renamed", oldPath: "a.ts" }],
  ['R  "a -> b.ts" -> "c d.ts"', { path: "c d.ts", status: "renamed", oldPath: "a -> b.ts" }],
  ['R  a.ts -> "a -> b.ts"', { path: "a -> b.ts", status: "renamed", oldPath: "a.ts" }],
  ["", null],
])("status line %j", (line, entry) => {
  expect(parseStatusEntry(line)).toEqual(entry);
});

test("both names of a rename count as changed", () => {
  expect(parseStatusPaths('R  "a b.ts" -> c.ts')).toEqual(["a b.ts", "c.ts"]);
});

// A lone quote is too short to be a quoted name, so it stays. `\303\251` are two bytes of one
// UTF-8 character: decoding each by itself would not give "é".
test.each([
  ["plain", "plain"],
  ['"', '"'],
  [String.raw`"caf\303\251.txt"`, "café.txt"],
  [String.raw`"tab\tquote\"back\\slash"`, 'tab\tquote"back\\slash'],
])("quoted path %j", (quoted, path) => {
  expect(unquoteGitPath(quoted)).toBe(path);
});
