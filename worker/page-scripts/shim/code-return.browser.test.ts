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
  returnCodeOnly,
  startEntriesPage,
  waitForLoss,
  waitForNoLoss,
  whenKept,
} from "../test-support/test-entries.ts";
import { handled, page, panel, post, proxyUrl } from "../test-support/test-page.ts";

startEntriesPage();

test.each([
  ["brought into another form", "save(read().map(({ name }) => ({ person: name })))"],
  ["deleted", "localStorage.removeItem('orders'); save([])"],
  ["replaced by the first entry that the user adds", "onclick = () => save([{ name: 'Emil' }])"],
])("an undo brings back what the code has %s, also in a later session", async (_, script) => {
  const since = Date.now();
  await enterAndChange(`localStorage.setItem("hasDoneIt", "true"); ${script}`);
  await changeCode();
  await whenKept();
  await page.evaluate("sessionStorage.clear()");
  await page.goto(page.url());
  const ofLaterAnswer = { since: Date.now(), at: Date.now() };
  await returnCodeOnly(ofLaterAnswer);
  expect(await readOrders()).not.toBe(people);
  await returnCode({ since, at: Date.now() });
  expect(await readOrders()).toBe(people);
  // Or the next answer would not do it again, or do it twice.
  expect(await page.evaluate("localStorage.hasDoneIt")).toBeUndefined();
});

test("a loss is known though the page was too busy to tell it as its frame was removed", async () => {
  const since = Date.now();
  await enterAndChange("read()");
  // The page has judged what it began with.
  await waitForNoLoss();
  await whenKept();
  const at = Date.now() + 1;
  await changeCode(at);
  await page.evaluate(`new Promise((isHeld) => {
    navigator.locks.request("morvint-kept", () => new Promise(isHeld));
  })`);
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
  await waitForLoss("Anna");
  await returnCode({ since, at: at + 1000 });
  expect(await readOrders()).toBe(people);
});

test("an undo names what was entered in a form that its code may not know, and a redo returns it", async () => {
  const enter = async (entries: unknown) => {
    await page.click("text=First");
    await page.evaluate(`localStorage.setItem("clients", '${JSON.stringify(entries)}')`);
  };
  const readClients = () => page.evaluate("JSON.parse(localStorage.clients)");
  const since = Date.now();
  const former = [{ id: 1, name: "Anna" }];
  const later = [
    { id: 2, person: "Eva" },
    { id: 1, person: "Anna" },
  ];
  await enter(former);
  await changeCode();
  await enter([{ id: 1, person: "Anna" }]);
  await enter(later);
  const at = Date.now();
  const expectAfter = async (step: number, isRedo: boolean, entries: unknown) => {
    await panel.evaluate("received.splice(0)");
    await returnCode({ since, isRedo, at: at + step });
    expect(await readClients()).toEqual(entries);
  };
  await expectAfter(0, false, former);
  await waitForLoss("Eva");
  for (const [text, entries] of [
    ["Eva", later],
    ["Anna", former],
  ] as const) {
    await bringBack(text);
    expect(await readClients()).toEqual(entries);
  }
  await expectAfter(1, true, later);
  await expectAfter(2, false, former);
  await waitForLoss("Eva");
  const withEmil = [...former, { id: 3, name: "Emil" }];
  await enter(withEmil);
  // Also when he has entered nothing since the last step: each one takes something out of his sight.
  for (const step of [3, 4, 5]) {
    const isRedo = step !== 4;
    await expectAfter(step, isRedo, isRedo ? later : withEmil);
    await waitForLoss(isRedo ? "Emil" : "Eva");
  }
});

test("an undo names a list in which only ticks are gone, until a redo returns them", async () => {
  const since = Date.now();
  await enterAndChange("save(read().map(({ name }) => ({ person: name, isPaid: false })))");
  const ticked = '[{"person":"Anna","isPaid":true},{"person":"Ben","isPaid":false}]';
  await page.evaluate(`localStorage.setItem("orders", '${ticked}')`);
  await whenKept();
  const at = Date.now();
  for (const isRedo of [false, true]) {
    await panel.evaluate("received.splice(0)");
    await returnCode({ since, isRedo, at: at + Number(isRedo) });
    expect(await readOrders()).toBe(isRedo ? ticked : people);
    await (isRedo ? waitForNoLoss() : waitForLoss("Anna, Ben"));
  }
});

/** Ends each wait of the page at once that begins from now on. */
const endWaits = `{
  const start = setTimeout;
  setTimeout = (run) => start(run);
}`;

test("an app that saves by itself leaves what an undo brings back, however long its next page takes", async () => {
  const since = Date.now();
  await enterAndChange("save(read().map(({ name }) => ({ person: name })))");
  await page.evaluate(`${endWaits} {
    const { orders } = localStorage;
    setInterval(() => localStorage.setItem("orders", orders));
  }`);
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
  await enterAndChange("save(read().map(({ name }) => ({ person: name })))");
  await page.evaluate(`${endWaits} onbeforeunload = (event) => event.preventDefault()`);
  const asked = panel.waitForEvent("dialog");
  await post({ type: "morvint-code-went-back", isRedo: false, since, at: Date.now() });
  await (await asked).dismiss();
  await page.evaluate("onbeforeunload = null; new Promise((resolve) => setTimeout(resolve))");
  await page.click("text=First");
  await page.evaluate(`localStorage.setItem("orders", "[]")`);
  expect(await readOrders()).toBe("[]");
});

test.each([
  ["has another form", "save(read().map(({ name }) => ({ person: name })))"],
  ["lacks what the code has taken away", "save(read().slice(1))"],
])("an undo leaves a list as the user has corrected it, though another %s", async (_, script) => {
  const enter = (customers: string) =>
    page.evaluate(`localStorage.setItem("customers", '${customers}')`);
  await page.click("text=First");
  await enter('[{"name":"Ida"},{"name":"Ole"}]');
  const since = Date.now();
  await enterAndChange(script);
  const corrected = '[{"name":"Ina"},{"name":"Ole"},{"name":"Emil"}]';
  await page.click("text=First");
  await enter(corrected);
  await judgeNow();
  await panel.evaluate("received.splice(0)");
  await returnCode({ since, at: Date.now() });
  expect(await readOrders()).toBe(people);
  expect(await page.evaluate("localStorage.customers")).toBe(corrected);
  // He knows what he has corrected.
  await waitForNoLoss();
});

test("a list in which an undo has taken back ticks is not named once they stand there again, among others", async () => {
  const since = Date.now();
  await enterAndChange("save(read().map(({ name }) => ({ person: name, isPaid: false })))");
  const ticked = '{"person":"Anna","isPaid":true},{"person":"Ben","isPaid":false}';
  await page.evaluate(`localStorage.setItem("orders", '[${ticked}]')`);
  await whenKept();
  await returnCode({ since, at: Date.now() });
  expect(await readOrders()).toBe(people);
  await waitForLoss("Anna, Ben");
  await panel.evaluate("received.splice(0)");
  await page.evaluate(`localStorage.setItem("orders", '[${ticked},{"person":"Emil"}]')`);
  await waitForNoLoss();
});

test("an undo returns what code has just replaced, also where the session's storage has no room for it", async () => {
  const since = Date.now();
  await enterAndChange("read()");
  await changeCode();
  await page.evaluate(`new Promise((isHeld) => {
    sessionStorage.photos = "x".repeat(5 * 2 ** 20 - 100);
    navigator.locks.request("morvint-kept", () => new Promise((end) => isHeld(release = end)));
  })`);
  await returnCode({ since, at: Date.now() + 1000 }, async () => {
    await handled();
    await page.evaluate(`localStorage.setItem("orders", "[]"), release()`);
  });
  expect(await readOrders()).toBe(people);
});

test("a list that only newer code knows goes with it, and comes back with it", async () => {
  const since = Date.now();
  await enterAndChange("read()", false);
  await judgeNow();
  // The answer that brings the list, and another one before the user has used it.
  for (const at of [since + 2000, since + 3000]) {
    await changeCode(at);
    await page.evaluate("localStorage.getItem('ideas')");
    await judgeNow();
  }
  const ideas = '["Paint","Sing"]';
  await page.click("text=First");
  await page.evaluate(`localStorage.setItem("ideas", '${ideas}')`);
  const withEmil = '[{"name":"Anna"},{"name":"Emil"}]';
  await page.evaluate(`localStorage.setItem("orders", '${withEmil}')`);
  await judgeNow();
  const at = since + 4000;
  for (const isRedo of [false, true]) {
    await returnCode({ since: since + 1, isRedo, at: at + Number(isRedo) });
    expect(await page.evaluate("localStorage.ideas")).toBe(isRedo ? ideas : undefined);
    expect(await readOrders()).toBe(withEmil);
    await (isRedo ? waitForNoLoss() : waitForLoss("Sing"));
  }
});

test("a redo returns the note that something was done once, though the page was judged as it ended", async () => {
  const since = Date.now();
  await enterAndChange(`localStorage.setItem("hasDoneIt", "true"); save([{ name: "Eva" }])`);
  const at = Date.now();
  await page.evaluate(`new Promise((isHeld) => {
    navigator.locks.request("morvint-kept", () => new Promise((end) => isHeld(release = end)));
  })`);
  await returnCode({ since, at }, async () => {
    await handled();
    await page.evaluate("judgeNow(), release()");
  });
  expect(await readOrders()).toBe(people);
  await returnCode({ since, isRedo: true, at: at + 1 });
  expect(await readOrders()).toBe('[{"name":"Eva"}]');
  // Or the code would do it again.
  expect(await page.evaluate("localStorage.hasDoneIt")).toBe("true");
});

test("an undo names what the user has moved into a list that its code does not know", async () => {
  const since = Date.now();
  await enterAndChange("read()");
  await page.evaluate(`(([anna, ben]) => {
    localStorage.setItem("orders", JSON.stringify([anna]));
    localStorage.setItem("paid", JSON.stringify([{ ...ben, isPaid: true }]));
  })(${people})`);
  await returnCode({ since, at: Date.now() });
  await waitForLoss("Ben");
  await bringBack("Ben, Anna");
  expect(await readOrders()).toBe(people);
});

test.each([
  ["begins", "const all = read(); save([]); save(all)"],
  ["goes on elsewhere in the app", "onclick = () => { const all = read(); save([]); save(all) }"],
])(
  "an undo keeps what is added in code that saves an empty list before the loaded one as it %s",
  async (_, script) => {
    const since = Date.now();
    const added = '[{"name":"Anna"},{"name":"Ben"},{"name":"Emil"}]';
    await enterAndChange(script);
    await whenKept();
    await page.click("text=Second");
    await page.evaluate(`onclick = null, localStorage.setItem("orders", '${added}')`);
    await returnCodeOnly({ since, at: Date.now() + 1000 });
    expect(await readOrders()).toBe(added);
  },
);

test("an undo takes no time from a clock that runs on in the changed code, but returns what that has lost", async () => {
  const since = Date.now();
  await page.evaluate("localStorage.seconds = 10, localStorage.notes = 'Call Anna'");
  await changeCode();
  await page.evaluate(`void (clock = setInterval(() => {
    localStorage.setItem("seconds", Number(localStorage.seconds) + 1);
    localStorage.setItem("notes", "Call Anna at " + localStorage.seconds);
  }, 200))`);
  await page.waitForFunction("Number(localStorage.seconds) > 30");
  // What the app saves by itself, its new code can lose all the same.
  await page.evaluate("clearInterval(clock), localStorage.setItem('notes', '')");
  await returnCode({ since, at: Date.now() + 1000 });
  expect(await page.evaluate("Number(localStorage.seconds)")).toBeGreaterThan(30);
  expect(await page.evaluate("localStorage.notes")).toBe("Call Anna");
});

test("what new code does as its update takes a field away is not what the user has entered", async () => {
  const since = Date.now();
  await page.evaluate("document.body.append(document.createElement('textarea'))");
  await page.locator("textarea").pressSequentially("Call Anna");
  await page.evaluate("localStorage.setItem('notes', 'Call Anna')");
  await changeCode();
  await page.evaluate(
    "document.querySelector('textarea').remove(), localStorage.setItem('notes', '')",
  );
  await returnCode({ since, at: Date.now() + 1000 });
  expect(await page.evaluate("localStorage.notes")).toBe("Call Anna");
});

test("each restore returns the entries as its code has left them, also those that the former code was not to have", async () => {
  const since = Date.now();
  await enterAndChange("save(read().map(({ name }) => ({ person: name })))");
  const later = await readOrders();
  const restore = async (
    codeReturn: { at: number; leaves: string; brings: string; since?: number },
    entries: unknown,
  ) => {
    await returnCode({ since, ...codeReturn });
    expect(await readOrders()).toBe(entries);
  };
  const at = Date.now();
  await restore({ at, leaves: "new", brings: "old" }, people);
  await restore({ at: at + 1, since: since - 5000, leaves: "old", brings: "new" }, later);
  // The restore of the version that the first one has made.
  await restore({ at: at + 2, since: since + 5000, leaves: "new", brings: "old" }, people);
  await page.click("text=First");
  await page.evaluate(`localStorage.setItem("orders", '[{"name":"Emil"}]')`);
  await whenKept();
  // An answer changes the restored version.
  await changeCode();
  await page.evaluate(`localStorage.setItem("orders", '[{"person":"Emil"}]')`);
  await whenKept();
  await restore({ at: Date.now() + 1000, leaves: "newer", brings: "old" }, '[{"name":"Emil"}]');
});

test("a restore keeps what the user has entered since, though code that was undone had changed the entries", async () => {
  const start = Date.now();
  await enterAndChange("", false);
  await page.click("text=First");
  const since = Date.now();
  await changeCode(since + 1);
  await page.evaluate(`localStorage.setItem("orders", '[{"person":"Anna"}]')`);
  await returnCode({ since, at: Date.now() });
  expect(await readOrders()).toBe(people);
  const withEmil = '[{"name":"Anna"},{"name":"Emil"}]';
  await page.click("text=First");
  await page.evaluate(`localStorage.setItem("orders", '${withEmil}')`);
  await whenKept();
  await returnCodeOnly({ since: start, at: Date.now() + 1000 });
  expect(await readOrders()).toBe(withEmil);
});

test.each([
  ["", false],
  [", nor when he had it back after the undo", true],
])("a redo names no former form of what the user sees again%s", async (_, isWanted) => {
  const since = Date.now();
  await enterAndChange("save(read().map(({ name }) => ({ person: name })))");
  const later = '[{"person":"Anna"},{"person":"Ben"},{"person":"Emil"}]';
  await page.evaluate(`localStorage.setItem("orders", '${later}')`);
  const at = Date.now();
  for (const isRedo of [false, true]) {
    await panel.evaluate("received.splice(0)");
    // Once he has it back, the redo has nothing to change.
    const tellReturn = isRedo && isWanted ? returnCodeOnly : returnCode;
    await tellReturn({ since, isRedo, at: at + Number(isRedo) });
    expect(await readOrders()).toBe(isRedo ? later : people);
    await (isRedo ? waitForNoLoss() : waitForLoss("Emil"));
    if (isRedo || !isWanted) continue;
    await bringBack("Emil");
    expect(await readOrders()).toBe(later);
  }
});

test("the undo after a redo names no examples with which the newer code begins", async () => {
  const since = Date.now();
  const examples = '[{"name":"Example"}]';
  await enterAndChange(`localStorage.setItem("orders", '${examples}')`);
  const at = Date.now();
  const withEmil = '[{"name":"Anna"},{"name":"Ben"},{"name":"Emil"}]';
  for (const [step, entries] of [people, examples, withEmil].entries()) {
    await panel.evaluate("received.splice(0)");
    await returnCode({ since, isRedo: step === 1, at: at + step });
    expect(await readOrders()).toBe(entries);
    if (step === 1) await waitForLoss("Emil");
    if (step > 0) continue;
    await page.click("text=First");
    await page.evaluate(`localStorage.setItem("orders", '${withEmil}')`);
    await whenKept();
  }
  await waitForNoLoss();
});

test("an undo names what the user has entered since code has moved the list into a database", async () => {
  const since = Date.now();
  const inDatabase = (change: string) => `new Promise((hasChanged) => {
    const opening = indexedDB.open("orders", 1);
    opening.onupgradeneeded = () => opening.result.createObjectStore("orders", { keyPath: "name" });
    opening.onsuccess = () => {
      const orders = opening.result.transaction("orders", "readwrite").objectStore("orders");
      ${change};
      orders.transaction.oncomplete = hasChanged;
    };
  })`;
  await enterAndChange(
    `const all = read(); localStorage.removeItem("orders"); ${inDatabase("for (const one of all) orders.put(one)")}`,
  );
  await page.evaluate(inDatabase('orders.put({ name: "Emil", photo: new Uint8Array(1_000_000) })'));
  await returnCode({ since, at: Date.now() });
  expect(await readOrders()).toBe(people);
  await waitForLoss("Emil");
  // After a redo, the code moves the list once more, and shows what the database has.
  await page.evaluate("localStorage.removeItem('orders')");
  await page.goto(page.url());
  await waitForNoLoss();
  await bringBack("Emil");
  const withEmil = '[{"name":"Anna"},{"name":"Ben"},{"name":"Emil","photo":null}]';
  expect(await readOrders()).toBe(withEmil);
});

/** Shows a version from before code that has brought the entries into another form. */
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

test("a version at which the user only looks gets the entries in its own form, and leaves his as they are", async () => {
  const { endLook } = await lookAtFormer();
  await page.evaluate("localStorage.setItem('orders', '[]')");
  await endLook();
  expect(await page.evaluate("sessionStorage.orders")).toBeUndefined();
});

test.each([
  ["is named after it, and can come back", "Emil"],
  ["is named also if another entry says the same", "Anna"],
])("what the user enters during a look at a version %s", async (_, name) => {
  const { endLook } = await lookAtFormer();
  const entered = `[{"name":"Anna"},{"name":"Ben"},{"name":"${name}"}]`;
  await page.click("text=First");
  await page.evaluate(`localStorage.setItem("orders", '${entered}')`);
  // The files of the newer version come before the word that the look has ended.
  await page.goto(page.url());
  await page.evaluate(`localStorage.setItem("orders", '[{"person":"Emil"}]')`);
  await endLook();
  await waitForLoss(name);
  await bringBack(name);
  expect(await readOrders()).toBe(entered);
});

test("what the user enters during a look can come back after the program has ended", async () => {
  await lookAtFormer();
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
  await page.evaluate("sessionStorage.clear(), (name = '')");
  await page.goto(page.url());
  await waitForLoss("Ida");
  expect((await listCopies()).filter(({ example }) => example.includes("Emil"))).toEqual([]);
  await bringBack("Ida");
  expect(await readOrders()).toBe('[{"name":"Anna"},{"name":"Ida"}]');
});

test("a restore names what was entered before it, and during a look at that version", async () => {
  const since = Date.now();
  const save = (entries: unknown) =>
    page.evaluate(`localStorage.setItem("orders", '${JSON.stringify(entries)}')`);
  await enterAndChange("save(read().map(({ name }) => ({ person: `Dr. ${name}` })))");
  await save([{ person: "Dr. Anna" }, { person: "Dr. Ben" }, { person: "Emil" }]);
  const at = Date.now();
  await changeCode();
  const withoutNames = [{ name: "" }, { name: "" }, { name: "" }];
  await save(withoutNames);
  await page.click("text=First");
  await save([...withoutNames, { name: "Ida" }]);
  await returnCode({ since, at });
  expect(await readOrders()).toBe(people);
  await waitForLoss("Emil");
  await waitForLoss("Ida");
});
