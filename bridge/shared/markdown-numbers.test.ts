/*
 * Runs Markdown through the extension for written numbers, once to see which numbers list items
 * end up with, and once to see which lines leave the list as text because they are dates.
 */
import { fromMarkdown } from "mdast-util-from-markdown";
import { expect, test } from "vitest";
import { numberOfItem, writtenNumbers } from "./markdown-numbers.ts";

test.each([
  ["15. Platz: Ada\n3. Platz: Bob", [15, 3]],
  ["1. a\n1. b\n1. c", [1, 2, 3]],
  ["1. Pro plan\n2. Team plan", [1, 2]],
  ["1. Mars\n2. Venus\n3. Earth", [1, 2, 3]],
  ["1. Plan\n1. April budget", [1, 2]],
  ["1. 15. Mai: Abgabe\n2. 28. 12. 2027", [1, 2]],
  ["2. a\n   1. inner\n\n3. b", [2, 3]],
])("the items of %j have the numbers %j", (markdown, numbers) => {
  const [list] = fromMarkdown(markdown, { mdastExtensions: [writtenNumbers] }).children;
  // If the first node is no list, this gives false, which equals no array, and the test fails.
  expect(list?.type === "list" && list.children.map(numberOfItem)).toEqual(numbers);
});

// An item that is still empty after a date, "4.", counts as a date in the making and becomes "4. "
// with a blank behind it.
test.each([
  ["15. Januar 2027", ["15. Januar 2027"]],
  ["2. Jänner 2027", ["2. Jänner 2027"]],
  ["15. Mai: Abgabe\n3. Juni: Feier", ["15. Mai: Abgabe", "3. Juni: Feier"]],
  ["01. května\n01. června", ["01. května", "01. června"]],
  ["3. Okt. 2027\n4.", ["3. Okt. 2027", "4. "]],
  ["28. 12. 2027\n29. 12. 2027", ["28. 12. 2027", "29. 12. 2027"]],
  ["15. 5. Praha\n3. 6.: Brno", ["15. 5. Praha", "3. 6.: Brno"]],
  ["2027. május 15.\n2027. 5. 15. 제출", ["2027. május 15.", "2027. 5. 15. 제출"]],
  ["15. Mai\n1. Packen\n2. Fahren\n\n16. Mai\nHeim", ["15. Mai", "list", "16. Mai\nHeim"]],
])("the dates of %j are text", (markdown, lines) => {
  const { children } = fromMarkdown(markdown, { mdastExtensions: [writtenNumbers] });
  const texts = children.map((child) =>
    child.type === "paragraph"
      ? child.children.map((part) => (part.type === "text" ? part.value : "")).join("")
      : child.type,
  );
  expect(texts).toEqual(lines);
});
