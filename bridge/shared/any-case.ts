import { escapeRegExp } from "./escaping.ts";

/** Letters that are no others with an accent, but that people leave away in the same manner. */
const plainLetters: Record<string, string> = { ı: "i", ł: "l", ø: "o", đ: "d", ё: "е" };

/** At which no line breaks, as between the thousands of 1 234 567,50 Ft. No keyboard has them. */
const blanks = "\u00a0\u2009\u202f";
for (const blank of blanks) plainLetters[blank] = " ";

/** Of the Latin and Greek alphabets, and "ё". In others, a mark makes another letter. */
const accented = "À-ɏ\u0370-ϿЁёḀ-\u1fff";
/** The letters, digits, signs and blank that Japanese and Chinese people also write in a wide form. */
const wide = "\u3000\uff01-\uff5e";
const withOtherForms = new RegExp(`[${accented}${wide}${blanks}]`, "g");

/** By each letter with an accent, or in wide form, the plain one, and the other way round. */
const plainOf = new Map<string, string>();
const othersOf = new Map<string, string>();
for (const [first, end] of [
  [0xa0, 0x2030],
  [0x3000, 0x3001],
  [0xff01, 0xff5f],
] as const)
  for (let code = first; code < end; code += 1) {
    const letter = String.fromCodePoint(code);
    if (letter.search(withOtherForms) < 0) continue;
    const small = letter.toLowerCase();
    const marked = small.normalize(code < 0x3000 ? "NFD" : "NFKD");
    const plain = plainLetters[small] ?? marked.replaceAll(/\p{M}/gu, "");
    if (plain.length !== 1 || plain === small) continue;
    plainOf.set(letter, plain);
    othersOf.set(plain, (othersOf.get(plain) ?? "") + letter);
  }

/**
 * A text as searches compare it, of the same length: in small letters without accents, since people
 * type "estudio" and "porton" for "Estúdio" and "portón", and in narrow ones, for "ＷｉＦｉ" as well.
 * Turkish writes "i" as "İ" and "ı" as "I", so all four count as one letter.
 */
export function anyCase(text: string): string {
  return text.replaceAll(withOtherForms, (letter) => plainOf.get(letter) ?? letter).toLowerCase();
}

/** The same as a pattern, for a program that itself ignores upper and lower case. */
export function anyCasePattern(text: string): string {
  const toPattern = (letter: string) => {
    const plain = escapeRegExp(letter);
    const others = othersOf.get(letter);
    return others ? `[${plain}${others}]` : plain;
  };
  return Array.from(anyCase(text), toPattern).join("");
}
