/*
 * Runs an app of a few small modules on a Vite server, shows it through the preview proxy in the
 * frame of a panel page, and checks in Chromium what becomes of the page when modules change. A
 * test opens the panel anew, writes a new module text, tells Vite of it, and waits for the
 * messages that the page posts to the panel or for text in the page. Typed text and global
 * variables show whether the document is still the same. Server, browser and module texts are
 * shared by all tests, so the texts that one test leaves are those with which the next begins.
 */
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { readFile } from "node:fs/promises";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Browser, chromium, type Page } from "@playwright/test";
import { createServer, type Plugin, type ViteDevServer } from "vite";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { PageMessage } from "#bridge/shared/preview-page/messages.ts";
import { headlessBrowser } from "#testing/browser-flags.ts";
import { writeFiles } from "#testing/files.ts";
import { buildPageScripts } from "../../scripts/page-scripts.ts";
import { createInjector } from "../preview-proxy/inject.ts";
import { readResources } from "../preview-proxy/resources.ts";
import { createProxyServer } from "../preview-proxy/server.ts";
import { Upstream } from "../preview-proxy/upstream.ts";

const folder = mkdtempSync(join(tmpdir(), "hot-updates-"));
const app = join(folder, "app");
/**
 * Vite watches none of the files, so that it hears of each change just once, and has done so when this
 * returns: a page that is loaded next would else count a late change as one that it has missed.
 */
async function change(file: string, text: string): Promise<void> {
  // Undefined as long as no page has asked for the module. Then there is no update to wait for,
  // and the written file is simply read at the first request.
  const changedAt = () => vite.moduleGraph.urlToModuleMap.get(`/${file}`)?.lastHMRTimestamp;
  const before = changedAt();
  writeFiles(app, { [file]: text });
  // Stands in for the watcher, which is told in `beforeAll` to ignore these files. Without this
  // line Vite would go on serving the text it has cached.
  vite.watcher.emit("change", join(app, file));
  if (before !== undefined) await expect.poll(changedAt).toBeGreaterThan(before);
}
const titleModule = (title: string) => `export const title = ${JSON.stringify(title)};`;
const setTitle = (title: string) => change("title.js", titleModule(title));

/** Keeps a page waiting for its last module. */
let hold: ((goOn: () => void) => void) | undefined;
const holdPlugin: Plugin = {
  name: "hold",
  // Returns no function, so the middleware comes before Vite's own and can stop a request before
  // the file is served.
  configureServer({ middlewares }) {
    // `hold` is looked up at each request. While it is undefined, the request goes on at once;
    // otherwise `hold` gets `next`, and nothing is answered until the test calls it.
    middlewares.use("/last.js", (_request, _response, next) => (hold ?? ((goOn) => goOn()))(next));
  },
};

/** Keeps the server busy with the text of "component.js", which it has already read. */
let prepare: (() => Promise<null>) | undefined;
const preparePlugin: Plugin = {
  name: "prepare",
  // Vite reads a file before it transforms it, so a change made while this promise is open does
  // not alter the text in hand. Null, as the result or in the promise, leaves the text as it is.
  transform: (_text, id) => (id.endsWith("/component.js") ? prepare?.() : null),
};
/** As Vite's plugin for React has it, the module imports itself. */
const componentModule = (text: string) => `import * as itself from "/component.js";
  document.querySelector("h2").textContent = ${JSON.stringify(text)};
  import.meta.hot.accept();`;
/** As React does with a component that has got a further state, a moment after the update. */
const formModule = (label: string) => `setTimeout(() => {
    document.querySelector("form").innerHTML =
      '<b>Anna</b><input name="customer"><input name="phone"><button>Send</button> ${label}';
  }, 16);
  import.meta.hot.accept();`;
const changeComponent = (text: string) => change("component.js", componentModule(text));

let vite: ViteDevServer;
let proxy: ReturnType<typeof createProxyServer>;
let browser: Browser;
let panel: Page;
/**
 * Looked up at each call, since every `open` makes a new frame. It is null until the panel has its
 * iframe, for which `open` waits.
 */
const page = () => panel.frame("app")!;

// The order matters: the proxy needs the address on which Vite listens, the page scripts must be
// built before they are read from the same folder, and the panel's HTML contains the port that the
// proxy has got.
beforeAll(async () => {
  writeFiles(app, {
    "title.js": titleModule("First"),
    "component.js": componentModule("First"),
    "index.html": `<h1></h1><h2></h2><input><form></form><script type="module" src="/main.js"></script>`,
    "main.js": `import "./heading.js"; import "./component.js"; import "./form.js"; import "./picky.js"; import "./last.js";`,
    "form.js": formModule("First"),
    "picky.js": `import.meta.hot.accept(() => import.meta.hot.invalidate());`,
    "heading.js": `import { title } from "./title.js";
      document.querySelector("h1").textContent = title;
      if (title === "Broken")
        import.meta.hot.on("vite:afterUpdate", () => setTimeout(() => { throw new Error("Broken"); }));
      import.meta.hot.accept();`,
    "last.js": "",
  });
  vite = await createServer({
    root: app,
    configFile: false,
    plugins: [holdPlugin, preparePlugin],
    server: { watch: { ignored: ["**/*.{js,ts}"] } },
    logLevel: "silent",
  });
  await vite.listen(0);
  await buildPageScripts(folder);
  const resources = readResources(folder, () => {});
  const targetOrigin = new URL(vite.resolvedUrls!.local[0]!).origin;
  proxy = createProxyServer({
    upstream: new Upstream({ targetOrigin, fixedHeaders: {} }),
    panelOrigin: "http://localhost:* http://127.0.0.1:*",
    serviceWorker: resources.get("velkrin-studio-sw.js"),
    injector: createInjector(resources, "", () => {}),
  });
  // Port 0 lets the system choose a free one, which is known only after this event.
  await once(proxy.listen(0, "localhost"), "listening");
  const { port } = proxy.address() as AddressInfo;
  // The panel comes straight from Vite and only the frame from the proxy, so the two have
  // different origins. What stands behind the panel's `#` is the path that the frame opens. In
  // "webpack.html" the picture's address is that of the module which `hold` can stop, which keeps
  // that page from being loaded.
  writeFiles(app, {
    "public/panel.html": `<script>
        received = [];
        // The page of the former test may still send something.
        onmessage = ({ source, data }) => source === frames.app && received.push(data.type);
      </script><iframe name="app"></iframe><script>
        frames.app.location = "http://localhost:${port}/" + location.hash.slice(1);
      </script>`,
    "public/webpack.html": `<head></head><script>webpackHotUpdateshop = () => {};</script><img src="/last.js">`,
  });
  browser = await chromium.launch({ executablePath: headlessBrowser });
  panel = await browser.newPage();
  // Zero switches Playwright's own limit off, so that the longer limit of the test runner decides
  // when a wait has failed.
  panel.setDefaultTimeout(0);
});
afterAll(async () => {
  await browser.close();
  // `close` alone lets connections that are still in use go on, so they are ended as well.
  proxy.close().closeAllConnections();
  await vite.close();
  rmSync(folder, { recursive: true });
});

/**
 * Opens the panel with the given path in its frame and returns as soon as the frame exists, not
 * when the app has loaded. Tests that hold a request back depend on that.
 */
async function open(path = ""): Promise<void> {
  // An address that differs from the present one only behind the `#`, or not at all, would not
  // load the document anew. The detour also gives each test an empty `received`.
  await panel.goto("about:blank");
  const address = `${vite.resolvedUrls!.local[0]}panel.html#${path}`;
  await panel.goto(address, { waitUntil: "commit" });
  await expect.poll(page).not.toBeNull();
}

/**
 * Searches everything received since the list was last emptied. A test that waits for a second
 * message of the same type must therefore empty the list first, or this returns at once.
 */
const hears = (type: PageMessage["type"]) => panel.waitForFunction(`received.includes("${type}")`);

// "title.js" accepts no updates itself, so Vite passes its change on to "heading.js", which
// imports it and does. That module sets the heading again and leaves the typed "Ada" alone.
test("a page tells that it takes updates over, and does so with its state", async () => {
  await open();
  await hears("morvint-page-takes-updates");
  await page().locator("input").first().fill("Ada");
  await setTitle("Second");
  await page().getByText("Second").waitFor();
  expect(await page().locator("input").first().inputValue()).toBe("Ada");
});

test("a page loads anew with code that loads other stored entries, and keeps its state with the next", async () => {
  const loadModule = (title: string, load: string) =>
    change("title.js", `${titleModule(title)}\nexport const load = () => ${load};`);
  const read = `localStorage.getItem("orders")`;
  await loadModule("Full", read);
  await open();
  await hears("morvint-page-takes-updates");
  // A global variable ends with its document. If it is gone later, the page has loaded anew; if it
  // is still there, the page has taken the update over.
  await page().evaluate("isFormer = true");
  await loadModule("Emptied", `localStorage.removeItem("orders") ?? ${read}`);
  await page().waitForFunction("!window.isFormer");
  await open();
  await hears("morvint-page-takes-updates");
  await page().evaluate("isFormer = true");
  await panel.evaluate("received.length = 0");
  // Differs from "Emptied" in the title only. The code that loads the entries is the same as
  // before, so this time the page has to keep its state.
  await loadModule("Further", `localStorage.removeItem("orders") ?? ${read}`);
  await page().getByText("Further").waitFor();
  await hears("morvint-page-takes-updates");
  expect(await page().evaluate("window.isFormer")).toBe(true);
  // The leading `0;` completes `load`, so that the store follows as code of its own. "Stored" and
  // "Renamed" then differ in title and store name, and the new name alone must lead to a reload.
  const storeNamed = (name: string) =>
    `0;\nconst persist = (load) => load;\nexport const store = persist(() => ({\n}), { name: "${name}" })`;
  for (const [title, load] of [
    ["Converted", `localStorage.removeItem("orders") ?? ${read}?.trim()`],
    ["Stored", storeNamed("orders")],
    ["Renamed", storeNamed("bookings")],
  ] as const) {
    await open();
    await hears("morvint-page-takes-updates");
    await page().evaluate("isFormer = true");
    await loadModule(title, load);
    await page().waitForFunction("!window.isFormer");
  }
  // Leaves "title.js" without any loading code, so that the next test does not start with the
  // store.
  await setTitle("Former");
});

// The 200 entries are added one by one, each in its own transaction, and the stored list is
// removed only after the last. A reload after 50 of them would find the list still there and add
// all 200 again, which makes 250. A count of exactly 200 shows that the reload waited for the end.
test("code that moves a list into a database does so before the page loads anew", async () => {
  const load = 'export const load = () => localStorage.getItem("orders");';
  await change("title.js", `${titleModule("Stored")}\n${load}`);
  await open();
  await hears("morvint-page-takes-updates");
  await page().evaluate(
    "localStorage.setItem('orders', JSON.stringify(Array(200).fill('Anna'))), (isFormer = true)",
  );
  const move = `
    const open = indexedDB.open("orders", 1);
    open.onupgradeneeded = () => open.result.createObjectStore("orders", { autoIncrement: true });
    open.onsuccess = async () => {
      const change = (act) => new Promise((resolve) => {
        act(open.result.transaction("orders", "readwrite").objectStore("orders")).onsuccess = resolve;
      });
      for (const order of JSON.parse(localStorage.getItem("orders") ?? "[]"))
        await change((orders) => orders.add(order));
      localStorage.removeItem("orders");
      await change((orders) => orders.count()).then(({ target }) => (window.moved = target.result));
    };`;
  await change("title.js", `${titleModule("Moved")}\n${move}`);
  // Both are needed: the first part is true only in the new document, the second once the code has
  // run there as well and counted the entries.
  await page().waitForFunction("!window.isFormer && window.moved");
  expect(await page().evaluate("moved")).toBe(200);
  await setTitle("Former");
});

test("fields that an update makes anew hold what the user has typed", async () => {
  await open();
  await hears("morvint-page-takes-updates");
  const [customer, phone] = ["customer", "phone"].map((name) => page().locator(`[name=${name}]`));
  await phone!.fill("01711");
  // Filled last, so that this field has the focus when the update comes. The check of
  // `document.activeElement` below relies on it.
  await customer!.fill("Ada");
  await change("form.js", formModule("Renewed"));
  await page().getByText("Renewed").waitFor();
  await expect.poll(() => customer!.inputValue()).toBe("Ada");
  expect(await phone!.inputValue()).toBe("01711");
  expect(await customer!.evaluate((field) => field === document.activeElement)).toBe(true);

  // Sent, the text may be on its way. The next one is not.
  await page().evaluate(`document.querySelector("form").onsubmit = () => false`);
  await page().getByText("Send").click();
  await change("form.js", formModule("Sent"));
  await page().getByText("Sent").waitFor();
  // That a text does not come back cannot be polled for, as the field is empty at first in any
  // case. The wait is much longer than the 16 ms after which the form is made anew.
  await page().evaluate(() => new Promise((resolve) => setTimeout(resolve, 200)));
  expect(await phone!.inputValue()).toBe("");
  await page().getByText("Send").click();
  await phone!.fill("01713");
  await change("form.js", formModule("Next"));
  await page().getByText("Next").waitFor();
  await expect.poll(() => phone!.inputValue()).toBe("01713");

  // What he has chosen is gone, so the text would be for another customer.
  await page().getByText("Anna").click();
  await phone!.fill("01712");
  await change("form.js", formModule("Unchosen"));
  await page().getByText("Unchosen").waitFor();
  await page().evaluate(() => new Promise((resolve) => setTimeout(resolve, 200)));
  expect(await phone!.inputValue()).toBe("");
});

test("a module that did not compile for a moment leaves the page its state", async () => {
  const load = `export const load = () => localStorage.getItem("orders");`;
  await change("title.js", `${titleModule("Sound")}\n${load}`);
  await open();
  await hears("morvint-page-takes-updates");
  await page().locator("input").first().fill("Ada");
  // On a busy computer, the server's word on the error comes long after its answer.
  const { send } = vite.ws;
  // Delays errors by 1.5 seconds and anything else hardly at all, so the word on the error can
  // arrive after the update that repairs the module.
  vite.ws.send = (...message: unknown[]) => {
    const isError = (message[0] as { type?: string }).type === "error";
    setTimeout(() => Reflect.apply(send, vite.ws, message), isError ? 1_500 : 0);
  };
  await change("title.js", `import "./missing.js";`);
  await hears("build-error-report");
  // Only later messages go the direct way again. A delayed error is still sent when its timer
  // ends.
  vite.ws.send = send;
  await change("title.js", `${titleModule("Repaired")}\n${load}`);
  await page().getByText("Repaired").waitFor();
  // Whatever the error has made the page do comes before this.
  await page().evaluate(() => new Promise((resolve) => setTimeout(resolve, 1_000)));
  expect(await page().locator("input").first().inputValue()).toBe("Ada");
});

test("a page shows a new module that did not compile at first", async () => {
  await open();
  await hears("morvint-page-takes-updates");
  // Written without `change`, as no module imports the file yet. The change of "heading.js" below
  // is what makes the page ask for it.
  writeFiles(app, { "new.ts": "export const title = ;" });
  const text = await readFile(join(app, "heading.js"), "utf8");
  await change("heading.js", text.replace("title.js", "new.ts"));
  await hears("build-error-report");
  await hears("morvint-page-needs-reload");
  await change("new.ts", titleModule("New"));
  // With Tailwind, its styles are updated together with each module.
  await changeComponent("Styled");
  await page().getByText("New").waitFor();
  // Puts the import of "title.js" back, on which the following tests depend.
  await change("heading.js", text);
  await page().waitForLoadState();
});

test("a module that does not compile stays reported when another one changes", async () => {
  await open();
  await hears("morvint-page-takes-updates");
  await change("title.js", `import "./missing.js";`);
  await hears("build-error-report");
  // Without this, the report on "title.js" from before would satisfy the second wait, and the
  // message from opening the page would fail the check at the end.
  await panel.evaluate("received = []");
  await changeComponent("Other");
  await page().getByText("Other").waitFor();
  await hears("build-error-report");
  expect(await panel.evaluate("received")).not.toContain("morvint-page-takes-updates");
  await setTitle("Repaired again");
  await hears("morvint-page-takes-updates");
});

/** Changes a module several times, so that the server still prepares each text when the next one comes. */
async function changeComponentAtOnce(...texts: string[]): Promise<void> {
  let goOn = () => {};
  for (const text of texts) {
    // Fulfilled when the server begins to transform the module, with a function that lets this
    // transform finish.
    const asked = new Promise<() => void>((isAsked) => {
      prepare = () => new Promise((prepared) => isAsked(() => prepared(null)));
    });
    // Compares texts, not positions. With "Once" given twice, both count as the last, so neither
    // is held back and the same text is just announced two times.
    const isLast = text === texts.at(-1);
    if (isLast) prepare = undefined;
    await changeComponent(text);
    // Lets the former text go only after the next change is known. With "Older" and "Newer", the
    // server still finishes "Older" when "Newer" has already replaced it.
    goOn();
    if (!isLast) goOn = await asked;
  }
}

test.each([
  ["once", ["Older", "Newer"]],
  ["twice", ["Oldest", "Older", "Newer"]],
])("a page does not stay with a text that has changed %s before it ran", async (_often, texts) => {
  await open();
  await hears("morvint-page-takes-updates");
  // More than a browser remembers by default.
  await page().evaluate(`Promise.all(Array.from({ length: 250 }, () => fetch("/title.js")))`);
  await changeComponentAtOnce(...texts);
  await page().getByText("Newer").waitFor();
  await page().waitForLoadState();
});

// Timers of exactly 1000 ms are not started in the page but kept in `endWait`. The wait thus lasts
// until the test calls it, and "Fourth" is sure to come before its end.
test("a page keeps its state where one more edit follows such a text", async () => {
  await open();
  await hears("morvint-page-takes-updates");
  await page().locator("input").first().fill("Ada");
  // However long the edit takes, the page still waits for it.
  await page().evaluate(`{
    const start = setTimeout;
    setTimeout = (run, ms) => (ms === 1000 ? (endWait = run) : start(run, ms));
  }`);
  await changeComponentAtOnce("Second", "Third");
  await page().waitForFunction("window.endWait");
  await changeComponent("Fourth");
  await page().getByText("Fourth").waitFor();
  // The message from opening the page is still in the list, and only one that follows the end of
  // the wait may count.
  await panel.evaluate("received.length = 0");
  await page().evaluate("endWait()");
  await hears("morvint-page-takes-updates");
  expect(await page().locator("input").first().inputValue()).toBe("Ada");
});

test("a page keeps its state where an edit is noticed twice", async () => {
  await open();
  await hears("morvint-page-takes-updates");
  await page().locator("input").first().fill("Ada");
  await panel.evaluate("received.length = 0");
  await changeComponentAtOnce("Once", "Once");
  await page().getByText("Once").waitFor();
  await hears("morvint-page-takes-updates");
  expect(await page().locator("input").first().inputValue()).toBe("Ada");
});

test("a page that has failed loads anew with an update of which the panel has heard before", async () => {
  await open();
  await hears("morvint-page-takes-updates");
  await page().locator("input").first().fill("Ada");
  await panel.evaluate("received.splice(0)");
  await setTitle("Broken");
  await hears("morvint-page-needs-reload");
  // By itself, since the panel of these tests never sees to it.
  await hears("morvint-page-takes-updates");
  // The empty field proves that the message came from a new document and not from the one that had
  // failed.
  expect(await page().locator("input").first().inputValue()).toBe("");
  await setTitle("Mended");
  await page().getByText("Mended").waitFor();
  await page().waitForLoadState();
});

test("a page loads anew with a module that takes no updates any more", async () => {
  // The report of that error fetches a module, too.
  await setTitle("Broken");
  await open();
  await hears("morvint-page-takes-updates");
  await page().locator("input").first().fill("Ada");
  // The former text accepted updates just to invalidate itself. The new one accepts none and
  // neither does "main.js", which imports it, so only a reload is left. The file stays empty for
  // the tests below.
  await change("picky.js", "");
  await expect.poll(() => page().locator("input").first().inputValue()).toBe("");
  await page().waitForLoadState();
});

test("a page with the client of another framework takes updates over, too", async () => {
  await open("webpack.html");
  await hears("morvint-page-takes-updates");
});

test("a page whose client is connected takes updates over while a picture still loads", async () => {
  // `held` is fulfilled with the `next` of the stopped request, so awaiting it also shows that the
  // page has asked for the picture.
  const held = new Promise<() => void>((resolve) => (hold = resolve));
  await open("webpack.html");
  const goOn = await held;
  await page().evaluate(`console.log("[HMR] connected")`);
  await hears("morvint-page-takes-updates");
  // Cleared before the request goes on, so that later ones for the same address are not stopped.
  hold = undefined;
  goOn();
});

// The modules that "main.js" imports run only when all of them have arrived. While "last.js" is
// held back, the page already has the old "title.js" but has not run it, and so misses the change.
test("a page that was still loading when a module changed tells that it needs a reload", async () => {
  const held = new Promise<() => void>((resolve) => (hold = resolve));
  await open();
  const goOn = await held;
  const isLoaded = `performance.getEntriesByType("resource").some(({ name }) => name.includes("title.js"))`;
  await page().waitForFunction(isLoaded);
  await setTitle("Third");
  hold = undefined;
  goOn();
  await hears("morvint-page-needs-reload");
  expect(await panel.evaluate("received")).not.toContain("morvint-page-takes-updates");
});
