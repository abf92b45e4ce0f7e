/** The digits of every script stand together in Unicode, from its zero on. */
function toLatinDigit(digit: string): string {
  let value = 0;
  while (/\p{Nd}/u.test(String.fromCodePoint((digit.codePointAt(0) ?? 0) - value - 1))) value++;
  return String(value % 10);
}

/** Keyboards of many countries type ١٢٣ or ๑๒๓ in place of 123. */
export const withLatinDigits = (text: string): string =>
  text.replaceAll(/(?!\d)\p{Nd}/gu, toLatinDigit);

/** A number in the digits that others have, as ١٤ behind ١٣. */
export function inDigitsOf(others: string, number: string): string {
  const [digit = "0"] = others;
  const zero = digit.codePointAt(0)! - Number(toLatinDigit(digit));
  return number.replaceAll(/\d/g, (each) => String.fromCodePoint(zero + Number(each)));
}
