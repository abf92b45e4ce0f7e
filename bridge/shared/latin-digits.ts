/** The digits of every script stand together in Unicode, from its zero on. */
function toLatinDigit(digit: string): string {
  let value = 0;
  while (/\p{Nd}/u.test(String.fromCodePoint((digit.codePointAt(0) ?? 0) - value - 1))) value++;
  return String(value % 10);
}

/** Keyboards of many countries type ١٢٣ or ๑๒๓ in place of 123. */
export const withLatinDigits = (text: string): string =>
  text.replaceAll(/(?!\d)\p{Nd}/gu, toLatinDigit);
