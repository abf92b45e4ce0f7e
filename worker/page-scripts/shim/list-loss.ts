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
    return !entries.every((entry) => hasFieldsOf(others, entry));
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
  const known = new Set(entriesIn(value).map((entry) => JSON.stringify(entry)));
  const lost = entriesIn(former).find((entry) => !known.has(JSON.stringify(entry)));
  const fields = leavesIn(isRecord(lost) ? { ...lost, id: "" } : (lost ?? former));
  const hasWords = (field: unknown) => typeof field === "string" && /\p{L}{2}/u.test(field);
  const name: unknown = fields.find(hasWords) ?? fields.find(Boolean) ?? "";
  const text = String(name);
  return text.length > 50 ? `${text.slice(0, 50)}…` : text;
}

/** Whether the user has added an entry where a page shows none of several. */
export const beginsAnew = (former: string, value: string): boolean =>
  entriesIn(value).length === 1 && entriesIn(former).length > 1 && !hasEntriesOf(value, former);

const textOf = (value: unknown) => JSON.stringify(value);

const idOf = (entry: unknown) => textOf(isRecord(entry) && "id" in entry ? entry.id : entry);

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

/** Code that draws these entries can draw the other one. It takes a missing tick for one that is not set. */
const hasFieldsOf = (entries: unknown[], other: unknown) =>
  entries.every((entry) => typeof entry === typeof other) &&
  Object.entries(entries.find(isRecord) ?? {}).every(
    ([name, field]) =>
      typeof field === "boolean" ||
      !entries.every((entry) => name in (entry as object)) ||
      name in (other as object),
  );

/** Neither a time nor a picture. */
const isShownText = (field: unknown) =>
  typeof field === "string" && !/^(?:\d{4}-\d\d-\d\d|data:)/.test(field);

const emptyAs = (field: unknown): unknown => {
  if (Array.isArray(field)) return [];
  if (isRecord(field))
    return Object.fromEntries(Object.entries(field).map(([name, part]) => [name, emptyAs(part)]));
  const kinds: Record<string, unknown> = { string: "", number: 0, boolean: false };
  return kinds[typeof field] ?? null;
};

/**
 * Gives an entry what the code of these others may rely on. The texts of fields that none of them has, such as a first
 * and a last name, go where it lacks one. None where it is no such entry at all.
 */
function bringInto(entries: unknown[], entry: unknown): unknown[] {
  if (hasFieldsOf(entries, entry)) return [entry];
  if (!isRecord(entry) || !entries.every(isRecord)) return [];
  const missing = Object.entries(entries[0]!).filter(
    ([name]) => !(name in entry) && entries.every((one) => name in one),
  );
  const unknown = Object.entries(entry).filter(([name]) => !entries.some((one) => name in one));
  const texts = unknown.map(([, field]) => field).filter(isShownText);
  const brought = missing.map(([name, field]) => [
    name,
    isShownText(field) ? texts.splice(0).join(" ") : emptyAs(field),
  ]);
  return [{ ...entry, ...Object.fromEntries(brought) }];
}

type Form = "former" | "present";

/** Does to the former value what has been done to the other one since the page has put that in its place. */
function follow(former: unknown, by: unknown, current: unknown, form: Form): unknown {
  if (former === undefined || textOf(by) === textOf(current)) return former ?? current;
  if (Array.isArray(former) && Array.isArray(current)) {
    const before = new Map((Array.isArray(by) ? by : []).map((entry) => [idOf(entry), entry]));
    const now = new Map(current.map((entry) => [idOf(entry), entry]));
    const own = new Map(former.map((entry) => [idOf(entry), textOf(entry)]));
    const added = current
      .filter((entry) => !before.has(idOf(entry)) && own.get(idOf(entry)) !== textOf(entry))
      .flatMap((entry) => (form === "present" ? [entry] : bringInto(former, entry)));
    return [
      ...former
        .filter((entry) => now.has(idOf(entry)) || !before.has(idOf(entry)))
        .map((entry) =>
          before.has(idOf(entry))
            ? follow(entry, before.get(idOf(entry)), now.get(idOf(entry)), form)
            : entry,
        ),
      ...numberAnew(added, former),
    ];
  }
  if (!isRecord(former) || !isRecord(current) || Array.isArray(former) !== Array.isArray(current))
    return current;
  const [all, old, now] = [former, isRecord(by) ? by : {}, current] as Record<string, unknown>[];
  const isGone = (name: string) => name in old! && !(name in now!);
  const names = Object.keys({ ...all, ...now }).filter((name) => !isGone(name));
  const isOwn = (name: string) => !(name in all!) && textOf(old![name]) === textOf(now![name]);
  return Object.fromEntries(
    names
      .filter((name) => !isOwn(name))
      .map((name) => [
        name,
        name in now! ? follow(all![name], old![name], now![name], form) : all![name],
      ]),
  );
}

const listChanged = (entry: object, other: object) =>
  Object.entries(entry).filter(
    ([name, field]) => name in other && textOf(field) !== textOf(other[name as never]),
  );

/** What is null may get a value, such as the day on which all are paid. */
const hasKindsOf = (entry: object, other: Record<string, unknown>) =>
  Object.entries(entry).every(
    ([name, field]) =>
      typeof field === typeof other[name] || (name in other && [field, other[name]].includes(null)),
  );

/**
 * The former entries as code has brought them into its own form, where it saves them so only with the next thing that
 * the user does. Undefined if they have kept their form.
 */
export function findNewForm(former: string, value: string): string | undefined {
  const [old, now] = [findEntries(former), findEntries(value)];
  if (!old || !now) return undefined;
  const present = new Map(now.entries.map((entry) => [idOf(entry), entry]));
  const pairs = old.entries.flatMap((entry) => {
    const other = present.get(idOf(entry));
    return isRecord(entry) && isRecord(other) ? [{ entry, other }] : [];
  });
  const brought = new Map(
    pairs
      .filter(({ entry, other }) => !hasKindsOf(entry, { ...other }))
      .map(({ entry, other }) => [entry as unknown, { other, changed: listChanged(entry, other) }]),
  );
  // He may have emptied a field of one.
  if (brought.size < Math.min(2, pairs.length) || brought.size === 0) return undefined;
  // What is another text in one entry alone is his own change.
  const isOwn = [...brought.values()].filter(({ changed }) => changed.length > 0).length === 1;
  const entries = old.entries.map((entry) => {
    const { other, changed } = brought.get(entry) ?? { other: entry as object, changed: [] };
    return { ...other, ...(isOwn && Object.fromEntries(changed)) };
  });
  return textOf(withEntries(value, now.path, entries));
}

interface Replaced {
  value: string;
  by: string | null;
}

/**
 * Adds what the present code has brought into its form by itself, and what the former one could not know. Only an id
 * tells that an entry is none of the others.
 */
export function addBroughtAlong(value: string, current: string | null, all: Replaced[]): string {
  const found = findEntries(value);
  if (!found) return value;
  const idsOf = (stored: string | null) => new Set(entriesIn(stored).map(idOf));
  const known = idsOf(value);
  // Code has added these, and deletes them when it goes.
  for (const { value: former, by } of all) {
    const before = idsOf(former);
    for (const id of idsOf(by)) if (!before.has(id)) known.add(id);
  }
  const more = entriesIn(current).filter(
    (entry) =>
      isRecord(entry) &&
      "id" in entry &&
      !known.has(idOf(entry)) &&
      hasFieldsOf(found.entries, entry),
  );
  if (more.length === 0) return value;
  return textOf(withEntries(value, found.path, [...found.entries, ...more]));
}

function withEntries(stored: unknown, [name, ...path]: Path, entries: unknown): unknown {
  if (name === undefined) return entries;
  const value = open(stored) as Record<string, unknown>;
  const part = withEntries(value[name], path, entries);
  return { ...value, [name]: typeof value[name] === "string" ? textOf(part) : part };
}

/**
 * The stored entries that the page has replaced, with all that the user has done since. The result has their form, or
 * the present one, which differ where the list has moved into an object.
 */
export function followChanges(
  former: string,
  by: string | null,
  current: string,
  form: Form,
): string {
  const [old, now] = [findEntries(former), findEntries(current)];
  if (!old || !now || textOf(old.path) === textOf(now.path)) {
    const [notes, more] = [open(former), open(current)];
    const isBegunAnew = typeof notes === "string" && typeof more === "string" && !open(by);
    const result = isBegunAnew ? `${notes}\n${more}` : follow(notes, open(by), more, form);
    return typeof result === "string" && !former.startsWith('"') ? result : textOf(result);
  }
  const entries = follow(old.entries, entriesIn(by), now.entries, form);
  return textOf(
    form === "former"
      ? withEntries(former, old.path, entries)
      : withEntries(current, now.path, entries),
  );
}
