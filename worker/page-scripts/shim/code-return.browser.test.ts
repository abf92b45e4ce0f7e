/*
 * Runs undos, redos, restores and looks at former versions against a live page, and checks which
 * stored entries stay, come back or are offered. A test usually takes `since` before it changes
 * the code, because an undo searches for the first period that began at or after that moment; `at`
 * then places the return itself among the periods. Between these steps the test writes to the
 * page's storage, now as the user, now as the app's code. Results are read from that storage and
 * from what the panel has received.
 */
import { expect, test } from "vitest";
import {
  bringBack,
  changeCode,
  enterAndChange,
  judgeNow,
  listCopies,
  people,
  readOrders,
  returnCode,
  reloadBy,
  returnCodeOnly,
  startEntriesPage,
  waitForOffer,
  waitForNoOffer,
  whenKept,
} from "../test-support/test-entries.ts";
import { handled, next, page, panel, post, proxyUrl } from "../test-support/test-page.ts";

startEntriesPage();

/**
 * Takes the field `name` from every entry. This is the case in which an undo puts the whole former
 * list back, even if the list still has as many entries as before.
 */
const toPersons = "save(read().map(({ name }) => ({ person: name })))";
/**
 * Adds a field and takes none, so the former entries are all still contained in the new ones and
 * an undo leaves the list standing.
 */
const withDays = "save(read().map((one) => ({ ...one, day: 1 })))";
/**
 * Writes the list from the test, unlike the `save(...)` inside the scripts, which the page itself
 * runs. The JSON ends up between single quotes in the page's code, so a name with an apostrophe
 * would break it.
 */
const save = (names: string[], more = {}) =>
  page.evaluate(
    `localStorage.setItem("orders", '${JSON.stringify(names.map((name) => ({ name, ...more })))}')`,
  );
/**
 * An entry without a `name` adds an empty piece to the joined text, and a missing list makes the
 * call fail, so tests that expect no list use `readOrders` instead.
 */
const readNames = () =>
  page.evaluate("JSON.parse(localStorage.orders).map(({ name }) => name).join()");

// Anna has gained a field and Emil has joined, but nothing of the former two entries is lost. So
// the list is neither put back nor offered.
test("an undo leaves what the user has entered since then, and says nothing where all that was there before still is", async () => {
  const since = Date.now();
  await enterAndChange("read()");
  const more = '{"name":"Emil","day":1}';
  await page.evaluate(
    `localStorage.setItem("orders", '[{"name":"Anna","isPaid":true},{"name":"Ben"},${more}]')`,
  );
  await returnCodeOnly({ since, at: Date.now() });
  expect(await readNames()).toBe("Anna,Ben,Emil");
  await waitForNoOffer();
});

test("an undo names what the user has entered in a list that its code does not know", async () => {
  const since = Date.now();
  await enterAndChange("localStorage.setItem('examples', '[1]')");
  // The code of this page has a function of the second name.
  for (const [name, entry] of Object.entries({ ideas: "Sing", failInMenu: "Paint" }))
    await page.evaluate(`localStorage.setItem("${name}", '["${entry}"]')`);
  // The former copy knows neither `ideas` nor `failInMenu`. `followCode` marks such an added list
  // with `isHidden` if it has entries that the newer code didn't make itself. An array in
  // `toMatchObject` must also agree in length, so the check below fails if `examples` or
  // `failInMenu` is offered too.
  await returnCodeOnly({ since, at: Date.now() });
  await waitForOffer("Sing");
  const offers = "received.findLast(({ type }) => type === 'morvint-page-lacks-entries').copies";
  expect(await panel.evaluate(offers)).toMatchObject([{ name: "ideas", isHidden: true }]);
  await panel.evaluate("received.splice(0)");
  // From here on each `fetch` of the page fails as it does without a connection. The message about
  // lacking entries must still come, with an empty list of copies.
  await page.evaluate("fetch = () => Promise.reject(new TypeError('Failed to fetch'))");
  await changeCode();
  await page.evaluate("localStorage.setItem('notes', 'Call Ida')");
  await judgeNow();
  expect((await next("morvint-page-lacks-entries")).copies).toEqual([]);
});

test("an undo leaves a list empty that the user has emptied himself, and offers it", async () => {
  const since = Date.now();
  await enterAndChange("read()");
  await page.evaluate(`localStorage.setItem("paid", localStorage.orders)`);
  await page.evaluate(`localStorage.setItem("orders", "[]")`);
  // No recorded change of the newer code leads from the former list to the empty one, so
  // `isOfCode` is false and the list is not put back. Being empty now, it is still noted among the
  // others, which is how Anna comes to be offered.
  await returnCodeOnly({ since, at: Date.now() });
  expect(await readOrders()).toBe("[]");
  await waitForOffer("Anna");
});

// Both rows go through the same exchange: the user's list without Ben, then the former one brought
// back by hand, then a redo and another undo. Each of the two codes must find the list that was
// last in use with it.
test.each([
  ["", {}, "read()"],
  [" with other fields", { day: 1 }, withDays],
])(
  "once the user has brought entries back after an undo, each code has its own%s",
  async (_, more, script) => {
    const since = Date.now();
    await enterAndChange(script);
    await save(["Anna", "Eva"], more);
    const at = Date.now();
    await returnCodeOnly({ since, at });
    // The files come a moment after the undo has begun.
    await changeCode(at + 20);
    expect(await readNames()).toBe("Anna,Eva");
    await waitForOffer("Ben, Anna");
    await bringBack("Ben, Anna");
    expect(await readOrders()).toBe(people);
    await waitForOffer("Eva");
    await save(["Anna", "Ben", "Emil"]);
    for (const [step, names] of ["Anna,Eva", "Anna,Ben,Emil"].entries()) {
      await panel.evaluate("received.splice(0)");
      // The redo gets `at + 21` and the undo `at + 22`. Both lie after the files that came at `at
      // + 20`, and they differ because `followCode` skips a return whose `at` a period already
      // carries.
      await returnCode({ since, isRedo: step === 0, at: at + 21 + step });
      expect(await readNames()).toBe(names);
      await waitForOffer(step === 0 ? "Emil" : "Eva");
    }
  },
);

// Four ways to lose entries, all done by the code as it begins and not by the user. Clearing the
// session's storage before the reload leaves the undo with just those copies that outlast a
// session.
test.each([
  ["deleted", "localStorage.removeItem('orders')"],
  ["emptied", "save([])"],
  ["given other fields", toPersons],
  ["taken an entry from", "save(read().slice(1))"],
])(
  "an undo brings a list back that newer code has %s, also in a later session",
  async (_, script) => {
    const since = Date.now();
    await enterAndChange(script);
    await page.evaluate(`localStorage.setItem("customers", '["Ida"]')`);
    await changeCode();
    await whenKept();
    await page.evaluate("sessionStorage.clear()");
    await page.goto(page.url());
    // This `since` lies after the loss, so the undo compares with a copy in which the list was
    // already changed and brings nothing back. The earlier `since` below reaches the copy from
    // before.
    await returnCodeOnly({ since: Date.now(), at: Date.now() });
    expect(await readOrders()).not.toBe(people);
    await returnCode({ since, at: Date.now() });
    expect(await readOrders()).toBe(people);
    // `customers` was written after the change and is no work of the code, so it has to survive
    // the undo that brings `orders` back.
    expect(await page.evaluate("localStorage.customers")).toBe('["Ida"]');
  },
);

/**
 * Thrown from a timer, the error is an uncaught one of the page; thrown directly, it would reject
 * the test's own `evaluate`.
 */
const showNothing =
  "document.body.replaceChildren(); setTimeout(() => { throw new Error('No name') })";

// A returned code that fails or loses entries is judged with `hasFailed`, and then `followCode`
// counts every changed list as one to put back. So Eva, whom the undo had first left in the list,
// goes into an offer, and the former list stands there exactly.
test.each([
  ["shows an empty page", showNothing],
  ["takes them away as it begins", "localStorage.setItem('orders', '[]')"],
])("code that %s after an undo has the entries as it had left them", async (_, script) => {
  const since = Date.now();
  await enterAndChange(withDays);
  await save(["Anna", "Ben", "Eva"], { day: 1 });
  const at = Date.now();
  await changeCode(at + 1);
  await returnCodeOnly({ since, at });
  await reloadBy(async () => {
    // Timers of equal delay run in the order in which they were set, so `hasRun` resolves after
    // the script's own timer has thrown its error.
    await page.evaluate(`new Promise((hasRun) => { ${script}; setTimeout(hasRun) })`);
    await page.evaluate("judgeNow()");
  });
  expect(await readOrders()).toBe(people);
  await waitForOffer("Eva");
  await returnCode({ since, isRedo: true, at: at + 1 });
  expect(await readNames()).toBe("Anna,Ben,Eva");
});

test("entries that are brought back to code which then shows an empty page can be exchanged again", async () => {
  await enterAndChange("read()");
  await save(["Anna", "Ben", "Eva"]);
  await page.goto(page.url());
  await whenKept();
  await save(["Anna", "Ben"]);
  // The list with Eva displaces the one with just Anna and Ben. That one must still be on offer
  // after the code has failed, or the user couldn't change his mind.
  await bringBack("Eva");
  await page.evaluate(showNothing);
  await waitForOffer("Ben");
});

test("a redo takes back what its undo has offered, also of a list that had long stood there", async () => {
  await save(["Anna", "Ben"]);
  await page.goto(page.url());
  await judgeNow();
  const since = Date.now();
  await enterAndChange("save(read().map(({ name }) => ({ name: `${name} Rossi` })))");
  await save(["Anna Rossi", "Ben Rossi", "Eva"]);
  await returnCodeOnly({ since, at: Date.now() });
  await waitForOffer("Ben");
  // `period.others` keeps what was on offer before a return. The redo finds its undo by the same
  // `since` and the opposite `isRedo`, and starts again from that earlier state, so Ben's offer
  // disappears.
  await returnCodeOnly({ since, isRedo: true, at: Date.now() });
  await waitForNoOffer();
});

test("an undo offers what has come since newer code has moved a list to another name", async () => {
  const since = Date.now();
  await enterAndChange(
    "localStorage.setItem('all', JSON.stringify(read())); localStorage.removeItem('orders')",
  );
  const withEmil = '[{"name":"Anna"},{"name":"Ben"},{"name":"Emil"}]';
  await page.evaluate(`localStorage.setItem("all", '${withEmil}')`);
  // `orders` comes back because the newer code removed it. `all` contains everything `orders` had,
  // and Emil besides, so `followCode` adds a copy in which that longer list stands under the name
  // `orders`. This is why Emil can be brought back there.
  await returnCode({ since, at: Date.now() });
  expect(await readOrders()).toBe(people);
  await waitForOffer("Emil");
  await bringBack("Emil");
  expect(await readOrders()).toBe(withEmil);
});

test("a redo leaves no entry twice where its code moves those again that the undo had brought back", async () => {
  const since = Date.now();
  // Appends to `all` instead of overwriting it. If `all` still holds Anna and Ben when the undo
  // has brought `orders` back, a second run makes four entries out of two.
  const move = `{
    const { all = "[]", orders = "[]" } = localStorage;
    localStorage.setItem("all", JSON.stringify([...JSON.parse(all), ...JSON.parse(orders)]));
    localStorage.removeItem("orders");
  }`;
  await enterAndChange(move);
  const at = Date.now();
  await returnCode({ since, at });
  expect(await readOrders()).toBe(people);
  // It begins before it is told.
  await changeCode(at + 1);
  await page.evaluate(move);
  // The redo has to set `all` back to what the newer code had left before the undo, and not keep
  // what its second run has just made of it.
  await returnCode({ since, isRedo: true, at: at + 1 });
  expect(await page.evaluate("[localStorage.all, localStorage.orders]")).toEqual([
    people,
    undefined,
  ]);
});

/**
 * Runs `change` with `orders` as the open store and resolves when the transaction is complete, not
 * when a single request succeeds. The requests must be made at once, since a transaction ends by
 * itself when none is pending. Entries are keyed by `name`, so a `put` of the same name replaces
 * the former one.
 */
const inDatabase = (change: string) => `new Promise((hasChanged) => {
  const opening = indexedDB.open("orders", 1);
  opening.onupgradeneeded = () => opening.result.createObjectStore("orders", { keyPath: "name" });
  opening.onsuccess = () => {
    const orders = opening.result.transaction("orders", "readwrite").objectStore("orders");
    ${change};
    orders.transaction.oncomplete = hasChanged;
  };
})`;

test.each([
  ["nothing where newer code has only added to the entries of a database", "null", false],
  [
    "the entries of a database of which newer code may have dropped the photos",
    "new Blob(['a'])",
    true,
  ],
])("an undo offers %s", async (_, photo, isOffered) => {
  const since = Date.now();
  await page.evaluate(inDatabase(`orders.put({ name: "Anna", photo: ${photo} })`));
  await enterAndChange(
    inDatabase('orders.clear(); orders.put({ name: "Anna", photo: null, day: 1 })'),
  );
  await page.evaluate(inDatabase('orders.put({ name: "Emil", photo: null, day: 2 })'));
  // With `null` as the photo, Anna's new entry lacks nothing of the former one. With a `Blob`,
  // `hasFiles` is enough for an offer, because the contents of files aren't compared.
  await returnCodeOnly({ since, at: Date.now() });
  await (isOffered ? waitForOffer("Anna") : waitForNoOffer());
});

// Two rounds, so that the second undo can't bring back what was deleted before the first. In each
// round the code is judged before the user deletes, which keeps the deletion out of what the code
// has done by itself.
test("each undo leaves what the user has deleted in an app that has only a database", async () => {
  // Copies are made when code takes something.
  const begin = async () => {
    await changeCode();
    await page.evaluate(inDatabase('orders.delete("")'));
  };
  await page.evaluate(inDatabase('orders.put({ name: "Anna" }); orders.put({ name: "Ben" })'));
  for (const name of ["Anna", "Ben"]) {
    const since = Date.now();
    await begin();
    await judgeNow();
    await page.evaluate(inDatabase(`orders.delete("${name}")`));
    await returnCodeOnly({ since, at: Date.now() });
    await begin();
    await judgeNow();
  }
  // The promise of `inDatabase` doesn't carry the count, so it goes through `window.left`. It is
  // set in time, as a request succeeds before its transaction completes.
  await page.evaluate(
    inDatabase("orders.count().onsuccess = ({ target }) => (window.left = target.result)"),
  );
  expect(await page.evaluate("left")).toBe(0);
});

test("an undo offers what has come since newer code has moved a list into a database", async () => {
  const since = Date.now();
  await enterAndChange(
    `const all = read(); localStorage.removeItem("orders"); ${inDatabase("for (const one of all) orders.put(one)")}`,
  );
  await page.evaluate(inDatabase('orders.put({ name: "Emil", photo: new Uint8Array(1_000_000) })'));
  // As a list is put back, `followCode` also searches the lists in databases for one that has gone
  // on from it. Emil is found there, though no other list in `localStorage` mentions him.
  await returnCode({ since, at: Date.now() });
  expect(await readOrders()).toBe(people);
  await waitForOffer("Emil");
  await bringBack("Emil");
  // A list in `localStorage` is JSON text, and the binary photo doesn't come along: the entry
  // returns with `null` in its place.
  const withEmil = '[{"name":"Anna"},{"name":"Ben"},{"name":"Emil","photo":null}]';
  expect(await readOrders()).toBe(withEmil);
});

test("a list that the user has brought back is offered no more where its code moves it into a database", async () => {
  await enterAndChange("localStorage.removeItem('orders')");
  await waitForOffer("Anna");
  await bringBack("Anna");
  // `orders` disappears from `localStorage`, but its entries now stand in the database.
  // `judgeCode` counts an entry as lost only if it is missing there as well.
  await page.evaluate(
    inDatabase(`
      for (const one of JSON.parse(localStorage.orders)) orders.put(one);
      localStorage.removeItem("orders")`),
  );
  await waitForNoOffer();
});

test("a loss is known though the page was too busy to tell it as its frame was removed", async () => {
  const since = Date.now();
  await enterAndChange("read()");
  // The page has judged what it began with.
  await waitForNoOffer();
  await whenKept();
  const at = Date.now() + 1;
  await changeCode(at);
  // Holds the lock for as long as this page lives: `isHeld` receives the inner promise's
  // `resolve`, which nobody calls, so the lock is never released by hand. The test goes on as soon
  // as the lock is granted.
  await page.evaluate(`new Promise((isHeld) => {
    navigator.locks.request("morvint-kept", () => new Promise(isHeld));
  })`);
  // The snapshot is taken in a microtask right after the write. At `pagehide` the session's
  // storage is set back to it, so just what was noted together with the write reaches the next
  // page.
  await page.evaluate(`{
    localStorage.setItem("orders", "[]");
    queueMicrotask(() => {
      const left = { ...sessionStorage };
      // As if the page had not heard of its end.
      addEventListener("pagehide", () => {
        sessionStorage.clear();
        Object.assign(sessionStorage, left);
      });
    });
  }`);
  await panel.evaluate("received.splice(0)");
  await page.goto(page.url());
  await changeCode(at);
  await page.evaluate(`localStorage.setItem("orders", "[]")`);
  await waitForOffer("Anna");
  await returnCode({ since, at: at + 1000 });
  expect(await readOrders()).toBe(people);
});

/** Ends each wait of the page at once that begins from now on. */
const endWaits = `{
  const start = setTimeout;
  setTimeout = (run) => start(run);
}`;

test("an app that saves by itself leaves what an undo brings back, however long its next page takes", async () => {
  const since = Date.now();
  await enterAndChange("save([])");
  // `endWaits` replaces `setTimeout` alone, so this interval keeps running and saves the app's own
  // list again and again, also over what the undo puts back.
  await page.evaluate(`${endWaits} {
    const { orders } = localStorage;
    setInterval(() => localStorage.setItem("orders", orders));
  }`);
  // Holds the next page back for half a second, during which the old one goes on saving. As its
  // waits end at once, it can't rely on a fixed time being long enough.
  await panel.route(`${proxyUrl}/`, async (route) => {
    await new Promise((resolve) => setTimeout(resolve, 500));
    await route.continue();
  });
  await returnCode({ since, at: Date.now() });
  await panel.unrouteAll();
  expect(await readOrders()).toBe(people);
});

test("an app saves again when the user stays on its page and goes on", async () => {
  const since = Date.now();
  await enterAndChange("save([])");
  await page.evaluate(`${endWaits} onbeforeunload = (event) => event.preventDefault()`);
  // Listens before the message is posted, because the dialog can open before a later call would
  // begin to wait for it.
  const asked = panel.waitForEvent("dialog");
  await post({ type: "morvint-code-went-back", isRedo: false, since, at: Date.now() });
  await (await asked).dismiss();
  // Lets a turn of timers pass after the dialog was dismissed, so that what the page had put off
  // until after its leaving can run before the user goes on.
  await page.evaluate("onbeforeunload = null; new Promise((resolve) => setTimeout(resolve))");
  await page.click("text=First");
  await page.evaluate(`localStorage.setItem("orders", "[]")`);
  expect(await readOrders()).toBe("[]");
});

test("an undo returns what code has just replaced, also where the session's storage has no room for it", async () => {
  const since = Date.now();
  await enterAndChange("read()");
  await changeCode();
  // Fills the session's storage with 5 * 2 ** 20 - 100 = 5,242,780 characters. The lock is held
  // until `release()`, a global that the later `evaluate` calls.
  await page.evaluate(`new Promise((isHeld) => {
    sessionStorage.photos = "x".repeat(5 * 2 ** 20 - 100);
    navigator.locks.request("morvint-kept", () => new Promise((end) => isHeld(release = end)));
  })`);
  // `at` lies a second ahead of the periods so far, so `findReturn` adds a new one for it. The
  // code's write comes after the page has handled the message but before the lock is free, and
  // must not stand in the end.
  await returnCode({ since, at: Date.now() + 1000 }, async () => {
    await handled();
    await page.evaluate(`localStorage.setItem("orders", "[]"), release()`);
  });
  expect(await readOrders()).toBe(people);
});

test("what new code does as its update takes a field away is not what the user has entered", async () => {
  await page.evaluate("document.body.append(document.createElement('textarea'))");
  await page.locator("textarea").pressSequentially("Call Anna");
  await page.evaluate("localStorage.setItem('notes', 'Call Anna')");
  const since = Date.now();
  await changeCode();
  // The field and the note are both changed by the new code, shortly after the user has typed.
  // That nearness in time must not make the overwritten note count as his own doing.
  await page.evaluate(
    "document.querySelector('textarea').remove(), localStorage.setItem('notes', '')",
  );
  await waitForOffer("Call Anna");
  await returnCode({ since, at: Date.now() + 1000 });
  expect(await page.evaluate("localStorage.notes")).toBe("Call Anna");
});

test("an undo brings a list back that newer code has taken away before a further edit", async () => {
  const since = Date.now();
  await enterAndChange("localStorage.removeItem('orders')");
  await changeCode();
  await judgeNow();
  const at = Date.now() + 1;
  // It begins before it is told.
  await changeCode(at + 1);
  // The period that began at `at + 1` is the one in which the code has returned. `findReturn`
  // takes the present state from the first copy of that period, so this later write isn't mistaken
  // for a list that the user has emptied.
  await page.evaluate("localStorage.setItem('orders', '[]')");
  await whenKept();
  await returnCode({ since, at });
  expect(await readOrders()).toBe(people);
});

/** As code does that stores its whole list, or state, as one record. */
const inRecord = (run: string) => `new Promise((hasRun) => {
  const opening = indexedDB.open("state", 1);
  opening.onupgradeneeded = () => opening.result.createObjectStore("state");
  opening.onsuccess = () => {
    const state = opening.result.transaction("state", "readwrite").objectStore("state");
    const save = (...orders) => state.put({ orders, version: 1 }, "state");
    const answer = ${run};
    state.transaction.oncomplete = () => hasRun(answer.result);
  };
})`;

// Both rows change the record after a click, so the time of the change can't tell them apart. In
// the first, Anna keeps her form and Ben is simply gone; in the second, all entries lack `name`,
// which a user can't bring about by deleting.
test.each([
  [
    "leaves it where the user has soon deleted an entry",
    "save({ name: 'Anna' })",
    [{ name: "Anna" }],
  ],
  [
    "brings it back where newer code has renamed a field",
    "save({ title: 'Anna' }, { title: 'Ben' }, { title: 'Eva' })",
    [{ name: "Anna" }, { name: "Ben" }],
  ],
])("with a list within a record of a database, an undo %s", async (_, change, orders) => {
  await page.evaluate(inRecord("save({ name: 'Anna' }, { name: 'Ben' })"));
  const since = Date.now();
  await changeCode();
  await page.evaluate(inRecord("save({ name: 'Anna' }, { name: 'Ben' })"));
  await page.click("text=First");
  await page.evaluate(inRecord(change));
  await judgeNow();
  const at = Date.now();
  await post({ type: "morvint-code-went-back", isRedo: false, since, at });
  await handled();
  // Polls because the posted message doesn't wait for the database to be written. `version` goes
  // unchecked, but `orders` must agree in length, so Eva may not remain in the second row.
  await expect
    .poll(() => whenKept().then(() => page.evaluate(inRecord("state.get('state')"))))
    .toMatchObject({ orders });
});

test.each([
  ["saves over a list", "save()"],
  ["adds to it", "state.add([], 'more')"],
])("what returning code %s before the page is told is taken back", async (_, change) => {
  await page.evaluate(inRecord("save({ name: 'Anna' })"));
  const since = Date.now();
  await enterAndChange("localStorage.removeItem('orders')");
  const at = Date.now();
  await changeCode(at + 1);
  // The change runs before the page is told. `followCode` first reads what was replaced since the
  // period of the return began and puts that back, before it compares with the version that was
  // left.
  await returnCode({ since, at }, () => page.evaluate(inRecord(change)));
  // `getAll` shows the whole store, so a record added under another key would fail the test just
  // as a changed one would.
  expect(await page.evaluate(inRecord("state.getAll()"))).toEqual([
    { orders: [{ name: "Anna" }], version: 1 },
  ]);
});

test("a restore brings a list back as the version had last left it", async () => {
  const since = Date.now();
  await enterAndChange("localStorage.removeItem('orders')");
  const at = Date.now();
  await returnCode({ since, at, leaves: "new", brings: "old" });
  expect(await readOrders()).toBe(people);
  await save(["Emil"]);
  // Once a former return names the version in `leaves` or `brings`, `findReturn` goes by that name
  // and not by `since`. The shifted values of five seconds show this: "new" is found by the first
  // restore, which had left it, and "old" afterwards by this one, with Emil.
  await returnCode({ since: since - 5000, at: at + 1, leaves: "old", brings: "new" });
  expect(await readOrders()).toBeUndefined();
  // The restore of the version that the first one has made.
  await returnCode({ since: since + 5000, at: at + 2, leaves: "new", brings: "old" });
  expect(await readNames()).toBe("Emil");
});

/**
 * Puts the page into a look at the version before the change. The newer list is read before the
 * look begins, because `endLook` has to find exactly that one again, whatever was written in
 * between.
 */
async function lookAtFormer() {
  const since = Date.now();
  await enterAndChange("save(read().map(({ name }) => ({ person: name })))");
  const present = await readOrders();
  const at = Date.now();
  await returnCode({ since, isLook: true, at });
  expect(await readOrders()).toBe(people);
  const endLook = async () => {
    const end = { since: at, isLook: false, at };
    await returnCode(end);
    // The next page is told, too.
    await returnCodeOnly(end);
    expect(await readOrders()).toBe(present);
  };
  return { endLook };
}

// `orders` has lost its field `name` to the newer code, so the look shows it as the former version
// had left it. `customers` has kept its form, so Ole, added later, stays visible.
test("a version at which the user only looks has his entries, and those of another form as it had left them", async () => {
  const since = Date.now();
  await page.click("text=First");
  await page.evaluate(`localStorage.setItem("customers", '["Ida"]')`);
  await enterAndChange(toPersons);
  await page.evaluate(`localStorage.setItem("customers", '["Ida","Ole"]')`);
  await returnCode({ since, isLook: true, at: Date.now() });
  expect(await readOrders()).toBe(people);
  expect(await page.evaluate("localStorage.customers")).toBe('["Ida","Ole"]');
});

test("what code does to the entries during a look leaves his own as they are", async () => {
  const { endLook } = await lookAtFormer();
  // No click comes before this write, so it is the code's doing during the look: it must neither
  // reach the user's list nor be offered.
  await page.evaluate("localStorage.setItem('orders', '[]')");
  await endLook();
  expect(await page.evaluate("sessionStorage.orders")).toBeUndefined();
});

test.each([
  ["is named after it, and can come back", "Emil"],
  ["is named also if another entry says the same", "Anna"],
])("what the user enters during a look at a version %s", async (_, name) => {
  // They leave no room for a copy of all entries.
  await page.evaluate("localStorage.setItem('photos', JSON.stringify(['x'.repeat(3_000_000)]))");
  const { endLook } = await lookAtFormer();
  // In the second row this gives Anna, Ben, Anna. The added entry equals an existing one, so a
  // comparison by content alone would miss it, and the number of equal entries has to count.
  const entered = `[{"name":"Anna"},{"name":"Ben"},{"name":"${name}"}]`;
  await page.click("text=First");
  await page.evaluate(`localStorage.setItem("orders", '${entered}')`);
  // The files of the newer version come before the word that the look has ended.
  await page.goto(page.url());
  await page.evaluate(`localStorage.setItem("orders", '[{"person":"Emil"}]')`);
  await endLook();
  await waitForOffer(name);
  await bringBack(name);
  expect(await readOrders()).toBe(entered);
});

test("what the user enters during a look can come back after the program has ended", async () => {
  await lookAtFormer();
  // Read before the click in each round, so that the poll waits for a new value and isn't content
  // with the one kept for the previous name.
  const findKept = () => page.evaluate("sessionStorage['morvint-entered-in-look'] ?? ''");
  for (const name of ["Emil", "Ida"]) {
    const former = await findKept();
    await page.click("text=First");
    await page.evaluate(`localStorage.setItem("orders", '[{"name":"Anna"},{"name":"${name}"}]')`);
    // It is kept a second after he has last done something, however slow the computer is.
    await page.click("text=First");
    await expect.poll(findKept).not.toBe(former);
    await whenKept();
  }
  // Both the session's storage and `window.name` outlast a reload of the same page. With both
  // reset, the offer has to come from what was kept beyond the session.
  await page.evaluate("sessionStorage.clear(), (name = '')");
  await page.goto(page.url());
  await waitForOffer("Ida");
  // The second list has replaced the first, so no copy with Emil may be left over to be offered
  // beside it.
  expect((await listCopies()).filter(({ example }) => example.includes("Emil"))).toEqual([]);
  await bringBack("Ida");
  expect(await readOrders()).toBe('[{"name":"Anna"},{"name":"Ida"}]');
});
