/*
 * Parses Markdown with the East Asian emphasis syntax and compares the marked texts of the first
 * paragraph, in order, with those expected.
 */
import { fromMarkdown } from "mdast-util-from-markdown";
import { expect, test } from "vitest";
import { eastAsianEmphasis } from "./markdown-emphasis.ts";

test.each([
  ["合計は**¥500（税込）**です。", ["¥500（税込）"]],
  ["**重要：**明日は**「菊の間」**を使います。", ["重要：", "「菊の間」"]],
  ["**注意**（必ず）と**8%**の**税率**", ["注意", "8%", "税率"]],
  ["**중요(필독)**을 确认**“价格”**后", ["중요(필독)", "“价格”"]],
  ["**宿泊（10%）：**39,000円、USB**「A」**C", ["宿泊（10%）：", "「A」"]],
  ["単価*(1+税率)*数量", []],
  ["a**(b)**c", []],
])("in %s, the bold texts are %j", (markdown, expected) => {
  const [paragraph] = fromMarkdown(markdown, { extensions: [eastAsianEmphasis] }).children;
  const inside = paragraph?.type === "paragraph" ? paragraph.children : [];
  // Emphasis counts too, so that a row with single asterisks, such as 単価*(1+税率)*数量, fails if they
  // are taken for marks.
  const marked = inside.filter(({ type }) => type === "strong" || type === "emphasis");
  const texts = marked.map((node) => ("children" in node ? node.children : []));
  expect(texts.flat()).toEqual(expected.map((value) => expect.objectContaining({ value })));
});
