import { fromMarkdown } from "mdast-util-from-markdown";
import { expect, test } from "vitest";
import { numberOfItem, writtenNumbers } from "./markdown-numbers.ts";

test.each([
  ["15. Mai: Abgabe\n3. Juni: Feier", [15, 3]],
  ["1. Januar\n6. Januar\n1. Mai", [1, 6, 1]],
  ["1. a\n1. b\n1. c", [1, 2, 3]],
  ["1. Mai\n1. Juni\n15. Juni", [1, 1, 15]],
  ["1. Mai: Miete\n1. Juni: Miete", [1, 1]],
  ["2. a\n   1. inner\n\n3. b", [2, 3]],
])("the items of %j have the numbers %j", (markdown, numbers) => {
  const [list] = fromMarkdown(markdown, { mdastExtensions: [writtenNumbers] }).children;
  expect(list?.type === "list" && list.children.map(numberOfItem)).toEqual(numbers);
});
