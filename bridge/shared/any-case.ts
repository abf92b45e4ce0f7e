import { escapeRegExp } from "./escaping.ts";
import { withLatinDigits } from "./latin-digits.ts";
import { lettersOf, patternOfLetter, withSplitAm } from "./letter-forms.ts";

/** Letters that are no others with an accent, but that people leave away in the same manner. */
const plainLetters: Record<string, string> = { ı: "i", ł: "l", ø: "o", đ: "d", ё: "е" };

/** Arabic ones that people write for one another, as in شركة and شركه, also with the keyboard of a neighbour. */
for (const [letter = "", plain = ""] of ["ةه", "ىي", "یي", "کك", "٪%", "٫.", "٬,"])
  plainLetters[letter] = plain;

/** French keyboards lack the letter of "main d'œuvre", which text processors write by themselves. */
const typedAsTwo = { œ: "oe", æ: "ae" };
Object.assign(plainLetters, typedAsTwo);
const twoLetters = new RegExp(`(${Object.values(typedAsTwo).join("|")})`);

/** A keyboard may have other digits than the text: Arabic, Persian, Hindi, Bengali and Thai ones, and Arabic signs. */
const digits = "\u0660-\u066c۰-۹०-९০-৯๐-๙";

/** At which no line breaks, as between the thousands of 1 234 567,50 Ft. No keyboard has them. */
const blanks = "\u00a0\u2009\u202f";
for (const blank of blanks) plainLetters[blank] = " ";

/** Models and text processors write "l’étude", and people type "l'étude". */
const apostrophes = "‘’ʻʼ";
for (const apostrophe of apostrophes) plainLetters[apostrophe] = "'";

/** Text processors and models write "Maroua – Dougoï", and people type the one of the keyboard. */
const dashes = "‐‑–—―−";
for (const dash of dashes) plainLetters[dash] = "-";

/** Of the Latin and Greek alphabets, "ё", and Arabic ones as أ. In others, a mark makes another letter. */
const accented = "À-ɏ\u0370-ϿЁё\u0622-\u0626\u0629\u0649\u06a9\u06ccḀ-\u1fff";
/** The letters, digits, signs and blank that Japanese and Chinese people also write in a wide form. */
const wide = "\u3000〜\uff01-\uff5e";
plainLetters["〜"] = "~";
const withOtherForms = new RegExp(
  `[${accented}${digits}${wide}${blanks}${apostrophes}${dashes}]`,
  "g",
);

/** By each letter with an accent, or in wide form, the plain one, and the other way round. */
const plainOf = new Map<string, string>();
const othersOf = new Map<string, string>();
for (const [first, end] of [
  [0xa0, 0x2213],
  [0x3000, 0x301d],
  [0xff01, 0xff5f],
] as const)
  for (let code = first; code < end; code += 1) {
    const letter = String.fromCodePoint(code);
    if (letter.search(withOtherForms) < 0) continue;
    const small = letter.toLowerCase();
    const marked = small.normalize(code < 0x3000 ? "NFD" : "NFKD");
    const plain = plainLetters[small] ?? withLatinDigits(marked).replaceAll(/\p{M}/gu, "");
    if (plain === small) continue;
    plainOf.set(letter, plain);
    othersOf.set(plain, (othersOf.get(plain) ?? "") + letter);
  }

/** Joiners, the vowels and long lines of Arabic, and the directions that stand around its signs and numbers. */
const leftAway = "[\u061c\u0640\u064b-\u0655\u0670\u200b-\u200f]";
const allLeftAway = new RegExp(leftAway, "g");

/**
 * A text as searches compare it: in small letters without accents, since people type "estudio" and "porton"
 * for "Estúdio" and "portón", and in narrow ones, for "ＷｉＦｉ" as well. Turkish writes "i" as "İ" and "ı" as
 * "I", so all four count as one letter. An accent, or the dot of the Bengali "য়", may be a character of its own.
 * The invisible joiners in "می‌خواهم" and "ශ්‍රී", what parts the words in Khmer, and the vowels in "عِش" are often
 * left away.
 */
export function anyCase(text: string): string {
  const plain = (letter: string) => plainOf.get(letter) ?? letter;
  return withSplitAm(text.normalize())
    .replaceAll(withOtherForms, plain)
    .replaceAll(allLeftAway, "")
    .toLowerCase();
}

/** Where a text first holds another one, in whichever case and form. */
export function findAnyCase(
  text: string,
  wanted: string,
): { start: number; end: number } | undefined {
  const searched = anyCase(text);
  const plainWanted = anyCase(wanted);
  const start = searched.indexOf(plainWanted);
  if (start < 0) return undefined;
  const end = start + plainWanted.length;
  if (searched.length === text.length) return { start, end };
  return { start: placeIn(text, start), end: placeIn(text, end) };
}

/** The place in a text whose place in `anyCase` of it is given. */
function placeIn(text: string, searchedPlace: number): number {
  let [low, high] = [0, text.length];
  // What stands before this blank is compared once: no letter goes across one.
  let [blank, lengthBefore] = [0, 0];
  while (low < high) {
    const middle = (low + high + 1) >> 1;
    const length = lengthBefore + anyCase(text.slice(blank, middle)).length;
    if (length > searchedPlace) {
      high = middle - 1;
      continue;
    }
    low = middle;
    const next = text.lastIndexOf(" ", middle);
    if (next <= blank) continue;
    lengthBefore += anyCase(text.slice(blank, next)).length;
    blank = next;
  }
  return low;
}

/** The same as a pattern, for a program that itself ignores upper and lower case. */
export function anyCasePattern(text: string): string {
  const end = mayBeJoined.test(text) ? `${leftAway}*` : "";
  const toPattern = (letter: string) => {
    const others = othersOf.get(letter);
    if (others)
      return `[${escapeRegExp(letter)}${others}]${/\w/.test(letter) ? accents : ""}${end}`;
    return patternOfLetter(letter) + end;
  };
  // Every second part is one of the two letters by which it is split.
  const parts = anyCase(text).split(twoLetters);
  return parts
    .map((part, index) => {
      const pattern = lettersOf(part).map(toPattern).join("");
      return index % 2 === 0 ? pattern : `(?:${pattern}|[${othersOf.get(part)}])`;
    })
    .join("");
}

const accents = "[\u0300-\u036f]*";
/** An emoji such as 👩🏽‍🎓 is several of them. */
const mayBeJoined = /[\u0600-\u1cff\p{Extended_Pictographic}\p{Emoji_Modifier}\ufe0f]/u;
