import { fitStores } from "./databases.ts";
import { maxLength, openBucket } from "./kept-entries.ts";
import { describe as describeEntries } from "./stored-entries.ts";

const { open, deleteDatabase } = IDBFactory.prototype;
const { transaction, deleteObjectStore } = IDBDatabase.prototype;
const { clear, delete: deleteKeys, put } = IDBObjectStore.prototype;
const { delete: deleteAtCursor, update } = IDBCursor.prototype;

/** What a store of the app held. */
interface Content {
  keys: IDBValidKey[];
  values: unknown[];
}

/** All that a list of the copies needs is in their keys: the copies themselves may be full of photos. */
type CopyKey = [
  copy: number,
  database: string,
  store: string,
  length: number,
  digest: string,
  example: string,
];

/** Some apps save the time whenever they begin. */
const maxCopies = 100;

const nameOfCopies = "morvint-kept-stores";

const settled = <Result>(request: IDBRequest<Result>) =>
  new Promise<Result>((resolve, reject) => {
    request.addEventListener("success", () => resolve(request.result));
    request.addEventListener("error", () => reject(request.error!));
  });

async function readStore(database: IDBDatabase, name: string): Promise<Content> {
  const store = transaction.call(database, name).objectStore(name);
  const [keys, values] = await Promise.all([
    settled(store.getAllKeys()),
    settled<unknown[]>(store.getAll()),
  ]);
  return { keys, values };
}

async function withCopies<Result>(run: (copies: IDBObjectStore) => Promise<Result>) {
  const opening = open.call((await openBucket()).indexedDB, nameOfCopies);
  opening.addEventListener("upgradeneeded", () => opening.result.createObjectStore(nameOfCopies));
  const database = await settled(opening);
  try {
    return await run(
      transaction.call(database, nameOfCopies, "readwrite").objectStore(nameOfCopies),
    );
  } finally {
    database.close();
  }
}

/** The newest first. */
const listKeys = async (copies: IDBObjectStore) =>
  ((await settled(copies.getAllKeys())) as CopyKey[]).toReversed();

const isBinary = (value: unknown) =>
  value instanceof Blob || value instanceof ArrayBuffer || ArrayBuffer.isView(value);

export const hasFiles = (value: unknown): boolean =>
  isBinary(value) || (value instanceof Object && Object.values(value).some(hasFiles));

async function describe(store: string, { keys, values }: Content) {
  const files: BlobPart[] = [];
  const toText = (content: unknown) =>
    JSON.stringify(content, (_, value: unknown) => {
      if (value instanceof Map || value instanceof Set) return [...value];
      if (typeof value === "bigint") return `${value}`;
      const isFile = typeof value === "string" ? value.startsWith("data:") : isBinary(value);
      if (!isFile) return value;
      files.push(value as BlobPart);
      return null;
    });
  const text = toText(values);
  const all = new Blob([text, toText(keys), ...files]);
  // Nobody can read a photo.
  const example = describeEntries(store, text) || (files.length > 0 && store);
  if (!example) return undefined;
  if (all.size > maxLength)
    throw new RangeError(`The app has too much in "${store}" of IndexedDB to keep a copy of it.`);
  const digest = await crypto.subtle.digest("SHA-256", await all.arrayBuffer());
  return { length: all.size, digest: new Uint8Array(digest).join(), example };
}

async function saveCopy(copy: number, database: string, store: string, content: Content) {
  const description = await describe(store, content);
  if (!description) return;
  const { length, digest, example } = description;
  await withCopies(async (copies) => {
    const others = await listKeys(copies);
    const former = others.find((other) => other[1] === database && other[2] === store);
    // It is found by the time of the code that has last taken something from there.
    if (former?.[4] === digest) await settled(deleteKeys.call(copies, former));
    const key: CopyKey = [copy, database, store, length, digest, example];
    await settled(put.call(copies, content, key));
    let total = length;
    for (const [n, other] of others.entries())
      if ((total += other[3]) > maxLength || n >= maxCopies)
        await settled(deleteKeys.call(copies, other));
  });
}

/** The copies of the other entries have whole numbers. */
const nameCopy = () => Date.now() + 0.5;
export const isOfStores = (copy: number) => !Number.isInteger(copy);
const nameOf = ([, database, store]: CopyKey) => JSON.stringify([database, store]);

/** A page that reads much more than this at once may run out of memory. */
const maxUsage = 3 * maxLength;
let usage = 0;

/** In the storage of the session: what the page deletes, once that is copied. */
const deletingName = "morvint-deleting";
const deletions = new Map<string, () => void>();
function noteDeletions(): void {
  sessionStorage.removeItem(deletingName);
  if (deletions.size === 0) return;
  try {
    sessionStorage.setItem(deletingName, JSON.stringify([...deletions.keys()]));
  } catch {
    // The app has filled that storage. It is not to fail here.
  }
}

/** Settled once all copies are saved that a page has begun, or have failed. */
let saving: Promise<unknown> = Promise.resolve();

/**
 * Reads the store within the transaction that is about to change it: the browser answers in the order in which it was
 * asked, so nothing waits for us. The rest begins in an event, outside of the zones that libraries make of promises.
 */
function copyStore(copy: number, store: IDBObjectStore): void {
  if (usage > maxUsage) return;
  const { db } = store.transaction;
  const values = store.getAll();
  const keys = store.getAllKeys();
  for (const request of [values, keys])
    request.addEventListener("error", (event) => {
      // It must not end the app's transaction.
      event.preventDefault();
      event.stopPropagation();
    });
  keys.addEventListener("success", () => {
    if (values.error) return;
    const content = { keys: keys.result, values: values.result as unknown[] };
    // The disk may be full. The app goes on without a copy.
    saving = Promise.allSettled([saving, saveCopy(copy, db.name, store.name, content)]);
  });
}

/**
 * Changed code may clear a database as it begins, or make its stores anew. So each store is copied before a page first
 * takes something from it, and again once the page has other code.
 */
export function keepStores(
  changedAt: () => number,
  isBeginning: () => boolean,
  judgeSoon: () => void,
): void {
  let copy = 0;
  let copiedAt = -1;
  const copied = new Set<string>();
  const known = new WeakSet<IDBObjectStore>();
  const replaced = new WeakSet<IDBObjectStore>();
  const upgrades = new WeakMap<IDBDatabase, IDBTransaction>();
  void navigator.storage.estimate().then((estimate) => (usage = estimate.usage ?? 0));

  const keep = (store: IDBObjectStore | undefined) => {
    // Thousands of changes may follow in the same transaction.
    if (!store || known.has(store)) return;
    known.add(store);
    const at = changedAt();
    if (at !== copiedAt) {
      copied.clear();
      copiedAt = at;
      copy = nameCopy();
    }
    const id = JSON.stringify([store.transaction.db.name, store.name]);
    if (copied.has(id)) return;
    try {
      copyStore(copy, store);
      copied.add(id);
      judgeSoon();
    } catch {
      // The transaction has ended, which the app hears from its own request.
    }
  };

  /** As it begins, changed code may give all records another form. Later, the user adds one, and waits for it. */
  const keepAsPageBegins = (store: IDBObjectStore) => {
    if (replaced.has(store)) return;
    replaced.add(store);
    if (isBeginning()) keep(store);
  };
  const storeOf = ({ source }: IDBCursor) =>
    "objectStore" in source ? source.objectStore : source;

  const { transaction: beginForApp } = IDBDatabase.prototype;
  IDBDatabase.prototype.transaction = function (...options) {
    const begun = beginForApp.apply(this, options);
    const note = () => (changedDatabaseAt = performance.now());
    if (begun.mode === "readwrite") {
      note();
      begun.addEventListener("complete", note);
    }
    return begun;
  };
  IDBObjectStore.prototype.clear = function () {
    keep(this);
    return clear.call(this);
  };
  IDBObjectStore.prototype.delete = function (keys) {
    keep(this);
    return deleteKeys.call(this, keys);
  };
  IDBCursor.prototype.delete = function () {
    keep(storeOf(this));
    return deleteAtCursor.call(this);
  };
  IDBCursor.prototype.update = function (value) {
    keepAsPageBegins(storeOf(this));
    return update.call(this, value);
  };
  const { add: addForApp, put: putForApp } = IDBObjectStore.prototype;
  // It may move a list there once more.
  IDBObjectStore.prototype.add = function (...entry) {
    keepAsPageBegins(this);
    return addForApp.apply(this, entry);
  };
  // Who names the key may have a whole list there.
  IDBObjectStore.prototype.put = function (...entry) {
    if (entry[1] === undefined) keepAsPageBegins(this);
    else keep(this);
    return putForApp.apply(this, entry);
  };

  const { open: openForApp } = IDBFactory.prototype;
  IDBFactory.prototype.open = function (...database) {
    deletions.get(database[0])?.();
    const request = openForApp.apply(this, database);
    request.addEventListener("upgradeneeded", () =>
      upgrades.set(request.result, request.transaction!),
    );
    return request;
  };
  IDBDatabase.prototype.deleteObjectStore = function (store) {
    if (this.objectStoreNames.contains(store)) keep(upgrades.get(this)?.objectStore(store));
    deleteObjectStore.call(this, store);
  };
  // Much code loads the page anew right after it has deleted a database, and the copies would be lost. So the browser is
  // only asked to delete it once they are there, or by the next page.
  IDBFactory.prototype.deleteDatabase = function (database) {
    deletions.get(database)?.();
    const opening = open.call(this, database);
    const { promise: isKept, resolve: noteKept } = Promise.withResolvers<void>();
    // There is none.
    opening.addEventListener("upgradeneeded", () => opening.transaction!.abort());
    opening.addEventListener("error", () => noteKept());
    opening.addEventListener("success", () => {
      const { result } = opening;
      const stores = Array.from(result.objectStoreNames);
      const reading = stores.length > 0 ? transaction.call(result, stores) : undefined;
      for (const store of stores) keep(reading!.objectStore(store));
      const end = () =>
        void saving.then(() => {
          result.close();
          noteKept();
        });
      if (!reading) end();
      for (const type of ["complete", "abort"]) reading?.addEventListener(type, end);
    });
    // Of a database that no app has: it answers at once, and the app hears only of its own.
    const request = deleteDatabase.call(this, deletingName);
    const { promise: isAnswered, resolve: noteAnswer } = Promise.withResolvers<void>();
    const hideAnswer = (event: Event) => {
      event.stopImmediatePropagation();
      noteAnswer();
    };
    request.addEventListener("success", hideAnswer, { once: true });
    const begin = () => {
      deletions.delete(database);
      noteDeletions();
      const deletion = deleteDatabase.call(this, database);
      const tell = ({ type, oldVersion }: IDBVersionChangeEvent) =>
        void isAnswered.then(() =>
          request.dispatchEvent(new IDBVersionChangeEvent(type, { oldVersion })),
        );
      const tellBlocked = (event: IDBVersionChangeEvent) => {
        if (deletion.readyState === "pending") tell(event);
      };
      deletion.addEventListener("success", (event) => tell(event as IDBVersionChangeEvent));
      // Mostly only by this reading, which some libraries would take for a failure. Else a worker has it open.
      deletion.addEventListener(
        "blocked",
        (event) => void isKept.then(() => setTimeout(tellBlocked, 500, event)),
      );
    };
    deletions.set(database, begin);
    noteDeletions();
    void isKept.then(() => deletions.get(database) === begin && begin());
    return request;
  };
  const left = JSON.parse(sessionStorage.getItem(deletingName) ?? "[]") as string[];
  for (const database of left) indexedDB.deleteDatabase(database);
  // The app may have cleared that storage, too.
  window.addEventListener("pagehide", noteDeletions);
}

const idleMs = 300;
const patienceMs = 3_000;
/** When the app has last begun or ended to change a database. */
let changedDatabaseAt = 0;

/**
 * To be awaited before the page is loaded anew for new code. That may move a list into a database, one entry after the
 * other, and the next page would begin with the first one again. It would also take the copies with it that are not saved.
 */
export async function whenStored(): Promise<void> {
  const since = (changedDatabaseAt = performance.now());
  const isMoving = () =>
    performance.now() - changedDatabaseAt < idleMs && changedDatabaseAt - since < patienceMs;
  const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
  while (isMoving()) await wait(10);
  await Promise.race([saving, wait(patienceMs)]);
}

/** Opens a database of the app, unless it is gone. */
async function withDatabase<Result>(
  database: string,
  run: (found: IDBDatabase) => Promise<Result>,
): Promise<Result | undefined> {
  const opening = indexedDB.open(database);
  opening.addEventListener("upgradeneeded", () => opening.transaction!.abort());
  const found = await settled(opening).catch(() => undefined);
  try {
    return found && (await run(found));
  } finally {
    found?.close();
  }
}

export async function copyAllStores(): Promise<void> {
  const copy = nameCopy();
  for (const { name: database } of await indexedDB.databases())
    await withDatabase(database!, async (found) => {
      const stores = Array.from(found.objectStoreNames);
      const reading = stores.length > 0 && transaction.call(found, stores);
      for (const store of stores) copyStore(copy, (reading as IDBTransaction).objectStore(store));
    });
}

/** All lists in the browser's databases: some apps have a record for each entry, and some one for the whole list. */
export async function readStoredLists(): Promise<string[]> {
  if (usage > maxUsage) return [];
  const lists: string[] = [];
  // As text, each byte of a photo would be an entry.
  const toText = (list: unknown) =>
    JSON.stringify(list, (_, value: unknown) => (isBinary(value) ? null : value));
  for (const { name } of await indexedDB.databases())
    await withDatabase(name!, async (found) => {
      for (const store of found.objectStoreNames) {
        const { values } = await readStore(found, store);
        const { whole = [], entries = [] } = Object.groupBy(values, (one) =>
          Array.isArray(one) ? "whole" : "entries",
        );
        lists.push(...[entries, ...whole].map(toText));
      }
    });
  // What the browser's other storage takes.
  return lists.filter(({ length }) => length < 5_000_000);
}

/** Those that the present code can get back, and that differ from what it has. */
export async function listKeptStores() {
  const lists: { copy: number; name: string; example: string }[] = [];
  const kept = Map.groupBy(await withCopies(listKeys), nameOf);
  for (const [name, copies] of kept) {
    const [, database, store] = copies[0]!;
    await withDatabase(database, async (found) => {
      if (!found.objectStoreNames.contains(store)) return;
      const reading = readStore(found, store).then((content) => describe(store, content));
      const present = await reading.catch(() => undefined);
      for (const [copy, , , , digest, example] of copies)
        if (digest !== present?.digest) lists.push({ copy, name, example });
    });
  }
  return lists;
}

/** Returns whether the store has taken all. */
function putContent(found: IDBDatabase, store: string, { keys, values }: Content) {
  const changing = transaction.call(found, store, "readwrite");
  const { promise: isPut, resolve } = Promise.withResolvers<boolean>();
  changing.addEventListener("complete", () => resolve(true));
  changing.addEventListener("abort", () => resolve(false));
  const present = changing.objectStore(store);
  clear.call(present);
  try {
    for (const [n, value] of values.entries()) {
      // The browser would number files anew, and nothing tells any more to which entry each of them belongs.
      if (present.keyPath !== null && value instanceof Blob)
        throw new DOMException("It has no key.");
      put.call(present, value, present.keyPath === null ? keys[n] : undefined);
    }
  } catch {
    changing.abort();
  }
  return isPut;
}

/** The stores from which code has taken something since then, with what they held before, and hold now. */
export async function readReplacedStores(since: number) {
  await saving;
  const keys = (await withCopies(listKeys)).filter(([copy]) => copy >= since);
  // The oldest ones come last.
  const first = new Map(keys.map((key) => [nameOf(key), key]));
  return Promise.all(
    Array.from(first, async ([name, key]) => {
      const [copy, database, store] = key;
      const content = await withCopies((copies) => settled<Content>(copies.get(key)));
      const states = await withDatabase(database, async (found) => {
        if (!found.objectStoreNames.contains(store)) return undefined;
        const { keyPath, autoIncrement } = transaction.call(found, store).objectStore(store);
        // Where the code names each value itself, one may be a whole list, as in the browser's other storage.
        const valuesOf = ({ keys: names, values }: Content) =>
          keyPath === null && !autoIncrement
            ? Object.fromEntries(names.map((one, n) => [one, values[n]]))
            : values;
        return { former: valuesOf(content), present: valuesOf(await readStore(found, store)) };
      });
      return { key, copy, name, ...(states ?? { former: content.values, present: [] }) };
    }),
  );
}

export const bringCopyOfStoreBack = async (copy: number, name: string) =>
  bringStoresBack(
    (await withCopies(listKeys)).filter((key) => key[0] === copy && nameOf(key) === name),
  );

/** Returns the copy of what stood there until now, unless none came back. */
export async function bringStoresBack(keys: CopyKey[]): Promise<number | undefined> {
  const kept = await withCopies((copies) =>
    Promise.all(keys.map((key) => settled<Content>(copies.get(key)))),
  );
  const left = nameCopy();
  let isBack = false;
  for (const [n, [, database, store]] of keys.entries()) {
    const isThere = await withDatabase(database, async (found) => {
      if (!found.objectStoreNames.contains(store)) return false;
      await saveCopy(left, database, store, await readStore(found, store));
      return true;
    });
    if (!isThere) continue;
    // Code that an undo has brought back may still have the store of the undone one.
    const isTaken = (draft: IDBDatabase) => putContent(draft, store, kept[n]!);
    await fitStores(database, { store, isTaken }).catch(() => {});
    if (await withDatabase(database, (found) => putContent(found, store, kept[n]!))) isBack = true;
    else reportError(describeFailure(store));
  }
  return isBack ? left : undefined;
}

/** Begins with what the user understands, and goes on for the model. */
const describeFailure = (store: string) =>
  new Error(
    `Your entries can't come back yet: the app stores them in another form by now. The object store "${store}" of IndexedDB does not take the records that it had before the code was changed. Give it its former key path and indexes.`,
  );
