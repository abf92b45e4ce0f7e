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

/** Notes or an address, and neither a setting nor a date. */
const isProse = (value: unknown) =>
  typeof value === "string" && /\S\s+\S/.test(value) && Number.isNaN(Date.parse(value));

type Leaf = string | number | boolean | null;

/** What the user may have entered: all that stands in a list, and prose elsewhere. */
function entriesIn(stored: unknown, isInList = false): Leaf[] {
  const value = open(stored);
  if (!isRecord(value)) return isInList || isProse(value) ? [value as Leaf] : [];
  return Object.entries(value).flatMap(([name, part]) =>
    name === "id" ? [] : entriesIn(part, isInList || Array.isArray(value)),
  );
}

const wordsOf = (entry: Leaf): string[] =>
  (typeof entry === "string" && entry.match(/\p{L}{2,}/gu)) || [];

const textsIn = (stored: unknown) => [
  ...new Set(entriesIn(stored).filter((entry) => wordsOf(entry).length > 0)),
];

function findLost(former: string, value: string): Leaf[] {
  const words = new Set(entriesIn(value, true).flatMap(wordsOf));
  return textsIn(former).filter((text) => !wordsOf(text).every((word) => words.has(word)));
}

export const hasEntries = (stored: string): boolean => entriesIn(stored).length > 0;

/** Whether half of the texts that are stored are gone, and not only brought into another form. */
export function losesEntries(former: string, value: string): boolean {
  const { length } = textsIn(former);
  if (length === 0) return hasEntries(former) && !hasEntries(value);
  return findLost(former, value).length >= length / 2;
}

/** Whether the user has added an entry where a page shows none of several. */
export const beginsAnew = (former: string, value: string): boolean =>
  losesEntries(former, value) &&
  losesEntries(value, former) &&
  textsIn(value).length < textsIn(former).length;

/** The entries of all lists, and prose elsewhere. */
function rowsIn(stored: unknown): unknown[] {
  const value = open(stored);
  if (Array.isArray(value)) return value;
  if (isRecord(value)) return Object.values(value).flatMap(rowsIn);
  return isProse(value) ? [value] : [];
}

/** Whether an entry has all that another one has, apart from its id. */
function holds(whole: unknown, part: unknown): boolean {
  const [all, some] = [open(whole), open(part)];
  if (!isRecord(some)) return all === some;
  return Object.entries(some).every(
    ([name, value]) => name === "id" || holds(Object(all)[name], value),
  );
}

/** The first entry that is missing. Each present one stands for one: a customer may have ordered the same again. */
function findOther(stored: string, present: string): unknown {
  const rest = rowsIn(present);
  return rowsIn(stored).find((row) => {
    const index = rest.findIndex((one) => holds(one, row));
    if (index >= 0) rest.splice(index, 1);
    return index < 0;
  });
}

/** Whether something is there that the present entries lack, such as another amount. */
export const hasOthers = (stored: string, present: string): boolean =>
  findOther(stored, present) !== undefined;

/** One of the entries that are gone, by its first words. */
export function describeLost(former: string, value: string): string {
  const lost = findLost(former, value);
  const all = entriesIn(former);
  // What several entries have is a state or a group.
  const own = lost.find((entry) => all.indexOf(entry) === all.lastIndexOf(entry));
  const known = new Set(entriesIn(value, true));
  const other = entriesIn(findOther(former, value) ?? [], true);
  const text = String(
    own ??
      lost[0] ??
      other.find((entry) => !known.has(entry)) ??
      textsIn([other])[0] ??
      textsIn(former)[0] ??
      former,
  );
  return text.length > 50 ? `${text.slice(0, 50)}…` : text;
}

/** What is null may get a value, such as the day on which it is paid. */
const hasField = (entry: unknown, name: string, type: string) => {
  const field = Object(entry)[name] as unknown;
  return field === null || typeof field === type;
};

/** Whether an entry lacks what code finds in all of the former ones, such as a name. A tick may be missing. */
export function hasOtherForm(former: unknown, value: unknown): boolean {
  const [old, now] = [open(former), open(value)];
  if (!isRecord(old)) return false;
  if (!Array.isArray(old))
    return Object.entries(old).some(([name, part]) => hasOtherForm(part, Object(now)[name]));
  if (!Array.isArray(now)) return old.length > 0;
  const known = isRecord(old[0]) ? Object.entries(old[0]) : [];
  return known.some(([name, field]) => {
    const isIn = (entry: unknown) => hasField(entry, name, typeof field);
    return field !== null && typeof field !== "boolean" && old.every(isIn) && !now.every(isIn);
  });
}
