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

type Path = readonly string[];

/** Where the user's entries are: in the longest list. Others hold categories, filters and the like. */
function findEntries(stored: unknown): { entries: unknown[]; path: Path } | null {
  const value = open(stored);
  if (Array.isArray(value)) return { entries: value, path: [] };
  const lists = Object.entries(isRecord(value) ? value : {}).flatMap(([name, part]) => {
    const found = findEntries(part);
    return found ? { ...found, path: [name, ...found.path] } : [];
  });
  const lengthOf = ({ entries }: { entries: unknown[] }) => JSON.stringify(entries).length;
  return lists.toSorted((one, other) => lengthOf(other) - lengthOf(one))[0] ?? null;
}

const entriesIn = (stored: unknown) => findEntries(stored)?.entries ?? [];

const leavesIn = (stored: unknown): unknown[] => {
  const value = open(stored);
  return isRecord(value) ? Object.values(value).flatMap(leavesIn) : [value];
};

const wordsOf = (text: unknown) => String(text).split(/[\s,]+/);

/** Notes or an address, and neither a setting nor a date. */
const isProse = (leaf: unknown) =>
  typeof leaf === "string" && /\S\s+\S/.test(leaf) && Number.isNaN(Date.parse(leaf));

function hasEntriesOf(former: string, value: string): boolean {
  const known = new Set(entriesIn(value).map((entry) => JSON.stringify(entry)));
  return entriesIn(former).every((entry) => known.has(JSON.stringify(entry)));
}

/**
 * Whether most texts of the stored entries are gone, and not only brought into another form, or a few chosen to stay.
 * Code that wants a field which only the newer entries have takes the others for broken ones.
 */
export function losesEntries(former: string, value: string): boolean {
  const [entries, others] = [entriesIn(former), entriesIn(value)];
  const known = new Set(entries.map((entry) => JSON.stringify(entry)));
  if (others.length > 0 && others.every((entry) => known.has(JSON.stringify(entry))))
    return !entries.every(readerOf(others));
  const isText = findEntries(former)
    ? (leaf: unknown) => typeof leaf === "string" && leaf
    : isProse;
  const texts = new Set(leavesIn(findEntries(former) ? entries : former).filter(isText));
  if (texts.size === 0) return entries.length > 0 && others.length === 0;
  const words = new Set(leavesIn(value).flatMap(wordsOf));
  const isGone = (text: unknown) => !wordsOf(text).every((word) => words.has(word));
  return [...texts].filter(isGone).length > texts.size / 2;
}

/** One of the entries that are gone, by its first words. */
export function describeLost(former: string, value: string): string {
  const known = new Set(entriesIn(value).flatMap((entry) => [nameOf(entry), textOf(entry)]));
  const lost = entriesIn(former).filter((entry) => !known.has(textOf(entry)));
  // The others may be there in another form.
  const unknown = lost.find((entry) => !known.has(nameOf(entry)));
  if (unknown !== undefined) return nameOf(unknown);
  // Those of a day may begin with the same date as others.
  const fields = new Set(leavesIn(value));
  return nameOf(lost.flatMap(fieldsOf).find((field) => !fields.has(field)) ?? lost[0] ?? former);
}

const fieldsOf = (entry: unknown) =>
  leavesIn(isRecord(entry) ? { ...entry, id: "" } : entry).filter(Boolean);

function nameOf(entry: unknown): string {
  const fields = fieldsOf(entry);
  const hasWords = (field: unknown) => typeof field === "string" && /\p{L}{2}/u.test(field);
  const name: unknown = fields.find(hasWords) ?? fields[0] ?? "";
  const text = String(name);
  return text.length > 50 ? `${text.slice(0, 50)}…` : text;
}

/** Whether the user has added an entry where a page shows none of several. */
export const beginsAnew = (former: string, value: string): boolean =>
  entriesIn(value).length === 1 && entriesIn(former).length > 1 && !hasEntriesOf(value, former);

const textOf = (value: unknown) => JSON.stringify(value);

const idOf = (entry: unknown) => textOf(isRecord(entry) && "id" in entry ? entry.id : entry);

/** Of others, such as the rows of a game's board, only the place tells what they are. */
const isNamed = (entry: unknown) =>
  typeof entry === "string" || (isRecord(entry) && !Array.isArray(entry));

const areNameless = (...entries: unknown[]) =>
  !entries.some((entry) => isRecord(entry) && "id" in entry);

/** Whether code may have made the other entry of the first. */
const isSameThing = (entry: unknown, other: unknown) =>
  isRecord(entry) &&
  isRecord(other) &&
  !("id" in entry && "id" in other) &&
  nameOf(entry) === nameOf(other);

/**
 * Where the entries are in another list, by their ids or else their texts; -1 for none. Small models write lists without
 * ids: there an entry that has changed is at the same place.
 */
function findPlaces(
  entries: unknown[],
  list: unknown[],
  isChanged: (entry: unknown, other: unknown) => boolean,
): number[] {
  const ids = list.map(idOf);
  const free = new Set(ids.keys());
  const take = (place = -1) => (free.delete(place) ? place : -1);
  const places = entries.map((entry, at) => (ids[at] === idOf(entry) ? take(at) : -1));
  const others = Map.groupBy(free, (place) => ids[place]);
  const find = (entry: unknown) => take(others.get(idOf(entry))?.shift());
  const moved = entries.map((entry, at) => (places[at]! < 0 ? find(entry) : places[at]!));
  return moved.map((place, at) =>
    place < 0 && free.has(at) && isChanged(entries[at], list[at]) ? take(at) : place,
  );
}

const numberOf = (entry: unknown) =>
  isRecord(entry) && "id" in entry && typeof entry.id === "number" ? entry.id : 0;

/** Code that numbers the entries begins at 1 again in a list that it has emptied. */
function numberAnew(added: unknown[], others: unknown[]): unknown[] {
  const taken = new Set(others.map(numberOf));
  let last = Math.max(...[...others, ...added].map(numberOf));
  return added.map((entry) =>
    numberOf(entry) && taken.has(numberOf(entry)) ? { ...(entry as object), id: ++last } : entry,
  );
}

/**
 * Tells whether code that knows these entries finds all in another one that each of them has. It may take a missing
 * tick for one that is not set.
 */
function readerOf(entries: unknown[], needsTicks = false) {
  const kinds = new Set(entries.map((entry) => typeof entry));
  const fields = Object.entries(entries.find(isRecord) ?? {}).filter(([name]) =>
    entries.every((entry) => name in Object(entry)),
  );
  return (other: unknown) =>
    [...kinds].every((kind) => kind === typeof other) &&
    fields.every(([name, field]) => {
      if (!(name in Object(other))) return typeof field === "boolean" && !needsTicks;
      const found = Object(other)[name] as unknown;
      // What is null may get a value, such as the day on which it is paid.
      return [field, found].includes(null) || typeof field === typeof found;
    });
}

/** Whether the entry still has all that the former one had. */
const keepsFields = (former: unknown, entry: unknown) =>
  !isRecord(former) ||
  Object.entries(former).every(([name, field]) => textOf(field) === textOf(Object(entry)[name]));

const listAt = (stored: unknown, path: Path): unknown[] | undefined => {
  const part = path.reduce((value, name) => Object(open(value))[name] as unknown, stored);
  const list = open(part);
  return Array.isArray(list) ? list : undefined;
};

/** Whether code that knows the former list can read the other one, too. */
export function hasFormOf(former: string, value: string): boolean {
  const old = findEntries(former);
  if (!old || old.entries.length === 0 || entriesIn(value).length === 0) return true;
  return !!listAt(value, old.path)?.some(readerOf(old.entries, true));
}

interface Merged {
  value: string;
  /** The code has given the entries another form or other values, so what was entered since may not fit the former. */
  isUnclear: boolean;
}

/** Does to the former value what the user has done to the other one since the page has put that in its place. */
export function followChanges(former: string, by: string | null, current: string): Merged {
  let isUnclear = false;

  function follow(old: unknown, made: unknown, now: unknown): unknown {
    if (textOf(made) === textOf(now)) return old;
    if (typeof old === "string" && isRecord(open(old)) && isRecord(open(now)))
      return textOf(follow(open(old), open(made), open(now)));
    if (Array.isArray(old) && Array.isArray(now)) {
      const before: unknown[] = Array.isArray(made) ? made : [];
      const isBoard = [old, before, now].every(
        (list) => list.length === old.length && !list.some(isNamed),
      );
      if (isBoard) return old.map((entry, at) => follow(entry, before[at], now[at]));
      return followList(old, before, now);
    }
    if (!isRecord(old) || !isRecord(now) || Array.isArray(old) !== Array.isArray(now)) return now;
    const partOf = (value: unknown, name: string) => Object(value)[name] as unknown;
    return Object.fromEntries(
      Object.keys({ ...old, ...now })
        .map((name) => [name, follow(partOf(old, name), partOf(made, name), partOf(now, name))])
        .filter(([, part]) => part !== undefined),
    );
  }

  function followList(old: unknown[], made: unknown[], now: unknown[]): unknown[] {
    const [before, after] = [
      findPlaces(old, made, isSameThing),
      findPlaces(now, made, areNameless),
    ];
    const present = new Map(after.map((place, at) => [place, now[at]]));
    const own = new Set(old.filter((_, at) => before[at]! < 0).map(textOf));
    const added = now.filter((entry, at) => {
      const place = after[at]!;
      const isOfCode = idOf(entry) === idOf(made[place]) || before.includes(place);
      return !(place >= 0 && isOfCode) && !own.has(textOf(entry));
    });
    // Code also corrects single entries, such as those of yesterday. A new form is one of all.
    const known = before.flatMap((place, at) =>
      place < 0 ? [] : keepsFields(old[at], made[place]),
    );
    const isNewForm = known.length > 0 && !known.includes(true);
    if (isNewForm || !added.every(readerOf(old))) isUnclear = true;
    const kept = old.map((entry, at) =>
      before[at]! < 0 ? entry : follow(entry, made[before[at]!], present.get(before[at]!)),
    );
    return [...kept.filter((entry) => entry !== undefined), ...numberAnew(added, old)];
  }

  const [old, now] = [findEntries(former), findEntries(current)];
  if (old && now && !listAt(current, old.path)) {
    const entries = followList(old.entries, listAt(by, now.path) ?? [], now.entries);
    return { value: textOf(withEntries(current, now.path, entries)), isUnclear: true };
  }
  const [notes, made, more] = [former, by, current].map(open);
  // What the user has begun anew stands below the former text, also while he goes on with it.
  const begun = made ? `\n${made as string}` : "";
  if (isProse(notes) && typeof more === "string" && String(notes).endsWith(begun)) {
    const text = `${String(notes).slice(0, String(notes).length - begun.length)}\n${more}`;
    return { value: former.startsWith('"') ? textOf(text) : text, isUnclear };
  }
  return { value: follow(former, by, current) as string, isUnclear };
}

function withEntries(stored: unknown, [name, ...path]: Path, entries: unknown): unknown {
  if (name === undefined) return entries;
  const value = open(stored) as Record<string, unknown>;
  const part = withEntries(value[name], path, entries);
  return { ...value, [name]: typeof value[name] === "string" ? textOf(part) : part };
}
