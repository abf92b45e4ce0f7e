/** A lone surrogate counts as the replacement character that it is encoded as. */
export function utf8LengthOfCodePoint(codePoint: number): number {
  if (codePoint < 0x80) return 1;
  if (codePoint < 0x800) return 2;
  return codePoint < 0x1_0000 ? 3 : 4;
}

/** The longest run of whole code points that fits; it reads no further than the budget. */
function prefixWithin(text: string, budget: number): { end: number; bytes: number } {
  let end = 0;
  let bytes = 0;
  while (end < text.length) {
    const length = utf8LengthOfCodePoint(text.codePointAt(end) ?? 0);
    if (bytes + length > budget) break;
    bytes += length;
    end += length === 4 ? 2 : 1;
  }
  return { end, bytes };
}

export function utf8ByteLength(text: string): number {
  return prefixWithin(text, Infinity).bytes;
}

/** Returns at most `budget` bytes and never splits a code point. A cut text ends in `suffix`. */
export function truncateToUtf8Bytes(text: string, budget: number, suffix: string): string {
  if (text.length * 3 <= budget || prefixWithin(text, budget).end === text.length) return text;
  const room = budget - utf8ByteLength(suffix);
  if (room < 0) return suffix.slice(0, prefixWithin(suffix, budget).end);
  return text.slice(0, prefixWithin(text, room).end) + suffix;
}
