import { mapTexts } from "#host/base/map-texts.ts";

const letters = (text: string) => text.toLowerCase().replaceAll(/[^\p{L}\p{N}]/gu, "");

/** Fields that say how something looks. */
const looks = /^(?:type|layout|style|font|fill|align(?:ment)?)$|color|format$/i;

interface Reading {
  name: string;
  /** Whether a field is no text of the file. */
  isOther?: (key: string, value: unknown) => boolean;
  /** What a text reads like in the file. */
  linesOf: (text: string) => string[];
}

/** For the model: which of its texts a file has no place for. Empty when it shows all. */
export function describeMissing(
  content: object,
  shown: string,
  { name, isOther, linesOf }: Reading,
): string {
  let hasChart = false;
  const texts: unknown = JSON.parse(
    JSON.stringify(content, (key, value: unknown) => {
      hasChart ||=
        /^charts?$/i.test(key) && value instanceof Object && Object.keys(value).length > 0;
      return looks.test(key) || isOther?.(key, value) ? undefined : value;
    }),
  );
  const shownLetters = letters(shown);
  const missing = new Set<string>();
  mapTexts(texts, (text) => {
    if (!linesOf(text).every((line) => shownLetters.includes(letters(line))))
      missing.add(JSON.stringify(text));
    return text;
  });
  return [
    missing.size > 0 && `${name} does not show ${[...missing].join(", ")}.`,
    hasChart && `${name} has no chart: no tool here can make one.`,
  ]
    .filter(Boolean)
    .join(" ");
}
