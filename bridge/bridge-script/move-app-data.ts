/// <reference lib="dom" />
/// <reference lib="dom.iterable" />
/// <reference lib="dom.asynciterable" />
// Copies what apps have stored in frames of our page to where their own windows store it, in a browser
// that still keeps the two apart. Each page that it loads meanwhile consists of this script.

/** The host calls this in a page of our site. */
export function moveAppData(origin: string): Promise<void> {
  const frame = document.createElement("iframe");
  frame.src = `${origin}/move-app-data`;
  return new Promise((resolve, reject) => {
    addEventListener("message", ({ source, data }: MessageEvent<string>) => {
      if (source !== frame.contentWindow) return;
      if (data === "") resolve();
      else reject(new Error(`${origin}: ${data}`));
    });
    document.body.append(frame);
  });
}

if (parent !== window)
  void copyToWindow().then(
    () => parent.postMessage("", "*"),
    (error: unknown) => parent.postMessage(String(error), "*"),
  );

async function copyToWindow(): Promise<void> {
  const databases = await indexedDB.databases();
  const files = await navigator.storage.getDirectory();
  const hasFiles = !(await files.keys().next()).done;
  if (localStorage.length === 0 && databases.length === 0 && !hasFiles) return;
  const target = open("about:blank") as (Window & typeof globalThis) | null;
  if (!target) throw new Error("The browser has opened no window.");
  if (!sharesStorageWith(target)) {
    for (const { name } of databases) if (name) await copyDatabase(name, target.indexedDB);
    await copyFiles(files, await target.navigator.storage.getDirectory());
    // Last: what the app removes after a move that has failed would come back with the next one.
    for (let index = 0; index < localStorage.length; index++) {
      const key = localStorage.key(index)!;
      target.localStorage.setItem(key, localStorage.getItem(key)!);
    }
  }
  target.close();
}

/** As where a policy of the computer has the browser keep nothing apart. A copy would delete its own source. */
function sharesStorageWith(target: Window): boolean {
  const key = crypto.randomUUID();
  localStorage.setItem(key, "");
  const isShared = target.localStorage.getItem(key) !== null;
  localStorage.removeItem(key);
  return isShared;
}

async function copyDatabase(name: string, target: IDBFactory): Promise<void> {
  const source = await resultOf(indexedDB.open(name));
  const names = [...source.objectStoreNames];
  // The app itself will create it anew, or already has in a window.
  if (names.length === 0) return;
  const reading = source.transaction(names);
  const contents = await Promise.all(
    names.map(async (storeName) => {
      const store = reading.objectStore(storeName);
      const indexes = [...store.indexNames].map((indexName) => store.index(indexName));
      const [keys, values] = await Promise.all([
        resultOf(store.getAllKeys()),
        resultOf<unknown[]>(store.getAll()),
      ]);
      return { store, indexes, keys, values };
    }),
  );
  // Apps create empty stores wherever they open: the window's may be the ones with data.
  if (contents.every(({ keys }) => keys.length === 0)) return;
  await resultOf(target.deleteDatabase(name));
  const opening = target.open(name, source.version);
  opening.addEventListener("upgradeneeded", () => {
    for (const { store, indexes, keys, values } of contents) {
      // The old store and its indexes have all the options of the new ones.
      const copy = opening.result.createObjectStore(store.name, store);
      for (const index of indexes) copy.createIndex(index.name, index.keyPath, index);
      for (const [place, value] of values.entries())
        copy.put(value, store.keyPath === null ? keys[place] : undefined);
    }
  });
  (await resultOf(opening)).close();
}

function resultOf<T>(request: IDBRequest<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    request.addEventListener("success", () => resolve(request.result));
    request.addEventListener("error", () => reject(request.error!));
  });
}

async function copyFiles(
  from: FileSystemDirectoryHandle,
  to: FileSystemDirectoryHandle,
): Promise<void> {
  for await (const [name, entry] of from) {
    if (entry.kind === "directory") {
      await copyFiles(entry, await to.getDirectoryHandle(name, { create: true }));
      continue;
    }
    const copy = await to.getFileHandle(name, { create: true });
    const writing = await copy.createWritable();
    await writing.write(await entry.getFile());
    await writing.close();
  }
}
