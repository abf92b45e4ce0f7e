type Leaf = string | number;

const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === "object" && value !== null;

/** Some libraries store JSON within JSON. */
function open(value: unknown): unknown {
  if (typeof value !== "string" || !/^[[{"]/.test(value)) return value;
  try {
    return JSON.parse(value);
  } catch {
    return value;
  }
}

/** Notes or an address, and neither a setting nor a date. In Thai, Lao, Chinese and others, no blank parts the words. */
const isProse = (text: string) =>
  /\S\s+\S|[\p{Lo}\p{M}]{10,}/u.test(text) && Number.isNaN(Date.parse(text));

/** A place in a list, or the day or the id under which an entry is stored, and not a field that the code knows. */
const isOfEntry = (name: string) => /\d/.test(name);

/** What the user may have entered: all that stands in a list, and prose elsewhere. */
function entriesIn(stored: unknown, isInList = false): Leaf[] {
  const value = open(stored);
  if (isRecord(value))
    return Object.entries(value).flatMap(([name, part]) =>
      name === "id" ? [] : entriesIn(part, isInList || isOfEntry(name)),
    );
  if (typeof value === "number") return isInList ? [value] : [];
  return typeof value === "string" && (isInList || isProse(value)) ? [value] : [];
}

const isPhoto = (entry: Leaf) => typeof entry === "string" && entry.startsWith("data:");

/** Where scripts have no capitals, a single letter may be a word. */
const wordsOf = (entry: Leaf): string[] =>
  isPhoto(entry)
    ? [String(entry)]
    : (String(entry).match(/\p{Lo}[\p{L}\p{M}]*|[\p{L}\p{M}]{2,}|\d+/gu) ?? []);

export const hasEntries = (stored: unknown): boolean => entriesIn(stored).length > 0;

/** What stood there and stands nowhere now, be it under another name. */
export function findMissing(former: unknown, present: unknown): Leaf[] {
  const entries = entriesIn(former);
  if (entries.length === 0) return [];
  const words = new Set(entriesIn(present, true).flatMap(wordsOf));
  return entries.filter((entry) => !wordsOf(entry).every((word) => words.has(word)));
}

/** The entries of all lists, but not those within an entry. */
function listEntries(stored: unknown): unknown[] {
  const value = open(stored);
  if (!isRecord(value)) return [];
  return Array.isArray(value) ? value : Object.values(value).flatMap(listEntries);
}

/** Whether an entry does not stand there any more as it was. */
export function hasChangedEntries(former: unknown, present: unknown): boolean {
  const known = new Set(listEntries(present).map((entry) => JSON.stringify(entry)));
  return listEntries(former).some((entry) => !known.has(JSON.stringify(entry)));
}

/**
 * Whether the user would miss it: code may have changed all amounts, as he has told. A sale may be nothing but numbers,
 * and all of them may stand in others.
 */
export const isMissed = (former: unknown, present: unknown, missing: Leaf[]): boolean =>
  listEntries(former).length > listEntries(present).length ||
  missing.some((entry) => /\p{L}/u.test(`${entry}`)) ||
  (missing.length > 0 && missing.length === entriesIn(former).length);

/** What is missing comes first. Nobody can read a photo, or an id that code has made of the time. */
export const describe = (former: unknown, missing: Leaf[]): string =>
  [...new Set([...missing, ...entriesIn(former)])]
    .filter((entry) => !isPhoto(entry) && !/^\d{13}$/.test(`${entry}`))
    .join(", ")
    .slice(0, 150);

/** Whether none of several entries, or of one, is left in a list that code has saved. */
export function replacesAll(former: string, value: string): boolean {
  const listIn = (part: unknown): unknown[] =>
    isRecord(part)
      ? Object.entries(part).flatMap(([name, one]) => (isOfEntry(name) ? [one] : listIn(one)))
      : [part].filter((one) => typeof one === "string" && isProse(one));
  const entries = listIn(open(former));
  const nameOf = (entry: unknown) =>
    String(Object(entry).id ?? entriesIn(entry, true).flatMap(wordsOf)[0] ?? "");
  return entries.length > 0 && entries.every((entry) => !value.includes(nameOf(entry)));
}

/** What is null may get a value, such as the day on which it is paid. */
const kindOf = (value: unknown) =>
  Array.isArray(value) ? "list" : value === null ? "undefined" : typeof value;

/** The fields of an entry, with what they hold. */
const fieldsOf = (entry: unknown): string[] =>
  isRecord(entry) && !Array.isArray(entry)
    ? Object.entries(entry)
        .filter(([, value]) => value !== null)
        .map(([name, value]) => `${name} ${kindOf(value)}`)
    : [kindOf(entry)];

/** Much code goes on reading the entries that it finds, and saves new ones with other fields. */
function hasEntryOfOtherForm(entries: unknown[], others: unknown[]): boolean {
  const all = others.map((entry) => Object.keys(Object(entry)));
  const known = new Set(all.flat());
  const common = all[0]!.filter((name) => all.every((names) => names.includes(name)));
  return entries.map(Object).some((entry: object) => {
    const isNew = Object.keys(entry).some((name) => !known.has(name));
    return isNew && common.some((name) => !(name in entry));
  });
}

/**
 * Whether code that has left the one may not be able to read the other: no entry of a list has a field any more that all
 * had, one has others in its place, a list is none any more, or what stood under a name stands under one that was not there.
 */
export function hasOtherForm(former: unknown, present: unknown): boolean {
  const [old, now] = [open(former), open(present)];
  if (!isRecord(old) || !isRecord(now)) return false;
  if (!Array.isArray(old) || !Array.isArray(now)) {
    const [olds, nows] = [old, now].map((one) =>
      Object.fromEntries(Object.entries(one).map(([name, part]) => [name, open(part)])),
    ) as [Record<string, unknown>, Record<string, unknown>];
    const added = Object.keys(nows).filter((name) => kindOf(olds[name]) === "undefined");
    const words = new Set(added.flatMap((name) => entriesIn(nows[name], true).flatMap(wordsOf)));
    return Object.entries(olds).some(([name, part]) => {
      const kinds = [kindOf(part), kindOf(nows[name])];
      if (!kinds.includes("undefined"))
        return (kinds.includes("list") && kinds[0] !== kinds[1]) || hasOtherForm(part, nows[name]);
      return entriesIn(part)
        .flatMap(wordsOf)
        .some((word) => /\D/.test(word) && words.has(word));
    });
  }
  if (old.length === 0 || now.length === 0) return false;
  // Code that a redo brings back has left entries of both forms.
  if (hasEntryOfOtherForm(now, old) || hasEntryOfOtherForm(old, now)) return true;
  const known = new Set(now.flatMap(fieldsOf));
  const all = old.map((entry) => new Set(fieldsOf(entry)));
  const common = [...all[0]!].filter((field) => all.every((fields) => fields.has(field)));
  return common.some((field) => {
    const [name] = field.split(" list");
    const partsOf = (entries: unknown[]) =>
      entries.flatMap((entry) => (Object(entry)[name!] as unknown[] | undefined) ?? []);
    return (
      !known.has(field) || (field.endsWith(" list") && hasOtherForm(partsOf(old), partsOf(now)))
    );
  });
}
