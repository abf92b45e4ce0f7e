/*
 * Checks with a real browser that what an app stored survives the move out of partitioned storage,
 * and that a loss of stored data is noticed once. A small server plays the app, and its page
 * script offers functions that write or read localStorage, IndexedDB and the origin's private
 * files. Each evaluation starts a browser on the same profile, runs one expression in a frame of
 * the product page and one in a top-level window, then stops the browser, so data passes between
 * steps only through the profile on disk. The tests build on this order: later expectations depend
 * on the attempts and notes that earlier calls left in the profile.
 */
import { once } from "node:events";
import { mkdtempSync, readFileSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { buildBridgeScripts } from "#bridge/bridge-script/build.ts";
import { hasLostAppData, uniteAppData, storagePartitioning } from "./app-data.ts";
import { findBrowser } from "./browser-path.ts";
import { startBrowser } from "./browser/browser-process.ts";
import { hostRules, pageOrigin } from "./server/access.ts";
import { attachToBrowser } from "./test-support/patient-browser.ts";

/** Runs in the app's page: what it stores, and what it finds there. */
const appScript = `
  const finished = (request) => new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
  async function storeNames(...names) {
    const opening = indexedDB.open("guests", 1);
    opening.onupgradeneeded = () => {
      const guests = opening.result.createObjectStore("guests", { autoIncrement: true });
      for (const name of names) guests.put(name);
    };
    (await finished(opening)).close();
  }
  async function store() {
    await storeNames();
    localStorage.orders = "3";
    const opening = indexedDB.open("shop", 4);
    opening.onupgradeneeded = () => {
      const orders = opening.result.createObjectStore("orders", { keyPath: "id", autoIncrement: true });
      orders.createIndex("by-tag", "tags", { multiEntry: true });
      orders.put({ tags: ["new", "paid"], at: new Date(0) });
      opening.result.createObjectStore("notes").put(new Blob(["Thanks"]), ["a", 1]);
    };
    (await finished(opening)).close();
    const folder = await navigator.storage.getDirectory();
    const file = await (await folder.getDirectoryHandle("a", { create: true })).getFileHandle("b", { create: true });
    const writing = await file.createWritable();
    await writing.write("Bytes");
    await writing.close();
  }
  async function read() {
    const shop = await finished(indexedDB.open("shop"));
    const reading = shop.transaction(["orders", "notes"]);
    const orders = reading.objectStore("orders");
    const [paid, note] = await Promise.all([
      finished(orders.index("by-tag").get("paid")),
      finished(reading.objectStore("notes").get(["a", 1])),
    ]);
    const folder = await navigator.storage.getDirectory();
    const file = await (await folder.getDirectoryHandle("a")).getFileHandle("b");
    const guests = await finished(indexedDB.open("guests"));
    const names = await finished(guests.transaction("guests").objectStore("guests").getAll());
    return [names, { ...localStorage }, shop.version, orders.autoIncrement, paid, await note.text(),
      await (await file.getFile()).text()];
  }`;

async function serveApp() {
  const folder = mkdtempSync(join(tmpdir(), "app-data-"));
  // Every path gets the same page, so the frame and the window both have the script's functions at
  // hand.
  const server = createServer((_request, response) => {
    response.setHeader("Content-Type", "text/html");
    response.end(`<!doctype html><body><script>${appScript}</script>`);
  });
  // Port 0 lets the system pick a free one, which can be read only once the server listens.
  await once(server.listen(0, "127.0.0.1"), "listening");
  const { port } = server.address() as AddressInfo;
  // The port is part of the origin under which the browser files the data, so one server has to
  // last through all browser starts of a test.
  const app = `http://localhost:${port}`;
  onTestFinished(() => {
    server.close();
    // The retries help where a file in the profile is still busy for a moment.
    rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
  });
  const program = findBrowser()!.path;
  const profile = join(folder, "profile");

  /** Evaluates in the app, in a frame of our page and in a window of its own. */
  const evaluate = async (inFrame: string, inWindow: string, disabledFeatures: string[] = []) => {
    const portFile = join(profile, "DevToolsActivePort");
    // It may still name the port of the former browser.
    rmSync(portFile, { force: true });
    // Without `disabledFeatures`, the frame's storage is kept apart from the window's, as in the
    // profiles that need the move.
    const running = await startBrowser({
      program,
      profile,
      crashDumps: folder,
      hostRules: hostRules(port),
      headless: true,
      openToTests: true,
      disabledFeatures,
    });
    // Reading throws until the browser has written the file, and `waitFor` tries again for up to
    // ten seconds. The port is on the first line.
    const [debuggingPort] = await vi.waitFor(
      () => readFileSync(portFile, "utf8").split("\n"),
      10_000,
    );
    const browser = await attachToBrowser(debuggingPort!);
    // Both pages belong to the browser's first context, so they work on the same profile.
    const [product, window] = [
      await browser.contexts()[0]!.newPage(),
      await browser.contexts()[0]!.newPage(),
    ];
    await Promise.all([product.goto(pageOrigin), window.goto(app)]);
    // The app's frame now has our page as its top-level site, which is what gives it a partition
    // of its own.
    await product.evaluate(`document.body.innerHTML = "<iframe src=${app}></iframe>"`);
    const frame = product.locator("iframe").contentFrame().locator("body");
    // The frame runs to its end before the window begins, and the results keep that order.
    const results = [await frame.evaluate(inFrame), await window.evaluate(inWindow)];
    await browser.close();
    // Awaited because the next step may start another browser on this profile.
    await running.stop();
    return results;
  };
  return { folder, program, profile, app, evaluate };
}

test("an app finds in the preview and in its windows what the preview stored in earlier versions", async () => {
  const { folder, program, profile, app, evaluate } = await serveApp();
  // The app has created its guests in both, and the user has entered some in the window.
  await evaluate(
    "store()",
    `storeNames("Ann").then(() => Object.assign(localStorage, { orders: "1", size: "A4" }))`,
  );
  const { moveAppData: script } = await buildBridgeScripts();
  // Nothing was ever stored at the first origin, so the move also has to cope with one that is
  // empty.
  const together = (from: string, flags: string[] = []) =>
    uniteAppData({ program: from, profile, crashDumps: folder, flags }, async () => ({
      script,
      origins: ["http://localhost:1024", app],
    }));
  // This program ends at once, so the attempt fails. It still counts: the attempts file now holds
  // one character, and the next call makes it two.
  expect(await together("/bin/false")).toBe(false);
  expect(await together(program)).toBe(true);
  // Only the first start has anything to move.
  expect(await together("/bin/false")).toBe(true);

  // Where a policy has the browser keep nothing apart, both are the same.
  rmSync(join(profile, "app-data-united"));
  // The marker is gone, so this is a real third attempt, and the attempts file reaches its limit
  // of three characters.
  expect(await together(program, [`--disable-features=${storagePartitioning}`])).toBe(true);
  // Nobody waits for a fourth attempt.
  rmSync(join(profile, "app-data-united"));
  // The program would work, but three characters are already there, so the result is false before
  // any browser starts.
  expect(await together(program)).toBe(false);

  // The merged data, in the order in which `read` returns it. "Ann" from the window is kept, as
  // the frame's guests were empty. For `orders` the frame's "3" wins over the window's "1", while
  // `size` existed only in the window and stays.
  const found = [
    ["Ann"],
    { orders: "3", size: "A4" },
    4,
    true,
    { id: 1, tags: ["new", "paid"], at: new Date(0) },
    "Thanks",
    "Bytes",
  ];
  // With partitioning off, the frame and the window look in the same place, so both must find
  // everything.
  expect(await evaluate("read()", "read()", [storagePartitioning])).toEqual([found, found]);
});

test("a browser that can't read what apps have stored begins anew, which is known once", async () => {
  const { profile, evaluate } = await serveApp();
  // One browser session, then one look at its files. The look also notes the current number, so
  // the order of these calls matters.
  const save = async () => {
    await evaluate("localStorage.orders = 1", "");
    return hasLostAppData(profile);
  };
  const database = join(profile, "Default", "Local Storage", "leveldb");
  // CURRENT names the manifest in use. Once that is overwritten, the next browser can't read the
  // database and begins a new one.
  const losePower = () =>
    writeFileSync(join(database, readFileSync(join(database, "CURRENT"), "utf8").trim()), "");
  expect(await save()).toBe(false);
  losePower();
  // The number was 2 after the first session and is 2 again after the loss: an unchanged first
  // number counts as a loss. The second session raises it, so nothing is reported.
  expect([await save(), await save()]).toEqual([true, false]);
  losePower();
  // This time the noted number is higher than 2, so the loss shows as a number that has become
  // smaller.
  expect([await save(), await save()]).toEqual([true, false]);
  // As in a copy of the profile that does not keep the times of files.
  const later = new Date(Date.now() + 10_000);
  // CURRENT is now newer than the note, which gets past the comparison of times. The number is the
  // noted one and not the first, so it is no loss.
  utimesSync(join(database, "CURRENT"), later, later);
  expect(hasLostAppData(profile)).toBe(false);
});
