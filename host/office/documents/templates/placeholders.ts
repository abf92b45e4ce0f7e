import { mapTexts } from "../model/map-texts.ts";

/** From placeholders to their texts. They are filled in order, each in the result of those before. */
export type PlaceholderValues = ReadonlyMap<string, string>;

/** Each once, in order of first appearance. */
export function collectBracketPlaceholders(tree: unknown): string[] {
  const found = new Set<string>();
  mapTexts(tree, (text) => {
    for (const [placeholder] of text.matchAll(/\[[^\]]+\]/g)) found.add(placeholder);
    return text;
  });
  return [...found];
}

export function replacePlaceholders<Tree>(tree: Tree, values: PlaceholderValues): Tree {
  const entries = [...values].filter(([key]) => key !== "");
  return mapTexts(tree, (text) =>
    entries.reduce((filled, [key, value]) => filled.replaceAll(key, () => value), text),
  );
}

export function toPlaceholderValues(record: Record<string, unknown> = {}): PlaceholderValues {
  return new Map(
    Object.entries(record).map(([key, value]) => [
      key,
      typeof value === "string" ? value : JSON.stringify(value),
    ]),
  );
}

/** A data column "id" fills "[id]". As a plain key it would also turn "Confidential" into "Conf7ential". */
export function withBracketedKeys(values: PlaceholderValues): PlaceholderValues {
  return new Map(
    [...values].map(([key, value]) => [/^\[.*\]$/s.test(key) ? key : `[${key}]`, value]),
  );
}
