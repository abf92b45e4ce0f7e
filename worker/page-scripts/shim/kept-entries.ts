import { haveOneForm, joinEntries } from "./list-loss.ts";

/** What the user had entered in a list of the browser's storage, before the page replaced that by itself. */
export interface KeptEntries {
  /** The list's name. */
  key: string;
  value: string;
  /** What the page has put there: null if it has deleted the list, undefined if the user has gone on with it. */
  by?: string | null;
  /** The page may well mean it, so that only an undo brings them back. */
  isMeant?: boolean;
  at: number;
}

/**
 * For each list one of each form: code that expects the other one shows none, and the user may go on in that. Outlasts
 * the session: one ends with the window, and the next day's code may be new.
 */
let all: KeptEntries[] = [];

const cacheName = "morvint-kept";
const address = "/entries";

/** One change after another, or an older one could be written last. */
let saved = Promise.resolve().then(async () => {
  const cache = await caches.open(cacheName);
  const former = (await (await cache.match(address))?.json()) as KeptEntries[] | undefined;
  for (const entries of former ?? []) if (!findAlike(entries)) all.push(entries);
  return cache;
});

saved.catch(() => {});

export const whenSaved = (): Promise<unknown> => saved;

export const keptEntries = (key?: string): KeptEntries[] =>
  all.filter((entries) => key === undefined || entries.key === key);

const findAlike = ({ key, value }: Pick<KeptEntries, "key" | "value">) =>
  keptEntries(key).find((entries) => haveOneForm(entries.value, value));

function change(removed: KeptEntries[], ...added: KeptEntries[]): void {
  all = [...all.filter((entries) => !removed.includes(entries)), ...added];
  saved = saved.then(async (cache) => {
    await cache.put(address, Response.json(all));
    return cache;
  });
  saved.catch(() => {});
}

/** Whether the user has changed the list since its entries were kept. */
export const hasGoneOn = ({ by, at }: KeptEntries, enteredAt: number): boolean =>
  by === undefined || enteredAt > at;

/** The first ones stay. What the page replaces after that is its own, or what the user has entered since. */
export function keepEntries(entries: Omit<KeptEntries, "at">, enteredAt: number): void {
  const { key, value, by } = entries;
  const replaced = keptEntries(key).findLast((kept) => kept.by === value || value === "");
  const first = findAlike(entries);
  if (replaced) change([replaced], { ...replaced, by });
  else if (!first) change([], { ...entries, at: Date.now() });
  else {
    const isMore = hasGoneOn(first, enteredAt);
    change([first], {
      ...first,
      by,
      value: isMore ? joinEntries(first.value, value) : first.value,
    });
  }
}

export function forgetEntries(...entries: KeptEntries[]): void {
  if (entries.length > 0) change(entries);
}
