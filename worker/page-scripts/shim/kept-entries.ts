/** What the user had entered in a list of the browser's storage, before the page replaced that by itself. */
export interface KeptEntries {
  value: string;
  /** What the page has put there: null if it has deleted the list, undefined if the user has gone on with it. */
  by?: string | null;
  /** The page may well mean it, so that only an undo brings them back. */
  isMeant?: boolean;
  at: number;
}

/** By the list's name. Outlasts the session: one ends with the window, and the next day's code may be new. */
const all = new Map<string, KeptEntries>();

const cacheName = "morvint-kept";
const addressOf = (key: string) => `/${encodeURIComponent(key)}`;

/** One change after another, or an older one could be written last. */
let saved = Promise.resolve().then(async () => {
  const cache = await caches.open(cacheName);
  for (const request of await cache.keys()) {
    const key = decodeURIComponent(new URL(request.url).pathname.slice(1));
    const entries = (await (await cache.match(request))?.json()) as KeptEntries | undefined;
    if (entries && !all.has(key)) all.set(key, entries);
  }
  return cache;
});

saved.catch(() => {});

export const whenSaved = (): Promise<unknown> => saved;

export const keptEntries = (): ReadonlyMap<string, KeptEntries> => all;

function save(key: string): void {
  saved = saved.then(async (cache) => {
    const entries = all.get(key);
    await (entries
      ? cache.put(addressOf(key), Response.json(entries))
      : cache.delete(addressOf(key)));
    return cache;
  });
  saved.catch(() => {});
}

/** The first ones stay: what the page replaces after that is its own. */
export function keepEntries(key: string, entries: Omit<KeptEntries, "at">): void {
  const { value, isMeant } = all.get(key) ?? entries;
  all.set(key, { ...entries, value, isMeant, at: Date.now() });
  save(key);
}

export function forgetEntries(key: string): void {
  if (all.delete(key)) save(key);
}
