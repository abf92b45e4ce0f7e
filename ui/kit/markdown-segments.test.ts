/*
 * Checks where `splitMarkdown` cuts a text, and that each piece still works alone once
 * `withDefinitions` has added what it lacks. The samples are sized against the splitter's limits:
 * `paragraph` has 1,682 characters, just over the 1,500 from which a new block starts a segment.
 */
import { expect, test } from "vitest";
import { createMarkdownSplitter, splitMarkdown, withDefinitions } from "./markdown-segments.ts";

const paragraph = `${"The tide turns twice a day. ".repeat(60)}\n\n`;
const list = "1. one\n\n   ```sh\n   a\n\n   ```\n\n2. two\n\n";
const fence = "````md\n```ts\n\nnot the end\n```\n````\n";

test("cuts between blocks, and never in a list or a fence", () => {
  // The list stays with the paragraph before it, since a numbered line counts as a continuation
  // until 8,000 characters. The last fence is never closed, so its code runs to the end.
  const segments = splitMarkdown(
    `${paragraph}${list}${paragraph}${fence}\`\`\`a\`\`\` b\n~~~ c# title\nopen`,
  );
  expect(segments.map(({ text, fence: code }) => [text, code])).toEqual([
    [paragraph + list, undefined],
    [paragraph, undefined],
    ["```ts\n\nnot the end\n```\n", { language: "md" }],
    ["```a``` b\n", undefined],
    ["open", { language: "c#" }],
  ]);
});

test("a long list is cut between its items, since a line of one would be code on its own", () => {
  // An item has 391 characters, so the first unindented line past 8,000 is at 21 × 391 = 8,211,
  // and the next cut at 16,422.
  const item = `1. Step\n\n    - ${"Look at the tide. ".repeat(20)}\n\n    Then go.\n\n`;
  const segments = splitMarkdown(item.repeat(60));
  expect(segments.map(({ text }) => text.slice(0, 7))).toEqual(["1. Step", "1. Step", "1. Step"]);
});

/**
 * The `| - | - |` rows also match the pattern of a head's rule, yet must not replace the head
 * found first.
 */
const table = `| Nr | Name |\n|---:|---|\n${"| 1 | Ebb - tide |\n| - | - |\n".repeat(800)}`;

test("every segment of a long table has its head", () => {
  const segments = splitMarkdown(`${paragraph}${table}\n${paragraph}`);
  const heads = segments.map((segment) =>
    withDefinitions(segment, segments).split("\n").slice(0, 3),
  );
  const rows = ["| Nr | Name |", "|---:|---|", "| 1 | Ebb - tide |"];
  expect(heads.slice(1, -1)).toEqual([rows, rows]);
  expect(segments.at(-1)?.text).toBe(paragraph);
});

test("a text that grows is cut like the whole text", () => {
  const text = [paragraph, list, fence, fence, paragraph, "12. x\n\n", paragraph, "```a```"].join(
    "",
  );
  const split = createMarkdownSplitter();
  // Boundaries move within a line: "1" starts a new block after the long paragraph, but "12. x"
  // continues it.
  for (let end = 0; end <= text.length; end++) {
    const soFar = text.slice(0, end);
    expect(split(soFar)).toEqual(splitMarkdown(soFar));
  }
});

test("a segment gets the addresses and footnotes that stand in others", () => {
  const code = "```\n[a]: b\n```\n";
  const segments = splitMarkdown(
    `[Manual][M], note[^1]\n${code}[m] [^2] [own]\n\n[own]: /own\n${code}[m]: /m "Title"\n[^1]: First\nnote.\n[^2]: Second.\n\n[Remark]: no address`,
  );
  expect(
    segments.flatMap((segment) => (segment.fence ? [] : withDefinitions(segment, segments))),
  ).toEqual([
    '[Manual][M], note[^1]\n\n\n[m]: /m "Title"\n\n[^1]: First\nnote.',
    '[m] [^2] [own]\n\n[own]: /own\n\n\n[m]: /m "Title"\n\n[^2]: Second.',
    segments.at(-1)?.text,
  ]);
});
