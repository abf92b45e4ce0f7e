import { expect, test } from "vitest";
import { applySearchReplaceBlocks } from "./search-replace.ts";

const block = (search: string, replace: string) =>
  `<<<<<<< SEARCH\n${search}\n=======\n${replace}\n>>>>>>> REPLACE\n`;
const file = "one\n  two\nthree one";

test.each([
  ["takes the replacement literally", block("two", "$& $1"), "one\n  $& $1\nthree one"],
  [
    "applies each block to the result so far",
    block("two", "2") + block("2", "b"),
    "one\n  b\nthree one",
  ],
  [
    "drops blank lines but keeps indentation",
    block("\n\n  two", "\n\ttwo"),
    "one\n\ttwo\nthree one",
  ],
  [
    "deletes without swallowing the next block",
    block("two", "") + block("three", "3"),
    "one\n  \n3 one",
  ],
  ["accepts five signs", "<<<<<SEARCH\ntwo\n=====\n2\n>>>>>REPLACE", "one\n  2\nthree one"],
])("%s", (_title, body, content) => {
  expect(applySearchReplaceBlocks(file, body)).toEqual({ success: true, content, error: "" });
});

test("finds code that the model has escaped, unless the file holds it so", () => {
  const edit = block("a &lt; b", "a &gt; b");
  expect(applySearchReplaceBlocks("if (a < b)", edit).content).toBe("if (a > b)");
  expect(applySearchReplaceBlocks("a < b, a &lt; b", edit).content).toBe("a < b, a &gt; b");
});

const withoutLine = "<<<<<<< SEARCH\ntwo\n=======\n>>>>>>> REPLACE\n";

test.each([
  [
    block("one", "1"),
    "Block 1: Search text matches 2 locations in the file; it must match exactly once. It begins in the lines 1, 3. Search text:\none",
  ],
  [
    block("two", "2") + block("two ", "x"),
    "Block 2: Search text was not found in the file. Search text:\ntwo ",
  ],
  [block("", "x") + block("two", "2"), "Block 1: Search text is empty"],
  [withoutLine + block("three", "3"), "Block 1: The block needs a divider"],
  [withoutLine, "No valid SEARCH/REPLACE blocks found. Expected:\n<<<<<<< SEARCH"],
  ["<<<< SEARCH\ntwo\n====\n2\n>>>> REPLACE", "No valid SEARCH/REPLACE blocks found."],
])("leaves the file unchanged: %j", (body, error) => {
  expect(applySearchReplaceBlocks(file, body)).toEqual({
    success: false,
    content: file,
    error: expect.stringContaining(error),
  });
});
