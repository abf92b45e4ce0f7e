import { mapTexts } from "#host/base/map-texts.ts";

const letters = (text: string) => text.toLowerCase().replaceAll(/[^\p{L}\p{N}]/gu, "");

/**
 * For the model: which of its texts a file has no place for. Empty when it shows all. `linesOf` returns
 * what a text reads like in the file.
 */
export function describeMissing(
  content: unknown,
  shown: string,
  { name, linesOf }: { name: string; linesOf: (text: string) => string[] },
): string {
  const shownLetters = letters(shown);
  const missing = new Set<string>();
  mapTexts(content, (text) => {
    if (!linesOf(text).every((line) => shownLetters.includes(letters(line))))
      missing.add(JSON.stringify(text));
    return text;
  });
  return missing.size > 0 ? `${name} does not show ${[...missing].join(", ")}.` : "";
}
