/*
 * Feeds texts to MarkdownCode in pieces and checks whether it takes their end to be inside code.
 */
import { expect, test } from "vitest";
import { MarkdownCode } from "./markdown-code.ts";

/** In pieces of every size, because a mark may arrive in two. */
function endsInCode(text: string): boolean {
  // Each size gets a new reader, since it keeps state between pieces. At size 1, a fence of three
  // backticks arrives in three calls. For the empty text the last size is 0, but the loop does not
  // run then.
  const answers = [1, 2, 7, text.length].map((size) => {
    const code = new MarkdownCode();
    for (let start = 0; start < text.length; start += size)
      code.read(text.slice(start, start + size));
    return code.isOpen;
  });
  expect(new Set(answers).size).toBe(1);
  return answers[0] ?? false;
}

test.each([
  ["NOTES.md says:\n```html\n", true],
  ["```\ncode\n```\n", false],
  ["```\ncode\n  ``` \n", false],
  ["````md\n```js\n```\n", true],
  ["```md\n```sql\n", true],
  ["~~~\n```\n", true],
  ["1. See\n   > - ~~~\n", true],
  ["```sh npm i``` then ", false],
  ["It holds `", true],
  ["It holds `a`, ", false],
  ["It holds ``a ` ", true],
  ["Don`t worry. ", false],
  ["An open `mark\n", false],
  ["A lone ` ", false],
  [`${"x".repeat(500)}\`\`\`\n`, false],
  ["", false],
])("%j ends in code: %s", (text, isCode) => expect(endsInCode(text)).toBe(isCode));
