/*
 * Checks how edits in SEARCH/REPLACE form are read from a body and applied to a text. Most tests
 * build the body with `block` and compare the whole result, so a change in the wrong place shows
 * too; some hand the two texts straight to `applySearchReplaceBlock`. The cases go from variants
 * of the markers through line ends, blanks and letter forms to failures, which must give the text
 * back as it came in.
 */
import { expect, test } from "vitest";
import {
  applySearchReplaceBlock,
  applySearchReplaceBlocks,
  parseSearchReplaceBlocks,
} from "./search-replace.ts";

/**
 * An empty `replace` still leaves an empty line between the divider and the last line.
 */
const block = (search: string, replace: string) =>
  `<<<<<<< SEARCH\n${search}\n=======\n${replace}\n>>>>>>> REPLACE\n`;
/**
 * Here no line at all stands after the divider. The closing marker takes the line break before it,
 * so the divider has to match at the very end of the text.
 */
const withoutLine = "<<<<<<< SEARCH\ntwo\n=======\n>>>>>>> REPLACE\n";
const withoutDivider = "<<<<<<< SEARCH\ntwo\n>>>>>>> REPLACE\n";
const withoutEnd = (search: string, replace: string) =>
  block(search, replace).replace(/>+ REPLACE\n/, "");
/**
 * "one" stands here twice, for the ambiguous case, and "two" is indented, so replacing the bare
 * word leaves its two blanks.
 */
const file = "one\n  two\nthree one";

// In the second row the text "2" exists only once the first block has been applied.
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
  ["deletes with nothing after the divider", withoutLine, "one\n  \nthree one"],
  [
    "accepts other words",
    "<<<<<<< original:\ntwo\n=======\n2\n>>>>>>> UPDATED",
    "one\n  2\nthree one",
  ],
  [
    "ends a block without a last line where the next one begins",
    withoutEnd("two", "2") + block("three", "3") + withoutEnd(" one", " 1"),
    "one\n  2\n3 1",
  ],
  ["accepts another last line", `${withoutEnd("two", "2")}>>>>>>>\n`, "one\n  2\nthree one"],
  ["takes no second divider for text", block("two", "2\n======="), "one\n  2\nthree one"],
  ["accepts five signs", "<<<<<SEARCH\ntwo\n=====\n2\n>>>>>REPLACE", "one\n  2\nthree one"],
])("%s", (_title, body, content) => {
  expect(applySearchReplaceBlocks(file, body)).toEqual({ success: true, content, error: "" });
});

test("keeps the line ends of the file, whatever the model writes", () => {
  // Places are found in texts with plain line ends and then mapped back; the replacement takes the
  // first line end of the text it replaces.
  const edit = block("one\ntwo", "1\n2");
  const edited = { success: true, content: "1\r\n2\r\n", error: "" };
  expect(applySearchReplaceBlocks("one\r\ntwo\r\n", edit)).toEqual(edited);
  expect(applySearchReplaceBlocks("one\ntwo\n", edit.replaceAll("\n", "\r\n")).content).toBe(
    "1\n2\n",
  );
});

test("finds blanks at which no line breaks by plain ones, and keeps them", () => {
  const bank = "Gaz;-2\u00A0413\u00A0825,47;5\u00A0000,00;« 2 000 l »\r\n";
  // The thousands in the matched text are all parted by U+00A0, so the new "3 000 820" gets that
  // sign too. The plain blank after "«" stays plain.
  const edit = block("-2 413 825,47;5 000,00;« 2", "-3 000 820,00;5 000,00;« 2");
  expect(applySearchReplaceBlocks(bank, edit).content).toBe(
    "Gaz;-3\u00A0000\u00A0820,00;5\u00A0000,00;« 2 000 l »\r\n",
  );
});

// In the second row thousands seem to be parted in two ways, by U+202F and by the plain blank of
// "10 200", so neither is taken as the rule and "15 250" keeps its plain blank. In the third, one
// sign is used throughout and "7 000" takes it over.
test.each([
  ["A\u00A0: un\nB\u00A0: deux\nC\u00A0: trois", "A\u00A0: 1\nB\u00A0: deux\nC\u00A0: 3"],
  ['1\u202F000 € <path d="M 10 200" />', '1\u202F000 € <path d="M 15 250" />'],
  ["Gaz;1\u00A0250,00\n5\n100", "Gaz;1\u00A0250,00\nEau;7\u00A0000,00\n5\n100"],
])("an edit of %j to %j changes no other blank", (content, result) => {
  // Both texts get plain blanks, so the special ones in the result can only come from the file.
  const [search = "", replace = ""] = [content, result].map((text) =>
    text.replaceAll(/[\u00A0\u202F]/g, " "),
  );
  expect(applySearchReplaceBlock(content, search, replace)).toEqual({
    success: true,
    content: result,
  });
});

// With mixed line ends, the first one inside the replaced text decides: "two\nthree" stays with
// "\n", while "one\r\ntwo" gives "\r\n".
test.each([
  ["one\r\ntwo\nthree\r\n", "two\nthree", "2\n3", "one\r\n2\n3\r\n"],
  ["one\r\ntwo\nthree\r\n", "one\ntwo", "1\n2", "1\r\n2\nthree\r\n"],
  ["one\ntwo", "one\r\ntwo", "1\r\n2", "1\n2"],
  ["one\r\ntwo\r\n", "\ntwo\n", "\n", "one\r\n"],
])("%j, with %j replaced by %j, becomes %j", (content, search, replace, result) => {
  expect(applySearchReplaceBlock(content, search, replace)).toEqual({
    success: true,
    content: result,
  });
});

/**
 * Its middle line has seven signs, just as the divider of `block` has.
 */
const conflict = "<<<<<<< HEAD\nours\n=======\ntheirs\n>>>>>>> update-menu";

// In the second row three lines could be the divider. "Install" with the first of them is in the
// file, so that line still belongs to the search text; with the second it is not, so the second
// divides.
test.each([
  ["Shop\n=====\nSells", "Shop\n=====", "My shop\n========", "My shop\n========\nSells"],
  [
    "Install\n=======\nSells",
    "Install\n=======",
    "Install\n=======\nNow",
    "Install\n=======\nNow\nSells",
  ],
  ["Install\r\n=======\r\nx", "Install\n=======\nx", "y", "y"],
  ["Install\nSells", "Install", "Install\n=======", "Install\n=======\nSells"],
  ["Install\n=======\nSells", "Install", "Set up.", "Set up.\n=======\nSells"],
  [`a\n${conflict}\nb`, conflict, "both", "a\nboth\nb"],
  // A model may take one of the two texts away, and then the last line.
  [`a\n${conflict}\nb`, "<<<<<<< HEAD\nours\n=======", "new", `a\nnew\n${conflict.slice(26)}\nb`],
  [`a\n${conflict}\nb`, "<<<<<<< HEAD", "", `a\n${conflict.slice(12)}\nb`],
])("in %j, %j is replaced by %j, though it has lines like a divider", (text, from, to, content) => {
  const body = block(from, to);
  expect(applySearchReplaceBlocks(text, body)).toEqual({ success: true, content, error: "" });
  // No file is given here, so the divider is chosen from the body alone, and the conflict's own
  // markers must not start or end a block.
  expect(parseSearchReplaceBlocks(body)).toHaveLength(1);
});

test("finds no part of a merge conflict that a model has copied with a mistake", () => {
  // Cut at the middle of the conflict, the search text would be its first two lines, which are in
  // the file, and half a conflict would be replaced.
  const body = block(conflict.replace("theirs", "their"), "both");
  expect(applySearchReplaceBlocks(`a\n${conflict}\nb`, body).error).toContain("was not found");
});

test("finds code that the model has escaped, unless the file holds it so", () => {
  const edit = block("a &lt; b", "a &gt; b");
  expect(applySearchReplaceBlocks("if (a < b)", edit).content).toBe("if (a > b)");
  // The escaped text is found exactly, so nothing is decoded and the other "a < b" stays.
  expect(applySearchReplaceBlocks("a < b, a &lt; b", edit).content).toBe("a < b, a &gt; b");
});

test.each(["NFC", "NFD"])("finds letters with accents in the form %s, and keeps that", (form) => {
  const other = form === "NFC" ? "NFD" : "NFC";
  // The whole edit has the opposite form from the page, and the added words must come out in the
  // form of the page.
  const edit = block("<h1>Adébáyọ̀</h1>", "<h1>Adébáyọ̀ àti Ọmọ</h1>").normalize(other);
  const page = "<h1>Adébáyọ̀</h1>\n<p>Ẹ káàbọ̀".normalize(form);
  expect(applySearchReplaceBlocks(page, edit).content).toBe(
    "<h1>Adébáyọ̀ àti Ọmọ</h1>\n<p>Ẹ káàbọ̀".normalize(form),
  );
});

test("finds old Romanian letters, which look as the new ones do, and keeps them", () => {
  // "Brașov" is new, so it has no old word to copy and must be turned into the letters of the
  // file.
  const edit = block("Piața Iași, str. 5", "Piața Iași, str. 7, Brașov");
  expect(applySearchReplaceBlocks("<p>Piaţa Iaşi, str. 5", edit).content).toBe(
    "<p>Piaţa Iaşi, str. 7, Braşov",
  );
});

test("finds the wave dash of Windows, which models write in another way, and keeps it", () => {
  const edit = block("平日 9時〜18時、¥500", "平日 9時〜19時、¥500");
  expect(applySearchReplaceBlocks("平日 9時～18時、¥500", edit).content).toBe(
    "平日 9時～19時、¥500",
  );
});

test("joiners that the model has left away stay in the file", () => {
  // Words are compared without joiners, and only "00" differs from "30"; the rest is copied from
  // the file.
  const edit = block("ශ්රී, ភាសាខ្មែរ 9.00", "ශ්රී, ភាសាខ្មែរ 9.30");
  const joined = "ශ්\u200dරී, ភាសា\u200bខ្មែរ";
  expect(applySearchReplaceBlocks(`${joined} 9.00, می\u200cخواهم`, edit).content).toBe(
    `${joined} 9.30, می\u200cخواهم`,
  );
});

test("a file that has its letters in several forms keeps each where no word has changed", () => {
  // This letter is split even by the composing form of `normalize`, so `two` is two characters
  // long.
  const [one, two] = ["\u09dc", "\u09dc".normalize()];
  // No single form would fit the result: the first and third words have one character for the
  // letter, the second has two.
  const edit = block(`শা${two}ি, বা${two}ি, গা${two}ি`, `শা${two}ি, বা${two}ি, নতুন গা${two}ি`);
  expect(applySearchReplaceBlocks(`<p>শা${one}ি, বা${two}ি, গা${one}ি</p>`, edit).content).toBe(
    `<p>শা${one}ি, বা${two}ি, নতুন গা${one}ি</p>`,
  );
});

test("two lines that differ only in the form of their letters are not told apart", () => {
  const [one, two] = ["\u09dc", "\u09dc".normalize()];
  const edit = block(`শা${two}ি`, "x");
  const { error } = applySearchReplaceBlocks(`শা${one}ি\nশা${two}ি\n`, edit);
  expect(error).toContain(
    "matches 2 locations in the file; it must match exactly once. It begins in the lines 1, 2.",
  );
});

test("a Korean letter is no part of another one", () => {
  // Split into its parts, 과 is the beginning of 관. Composed letters are counted, so the second
  // line is no match.
  const { content } = applySearchReplaceBlocks("사과\n사관\n", block("사과", "배"));
  expect(content).toBe("배\n사관\n");
});

test("finds a Lao word that the model writes in another way, and leaves it as it is", () => {
  // The file writes U+0EB3 as U+0ECD before the tone mark and U+0EB2 after it; only "old" may
  // change.
  const edit = block("ນ້\u0eb3 old", "ນ້\u0eb3 new");
  expect(applySearchReplaceBlocks("ນ\u0ecd້\u0eb2 old", edit).content).toBe("ນ\u0ecd້\u0eb2 new");
});

test("finds a Bengali letter that the file or the model has as two characters", () => {
  const one = "\u09dc";
  const two = one.normalize();
  for (const [ofFile, ofModel] of [
    [one, two],
    [two, one],
  ] as const) {
    const edit = block(`শা${ofModel}ি`, `শা${ofModel}ি ও গা${ofModel}ি`);
    // The added word takes the form of the file, and the word after the paragraph, outside the
    // match, is untouched.
    const page = applySearchReplaceBlocks(`<p>শা${ofFile}ি</p> বা${ofFile}ি`, edit).content;
    expect(page).toBe(`<p>শা${ofFile}ি ও গা${ofFile}ি</p> বা${ofFile}ি`);
  }
});

// A block without a divider is reported by its number if another block can be read; if none can,
// the general message shows the expected form. Four signs are too few for a marker.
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
  [withoutDivider + block("three", "3"), "Block 1: The block needs a divider"],
  [block("two", "2") + withoutEnd("three", ""), "Block 2: The block needs a divider"],
  [block("two", "2") + withoutEnd("three", "3\n======="), "Block 2: The block needs a divider"],
  [withoutDivider, "No valid SEARCH/REPLACE blocks found. Expected:\n<<<<<<< SEARCH"],
  ["<<<< SEARCH\ntwo\n====\n2\n>>>> REPLACE", "No valid SEARCH/REPLACE blocks found."],
])("leaves the file unchanged: %j", (body, error) => {
  // `content` must equal the original even where block 1 could be applied, since one failing block
  // undoes all.
  expect(applySearchReplaceBlocks(file, body)).toEqual({
    success: false,
    content: file,
    error: expect.stringContaining(error),
  });
});
