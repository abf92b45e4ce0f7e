/*
 * Checks how a quoted text is found in a list of paragraphs and replaced there. Each case passes
 * the paragraphs and a change to `replaceInParagraphs`, then compares the new texts, or the `from`
 * of each, which is the index of the old paragraph that it continues. The quote may differ from
 * the file in blanks, signs or forms of letters, and what was not meant to change keeps the file's
 * own.
 */
import { expect, test } from "vitest";
import { replaceInParagraphs } from "./replace-text.ts";

const inPlace = (find: string, replace: string) => ({
  find,
  // The replacement ignores where it will stand: each line becomes a paragraph with one plain run.
  write: () => replace.split("\n").map((text) => ({ runs: [{ text }] })),
});
const texts = ["Preise", "Miete 1.500 €", "Strom 50 €", "", "Ende"];

// The last list holds the origins. Removing paragraphs 1 and 2 gives 0, 3, 4, with the blank
// paragraph kept, while an added line repeats the origin of the one before it: 4, 4. The "50"
// within "1.500" is not a match.
test.each([
  ["50", "60", ["Preise", "Miete 1.500 €", "Strom 60 €", "", "Ende"], [0, 1, 2, 3, 4]],
  // A quote may run over paragraphs, and what it loses goes.
  ["Miete 1.500 €\nStrom 50 €", "", ["Preise", "", "Ende"], [0, 3, 4]],
  [
    "1.500 € Strom",
    "1.600 €\nGas",
    ["Preise", "Miete 1.600 €", "Gas 50 €", "", "Ende"],
    [0, 1, 2, 3, 4],
  ],
  [
    "Ende",
    "Ende\nGruß",
    ["Preise", "Miete 1.500 €", "Strom 50 €", "", "Ende", "Gruß"],
    [0, 1, 2, 3, 4, 4],
  ],
])("%j becomes %j", (find, replace, expected, origins) => {
  const result = replaceInParagraphs(texts, inPlace(find, replace))?.paragraphs ?? [];
  expect(result.map(({ text }) => text)).toEqual(expected);
  expect(result.map(({ from }) => from)).toEqual(origins);
});

test("a text is found with other blanks, dashes and quotes, which stay", () => {
  const change = inPlace('"Plan" - 5 %', '"Plan" - 7 %');
  const result = replaceInParagraphs(["„Plan“ – 5\u00a0%"], change);
  expect(result?.paragraphs[0]?.text).toBe("„Plan“ – 7\u00a0%");
});

// A blank, an apostrophe or a sign can group digits, so "250" within "1’250" stays. "2026 250"
// does match, since four digits are no leading group. In dates a point separates whole numbers,
// unlike in the decimal "0.2026".
test.each([
  ["٥٠ د.ب.", "٦٠ د.ب.", "٥٠ د.ب.، ١٥٠ د.ب.، ١٬٢٥٠ د.ب.", "٦٠ د.ب.، ١٥٠ د.ب.، ١٬٢٥٠ د.ب."],
  [
    "250 €",
    "300 €",
    "250 €, 1\u202f250 €, 1’250 €, 2026 250 €",
    "300 €, 1\u202f250 €, 1’250 €, 2026 300 €",
  ],
  ["1 250", "1 300", "1 250, 1 250 000", "1 300, 1 250 000"],
  [
    "2026",
    "2027",
    "1.1.2026, 03.2026, 2026.1.15, 0.2026, 2026.50, 1.2026.000",
    "1.1.2027, 03.2027, 2027.1.15, 0.2026, 2026.50, 1.2026.000",
  ],
])("%s becomes %s only where it is the whole number", (find, replace, text, expected) => {
  const result = replaceInParagraphs([text], inPlace(find, replace));
  expect(result?.paragraphs[0]?.text).toBe(expected);
});

test("a quote lacks the invisible directions of an Arabic text, which stay", () => {
  // Only the first number differs. Both right-to-left marks must remain at their places, although
  // the quote has neither.
  const change = inPlace("رقم ٤/٢٠٢٦ بمبلغ ٥٠ د.ب. فقط", "رقم ٥/٢٠٢٦ بمبلغ ٥٠ د.ب. فقط");
  const result = replaceInParagraphs(["رقم ٤\u200f/٢٠٢٦ بمبلغ ٥٠ د.ب.\u200f فقط"], change);
  expect(result?.paragraphs[0]?.text).toBe("رقم ٥\u200f/٢٠٢٦ بمبلغ ٥٠ د.ب.\u200f فقط");
});

test("a letter is found in either of its forms, and keeps that of the file", () => {
  // This letter is excluded from composition, so even the default NFC form splits it into two code
  // points.
  const [one, two] = ["\u09df", "\u09df".normalize()];
  const change = inPlace(`সম${two}`, `সম${two} ও বিষ${two}`);
  const result = replaceInParagraphs([`এই সম${one}ে`], change);
  expect(result?.paragraphs[0]?.text).toBe(`এই সম${one} ও বিষ${one}ে`);
});

// The file has letters with a cedilla, the first quote those with a comma below. The new word
// "Iași" takes the file's form, unless the letters themselves are what the change corrects.
test.each([
  ["Construcții Brașov", "Construcții Iași", "Construcţii Iaşi"],
  // Whoever corrects the old letters gets the new ones.
  ["Construcţii Braşov", "Construcții Brașov", "Construcții Brașov"],
])("where a file has old Romanian letters, %s becomes %s", (find, replace, expected) => {
  const result = replaceInParagraphs(["SC Construcţii Braşov SRL"], inPlace(find, replace));
  expect(result?.paragraphs[0]?.text).toBe(`SC ${expected} SRL`);
});

test("in a long text, too, a line that is added leaves the others what they were", () => {
  const lines = Array.from({ length: 250 }, (_, number) => `Clause ${number}`);
  const changed = ["New", ...lines.slice(0, 120), "Clause 120, changed", ...lines.slice(121)];
  const result = replaceInParagraphs(lines, inPlace(lines.join("\n"), changed.join("\n")));
  // "New" and "Clause 0" both come from 0, and each later line from its own old one. Matching by
  // position would shift them all by one.
  expect(result?.paragraphs.map(({ from }) => from)).toEqual([0, ...lines.keys()]);
});
