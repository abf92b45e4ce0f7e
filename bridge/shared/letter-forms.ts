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

/** Finds a character of such a text in either of its forms. */
export function patternOfLetter(letter: string): string {
  const split = letter.normalize("NFD");
  return split === letter ? escapeRegExp(letter) : `(?:${letter}|${split})`;
}

/** What a model has written, in the form that a text of the user has. */
export function inFormOf(text: string, written: string): string {
  const isSplit = text !== text.normalize("NFC") && text === text.normalize("NFD");
  let result = written.normalize(isSplit ? "NFD" : "NFC");
  for (const letter of new Set(text))
    if (letter !== letter.normalize("NFC"))
      result = result.replaceAll(letter.normalize("NFC"), letter);
  return result;
}
