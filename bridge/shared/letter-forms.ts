// One letter may be one character or several: "ü" in names of files from a Mac, or "য়", which is one on Bengali
// keyboards and two in what models write.
import { escapeRegExp } from "./escaping.ts";

/** Letters of Bengali, Hindi and others that are two characters in every normal form, by these. */
const letterOfTwo = new Map<string, string>();
for (let code = 0x900; code < 0xd80; code++) {
  const letter = String.fromCodePoint(code);
  if (letter !== letter.normalize()) letterOfTwo.set(letter.normalize(), letter);
}
const twoCharacters = new RegExp([...letterOfTwo.keys()].join("|"), "g");

/** The text with each letter as one character, where there is one. */
export const composeLetters = (text: string): string =>
  text.normalize().replaceAll(twoCharacters, (two) => letterOfTwo.get(two) ?? two);

/**
 * Romanian has a comma below these letters. Older files, and many banks, have the cedilla of Turkish in its place:
 * they look alike, but formulas and searches tell them apart.
 */
const [commas, cedillas] = ["șțȘȚ", "şţŞŢ"];
const exchange = (from: string, to: string) => {
  const letters = new RegExp(`[${from}]`, "g");
  return (text: string) => text.replaceAll(letters, (letter) => to.charAt(from.indexOf(letter)));
};
export const withCommas = exchange(cedillas, commas);
const withCedillas = exchange(commas, cedillas);

/** Finds a character of such a text in any of its forms. */
export function patternOfLetter(letter: string): string {
  const alike = [letter, withCommas(letter), withCedillas(letter)];
  const forms = new Set(alike.flatMap((each) => [each, each.normalize("NFD")]));
  return forms.size === 1 ? escapeRegExp(letter) : `(?:${[...forms].join("|")})`;
}

/** What `inFormOf` needs of a long text. */
export const lettersWithForms = (text: string): string =>
  [...new Set(text)]
    .filter((letter) => letter !== letter.normalize() || (commas + cedillas).includes(letter))
    .join("");

/** What a model has written, in the form that a text of the user has, unless that form is all that it changes. */
export function inFormOf(text: string, written: string): string {
  const composed = text.normalize("NFC");
  const isSplit = text !== composed && text === text.normalize("NFD");
  const [hasCommas, hasCedillas] = [withCedillas, withCommas].map(
    (to) => to(composed) !== composed,
  );
  let result = written.normalize("NFC");
  if (hasCommas !== hasCedillas && withCommas(composed) !== withCommas(result))
    result = (hasCommas ? withCommas : withCedillas)(result);
  if (isSplit) result = result.normalize("NFD");
  for (const letter of new Set(text))
    if (letter !== letter.normalize("NFC"))
      result = result.replaceAll(letter.normalize("NFC"), letter);
  return result;
}
