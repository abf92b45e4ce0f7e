import { noteSaving } from "./typed-fields.ts";

const { open, deleteDatabase } = IDBFactory.prototype;
const { transaction } = IDBDatabase.prototype;

/** What the page's code has last asked for, by the name of the database. */
const asked = new Map<string, { request: IDBOpenDBRequest; version: number }>();

/** Much code already takes its database as it makes the stores, also when it has made them in a draft. */
const standsFor = new WeakMap<IDBDatabase, IDBDatabase>();

/** Lets a request that the page holds speak of another one. */
const answerWith = (
  request: IDBOpenDBRequest,
  other: Pick<IDBOpenDBRequest, "result" | "error" | "transaction">,
) =>
  Object.defineProperties(request, {
    result: { get: () => other.result, configurable: true },
    error: { get: () => other.error, configurable: true },
    transaction: { get: () => other.transaction, configurable: true },
  });

/**
 * An undo brings back code that asks for an older version of a database than the browser has by now, and would
 * get none: what the user has entered would seem lost. It gets the present one, which has all that it knows.
 */
export function openNewerDatabases(): void {
  IDBFactory.prototype.open = function (name, version) {
    const request = open.call(this, name, version);
    request.addEventListener("error", (event) => {
      if (request.error?.name !== "VersionError") return;
      event.stopImmediatePropagation();
      event.preventDefault();
      const newer = open.call(this, name);
      answerWith(request, newer);
      for (const type of ["success", "error"])
        newer.addEventListener(type, () => request.dispatchEvent(new Event(type)));
    });
    request.addEventListener("success", () => {
      const database = request.result;
      // Our own reading names no version.
      if (version !== undefined || !asked.has(name))
        asked.set(name, { request, version: version ?? database.version });
      // What code has opened before an update replaced it would keep the new code waiting.
      database.addEventListener("versionchange", () => database.close());
    });
    return request;
  };
  IDBDatabase.prototype.transaction = function (stores, ...options) {
    if (options[0] === "readwrite") noteSaving();
    try {
      return transaction.call(standsFor.get(this) ?? this, stores, ...options);
    } catch (error) {
      if ((error as Error).name === "NotFoundError")
        fitAndLoadAnew((standsFor.get(this) ?? this).name);
      throw error;
    }
  };
  for (const method of ["add", "put"] as const) {
    const save = IDBObjectStore.prototype[method];
    IDBObjectStore.prototype[method] = function (...entry) {
      try {
        return save.apply(this, entry);
      } catch (error) {
        if ((error as Error).name === "DataError") fitAndLoadAnew(this.transaction.db.name);
        throw error;
      }
    };
  }
}

let isFitting = false;

function fitAndLoadAnew(name: string): void {
  if (isFitting) return;
  isFitting = true;
  void fitStores(name)
    .then((isChanged) => isChanged && location.reload())
    // The page reports its own failure.
    .catch(() => {})
    .finally(() => (isFitting = false));
}

const hasFormOf = (store: IDBObjectStore, other: IDBObjectStore) =>
  store.autoIncrement === other.autoIncrement &&
  JSON.stringify(store.keyPath) === JSON.stringify(other.keyPath);

const settled = <Result>(request: IDBRequest<Result>) =>
  new Promise<Result>((resolve, reject) => {
    request.addEventListener("success", () => resolve(request.result));
    request.addEventListener("error", () => reject(request.error!));
  });

/**
 * The next code after an undo gives its database the version that the browser has from the one before, and is not
 * asked to add its own stores. And a store that the undone code has made anew may take no entry of the former one. So the
 * page's code is asked to make its stores in another database. Those that the present one lacks are added as it does that,
 * and those of another form replaced, if they are empty. So is one of which the caller has kept what it holds, if the new
 * one takes what he has for it. Returns whether some were.
 */
export async function fitStores(
  name: string,
  kept?: { store: string; isTaken: (draft: IDBDatabase) => Promise<boolean> },
): Promise<boolean> {
  const opening = asked.get(name);
  if (!opening) return false;
  const { request, version } = opening;
  const { result } = request;
  const draftName = `morvint-draft-of:${name}`;
  const drafting = open.call(indexedDB, draftName, version);
  drafting.addEventListener("upgradeneeded", () => {
    answerWith(request, drafting);
    standsFor.set(drafting.result, result);
    const entries = Object.entries(localStorage);
    const versions = { oldVersion: 0, newVersion: version };
    request.dispatchEvent(new IDBVersionChangeEvent("upgradeneeded", versions));
    // Some code moves its lists from there into the stores that it makes.
    for (const [key, value] of entries) if (!(key in localStorage)) localStorage[key] = value;
  });
  const draft = await settled(drafting).finally(() =>
    answerWith(request, { result, error: null, transaction: null }),
  );
  const wanted = Array.from(draft.objectStoreNames)
    .map((store) => transaction.call(draft, store).objectStore(store))
    .map((store) => ({ store, indexes: Array.from(store.indexNames, (one) => store.index(one)) }));
  const isReplaceable =
    kept && draft.objectStoreNames.contains(kept.store) && (await kept.isTaken(draft));
  draft.close();
  deleteDatabase.call(indexedDB, draftName);
  const database = await settled(open.call(indexedDB, name));
  const changed: typeof wanted = [];
  for (const one of wanted) {
    const { name: store } = one.store;
    if (database.objectStoreNames.contains(store)) {
      const present = transaction.call(database, store).objectStore(store);
      if (hasFormOf(present, one.store)) continue;
      const isKept = isReplaceable && store === kept.store;
      if (!isKept && (await settled(present.count())) > 0) continue;
    }
    changed.push(one);
  }
  database.close();
  if (changed.length === 0) return false;
  const upgrading = open.call(indexedDB, name, database.version + 1);
  upgrading.addEventListener("upgradeneeded", () => {
    for (const { store, indexes } of changed) {
      if (upgrading.result.objectStoreNames.contains(store.name))
        upgrading.result.deleteObjectStore(store.name);
      const added = upgrading.result.createObjectStore(store.name, store);
      for (const index of indexes) added.createIndex(index.name, index.keyPath, index);
    }
  });
  (await settled(upgrading)).close();
  return true;
}
