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

const tone = "([\u0e48-\u0e4b\u0ec8-\u0ecb])";
const ring = "([\u0e4d\u0ecd])";
const toneBeforeRing = new RegExp(tone + ring, "g");
const splitAm = new RegExp(`${ring}${tone}?([\u0e32\u0eb2])`);
const eachLetter = new RegExp(`${splitAm.source}|[^]`, "gu");

/**
 * The "am" of Thai and Lao is one character or two, and the tone stands before them or between. People write "ນ້ຳ" in
 * each way: all look the same, and no normal form makes them so.
 */
export const withSplitAm = (text: string): string =>
  text
    .replaceAll(/[\u0e33\u0eb3]/g, (am) => am.normalize("NFKD"))
    .replaceAll(toneBeforeRing, "$2$1");

/** The letters of a text, each as one character where there is one. */
export const lettersOf = (text: string): string[] =>
  withSplitAm(
    text.normalize().replaceAll(twoCharacters, (two) => letterOfTwo.get(two) ?? two),
  ).match(eachLetter) ?? [];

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

/**
 * Japanese encodings have no code of its own for the first sign of each pair. Files from Windows have the second, as in
 * "10時～18時", while other keyboards and models write the first.
 */
export const withWindowsSigns = exchange("〜‖−—¥¢£¬", "～∥－―￥￠￡￢");

function formsOfAm(letter: string): string[] {
  const [, first, above = "", last] = splitAm.exec(letter) ?? [];
  if (!first || !last) return [];
  return [above + first + last, above + String.fromCodePoint(last.codePointAt(0)! + 1)];
}

/** Finds a letter of `lettersOf` in any of its forms. */
export function patternOfLetter(letter: string): string {
  const alike = [letter, withCommas(letter), withCedillas(letter), ...formsOfAm(letter)];
  const forms = new Set(alike.flatMap((each) => [each, each.normalize("NFD")]));
  return forms.size === 1 ? escapeRegExp(letter) : `(?:${[...forms].join("|")})`;
}

/** The Latin letters of a text as one character each, or with their accents as characters of their own. */
export const withAccents = (text: string, form: "NFC" | "NFD"): string =>
  text.replaceAll(/\p{Script=Latin}[\u0300-\u036f]*/gu, (letter) => letter.normalize(form));

/** Whether most letters that may be one character or several are several, as in many Vietnamese files. */
export const isMostlySplit = (text: string): boolean =>
  text.length - text.normalize().length > text.normalize("NFD").length - text.length;

/** What `inFormOf` needs of a long text. */
export const lettersWithForms = (text: string): string =>
  [...new Set(text)]
    .filter((letter) => letter !== letter.normalize() || (commas + cedillas).includes(letter))
    .concat(isMostlySplit(text) ? "é".normalize("NFD") : [])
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
