import { utf8LengthOfCodePoint } from "#bridge/shared/utf8.ts";

const shortEscapes = new Set(Array.from('"\\\b\t\n\f\r', (char) => char.charCodeAt(0)));

/** The bytes that a code point takes inside a JSON string. */
function jsonCharByteSize(codePoint: number): number {
  if (shortEscapes.has(codePoint)) return 2;
  const isLoneSurrogate = codePoint >= 0xd800 && codePoint <= 0xdfff;
  return codePoint <= 0x1f || isLoneSurrogate ? 6 : utf8LengthOfCodePoint(codePoint);
}

function takeWithin(text: string, budget: number, sizeOf: (codePoint: number) => number) {
  let bytes = 0;
  let end = 0;
  for (const char of text) {
    const size = sizeOf(char.codePointAt(0) ?? 0);
    if (bytes + size > budget) break;
    bytes += size;
    end += char.length;
  }
  return { value: text.slice(0, end), bytes, truncated: end < text.length };
}

/** The longest prefix whose JSON text, with its two quotes, fits the budget. */
export function truncateStringToJsonBudget(text: string, budget: number) {
  const { value, bytes, truncated } = takeWithin(text, budget - 2, jsonCharByteSize);
  return { value, jsonBytes: bytes + 2, truncated };
}

/** The longest prefix that fits, never ending inside a character. */
export function truncateUtf8ToBytes(text: string, bytes: number) {
  return takeWithin(text, bytes, utf8LengthOfCodePoint);
}
