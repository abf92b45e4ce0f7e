// Signs that a file holds by their codes in a font of symbols, as older versions of Word insert them.
import { prefixedAttribute, type XmlElement } from "../xml-reader.ts";

/** By font, the signs from a code on. */
const signs: [font: string, first: number, signs: string][] = [
  ["Symbol", 0x41, "ΑΒΧΔΕΦΓΗΙϑΚΛΜΝΟΠΘΡΣΤΥςΩΞΨΖ"],
  ["Symbol", 0x61, "αβχδεφγηιϕκλμνοπθρστυϖωξψζ"],
  ["Symbol", 0xa2, "′≤⁄∞ƒ♣♦♥♠↔←↑→↓°±″≥×∝∂•÷≠≡≈"],
  ["Wingdings", 0x6f, "☐☐☐☐"],
  ["Wingdings", 0x78, "☒"],
  ["Wingdings", 0xa8, "☐"],
  ["Wingdings", 0xdf, "←→"],
  ["Wingdings", 0xfb, "✗✓☒☑"],
  ["Wingdings 2", 0x4f, "✗✓☒☑☒☒"],
  ["Wingdings 2", 0xa3, "☐"],
];

/** Undefined for one that is not known. */
export function symbolOf(element: XmlElement): string | undefined {
  const font = prefixedAttribute(element, "font");
  // Most files add F000 to the code.
  const code = Number.parseInt(prefixedAttribute(element, "char") ?? "", 16) & 0xff;
  return signs
    .filter(([name]) => name === font)
    .map(([, first, list]) => list[code - first])
    .find(Boolean);
}
