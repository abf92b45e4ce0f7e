const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === "object" && value !== null && !ArrayBuffer.isView(value);

/** Some libraries store JSON within JSON. */
function open(value: unknown): unknown {
  if (typeof value !== "string" || !/^[[{"]/.test(value)) return value;
  try {
    return JSON.parse(value);
  } catch {
    return value;
  }
}

/** What stands there itself, and not in a list within. */
function textsOf(stored: unknown): string[] {
  const value = open(stored);
  if (Array.isArray(value)) return [];
  if (isRecord(value))
    return Object.entries(value).flatMap(([name, part]) => (name === "id" ? [] : textsOf(part)));
  return (typeof value === "string" && value.trim()) || typeof value === "number"
    ? [`${value}`]
    : [];
}

/** The entries of all lists, each with its texts and numbers. */
function entriesOf(stored: unknown): string[][] {
  const value = open(stored);
  if (!isRecord(value)) return [];
  const within = Object.values(value).flatMap(entriesOf);
  if (!Array.isArray(value)) return within;
  return [...value.map(textsOf).filter((texts) => texts.length > 0), ...within];
}

/** Code may have made names of the days on which something was done. */
function namesOf(stored: unknown): string[] {
  const value = open(stored);
  if (!isRecord(value)) return [];
  const within = Object.values(value).flatMap(namesOf);
  return Array.isArray(value) ? within : [...Object.keys(value), ...within];
}

const allTexts = (stored: unknown) => [...textsOf(stored), ...entriesOf(stored).flat()];

export const isEmpty = (stored: unknown): boolean => allTexts(stored).length === 0;
export const hasEntries = (stored: unknown): boolean => entriesOf(stored).length > 0;
/** A diary may have its days as names, and no list. */
export const hasParts = (stored: unknown): boolean => isRecord(open(stored)) && !isEmpty(stored);

/** What stood under names that are gone, or that stand for something else by now. */
function missingTexts(former: unknown, present: unknown): string[] {
  const [old, now] = [open(former), open(present)];
  if (Array.isArray(old)) return Array.isArray(now) ? [] : allTexts(old);
  if (!isRecord(old)) return now === undefined || isRecord(now) ? textsOf(old) : [];
  const parts = isRecord(now) ? now : {};
  return Object.entries(old).flatMap(([name, part]) =>
    name === "id" ? [] : missingTexts(part, parts[name]),
  );
}

/** The entries of all lists, but not those within an entry. */
function wholeEntries(stored: unknown): unknown[] {
  const value = open(stored);
  if (!isRecord(value)) return [];
  return Array.isArray(value) ? value : Object.values(value).flatMap(wholeEntries);
}

const fieldsOf = (entry: unknown) => (isRecord(entry) ? Object.keys(entry) : [typeof entry]);

/** Whether code that has left the one finds none of its entries in the other, or not with a field that all of them had. */
export function isGone(former: unknown, present: unknown): boolean {
  const [olds, nows] = [wholeEntries(former), wholeEntries(present)];
  if (!hasEntries(former)) return !isEmpty(former) && isEmpty(present);
  if (nows.length === 0) return true;
  const known = new Set(nows.flatMap(fieldsOf));
  const all = olds.map(fieldsOf);
  return all[0]!.some((field) => !known.has(field) && all.every((one) => one.includes(field)));
}

/** Whether code that has left the one may know the other. */
export const isKnown = (former: unknown, present: unknown): boolean =>
  !isGone(former, present) && missingTexts(former, present).length === 0;

const idsOf = (stored: unknown) =>
  wholeEntries(stored).map((entry) => (isRecord(entry) ? entry["id"] : undefined));

/**
 * Whether the present list lacks an entry, a text or a number of the other one, or has it in a form that the other's code
 * can't know. Of payments, all texts may stand in others, too.
 */
export function lacks(present: unknown, other: unknown): boolean {
  const known = new Set([...allTexts(present), ...namesOf(present)]);
  // Beside a list, the number of its next entry may stand.
  const texts = hasEntries(other) ? entriesOf(other).flat() : textsOf(other);
  const ids = new Set(idsOf(present));
  return (
    !isKnown(other, present) ||
    texts.some((text) => !known.has(text)) ||
    idsOf(other).some((id) => id !== undefined && !ids.has(id))
  );
}

/**
 * How many entries have a text that stands nowhere any more. Code may have changed all amounts, as the user has told, but
 * a sale may be nothing but numbers.
 */
export function countLost(former: unknown, present: unknown, elsewhere?: unknown): number {
  // Code may have parted a name.
  const wordsOf = (texts: string[]) => texts.flatMap((text) => text.split(/\s+/));
  const known = new Set(
    wordsOf([present, elsewhere].flatMap((one) => [...allTexts(one), ...namesOf(one)])),
  );
  // Other texts, such as a theme, may just have changed.
  const others = isEmpty(present) ? allTexts(former) : missingTexts(former, present);
  const entries = hasEntries(former) ? entriesOf(former) : [others];
  return entries.filter((texts) => {
    const readable = texts.filter((text) => Number.isNaN(Number(text)));
    return wordsOf(readable.length > 0 ? readable : texts).some((word) => !known.has(word));
  }).length;
}

/**
 * What none of the present ones has comes first, and last what all of them have. Nobody can read a photo, or an id that code
 * has made of the time. Empty where nothing was entered.
 */
export function describe(name: string, stored: unknown, ...present: unknown[]): string {
  if (isEmpty(stored)) return "";
  const isReadable = (text: string) => !/^data:|^\d{13}$|^[\da-f]{8}(-[\da-f]{4}){3}-/.test(text);
  const entries = entriesOf(stored).flat().filter(isReadable);
  const texts = entries.length > 0 ? entries : textsOf(stored).filter(isReadable);
  const known = present.map((one) => new Set(allTexts(one)));
  const placesOf = (text: string) => known.filter((one) => one.has(text)).length;
  const sorted = [...new Set(texts)].toSorted((one, other) => placesOf(one) - placesOf(other));
  const all = sorted.join(", ").slice(0, 150);
  if (all) return entries.length > 0 ? all : `${name}: ${all}`;
  return name;
}
