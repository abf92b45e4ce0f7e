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

export const readStorage = (): Entries => Object.fromEntries(Object.entries(localStorage));

/** The time in which one version of the app's code has run. */
export interface Period {
  /** When the code was changed. */
  at: number;
  /** Copies of all entries: as this code has first found them, and as the last pages have begun with them. */
  copies: number[];
  /** What stood there before the user first entered something. */
  made?: number;
  /** The names under which the code has changed something by itself. */
  byCode: string[];
  /** Those under which the user has. */
  byUser: string[];
  /** Those of whose loss he knows. */
  notMissed: string[];
  /** Those whose former entries he has told to bring back. */
  wanted: string[];
  /** The undo or redo that has begun it. */
  codeReturn?: {
    at: number;
    isRedo: boolean;
    since: number;
    leaves?: string | undefined;
    brings?: string | undefined;
    /** What has come since then is taken back, */
    from?: number;
    /** and with it what stood under these names. */
    returned?: string[];
  };
}

/** What the user had under a name, and has no more without his doing. */
export interface Loss {
  copy: number;
  key: string;
  /** The name under which it still stands, and this code does not look there. */
  from?: string;
  example: string;
  /** New code has lost it as it began, so an undo brings it back. */
  isOfCode?: boolean;
  /** He has had another copy instead. */
  isByChoice?: boolean;
  /** Code that an undo took away has it in a database. After a redo, that may move the former list there once more. */
  isInDatabase?: boolean;
}

export interface Kept {
  periods: Period[];
  /** Of which he does not know yet. */
  losses: Loss[];
  /** The names under which the app goes on saving by itself, whatever its code, as a running clock does. */
  ongoing?: string[];
  /** The copy of what a page has found whose code may still lose some of it. */
  unjudged?: number;
  /** What the latest pages have read as they began, by the period of their code. */
  pages?: { path: string; at: number; names: string[] }[];
  /** The former names of lists that have moved to new ones. */
  moved?: Record<string, string>;
}

/** What the page has to tell: what stands there, or who has changed something under a name. */
export interface Note {
  at: number;
  entries?: Entries;
  isMade?: boolean;
  key?: string;
  isOfCode?: boolean;
  isDeleted?: boolean;
  isOngoing?: boolean;
  /** The name of the list that has moved there. */
  moved?: string | undefined;
  /** Whether what stood there is there again: code often saves an empty list just before the one that it has loaded. */
  isBack?: () => boolean;
  /** The name of the copy, once it is kept. */
  copy?: number;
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
  const notes = waiting.filter(({ isBack }) => !isBack?.());
  // What nobody has changed is still there when the next page begins.
  if (notes.every(({ key }) => key === undefined)) return;
  try {
    sessionStorage.setItem(waitingName, JSON.stringify(notes));
  } catch {
    // There is no room for lists with photos.
  }
}

let isLeaveDue = false;

export function note(one: Note): Note {
  waiting.push(one);
  void changeKept(() => {});
  // A frame that is removed while its page is busy ends without a word, and many a page is busy with the error in which
  // its new code has ended. Each note may hold all entries, so those of one task are written together.
  if (!isLeaveDue)
    queueMicrotask(() => {
      isLeaveDue = false;
      leaveToNextPage();
    });
  isLeaveDue = true;
  return one;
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

  async dropOthers({ periods, losses }: Kept): Promise<void> {
    const known = new Set([
      ...periods.flatMap(({ copies, made }) => [...copies, made]),
      ...losses.map(({ copy }) => copy),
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
  const next = { at, copies: [], byCode: [], byUser: [], notMissed: [], wanted: [] };
  periods.push(next);
  return next;
}

const isEmpty = ({ byCode, byUser, codeReturn, copies }: Period, next?: Period): boolean =>
  next !== undefined &&
  byCode.length + byUser.length === 0 &&
  !codeReturn &&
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
  const kept: Kept = { periods: [], losses: [], ...(JSON.parse(former) as Partial<Kept>) };
  const notes = [...waiting];
  for (const one of notes) {
    const { at, key, entries } = one;
    const period = periodOf(kept, at);
    if (entries) one.copy = await copies.add(period, entries);
    if (one.isMade) period.made ??= one.copy;
    else kept.unjudged ??= one.copy;
    if (key === undefined || one.isBack?.()) continue;
    if (one.moved) kept.moved = { ...kept.moved, [key]: one.moved };
    const names = [one.isOfCode ? period.byCode : period.byUser];
    if (one.isOngoing) names.push((kept.ongoing ??= []));
    // What code deletes is deleted, until an undo.
    if (one.isDeleted) names.push(period.notMissed);
    for (const list of names) if (!list.includes(key)) list.push(key);
  }
  await change(kept, copies);
  // Each edit of an answer begins one, and in most of them nothing happens.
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
