/*
 * Checks the message parser against one table of texts and the blocks expected from them. Each
 * text is parsed whole first, then as a growing text in pieces of several sizes, and both ways
 * must agree at every step. The table is written with a short prefix that is expanded before
 * parsing and shortened again in the results. A last test looks at object identity instead of
 * content.
 */
import { expect, test } from "vitest";
import { blocksWithOpenPreview, createMessageParser, parseMessageBlocks } from "./parser.ts";

/** Expands the short "v-" to the real prefix. */
const full = (text: string) => text.replaceAll(/(?<=<\/?)v-/g, "velkrin-studio-");

/**
 * Prose becomes a bare string and a tag a list of name, attributes, content and completeness; ids
 * are not compared.
 */
const outline = (text: string) =>
  parseMessageBlocks(full(text)).map((block) =>
    block.kind === "markdown"
      ? block.content.replaceAll("velkrin-studio-", "v-")
      : [block.tag.replace("velkrin-studio-", ""), block.attributes, block.content, block.complete],
  );

/**
 * Each row holds a title, a text and its outline. A final `false` means that the closing tag has
 * not been read. The test with pieces reads the same rows, so a new one is also tried as a stream.
 */
const cases: [string, string, unknown[]][] = [
  ["no text", "", []],
  ["prose around a tag", "a<think>b</think>c", ["a", ["think", {}, "b", true], "c"]],
  [
    "tags in a row",
    "<think></think><think>x</think>\n<think>y",
    [["think", {}, "", true], ["think", {}, "x", true], "\n", ["think", {}, "y", false]],
  ],
  [
    "names that only begin like a tag",
    "<thinking> <Think> <v-write/> a < b &am",
    ["<thinking> <Think> <v-write/> a < b &am"],
  ],
  ["half an opening tag", 'a <v-write path="x', ['a <v-write path="x']],
  ["half a closing tag", "<think>a</thi", [["think", {}, "a</thi", false]]],
  [
    "other elements in a tag",
    "<v-write><div></div><think></think></think ></v-write>",
    [["write", {}, "<div></div><think></think></think >", true]],
  ],
  [
    "entities, decoded once",
    '<v-write a="&quot;&amp;lt;">&lt;&amp;lt;&quot;&gt;</v-write>&lt;',
    [["write", { a: '"&lt;' }, "<&lt;&quot;>", true], "&lt;"],
  ],
  [
    "code that is stored as it is",
    '<v-mcp-tool-call>{"a":"&lt;b&gt; ＜/think>"}</v-mcp-tool-call><think>&amp;</think>',
    [
      ["mcp-tool-call", {}, '{"a":"&lt;b&gt; </think>"}', true],
      ["think", {}, "&amp;", true],
    ],
  ],
  [
    "attributes in other forms",
    `<v-write\na='1' b=2 c="3" c="4" call-id="">`,
    [["write", { c: "4", "call-id": "" }, "", false]],
  ],
  [
    "a slash in a tag that needs a text",
    '<v-write path="a" />b',
    [["write", { path: "a" }, "b", false]],
  ],
  [
    "a self-closing office file",
    '<v-office-file path="a.docx" />Done.',
    [["office-file", { path: "a.docx" }, "", true], "Done."],
  ],
];

test.each(cases)("parses %s", (_, text, blocks) => {
  expect(outline(text)).toEqual(blocks);
});

// The bound lets the last step reach the end: with 10 characters in pieces of 7, `end` is 0, 7 and
// 14, and `slice` cuts 14 back to the whole text.
test.each([1, 2, 7])("pieces of %i characters give the blocks of the whole text", (size) => {
  for (const [, short] of cases) {
    const text = full(short);
    const parse = createMessageParser();
    for (let end = 0; end < text.length + size; end += size) {
      const soFar = text.slice(0, end);
      // The preview adds the pending text, such as a half-read "</thi", which is in no block yet.
      expect(blocksWithOpenPreview(parse(soFar))).toEqual(parseMessageBlocks(soFar));
    }
  }
});

test("finished blocks keep their identity while the text grows, and not when it is replaced", () => {
  const parse = createMessageParser();
  const { blocks } = parse("a<think>b</think>c");
  // Only the open prose has grown, so not even the list is a new one.
  expect(parse("a<think>b</think>cd").blocks).toBe(blocks);
  // "cd" is finished now, which makes a new list, but the earlier block in it is the same object.
  expect(parse("a<think>b</think>cd<think>").blocks[1]).toBe(blocks[1]);
  // This text is longer than the last one, so its length can't show that it was replaced; the
  // parser has to compare the beginning.
  expect(parse("x<think>y</think>and a longer text").blocks[1]).toMatchObject({ content: "y" });
});
