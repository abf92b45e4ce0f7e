import { noteSaving } from "./typed-fields.ts";

const { open, deleteDatabase } = IDBFactory.prototype;
const { transaction } = IDBDatabase.prototype;

/** What the page's code has asked for, by the database that it got. */
const asked = new WeakMap<IDBDatabase, { request: IDBOpenDBRequest; version: number }>();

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

const opened = (request: IDBOpenDBRequest) =>
  new Promise<IDBDatabase>((resolve, reject) => {
    request.addEventListener("success", () => resolve(request.result));
    request.addEventListener("error", () => reject(request.error!));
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
      asked.set(database, { request, version: version ?? database.version });
      // What code has opened before an update replaced it would keep the new code waiting.
      database.addEventListener("versionchange", () => database.close());
    });
    return request;
  };
  IDBDatabase.prototype.transaction = function (stores, ...options) {
    if (options[0] === "readwrite") noteSaving();
    try {
      return transaction.call(this, stores, ...options);
    } catch (error) {
      // The page reports its own failure.
      if ((error as Error).name === "NotFoundError") addStores(this).catch(() => {});
      throw error;
    }
  };
}

/**
 * The next code after an undo gives its database the version that the browser has from the one before, and is not
 * asked to add its own stores. So it is asked to make them in another database, and they are added as it does that.
 */
async function addStores(database: IDBDatabase): Promise<void> {
  const { request, version } = asked.get(database)!;
  const name = `morvint-draft-of:${database.name}`;
  const drafting = open.call(indexedDB, name, version);
  drafting.addEventListener("upgradeneeded", () => {
    answerWith(request, drafting);
    const versions = { oldVersion: 0, newVersion: version };
    request.dispatchEvent(new IDBVersionChangeEvent("upgradeneeded", versions));
  });
  const draft = await opened(drafting);
  answerWith(request, { result: database, error: null, transaction: null });
  const missing = Array.from(draft.objectStoreNames)
    .filter((store) => !database.objectStoreNames.contains(store))
    .map((store) => transaction.call(draft, store).objectStore(store))
    .map((store) => ({ store, indexes: Array.from(store.indexNames, (one) => store.index(one)) }));
  draft.close();
  deleteDatabase.call(indexedDB, name);
  if (missing.length === 0) return;
  const upgrading = open.call(indexedDB, database.name, database.version + 1);
  upgrading.addEventListener("upgradeneeded", () => {
    for (const { store, indexes } of missing) {
      const added = upgrading.result.createObjectStore(store.name, store);
      for (const index of indexes) added.createIndex(index.name, index.keyPath, index);
    }
  });
  (await opened(upgrading)).close();
  location.reload();
}
