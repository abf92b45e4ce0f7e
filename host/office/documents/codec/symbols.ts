// Signs that a file holds by their codes in a font of symbols, also as the letters that have these codes: a tick is
// "ü" in one font and "P" in another.

/** By font, the signs from a code on. */
const signs: [font: string, first: number, signs: string][] = [
  ["Symbol", 0x41, "ΑΒΧΔΕΦΓΗΙϑΚΛΜΝΟΠΘΡΣΤΥςΩΞΨΖ"],
  ["Symbol", 0x61, "αβχδεφγηιϕκλμνοπθρστυϖωξψζ"],
  ["Symbol", 0xa2, "′≤⁄∞ƒ♣♦♥♠↔←↑→↓°±″≥×∝∂•÷≠≡≈"],
  ["Wingdings", 0x4a, "☺"],
  ["Wingdings", 0x4c, "☹"],
  ["Wingdings", 0x6c, "●"],
  ["Wingdings", 0x6e, "■☐☐☐☐"],
  ["Wingdings", 0x78, "☒"],
  ["Wingdings", 0xa8, "☐"],
  ["Wingdings", 0xdf, "←→"],
  ["Wingdings", 0xe8, "➔"],
  ["Wingdings", 0xfb, "✗✓☒☑"],
  ["Wingdings 2", 0x4f, "✗✓☒☑☒☒"],
  ["Wingdings 2", 0xa3, "☐"],
  ["Webdings", 0x61, "✓"],
  ["Webdings", 0x72, "✗"],
  ["Marlett", 0x61, "✓✓"],
  ["Marlett", 0x72, "✗"],
];

const symbolFonts = new Set(signs.map(([font]) => font));
export const isSymbolFont = (font = ""): boolean => symbolFonts.has(font);

/** Undefined for one that is not known. */
export function symbolOf(font: string | undefined, code: number): string | undefined {
  // Most files add F000 to the code.
  const place = code >= 0xf000 && code <= 0xf0ff ? code - 0xf000 : code;
  return signs
    .filter(([name]) => name === font)
    .map(([, first, list]) => list[place - first])
    .find(Boolean);
}

/** What a text shows in its font. */
export const readSymbols = (text: string, font: string | undefined): string =>
  isSymbolFont(font)
    ? Array.from(text, (sign) => symbolOf(font, sign.codePointAt(0) ?? 0) ?? sign).join("")
    : text;
