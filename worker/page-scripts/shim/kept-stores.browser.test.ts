/*
 * Runs pieces of app code against IndexedDB in a browser and checks that photos which code clears,
 * replaces or deletes are copied first and can come back. The pieces are strings that inGallery
 * puts into one async function, beside its helpers open, change and read; it ends only when the
 * transactions begun through change have completed. Many tests write, load the page anew and only
 * then do the damage, so that the photos were there as the page began. Copies and errors arrive in
 * their own time and are therefore polled.
 */
import { expect, test } from "vitest";
import {
  askForCopy,
  bringBack,
  changeCode,
  isErrorTold,
  listCopies,
  reloadBy,
  startEntriesPage,
  waitForOffer,
} from "../test-support/test-entries.ts";
import { page, panel, post } from "../test-support/test-page.ts";

startEntriesPage();

/** Each test has a database of its own: its deletion would make copies, too. */
const inGallery = (code: string) =>
  page.evaluate(`(async () => {
    const name = ${JSON.stringify(expect.getState().currentTestName)};
    const open = (version, upgrade = (db) => db.createObjectStore("photos")) =>
      new Promise((resolve, reject) => {
        const opening = indexedDB.open(name, version);
        opening.onupgradeneeded = () => upgrade(opening.result);
        opening.onsuccess = () => resolve(opening.result);
        opening.onerror = opening.onblocked = reject;
      });
    const changes = [];
    const change = (db) => {
      const changing = db.transaction("photos", "readwrite");
      changes.push(new Promise((resolve) => changing.addEventListener("complete", resolve)));
      return changing.objectStore("photos");
    };
    const read = async () => {
      const reading = change(await open()).get(1);
      await new Promise((resolve) => (reading.onsuccess = resolve));
      return reading.result?.[0]?.photo.text();
    };
    let photos;
    try {
      ${code};
    } finally {
      // A page that ends before that takes them with it.
      await Promise.all(changes);
    }
  })()`);

test("photos are copied before a recording clears them", async () => {
  await inGallery(`change(await open(1)).add([{ title: "Beach" }], 1)`);
  await post({ type: "morvint-keep-entries" });
  // Each poll changes the store again before it asks for the list. The time serves as key because
  // add fails on a key that exists.
  const changeAndList = async () => {
    await inGallery("change(await open()).add({}, Date.now())");
    return listCopies();
  };
  await expect.poll(changeAndList).toMatchObject([{ example: "Beach" }]);
});

// Each script leaves entry 1 missing or an empty list. Where the database is deleted, a connection
// that is still open rejects the promise through onblocked, and the test fails instead of hanging.
test.each([
  [
    "clears them for its examples",
    "photos = change(await open(1)), photos.clear(), photos.put({}, 9)",
  ],
  ["saves an empty list over them", "change(await open(1)).put([], 1)"],
  [
    "takes each away",
    "change(await open(1)).openCursor().onsuccess = ({ target }) => target.result.delete()",
  ],
  [
    "gives them another form as it begins",
    // However slow the computer is, the page still begins.
    `performance.now = () => 0;
    change(await open(1)).openCursor().onsuccess = ({ target }) => target.result.update([])`,
  ],
  [
    "makes their store anew",
    "await open(2, (db) => (db.deleteObjectStore('photos'), db.createObjectStore('photos')))",
  ],
  [
    "deletes their database",
    `await new Promise((resolve, reject) =>
      Object.assign(indexedDB.deleteDatabase(name), { onsuccess: resolve, onblocked: reject }));
    await open(1)`,
  ],
])("photos come back after code %s", async (_, script) => {
  await inGallery(`change(await open(1)).put([{ title: "Beach", photo: new Blob(["sand"]) }], 1)`);
  await page.goto(page.url());
  await inGallery(script);
  // First proves the loss: read takes the photo of the first item in entry 1, and gives undefined
  // for a missing entry as for an empty list.
  expect(await inGallery("return read()")).toBeUndefined();
  await expect.poll(async () => (await listCopies()).length).toBe(1);
  await bringBack("Beach");
  expect(await inGallery("return read()")).toBe("sand");
});

test("the user is told what an update takes away in an app that has only a database", async () => {
  await inGallery(`change(await open(1)).put([{ title: "Beach" }], 1)`);
  await changeCode();
  // A higher version is what makes the browser run the upgrade. Deleting the store takes its
  // entries along, and the new one of the same name is empty.
  await inGallery(
    "await open(2, (db) => (db.deleteObjectStore('photos'), db.createObjectStore('photos')))",
  );
  await waitForOffer("Beach");
});

// The second row does not wait for the deletion, and also clears the session's storage, where a
// page leaves its notes for the next one.
test.each([
  [
    "once it is gone",
    `await new Promise((resolve) => (indexedDB.deleteDatabase(name).onsuccess = resolve));
    await open(1)`,
  ],
  ["at once", "indexedDB.deleteDatabase(name); sessionStorage.clear()"],
])(
  "photos are copied where code deletes their database, and loads the page anew %s",
  async (_, script) => {
    await inGallery(`change(await open(1)).put(["Beach", "data:" + "x".repeat(2e7)], 1)`);
    await page.goto(page.url());
    // The page may end before it has answered.
    await reloadBy(() => inGallery(`${script}; location.reload()`).catch(() => {}));
    // Had the entry survived, read would throw here: its first item is the text Beach, which has
    // no photo to call text on. So undefined shows that the database was really deleted.
    expect(await inGallery("await open(1); return read()")).toBeUndefined();
    expect(await listCopies()).toMatchObject([{ example: "Beach" }]);
  },
);

test("code that deletes a database hears that a worker has it open", async () => {
  // The worker keeps its connection in a global and does not close it when the deletion is
  // announced, so the browser has to fire blocked. The message tells that the database is open;
  // deleting earlier might meet no connection. If blocked never came, the test would run into its
  // time limit.
  await inGallery(`const script = "indexedDB.open('" + name + "').onsuccess = " +
      "({ target }) => { self.database = target.result; postMessage(0); }";
    const worker = new Worker(URL.createObjectURL(new Blob([script])));
    await new Promise((resolve) => (worker.onmessage = resolve));
    await new Promise((resolve) => (indexedDB.deleteDatabase(name).onblocked = resolve));
    worker.terminate()`);
});

test("code that an undo brings back opens the database of the newer one, and the next adds its own", async () => {
  // Resolves with the names of the stores, which the browser sorts, or with "failed". The
  // transaction after that throws if the store asked for is not there, as happens with tags at
  // first.
  const open = (version: number, store: string) =>
    page.evaluate(`new Promise((resolve) => {
      const opening = indexedDB.open("photos", ${version});
      opening.onupgradeneeded = () =>
        opening.result.createObjectStore("${store}", { keyPath: "id" }).createIndex("byDay", "day");
      opening.onerror = () => resolve("failed");
      opening.onsuccess = () => {
        resolve([...opening.result.objectStoreNames].join());
        opening.result.transaction("${store}").objectStore("${store}").index("byDay");
      };
    })`);
  expect(await open(1, "photos")).toBe("photos");
  // The former code, which an update has replaced in the page, does not close its own.
  expect(await open(2, "notes")).toBe("notes,photos");
  // By itself the browser refuses a version lower than the one on the disk with an error. Here the
  // database of version 2 has to open all the same, with both stores.
  expect(await open(1, "photos")).toBe("notes,photos");
  const reloaded = page.waitForNavigation();
  // The database already has version 2, so no upgrade runs and tags is missing. Only after the
  // reload that follows does the same call add the store.
  expect(await open(2, "tags")).toBe("notes,photos");
  await reloaded;
  expect(await open(2, "tags")).toBe("notes,photos,tags");
});

test("photos come back after the undo of code that has made their store anew in another form", async () => {
  const upgrade = (options: string) =>
    `(db) => {
      if (db.objectStoreNames.contains("photos")) db.deleteObjectStore("photos");
      db.createObjectStore("photos", ${options});
    }`;
  const former = `open(1, ${upgrade("{}")})`;
  await inGallery(`change(await ${former}).put([{ photo: new Blob(["sand"]) }], 1);
    change(await ${former}).put(new Blob(["sea"]), 2)`);
  await page.goto(page.url());
  // Remakes the store with keys inside the entries, whereas version 1 had them outside. The
  // entries under 1 and 2 are gone, and they carry no id.
  await inGallery(`await open(2, ${upgrade('{ keyPath: "id", autoIncrement: true }')})`);
  await expect.poll(async () => (await listCopies()).length).toBe(1);
  await askForCopy("photos");
  // The new code has no place for their keys.
  await expect.poll(() => panel.evaluate(isErrorTold)).toBe(true);
  await page.goto(page.url());
  // Asks for version 1 although the disk has version 2, as code does after an undo.
  await inGallery(`await ${former}`);
  await bringBack("photos");
  expect(await inGallery("return read()")).toBe("sand");
  // Nor does a store that nobody has used yet keep the former code from saving.
  await inGallery(`await open(9, ${upgrade('{ keyPath: "id" }')})`);
  const fitted = page.waitForNavigation();
  const save = `change(await ${former}).put([{ photo: new Blob(["dune"]) }], 1)`;
  // The store of version 9 has its keys inside the entries and refuses a separate key. This first
  // save fails; the page then loads anew, and the same save must succeed.
  await expect(inGallery(save)).rejects.toThrow("in-line keys");
  await fitted;
  await inGallery(save);
  expect(await inGallery("return read()")).toBe("dune");
});

test("an app goes on saving after it has tried to save something without a key", async () => {
  await inGallery(`
    localStorage.setItem("old", "[1]");
    const opening = indexedDB.open(name, 1);
    // Much code takes the database from both events.
    opening.onupgradeneeded = () => {
      window.gallery = opening.result;
      gallery.createObjectStore("photos", { keyPath: "id" });
      localStorage.removeItem("old");
    };
    await new Promise((resolve) => (opening.onsuccess = resolve));
    window.gallery = opening.result;
    localStorage.setItem("old", "[2]")`);
  await expect(inGallery("change(gallery).put({})")).rejects.toThrow("key path");
  // The stores that the code makes are compared meanwhile, in a draft.
  const isCompared = `indexedDB.databases().then((all) => window.gallery.name.includes("draft") &&
    !all.some(({ name }) => name.includes("draft")))`;
  // The upgrade handler has run again for the draft and put that connection into window.gallery.
  // The poll ends once the draft itself is deleted.
  await expect.poll(() => page.evaluate(isCompared)).toBe(true);
  // The app now holds the draft's connection, and a save through it must still work.
  await inGallery("change(gallery).put({ id: 1 })");
  // The handler removes old whenever it runs. Its second run must not reach the value 2, which the
  // app has saved since.
  expect(await page.evaluate("localStorage.old")).toBe("[2]");
});

test("entries stay where the present code has no place for those that are to come back", async () => {
  const upgrade = (options: string) =>
    `(db) => {
      if (db.objectStoreNames.contains("photos")) db.deleteObjectStore("photos");
      db.createObjectStore("photos", ${options});
    }`;
  await inGallery(`change(await open(1)).put(new Blob(["sea"]), 2)`);
  await page.goto(page.url());
  await inGallery(
    `change(await open(2, ${upgrade('{ keyPath: "id" }')})).put({ id: 1, title: "Dune" })`,
  );
  await expect.poll(async () => (await listCopies()).length).toBe(1);
  await page.goto(page.url());
  // No upgrade runs for the lower version, so the store keeps its keys in id and still holds Dune.
  // The photo under key 2 does not fit in there.
  await inGallery(`await open(1, ${upgrade('{ keyPath: "title" }')})`);
  await askForCopy("photos");
  await expect.poll(() => panel.evaluate(isErrorTold)).toBe(true);
  const count = `const counting = change(await open()).count();
    await new Promise((resolve) => (counting.onsuccess = resolve));
    return counting.result`;
  // Dune is still there: the failed return has neither cleared the store nor added to it.
  expect(await inGallery(count)).toBe(1);
});
