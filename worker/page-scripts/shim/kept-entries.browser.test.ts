/*
 * Plays changes of code and the user's own changes in a browser, and checks which entries of
 * localStorage are offered back and what stands there afterwards. A typical test fills orders,
 * lets a script overwrite it, waits for an offer or for none, and then reads the list again. What
 * the page tells is looked up in received, a list in the panel's window that grows until a test
 * empties it. Entries must be kept before they are lost, so the order of the steps matters.
 */
import { expect, onTestFinished, test } from "vitest";
import {
  bringBack,
  changeCode,
  enterAndChange,
  isErrorTold,
  judgeNow,
  listCopies,
  people,
  readOrders,
  startEntriesPage,
  waitForOffer,
  waitForNoOffer,
  whenKept,
} from "../test-support/test-entries.ts";
import { page, panel, post, proxyUrl } from "../test-support/test-page.ts";

startEntriesPage();

test("the user may have his entries back after a recording has cleared them", async () => {
  await page.evaluate(`localStorage.setItem("orders", '${people}')`);
  await post({ type: "morvint-keep-entries" });
  await whenKept();
  const browserOfPage = await panel.context().newCDPSession(panel);
  // Only local storage is cleared. The copies are in cache storage, in a bucket of their own where
  // the browser has buckets, and so outlive this.
  const data = { origin: new URL(page.url()).origin, storageTypes: "local_storage" };
  await browserOfPage.send("Storage.clearDataForOrigin", data);
  await page.goto(page.url());
  expect(await readOrders()).toBeUndefined();
  await bringBack("Ben");
  expect(await readOrders()).toBe(people);
});

test("the user may have all back that code clears to make room", async () => {
  await page.click("text=First");
  await page.evaluate(`localStorage.setItem("orders", '${people}')`);
  await page.evaluate("localStorage.setItem('notes', 'Call Ida')");
  await whenKept();
  await page.evaluate("localStorage.clear()");
  expect(await page.evaluate("localStorage.length")).toBe(0);
  // One after the other: the return of the notes must leave the orders that the round before has
  // brought back.
  for (const text of ["Ben", "Ida"]) await bringBack(text);
  expect(await page.evaluate("({ ...localStorage })")).toMatchObject({
    orders: people,
    notes: "Call Ida",
  });
});

test.each([
  ["saves its first value before it reads them", "save([]); save(read())", "[]"],
  ["loses them where the user goes within the app", "onclick = () => (read(), save([]))", "[]"],
  [
    "never reads them where the user goes within the app",
    "onclick = function commitHookEffectListMount() { save([]); }",
    "[]",
  ],
  [
    "takes them for another form, and the user adds one",
    "read(); onclick = () => save([{ name: 'Emil' }])",
    '[{"name":"Emil"}]',
  ],
])("the user may have his entries back from code that %s", async (_, script, saved) => {
  await enterAndChange(script);
  expect(await readOrders()).toBe(saved);
  await waitForOffer("Anna");
  await page.evaluate("localStorage.setItem('notes', 'Call Ida')");
  // Another file of the same change, such as its styles.
  const code = Date.now() + 1;
  await changeCode(code);
  await bringBack("Ben");
  expect(await readOrders()).toBe(people);
  // What he has entered beside that since then stays.
  expect(await page.evaluate("localStorage.notes")).toBe("Call Ida");
  expect(await panel.evaluate(isErrorTold)).toBe(false);
  // The same stamp as before stands for the same change of code. No error was told up to here; one
  // is expected when the list that was brought back is emptied again under that change.
  await changeCode(code);
  await page.evaluate(`localStorage.setItem("orders", "[]")`);
  await waitForOffer("Anna");
  await panel.waitForFunction(isErrorTold);
});

test.each([
  ["new code saves them a moment after it has begun", "const all = read(); save([]); save(all)"],
  [
    "new code moves some of them into another list",
    "const [one, ...others] = read(); save([one]); localStorage.setItem('others', JSON.stringify(others))",
    '[{"name":"Anna"}]',
  ],
  [
    "new code points to their names, which it has put into another list",
    "localStorage.setItem('others', JSON.stringify(read())); save([{ guest: 1 }, { guest: 2 }])",
    '[{"guest":1},{"guest":2}]',
  ],
  [
    "he deletes all but one in a page that has kept its state",
    "onclick = () => save([{ name: 'Ben' }])",
    '[{"name":"Ben"}]',
  ],
  [
    "he deletes one in a page that reads them again for that",
    "onclick = () => save(read().slice(1))",
    '[{"name":"Ben"}]',
  ],
])("the user is told of no loss when %s", async (_, script, saved = people) => {
  await enterAndChange(script);
  expect(await readOrders()).toBe(saved);
  await judgeNow();
  await listCopies();
  // Messages without examples, or with an empty list of them, do not count as an offer. The search
  // covers all that has come since the test began.
  expect(await panel.evaluate("received.find(({ examples }) => examples?.[0])")).toBeUndefined();
});

test("the user is told of a loss once, and not of what he has deleted himself", async () => {
  await enterAndChange("const all = read(); save([]); save(all)");
  await waitForNoOffer();
  await page.click("text=First");
  await page.evaluate(`localStorage.setItem("orders", '[{"name":"Ben"}]')`);
  await whenKept();
  // Empties received first, or an offer from an earlier round would satisfy the wait. The default
  // for at is worked out at each call, so a call without it counts as a new change of code.
  const begin = async (entries: string, isLacking: boolean, at = Date.now() + 1) => {
    await panel.evaluate("received.splice(0)");
    await page.goto(page.url());
    await changeCode(at);
    await page.evaluate(`localStorage.setItem("orders", '${entries}')`);
    await (isLacking ? waitForOffer() : waitForNoOffer());
  };
  await begin('[{"name":"Ben"}]', false);
  // Held in a variable because two rounds need the same stamp: the loss of Ben is offered in the
  // first, and once the user knows of it, the second must stay silent.
  const code = Date.now() + 1;
  await begin('["Storm"]', true, code);
  await panel.evaluate("received.splice(0)");
  await post({ type: "morvint-user-knows-losses" });
  await waitForNoOffer();
  // Such as the news of each day.
  await begin('["Harvest"]', false, code);
});

test("the user may have each earlier list back, also what is no list, and then the present one", async () => {
  await page.evaluate("localStorage.visits = 41");
  await enterAndChange("localStorage.setItem('visits', '0'); save(['Example'])");
  // The rows build on each other, as nothing is reset between them. Each brings back one value and
  // leaves the other: 41 returns while orders still holds the example, then Ben's list returns
  // while visits stays 41.
  for (const [example, visits, orders] of [
    ["41", "41", '["Example"]'],
    ["Ben", "41", people],
    ["Example", "41", '["Example"]'],
    ["visits: 0", "0", '["Example"]'],
  ] as const) {
    await panel.evaluate("received.splice(0)");
    await bringBack(example);
    expect(await page.evaluate("[localStorage.visits, localStorage.orders]")).toEqual([
      visits,
      orders,
    ]);
  }
});

test("a page that shows other entries goes on with what the user has typed", async () => {
  await enterAndChange("save(['Emil'])");
  await page.evaluate("document.body.append(document.createElement('input'))");
  await page.fill("input", "Eva");
  // Setting onmessage also starts the port. The type comes after the spread, so it replaces one
  // that the data may have, and the wait at the end can find these messages.
  await panel.evaluate(
    `received.find(({ type }) => type === "morvint-page-keeps-fields").port.onmessage = ({ data }) =>
      received.push({ ...data, type: "fields" })`,
  );
  await bringBack("Anna");
  await panel.waitForFunction("received.some(({ type, goesOn }) => type === 'fields' && goesOn)");
});

test("lost photos are named by their list", async () => {
  await page.evaluate(
    `localStorage.photos = '[{"photo":"data:image/png;base64,${"iVBO".repeat(20)}"}]'`,
  );
  await page.goto(page.url());
  await changeCode();
  await page.evaluate("localStorage.setItem('photos', '[]')");
  await waitForOffer("photos");
  expect((await listCopies())[0]?.example).toBe("photos");
});

test("a full disk is no error of the app", async () => {
  const session = await panel.context().newCDPSession(panel);
  // With room for only 1000 bytes, keeping a copy is to fail with a DOMException. changeKept
  // catches that and drops the waiting notes, so it must not reach the panel as an error.
  await session.send("Storage.overrideQuotaForOrigin", { origin: proxyUrl, quotaSize: 1000 });
  await enterAndChange("save(['Emil'])");
  await whenKept();
  expect(await panel.evaluate(isErrorTold)).toBe(false);
});

test("the oldest copies make room for new ones", async () => {
  const begin = async (visits: number) => {
    await page.evaluate(`localStorage.visits = ${visits}`);
    await page.goto(page.url());
    await whenKept();
  };
  for (const visits of [1, 2, 3]) await begin(visits);
  // As if each held many photos.
  await page.evaluate(`(async () => {
    const bucket = await navigator.storageBuckets.open("morvint-kept");
    const cache = await bucket.caches.open("morvint-kept");
    for (const { url } of await cache.keys()) {
      if (!url.includes("?")) continue;
      await cache.put(url.replace(/\\?.*/, "?60000000"), await cache.match(url));
      await cache.delete(url);
    }
  })()`);
  // This makes dropOthers run, which adds up the lengths in the addresses, newest first. The small
  // copy of 4 and the 60,000,000 of 3 stay below maxLength, 100,000,000. With 2 the sum passes
  // 120,000,000, so 2 and 1 are deleted. The list then shows 3 alone, as 4 is what stands there
  // now.
  await begin(4);
  expect((await listCopies()).map(({ example }) => example)).toEqual(["visits: 3"]);
});

test("what React's second run of the effects reads is what the page began with", async () => {
  // In development, React's strict mode runs effects twice. The first run here saves an empty
  // list; if the second read that one, the user's entries would be gone.
  await enterAndChange("read(); save([]); commitDoubleInvokeEffectsInDEV()", false);
  expect(await readOrders()).toBe(people);
});

test("a page of Next loads its entries anew with changed code, once the user has no draft there", async () => {
  await page.evaluate(
    `$RefreshHelpers$ = { scheduleUpdate() {} }; dispatchEvent(new Event("load"))`,
  );
  await page.click("text=First");
  // The mark isFormer lives on window and ends with the document, so its absence later proves that
  // the page was loaded anew.
  await page.evaluate(`localStorage.setItem("orders", '["Anna","Ben"]'); isFormer = true;
    document.body.append(document.createElement("textarea"))`);
  await page.locator("textarea").fill("A draft");
  await page.evaluate("$RefreshHelpers$.scheduleUpdate()");
  // That nothing happens has no event to wait for, so the test gives a reload half a second to
  // show itself.
  await new Promise((resolve) => setTimeout(resolve, 500));
  expect(await page.evaluate("isFormer")).toBe(true);
  await page.locator("textarea").fill("");
  await page.waitForFunction("!window.isFormer");
  await page.evaluate(`localStorage.setItem("orders", "[]")`);
  await waitForOffer();
});

test("a page is loaded anew although the browser does not answer what it keeps", async () => {
  // Takes the lock that changeKept asks for and never gives it back while the page lives. The
  // inner promise gets isHeld as its executor, which runs as soon as the lock is granted and so
  // ends the outer promise; the inner one never settles. Any changeKept now waits in vain, and the
  // page must load anew without it.
  await page.evaluate(`new Promise((isHeld) => {
    navigator.locks.request("morvint-kept", () => new Promise(isHeld));
  })`);
  await page.evaluate(`{
    isFormer = true;
    // As if another window had brought entries back.
    dispatchEvent(new StorageEvent("storage", { key: "morvint-returned", newValue: Date.now() }));
  }`);
  await page.waitForFunction("!window.isFormer");
});

test("an update of a window saves nothing over what the user has entered in another one", async () => {
  // Waiting starts before the window is opened, or the event could be missed.
  const opened = panel.waitForEvent("popup");
  await page.evaluate("void open(location.href)");
  const other = await opened;
  onTestFinished(() => other.close());
  const save = (names: string[]) => `localStorage.setItem("orders", '${JSON.stringify(names)}')`;
  await other.click("text=First");
  await other.evaluate(`isFormer = true; ${save(["Anna"])}`);
  await page.click("text=First");
  await page.evaluate(save(["Anna", "Emil"]));
  await other.waitForFunction("localStorage.orders.includes('Emil')");
  await other.addScriptTag({ url: `/menu.js?t=${Date.now()}` });
  // This window saves the list as it knew it, without Emil, just after a script with a new time in
  // its address has come in. The save must not last: after the reload the list still has Emil from
  // the first window.
  await other.evaluate(save(["Anna"]));
  await other.waitForFunction("!window.isFormer");
  expect(await readOrders()).toBe('["Anna","Emil"]');
  // What the user does there counts, as in the published app.
  await other.click("text=First");
  await other.evaluate(save(["Dora"]));
  await expect.poll(readOrders).toBe('["Dora"]');
});
