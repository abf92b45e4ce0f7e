/*
 * Pins down when mergeTexts joins two changes of one base text and when it gives null, which
 * stands for a conflict left undecided. The table covers small edits by line, each merged in both
 * orders of its arguments. The later tests cover repeated markup, a large file, a last line
 * without its end, and additions by two models, which need the option keepsBothAdditions.
 */
import { expect, test } from "vitest";
import { mergeTexts } from "./merge-texts.ts";

const base = "a\nb\nc\nd\ne";

// A last value of null expects no merge. A line changed one for one, "b" to "B", lets the other
// text add a line below it, but two lines rewritten as one, "b" and "c" to "BC", do not.
test.for([
  ["far apart", "A\nb\nc\nd\ne", "a\nb\nc\nd\nE\nf", "A\nb\nc\nd\nE\nf"],
  ["removed and added lines", "a\nc\nd\ne", "a\nb\nc\nnew\nd\ne", "a\nc\nnew\nd\ne"],
  ["the same change", "a\nB\nc\nd\ne", "a\nB\nc\nd\nE", "a\nB\nc\nd\nE"],
  ["nothing on one side", base, "x", "x"],
  ["the same line", "a\nB\nc\nd\ne", "a\nbb\nc\nd\ne", null],
  ["lines beside each other", "a\nB\nc\nd\ne", "a\nb\nC\nnew\nd\ne", "a\nB\nC\nnew\nd\ne"],
  [
    "an added line below a changed one",
    "a\nB\nc\nd\ne",
    "a\nb\nnew\nc\nd\ne",
    "a\nB\nnew\nc\nd\ne",
  ],
  ["an added line below a removed one", "a\nc\nd\ne", "a\nb\nnew\nc\nd\ne", "a\nnew\nc\nd\ne"],
  ["an added line below a rewritten part", "a\nBC\nd\ne", "a\nb\nc\nnew\nd\ne", null],
  ["two texts at one place", "a\nx\nb\nc\nd\ne", "a\ny\nb\nc\nd\ne", null],
] as const)("merges %s", ([, one, other, merged]) => {
  expect(mergeTexts(base, one, other)).toBe(merged);
  expect(mergeTexts(base, other, one)).toBe(merged);
});

test("a change of an item's first line stays with it when another item comes above, or goes", () => {
  const card = (name: string, color = "white") => `<li class="${color}">\n  ${name}\n</li>\n`;
  const [menu, changed] = [card("menu"), card("menu", "red")];
  const both = card("news") + menu;
  expect(mergeTexts(menu, changed, both)).toBe(card("news") + changed);
  expect(mergeTexts(both, card("news") + changed, menu)).toBe(changed);
});

test("merges a data file with more lines than a call takes arguments", () => {
  // The unchanged rows lie between the two edits, so they pass through the merge as one slice of
  // over 200,000 lines.
  const rows = "row\n".repeat(200_000);
  const merged = mergeTexts(`a\nb\n${rows}`, `A\nb\n${rows}`, `a\nb\n${rows}end\n`);
  // A failure would print them all.
  expect(merged === `A\nb\n${rows}end\n`).toBe(true);
});

test("an added line never joins one that has lost its end", () => {
  expect(mergeTexts("a\nb\n", "A\nb", "a\nb\nnew\n")).toBe(null);
});

test("two models may add other lines at one place", () => {
  const merge = (one: string, other: string) =>
    mergeTexts("a\nb\n", one, other, { keepsBothAdditions: true });
  expect(merge("a\nabout\nb\n", "a\nmenu\nb\n")).toBe("a\nabout\nmenu\nb\n");
  const item = (name: string) => `<li>\n  ${name}\n  <b>New</b>\n</li>\n`;
  const list = (...names: string[]) => `a\n${names.map(item).join("")}b\n`;
  expect(merge(list("about"), list("menu"))).toBe(list("about", "menu"));
  // Both sides add "about", and with a head in common they may mean the same.
  expect(merge("a\nabout\nb\n", "a\nabout\nmenu\nb\n")).toBe(null);
  const page = (element: string) => `a\n{\n  path: "/about",\n  element: ${element},\n},\nb\n`;
  expect(merge(page("Us"), page("About"))).toBe(null);
  // Here "b" is replaced on both sides, so neither edit is a pure addition and the option does not
  // apply.
  expect(merge("a\nabout\n", "a\nmenu\n")).toBe(null);
});
