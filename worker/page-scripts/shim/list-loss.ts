const isRecord = (value: unknown): value is object => typeof value === "object" && value !== null;

/** Some libraries store JSON within JSON. */
function open(value: unknown): unknown {
  if (typeof value !== "string" || !/^[[{"]/.test(value)) return value;
  try {
    return JSON.parse(value);
  } catch {
    return value;
  }
}

/** In Thai, Lao, Chinese and others, no blank parts them. */
const severalWords = /\S\s+\S|[\p{Lo}\p{M}]{10,}/u;
/** Notes or an address, and neither a setting nor a date. */
const isProse = (value: unknown) =>
  typeof value === "string" && severalWords.test(value) && Number.isNaN(Date.parse(value));

type Leaf = string | number | boolean | null;

/** A place in a list, or the day or the id under which an entry is stored, and not a field that the code knows. */
const isOfEntry = (name: string) => /\d/.test(name);

/** What the user may have entered: all that stands in a list, and prose elsewhere. */
function entriesIn(stored: unknown, isInList = false): Leaf[] {
  const value = open(stored);
  if (!isRecord(value)) return isInList || isProse(value) ? [value as Leaf] : [];
  return Object.entries(value).flatMap(([name, part]) =>
    name === "id" ? [] : entriesIn(part, isInList || isOfEntry(name)),
  );
}

/** Where scripts have no capitals, a single letter may be one. */
const wordsOf = (entry: Leaf): string[] =>
  (typeof entry === "string" && entry.match(/\p{Lo}[\p{L}\p{M}]*|[\p{L}\p{M}]{2,}/gu)) || [];

const textsIn = (stored: unknown) => [
  ...new Set(entriesIn(stored).filter((entry) => wordsOf(entry).length > 0)),
];

function findLost(former: string, value: string): Leaf[] {
  const words = new Set(entriesIn(value, true).flatMap(wordsOf));
  return textsIn(former).filter((text) => !wordsOf(text).every((word) => words.has(word)));
}

export const hasEntries = (stored: string): boolean => entriesIn(stored).length > 0;

/** Whether the text of a page has one of the entries. */
export const isShownIn = (stored: string, text: string): boolean =>
  textsIn(stored).some((entry) => text.includes(String(entry)));

/** Whether others are stored now, such as examples, and not the same in another form. */
export function areOthers(former: string, value: string): boolean {
  const { length } = textsIn(former);
  if (length > 0) return findLost(former, value).length >= length / 2;
  const known = new Set(entriesIn(value, true));
  return hasEntries(former) && !entriesIn(former).some((entry) => known.has(entry));
}

const hasLessEntries = (former: string, value: string): boolean =>
  countEntries(value) < countEntries(former) &&
  findExtra(partsIn(former), partsIn(value)) !== undefined;

/** An order may only point to its customer now. Then all its amounts are still there, and no other names but ids. */
function addPointedTo(former: string, value: string, otherLists: string[]): string {
  const numbersIn = (stored: string) => partsIn(stored).filter((part) => /\d/.test(part));
  const mayPoint =
    findExtra(numbersIn(former), numbersIn(value)) === undefined &&
    findLost(value, former).every((text) => /\d/.test(String(text)));
  return mayPoint ? JSON.stringify([value, ...otherLists]) : value;
}

/** Whether there are fewer than before and some of what they hold is gone, or others. */
export const losesEntries = (former: string, value: string, otherLists: string[] = []): boolean =>
  hasLessEntries(former, value) || areOthers(former, addPointedTo(former, value, otherLists));

/** Whether the user has added an entry where a page shows none of several. */
export const beginsAnew = (former: string, value: string): boolean =>
  countEntries(value) < countEntries(former) &&
  areOthers(former, value) &&
  areOthers(value, former);

/** The entries of all lists, also of those within others, and prose elsewhere, as text without their ids. */
function rowsIn(stored: unknown, isInRow = false): string[] {
  const value = open(stored);
  if (!isRecord(value)) return isProse(value) && !isInRow ? [JSON.stringify(value)] : [];
  return Object.entries(value).flatMap(([name, part]) =>
    isOfEntry(name)
      ? [
          JSON.stringify(part, (field, one) => (field === "id" ? undefined : one)),
          ...rowsIn(part, true),
        ]
      : rowsIn(part, isInRow),
  );
}

/** Those that hold no others: a board needs no columns once each of its cards has a state. */
export const countEntries = (stored: string): number =>
  rowsIn(stored).filter((row) => rowsIn(row, true).length === 0).length;

/** The words and numbers of all entries, which stay the same when several fields or lists become one. */
const partsIn = (stored: string): string[] =>
  entriesIn(stored, true).flatMap((entry) =>
    entry && entry !== true ? [...wordsOf(entry), ...(String(entry).match(/\d+/g) ?? [])] : [],
  );

/** Tells what there is more often than before. */
function isExtraIn(former: string[]): (one: string) => boolean {
  const rest = Map.groupBy(former, (one) => one);
  return (one) => rest.get(one)?.pop() === undefined;
}

const findExtra = (all: string[], former: string[]) => all.find(isExtraIn(former));

/** Whether all that stood in it stands in these lists now, such as in an archive. */
export const standsIn = (former: string, lists: string[]): boolean =>
  findExtra(partsIn(former), partsIn(JSON.stringify(lists))) === undefined;

/** Whether one of its entries has gone from there into the other list. */
export function hasMovedTo(former: string, value: string, other: string): boolean {
  if (standsIn(former, [value])) return false;
  const rest = new Set(rowsIn(value));
  return rowsIn(former).some(
    (row) => !rest.has(row) && partsIn(row).length > 0 && standsIn(row, [other]),
  );
}

/** An entry that has come since, or another amount in one. The same customer may have ordered the same again. */
export const findAdded = (former: string | null, value: string | null): string | undefined =>
  findExtra(rowsIn(value), rowsIn(former));

/** Whether one entry is gone, with the lists that it holds. */
export function lacksOne(former: string, value: string): boolean {
  const [gone, ...parts] = rowsIn(former).filter(isExtraIn(rowsIn(value)));
  return gone !== undefined && parts.every((part) => gone.includes(part));
}

/** Without photos, of which nobody can read a word. What is gone comes first, then names, then amounts and codes. */
export function listTexts(stored: string, value: string): string {
  const all = [...findLost(stored, value), ...textsIn(stored), ...entriesIn(stored)];
  return [...new Set(all)]
    .filter((one) => /^(?!data:|true$|false$|null$)/.test(`${one}`))
    .join(", ");
}

const allRowsIn = (lists: string[]) => lists.flatMap((list) => rowsIn(list));

/** Whether each entry of a list stands in one of these, as it was. */
export const isIn = (former: string, lists: string[]): boolean =>
  findExtra(rowsIn(former), allRowsIn(lists)) === undefined;

/** By its id, the name of each entry to which others may point. Short ids are also amounts. */
function listNames(lists: string[]): Map<unknown, Leaf> {
  const names = new Map<unknown, Leaf>();
  const visit = (stored: unknown) => {
    const value = open(stored);
    if (!isRecord(value)) return;
    const { id } = value as { id?: string | number };
    const name = entriesIn(value, true).find((one) => wordsOf(one).length > 0);
    if (name !== undefined && String(id ?? "").length > 5) names.set(id, name);
    for (const part of Object.values(value)) visit(part);
  };
  for (const list of lists) visit(list);
  return names;
}

/**
 * One of the entries of a list that the user has made or changed since `before`, and that stand in none now. Where he has
 * not, one of which a name is gone: code may have given all of them another form.
 */
export function describeGone(
  list: string,
  { lists, now, before }: { lists: string[]; now: string[]; before?: string[] },
): string | undefined {
  const rows = rowsIn(list);
  const present = allRowsIn(now);
  const others = before && allRowsIn(before).filter(isExtraIn(present));
  const own = others ? rows.filter(isExtraIn([...present, ...others])) : rows;
  const known = new Set(now.flatMap(partsIn));
  const judge = (row: string) => {
    const names = entriesIn(JSON.parse(row), true).flatMap(wordsOf);
    const parts = names.length > 0 ? names : partsIn(row);
    const lost = parts.filter((part) => !known.has(part)).length;
    return { row, lost, share: lost / (parts.length || 1) };
  };
  // A whole one rather than a part of another.
  const [gone] = own
    .map(judge)
    .toSorted((one, other) => other.share - one.share || other.lost - one.lost);
  if (!gone || (gone.lost === 0 && !before)) return undefined;
  const names = listNames(lists);
  return describe(entriesIn(JSON.parse(gone.row), true).map((entry) => names.get(entry) ?? entry));
}

/** All that an entry has, without ids, photos and times in milliseconds. */
function describe(entry: Leaf[]): string {
  const isReadable = (one: Leaf) =>
    one &&
    one !== true &&
    !(typeof one === "number" && one > 1e11) &&
    !String(one).startsWith("data:");
  const text = entry.filter(isReadable).join(", ");
  return text.length > 50 ? `${text.slice(0, 50)}…` : text;
}

/** What is null may get a value, such as the day on which it is paid. */
const hasField = (entry: unknown, name: string, type: string) => {
  const field = Object(entry)[name] as unknown;
  return field === null || typeof field === type;
};

/** Of a list, or of entries under their ids. */
const toList = (value: object): unknown[] | null =>
  Object.keys(value).every(isOfEntry) ? Object.values(value) : null;

/** What the entries hold under the name, be it a list, as of the things that were ordered, or an address. */
const partsUnder = (name: string, entries: unknown[]): unknown[] =>
  entries.flatMap((entry) => {
    const part = Object(entry)[name] as unknown;
    return isRecord(part) ? (toList(part) ?? [part]) : [];
  });

/** Whether it is a list of several entries, whatever these hold. */
export const hasSeveral = (stored: string): boolean => {
  const value = open(stored);
  return isRecord(value) && (toList(value)?.length ?? 0) > 1;
};

/**
 * Whether an entry lacks what code finds in all of the former ones, such as a name. A tick may be missing. So may what
 * entries get only later, such as the day of a payment: it stands behind all that they begin with.
 */
export function hasOtherForm(former: unknown, value: unknown): boolean {
  const [old, now] = [open(former), open(value)];
  if (!isRecord(old)) return false;
  const entries = toList(old);
  if (!entries)
    return Object.entries(old).some(([name, part]) => hasOtherForm(part, Object(now)[name]));
  const present = isRecord(now) && toList(now);
  if (!present) return entries.length > 0;
  const known = (isRecord(entries[0]) ? Object.entries(entries[0]) : []).filter(([name, field]) =>
    entries.every((entry) => hasField(entry, name, typeof field)),
  );
  const names = known.map(([name]) => name);
  const isOfSome = (name: string) =>
    !names.includes(name) && entries.some((entry) => name in Object(entry));
  const getsLater = (entry: unknown, place: number) => {
    const last = Object.keys(Object(entry)).findLast((name) => !isOfSome(name)) ?? "";
    return names.includes(last) && names.indexOf(last) < place;
  };
  return known.some(
    ([name, field], place) =>
      field !== null &&
      typeof field !== "boolean" &&
      (hasOtherForm(partsUnder(name, entries), partsUnder(name, present)) ||
        present.some(
          (entry) =>
            !hasField(entry, name, typeof field) &&
            (name in Object(entry) || !getsLater(entry, place)),
        )),
  );
}
