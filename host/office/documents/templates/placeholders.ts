import { valueToLocalText } from "#bridge/shared/office/formula/values.ts";
import { withCommas } from "#bridge/shared/letter-forms.ts";
import { mapTexts } from "#host/base/map-texts.ts";
import "../user-country.ts";

/** From placeholders to their texts. They are filled in order, each in the result of those before. */
export type PlaceholderValues = ReadonlyMap<string, string>;

/** Each once, in order of first appearance. [$CHF] and [$F CFA] are currencies of number formats. */
export function collectBracketPlaceholders(tree: unknown): string[] {
  const found = new Set<string>();
  mapTexts(tree, (text) => {
    for (const [placeholder] of text.matchAll(/\[(?!\$[^\s\d\]]+(?:\s[A-Z]+)?\])[^\]]{1,500}\]/g))
      found.add(placeholder);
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
  return new Map(Object.entries(record).map(([key, value]) => [key, textOfValue(value)]));
}

function textOfValue(value: unknown): string {
  if (typeof value === "string") return value;
  if (typeof value === "number") return valueToLocalText(value);
  // How data says that there is no value: no letter may begin with "Dear null".
  return value === null ? "" : JSON.stringify(value);
}

/**
 * Placeholders as people write them into their own files: [Name], {Name}, {{Name}}, <<Name>>, «Name». A box to
 * tick, as [ ] or [x], and a number, as [1], are none. In « {{Title}} », a book's name, the outer signs are quotes.
 */
export const ownPlaceholder =
  /\[(?=[^[\]{}\n]*(?:\p{L}{2}|\p{Lo}))[^[\]{}\n]+\]|\{\{?[^{}\n]+\}?\}|<<[^<>{}\n]+>>|«[^«»<>[\]{}\n]+»/gu;

/**
 * "Client Name" and "client_name" both mean "[Client Name]". In Turkish, "BAKİYE" is "Bakiye", and "ADI" is "Adı". The "ê"
 * of "Tên" may be one character in a letter and two in the list. Nobody sees the directions in Arabic texts.
 */
export const nameOfPlaceholder = (text: string): string =>
  withCommas(text.normalize())
    .replaceAll(/\p{Bidi_Control}/gu, "")
    .replaceAll(/^[[{<«]+|[\]}>»]+$/g, "")
    .replaceAll(/[\s_]+/g, " ")
    .trim()
    .replaceAll(/[İı]/g, "i")
    .toLowerCase();

/**
 * The values by the placeholders that they are for. A data column "id" fills "[id]"; as a plain key it
 * would also turn "Confidential" into "Conf7ential".
 */
export function matchValues(placeholders: string[], values: PlaceholderValues): PlaceholderValues {
  const byName = new Map([...values].map(([key, value]) => [nameOfPlaceholder(key), value]));
  return new Map(
    placeholders.flatMap((placeholder) => {
      const value = byName.get(nameOfPlaceholder(placeholder));
      return value === undefined ? [] : [[placeholder, value] as const];
    }),
  );
}

/**
 * Those that get no value. Many countries write names as «Name»: beside fields with other signs that are filled,
 * such a text is a field only if another one like it is filled.
 */
export function openPlaceholders(
  placeholders: string[],
  hasValue: (placeholder: string) => boolean,
): string[] {
  const isQuoted = (placeholder: string) => placeholder.startsWith("«");
  const filled = placeholders.filter(hasValue);
  const hasNames = filled.length > 0 && !filled.some(isQuoted);
  return placeholders.filter((each) => !hasValue(each) && !(hasNames && isQuoted(each)));
}

/** Adds the values that fill no placeholder to `matchValues`: they replace the very text of their key. */
export function matchTexts(placeholders: string[], values: PlaceholderValues): PlaceholderValues {
  const names = new Set(placeholders.map(nameOfPlaceholder));
  const others = [...values].filter(([key]) => !names.has(nameOfPlaceholder(key)));
  return new Map([...matchValues(placeholders, values), ...others]);
}

/** Fills what a model has written with the values that it passes beside it. */
export function fillContent<Tree>(tree: Tree, record: Record<string, unknown> | undefined): Tree {
  const values = toPlaceholderValues(record);
  if (values.size === 0) return tree;
  return replacePlaceholders(tree, matchTexts(collectBracketPlaceholders(tree), values));
}
