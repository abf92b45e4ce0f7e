/*
 * Checks the Markdown that an answer is copied as, with one pair of answer and expected text for
 * each case.
 */
import { expect, test } from "vitest";
import { formatResponseTag as tag } from "#bridge/shared/response-tags/format.ts";
import { messageToMarkdown } from "./copy-as-markdown.ts";

// The cases cover tags that are never closed, unreadable script bodies, tags that vanish and tags
// that stay. Content that holds a fence of three backticks must come out inside a fence of four.
test.each([
  [
    `Here:${tag("write", { path: "a.tsx", description: "a.tsx" }, "a < b")}Done`,
    "Here:\n\n### File: a.tsx\n\n```typescript\na < b\n```\n\nDone",
  ],
  [
    '<velkrin-studio-edit description="Cut off">half',
    "### Edit: file\n\nCut off\n\n```plaintext\nhalf\n```",
  ],
  [
    `a\n\n\n${tag("write", { path: "a.md" }, "```sh\nls\n```\n\n\nb")}`,
    "a\n\n### File: a.md\n\n````markdown\n```sh\nls\n```\n\n\nb\n````",
  ],
  [tag("output", { type: "warning", message: "Old" }), "⚠️ **WARNING**: Old"],
  [
    tag("script", {}, '{"script":"1+1","output":"2"}'),
    "### Script\n\n```js\n1+1\n```\n\n```text\n2\n```",
  ],
  [tag("script", { description: "Sum" }, "{"), "### Sum\n\n```text\n{\n```"],
  [`a${tag("chat-summary", {}, "b")}${tag("command", { type: "rebuild" })}\n\n\n\nc`, "a\n\nc"],
  ['a<velkrin-studio-command type="rebuild" />b', "ab"],
  ["Yours\n\n\n\nAda", "Yours\n\n\n\nAda"],
  ["Cut `＜think>` out.", "Cut `<think>` out."],
  [tag("write-plan", {}, "stays"), tag("write-plan", {}, "stays")],
])("copies %s", (answer, markdown) => {
  expect(messageToMarkdown(answer)).toBe(markdown);
});
