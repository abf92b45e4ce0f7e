import type { CodeReturn } from "#bridge/shared/preview-page/messages.ts";

/** All that the app has in the browser's storage, by its names there. */
export type Entries = Record<string, string>;

/** A browser keeps nothing for a page that another device gets without encryption, and may deny a frame its storage. */
export function canStore(): boolean {
  try {
    return window.isSecureContext && Boolean(localStorage);
  } catch {
    return false;
  }
}

export const readStorage = (storage = localStorage): Entries =>
  Object.fromEntries(Object.entries(storage));

/** A list, or another value, as it stands in a copy. */
export interface Former {
  copy: number;
  name: string;
  /** Whether it still stands there, though perhaps only another version of the app shows it. */
  isHidden?: true;
}

/** The name of a list, and marks of what code has found there, and made of it. */
export type Change = [name: string, found: number, made: number];

/** The time in which one version of the app's code has run. */
export interface Period {
  /** When the code was changed. */
  at: number;
  /** Copies of all entries: as this code has first found them, and as the last pages have begun with them. */
  copies: number[];
  /** The undo, redo or restore that has begun it. */
  codeReturn?: CodeReturn;
  /** What this code has changed by itself as it began. */
  made?: Change[];
  /** The names of lists with which this code can't go on as the other had left them: each has its own. */
  back?: string[];
  /** What the user was offered as the former code was left. */
  others?: Former[];
}

export interface Kept {
  periods: Period[];
  /** What changed code has begun with, until it is known what that has taken away. */
  unjudged?: number;
  /** Of code that is there again, until it is known whether it can go on with what stands there. */
  returned?: CodeReturn;
  /** What stood there until the user brought something back, as long as the code may not go on with that. */
  replaced?: Former;
  /** What the user may miss, until he says that he knows of it: what code has taken away by itself. */
  lost: Former[];
  /** What the code that has returned, and the one before it, had in another form. */
  others: Former[];
}

/** What the page has to tell. */
export interface Note {
  at: number;
  entries: Entries;
  /** The list that the code has just replaced, though the user may never have seen it. */
  lost?: string;
}

const maxPeriods = 100;
/** Besides the first one. */
const maxCopies = 9;
/** Of all copies together. Each of them may hold photos, and the disk is also the app's. */
export const maxLength = 100_000_000;

const name = "morvint-kept";
const address = "/periods";
const addressOf = (copy: number) => `/copies/${copy}`;
const anyLength = { ignoreSearch: true };

/** Apart from the app's own caches: those that work offline often delete all that they do not know. */
const { storageBuckets } = navigator as {
  storageBuckets?: { open(bucket: string): Promise<Pick<Window, "caches" | "indexedDB">> };
};
export const openBucket = async () => (await storageBuckets?.open(name)) ?? window;
const openCache = async () => (await openBucket()).caches.open(name);

/** In the storage of the session: the page may end before the browser has kept the copy. */
const waitingName = "morvint-replaced";
const waiting: Note[] = [];
if (canStore()) {
  waiting.push(...(JSON.parse(sessionStorage.getItem(waitingName) ?? "[]") as Note[]));
  sessionStorage.removeItem(waitingName);
  window.addEventListener("pagehide", leaveToNextPage);
}

function leaveToNextPage(): void {
  sessionStorage.removeItem(waitingName);
  // What nobody has changed is still there when the next page begins.
  if (!hasChanged) return;
  try {
    sessionStorage.setItem(waitingName, JSON.stringify(waiting));
  } catch {
    // There is no room for lists with photos.
  }
}

let hasChanged = false;
/** To be called before the page changes something there. */
export function noteChange(): void {
  if (!hasChanged && waiting.length > 0) queueLeave();
  hasChanged = true;
}

let isLeaveDue = false;

export function note(one: Note): void {
  waiting.push(one);
  void changeKept(() => {});
  if (hasChanged) queueLeave();
}

/**
 * A frame that is removed while its page is busy ends without a word, and many a page is busy with the error in which its
 * new code has ended. Each note may hold all entries, so those of one task are written together.
 */
function queueLeave(): void {
  if (!isLeaveDue)
    queueMicrotask(() => {
      isLeaveDue = false;
      leaveToNextPage();
    });
  isLeaveDue = true;
}

export class Copies {
  readonly #cache: Cache;
  constructor(cache: Cache) {
    this.#cache = cache;
  }

  async #text(copy: number): Promise<string | undefined> {
    return (await this.#cache.match(addressOf(copy), anyLength))?.text();
  }

  async read(copy: number | undefined): Promise<Entries | undefined> {
    const text = copy && (await this.#text(copy));
    return text ? (JSON.parse(text) as Entries) : undefined;
  }

  /** Returns the name of the copy. */
  async add(period: Period, entries = readStorage()): Promise<number> {
    const text = JSON.stringify(entries);
    const newest = (await this.#list())[0]?.copy ?? 0;
    const isSame = (await this.#text(newest)) === text;
    const copy = isSame ? newest : Math.max(Date.now(), newest + 1);
    if (!isSame) await this.#cache.put(`${addressOf(copy)}?${text.length}`, new Response(text));
    if (period.copies.at(-1) !== copy) period.copies.push(copy);
    return copy;
  }

  /** The newest first. */
  async #list(): Promise<{ copy: number; length: number }[]> {
    const addresses = (await this.#cache.keys()).map(({ url }) => new URL(url));
    return addresses
      .filter(({ pathname }) => pathname !== address)
      .map(({ pathname, search }) => ({
        copy: Number(pathname.split("/").at(-1)),
        length: Number(search.slice(1)),
      }))
      .toSorted((one, other) => other.copy - one.copy);
  }

  async dropOthers({ periods, unjudged, lost, others }: Kept): Promise<void> {
    const known = new Set([
      ...periods.flatMap(({ copies }) => copies),
      ...[...lost, ...others].map(({ copy }) => copy),
      unjudged,
    ]);
    let total = 0;
    for (const { copy, length } of await this.#list()) {
      if (known.has(copy)) total += length;
      if (!known.has(copy) || total > maxLength)
        await this.#cache.delete(addressOf(copy), anyLength);
    }
  }
}

/** A page that still runs former code, or can't tell, counts to the latest. */
export function periodOf({ periods }: Kept, at: number): Period {
  const last = periods.at(-1);
  if (last && at <= last.at) return last;
  const next = { at, copies: [] };
  periods.push(next);
  return next;
}

/** Each edit of an answer begins one, and in most of them nothing happens. */
const isEmpty = ({ codeReturn, copies, made = [] }: Period, next?: Period): boolean =>
  next !== undefined &&
  !codeReturn &&
  made.length === 0 &&
  copies.every((copy) => copy === next.copies[0]);

/** Several windows may show the app, and the next day's code may be new: so the browser has them, and no page. */
export async function changeKept(
  change: (kept: Kept, copies: Copies) => Promise<void> | void,
): Promise<void> {
  try {
    await navigator.locks.request(name, () => changeLocked(change));
  } catch (error) {
    if (!(error instanceof DOMException)) throw error;
    // The disk is full, or the user has just cleared the app's data. The app goes on without copies.
    waiting.length = 0;
    leaveToNextPage();
  }
}

async function changeLocked(change: Parameters<typeof changeKept>[0]): Promise<void> {
  const cache = await openCache();
  const copies = new Copies(cache);
  const former = (await (await cache.match(address))?.text()) ?? "{}";
  const kept: Kept = { periods: [], lost: [], others: [], ...JSON.parse(former) };
  const notes = [...waiting];
  for (const { at, entries, lost } of notes) {
    const isNew = at > (kept.periods.at(-1)?.at ?? 0);
    const copy = await copies.add(periodOf(kept, at), entries);
    if (isNew) kept.unjudged ??= copy;
    if (lost !== undefined) kept.lost.push({ copy, name: lost });
  }
  await change(kept, copies);
  kept.periods = kept.periods
    .filter((period, n) => !isEmpty(period, kept.periods[n + 1]))
    .slice(-maxPeriods);
  for (const period of kept.periods)
    period.copies = period.copies.filter((_, n, { length }) => n === 0 || n >= length - maxCopies);
  const next = JSON.stringify(kept);
  if (next !== former) {
    await cache.put(address, new Response(next));
    await copies.dropOthers(kept);
  }
  if (notes.length === 0) return;
  waiting.splice(0, notes.length);
  leaveToNextPage();
}
