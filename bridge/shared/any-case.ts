import { escapeRegExp } from "./escaping.ts";

/** Letters that are no others with an accent, but that people leave away in the same manner. */
const plainLetters: Record<string, string> = { ı: "i", ł: "l", ø: "o", đ: "d", ё: "е" };

/** Of the Latin and Greek alphabets, and "ё". In others, a mark makes another letter. */
const withAccents = /[À-ɏ\u0370-ϿЁёḀ-\u1fff]/g;

/** By each letter with an accent the one without, and the other way round. */
const plainOf = new Map<string, string>();
const accentedOf = new Map<string, string>();
for (let code = 0xc0; code < 0x2000; code += 1) {
  const letter = String.fromCodePoint(code);
  if (letter.search(withAccents) < 0) continue;
  const small = letter.toLowerCase();
  const plain = plainLetters[small] ?? small.normalize("NFD").replaceAll(/\p{M}/gu, "");
  if (plain.length !== 1 || plain === small) continue;
  plainOf.set(letter, plain);
  accentedOf.set(plain, (accentedOf.get(plain) ?? "") + letter);
}

/**
 * A text as searches compare it, of the same length: in small letters without accents, since people
 * type "estudio" and "porton" for "Estúdio" and "portón". Turkish writes "i" as "İ" and "ı" as "I", so
 * all four count as one letter.
 */
export function anyCase(text: string): string {
  return text.replaceAll(withAccents, (letter) => plainOf.get(letter) ?? letter).toLowerCase();
}

/** The same as a pattern, for a program that itself ignores upper and lower case. */
export function anyCasePattern(text: string): string {
  const toPattern = (letter: string) => {
    const accented = accentedOf.get(letter);
    return accented ? `[${letter}${accented}]` : escapeRegExp(letter);
  };
  return Array.from(anyCase(text), toPattern).join("");
}
