const isRecord = (value: unknown): value is object => typeof value === "object" && value !== null;

/** Some libraries store JSON within JSON. */
function open(value: unknown): unknown {
  if (typeof value !== "string" || !/^[[{]/.test(value)) return value;
  try {
    return JSON.parse(value);
  } catch {
    return value;
  }
}

/** The longest list in a stored value has the user's entries. Others hold categories, filters and the like. */
function entriesIn(stored: unknown): unknown[] {
  const value = open(stored);
  if (Array.isArray(value)) return value;
  const lists = isRecord(value) ? Object.values(value).map(entriesIn) : [];
  const lengthOf = (list: unknown[]) => JSON.stringify(list).length;
  return lists.reduce((one, other) => (lengthOf(other) > lengthOf(one) ? other : one), []);
}

const leavesIn = (stored: unknown): unknown[] => {
  const value = open(stored);
  return isRecord(value) ? Object.values(value).flatMap(leavesIn) : [value];
};

const wordsOf = (text: unknown) => String(text).split(/[\s,]+/);

/** Whether most texts of the stored entries are gone, and not only brought into another form, or a few chosen to stay. */
export function losesEntries(former: string, value: string): boolean {
  const [entries, others] = [entriesIn(former), entriesIn(value)];
  const known = new Set(entries.map((entry) => JSON.stringify(entry)));
  if (others.length > 0 && others.every((entry) => known.has(JSON.stringify(entry)))) return false;
  const texts = new Set(leavesIn(entries).filter((leaf) => typeof leaf === "string" && leaf));
  if (texts.size === 0) return entries.length > 0 && others.length === 0;
  const words = new Set(leavesIn(value).flatMap(wordsOf));
  const isGone = (text: unknown) => !wordsOf(text).every((word) => words.has(word));
  return [...texts].filter(isGone).length > texts.size / 2;
}

/** Whether the user has added an entry where a page shows none of several. */
export const beginsAnew = (former: string, value: string): boolean =>
  entriesIn(value).length === 1 && entriesIn(former).length > 1;

/** A list of its own, or an object that has some: code that knows one can't read the other. */
export const haveOneForm = (one: string, other: string): boolean =>
  Array.isArray(open(one)) === Array.isArray(open(other));

/** The stored entries, with those that were added where they were missing, in the same form. */
export function joinEntries(former: string, value: string): string {
  const join = (old: unknown, added: unknown): unknown => {
    if (Array.isArray(old) && Array.isArray(added)) {
      const known = new Set(old.map((entry) => JSON.stringify(entry)));
      return [...old, ...added.filter((entry) => !known.has(JSON.stringify(entry)))];
    }
    if (!isRecord(old) || !isRecord(added) || Array.isArray(old) !== Array.isArray(added))
      return added;
    const parts = Object.entries(added).map(([name, part]) => [
      name,
      name in old ? join(old[name as keyof typeof old], part) : part,
    ]);
    return { ...old, ...Object.fromEntries(parts) };
  };
  return JSON.stringify(join(open(former), open(value)));
}
