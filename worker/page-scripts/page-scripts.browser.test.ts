import { once } from "node:events";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { createServer, type Server, type ServerResponse } from "node:http";
import { createRequire } from "node:module";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Browser, chromium, type Frame, type Page } from "@playwright/test";
import sharp from "sharp";
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test } from "vitest";
import type {
  MessageOfType,
  PageMessage,
  PanelMessage,
} from "#bridge/shared/preview-page/messages.ts";
import { findBrowser } from "#host/desktop/browser-path.ts";
import { buildPageScripts } from "../../scripts/page-scripts.ts";
import { createInjector } from "../preview-proxy/inject.ts";
import { readResources } from "../preview-proxy/resources.ts";
import { createProxyServer } from "../preview-proxy/server.ts";
import { Upstream } from "../preview-proxy/upstream.ts";

const tag = (line: number) =>
  `data-velkrin-studio-id="src/App.tsx:${line}:0" data-velkrin-studio-name="line${line}"`;

const app = `<!doctype html><html><title>Shop</title><head></head><body style="margin:0">
  <header style="position:fixed;inset:0 0 auto;height:20px;background:red"></header>
  <div style="height:40px"></div>
  <a ${tag(1)} href="/next" style="display:block;position:relative;height:80px">
    <i ${tag(2)} style="position:absolute;inset:0"></i>
  </a>
  <p ${tag(3)} style="text-transform:uppercase">First</p>
  <p ${tag(3)} style="text-transform:uppercase">Second</p>
  <img ${tag(4)} src="/broken.png" width="20" height="20">
  <svg style="position:fixed;inset:0 auto auto 0" width="20" height="20">
    <use href="/icons.svg#square"/>
  </svg>
  <svg style="position:fixed;inset:0 auto auto 60px" width="20" height="20">
    <use xlink:href="/icons.svg#square"/>
  </svg>
  <img src="/photo.svg?lime" style="position:fixed;inset:0 auto auto 90px">
  <img src="/photo.svg?blue" style="position:fixed;inset:0 auto auto 110px">
  <style>.logo { fill: blue }</style>
  <svg style="position:fixed;inset:0 auto auto 30px" width="20" height="20">
    <path class="logo" d="M0 0h20v20H0z"/>
  </svg>
  <script>function failInline() { throw new Error("Failed"); }</script>
  <script src="/vendor.js"></script>
  <script src="/built.js"></script>
  <script src="/menu.js"></script>
</body></html>`;

const icons = `<svg xmlns="http://www.w3.org/2000/svg">
  <symbol id="square" viewBox="0 0 1 1"><path fill="lime" d="M0 0h1v1H0z"/></symbol>
</svg>`;

const newImage = `<svg xmlns="http://www.w3.org/2000/svg" width="7" height="7">
  <path fill="lime" d="M0 0h7v7H0z"/>
</svg>`;

const vendorScript = `function failInVendor() { throw new Error("Failed"); }
//# sourceMappingURL=vendor.js.map`;

const builtMap = JSON.stringify({
  version: 3,
  sources: ["button.tsx"],
  sourcesContent: [`function submit() {}\n<b onClick={() => { throw new Error("Failed") }} />`],
  names: [],
  mappings: "AAAA;AACA",
});
const builtScript = `function submit() {}
const { failInClick } = { failInClick: () => { throw new Error("Failed") } };
//# sourceMappingURL=built.js.map`;

const menuMap = JSON.stringify({
  version: 3,
  sources: ["thực-đơn.ts"],
  names: [],
  mappings: "AAAA",
});
const inlineMap = `data:application/json;base64,${Buffer.from(menuMap).toString("base64")}`;
const menuScript = `function failInMenu() { throw new Error("Failed"); }
//# sourceMappingURL=${inlineMap}`;

const brokenModule = `<!DOCTYPE html><script type="module">
  const error = {"message":"No ./About","id":"/app/main.ts?t=1","frame":"1 | import"}
</script>`;

const offlineWorker = `oninstall = () => skipWaiting();
onactivate = (event) => event.waitUntil(clients.claim());
onfetch = (event) => event.respondWith(new Response("Kept"));`;

/** Shows its new version as soon as there is one. */
const offlineApp = `<!doctype html><html><head></head><body><script>
  navigator.serviceWorker.addEventListener("controllerchange", () => location.reload());
  navigator.serviceWorker.register("/offline.js");
</script></body></html>`;

const monospaceFont = createRequire(import.meta.url).resolve(
  "@fontsource-variable/geist-mono/files/geist-mono-latin-wght-normal.woff2",
);

const folder = mkdtempSync(join(tmpdir(), "page-scripts-"));
const servers: Server[] = [];
let browser: Browser;
let proxyUrl: string;
let panelUrl: string;
let panel: Page;
let page: Frame;

async function listen(server: Server): Promise<string> {
  servers.push(server);
  await once(server.listen(0, "127.0.0.1"), "listening");
  return `http://localhost:${(server.address() as AddressInfo).port}`;
}

let newImageRequests = 0;
const slowRequests: ServerResponse[] = [];

const serveHtml = (html: () => string) =>
  createServer(({ url = "" }, response) => {
    if (url === "/vendor.js") response.end(vendorScript);
    else if (url === "/built.js") response.end(builtScript);
    else if (url.startsWith("/menu.js")) response.end(menuScript);
    else if (url === "/built.js.map") response.end(builtMap);
    else if (url === "/icons.svg") response.setHeader("content-type", "image/svg+xml").end(icons);
    else if (url === "/theme.css")
      response
        .writeHead(200, { "content-type": "text/css", "access-control-allow-origin": "*" })
        .end("@font-face { font-family: Wide; src: url(wide.woff2) } b { background: red }");
    else if (url === "/wide.woff2")
      response.setHeader("access-control-allow-origin", "*").end(readFileSync(monospaceFont));
    // Like a development server, it notices a new file after a moment.
    else if (url.startsWith("/photo.svg") || (url === "/new.svg" && ++newImageRequests > 2))
      response
        .setHeader("content-type", "image/svg+xml")
        .end(url.endsWith("?blue") ? newImage.replace("lime", "blue") : newImage);
    else if (url === "/offline.js")
      response.setHeader("content-type", "text/javascript").end(offlineWorker);
    else if (url === "/offline") response.setHeader("content-type", "text/html").end(offlineApp);
    else if (url === "/main.ts") response.writeHead(500).end(brokenModule);
    else if (url === "/failing-data") response.writeHead(500).end();
    else if (url.startsWith("/.vite/deps/")) response.writeHead(504).end();
    else if (url === "/slow-data") slowRequests.push(response);
    // Like a development server, it has the page for a map that is missing.
    else if (url.includes(".") && !url.endsWith(".map")) response.writeHead(404).end();
    else response.setHeader("content-type", "text/html").end(html());
  });

beforeAll(async () => {
  await buildPageScripts(folder);
  const resources = readResources(folder, () => {});
  proxyUrl = await listen(
    createProxyServer({
      upstream: new Upstream({
        targetOrigin: await listen(serveHtml(() => app)),
        fixedHeaders: {},
      }),
      panelOrigin: "http://localhost:* http://127.0.0.1:*",
      serviceWorker: resources.get("velkrin-studio-sw.js"),
      injector: createInjector(resources, "", () => {}),
    }),
  );
  panelUrl = await listen(
    serveHtml(
      () => `<script>received = []; onmessage = ({ data }) => received.push(data)</script>
        <iframe name="app" src="${proxyUrl}" width="600" height="400"></iframe>`,
    ),
  );
  browser = await chromium.launch({ executablePath: findBrowser()?.path });
  panel = await browser.newPage();
  panel.setDefaultTimeout(0);
});

beforeEach(async () => {
  await panel.goto(panelUrl);
  await next("velkrin-studio-component-selector-initialized");
  page = panel.frame("app")!;
  // Until the browser has drawn the frame, the mouse does not reach its page.
  await expect
    .poll(async () => {
      await panel.mouse.move(300, 300);
      return page.evaluate("document.documentElement.matches('html:hover')");
    })
    .toBe(true);
});

afterAll(async () => {
  await browser.close();
  for (const server of servers) server.close().closeAllConnections();
  rmSync(folder, { recursive: true });
});

async function post(...messages: PanelMessage[]): Promise<void> {
  const postAll = (all: unknown[]) => all.forEach((one) => frames[0]?.postMessage(one, "*"));
  await panel.evaluate(postAll, messages);
}

/** Waits for the oldest message of a type that was not taken yet. */
async function next<Type extends PageMessage["type"]>(type: Type) {
  const taken = await panel.waitForFunction(`{
    const index = received.findIndex(({ type }) => type === "${type}");
    index >= 0 && received.splice(index, 1)[0];
  }`);
  return (await taken.jsonValue()) as MessageOfType<PageMessage, Type>;
}

/** Resolves when the page has handled all that was posted before. */
async function handled(): Promise<void> {
  await post({ type: "get-velkrin-studio-text-content", data: { componentId: "none" } });
  expect(await next("velkrin-studio-text-content-response")).toMatchObject({ text: null });
}

const overlays = () => page.locator(".__velkrin_studio_overlay__").count();

test("leaves a document as its server has made it, or React would not take it over", async () => {
  expect(await page.evaluate(() => document.head.innerHTML)).toBe("<title>Shop</title>");
});

test("reports loads and history calls, and follows only the panel, only to the web", async () => {
  await next("velkrin-studio-document-loaded");
  await page.evaluate(`history.pushState(null, "", "?tab=2")`);
  expect((await next("pushState")).payload).toEqual({
    oldUrl: `${proxyUrl}/`,
    newUrl: `${proxyUrl}/?tab=2`,
  });
  await page.evaluate(`history.pushState(() => {}, "", "/function")`);
  expect((await next("navigation-error")).payload.urlAttempted).toBe("/function");
  // Of a loop the window hears the beginning, and where it ends.
  await page.evaluate(`for (let i = 50; i >= 0; i--) history.replaceState(null, "", "?tab=" + i)`);
  await panel.waitForFunction(`received.at(-1)?.payload?.newUrl?.endsWith("?tab=0")`);
  expect(await panel.evaluate("received.length")).toBeLessThan(40);

  await page.evaluate(`postMessage({ type: "navigate", payload: { url: "/forged" } }, "*")`);
  await post({ type: "navigate", payload: { url: "javascript:window.ran = true" } });
  await handled();
  expect(await page.evaluate("[location.search, window.ran]")).toEqual(["?tab=0", undefined]);

  await post({ type: "navigate", payload: { url: "/next" } });
  expect((await next("velkrin-studio-document-loaded")).payload).toEqual({
    newUrl: `${proxyUrl}/next`,
    historyEffect: "replace",
    status: 200,
  });
  const effects = {
    'location.href = "/last"': "push",
    "history.back()": "traverse",
    "location.reload()": "replace",
  };
  for (const [step, historyEffect] of Object.entries(effects)) {
    await page.waitForLoadState();
    await page.evaluate(`setTimeout(() => ${step})`);
    expect((await next("velkrin-studio-document-loaded")).payload).toMatchObject({
      historyEffect,
    });
  }
});

test.each([
  ["/main.ts", { message: "No ./About", file: "/app/main.ts", frame: "1 | import" }],
  [
    "/my page.ts",
    {
      message:
        "Failed to load /my page.ts. Does the file exist? If it was moved or deleted, restart the app.",
      file: "",
      frame: "",
    },
  ],
])("reports why %s did not load, also after a failed request of the app", async (src, payload) => {
  await page.evaluate(`fetch("/failing-data").then((response) => response.text())`);
  await page.evaluate(`{
    const script = Object.assign(document.createElement("script"), { type: "module" });
    document.body.append(Object.assign(script, { src: ${JSON.stringify(src)} }));
  }`);
  expect((await next("build-error-report")).payload).toEqual(payload);
});

test("tells that Vite must start again for a module that was moved", async () => {
  await page.evaluate(`{
    console.debug("[vite] connecting...");
    const script = Object.assign(document.createElement("script"), { type: "module" });
    document.body.append(Object.assign(script, { textContent: 'import "/my page.ts"' }));
  }`);
  expect((await next("morvint-page-needs-restart")).payload.message).toContain("/my page.ts");
});

test("loads a page anew that lacks a package of Vite's, and then says that the app must start again", async () => {
  const importPackage = () =>
    page.evaluate(`{
      const script = Object.assign(document.createElement("script"), { type: "module" });
      document.body.append(Object.assign(script, { src: "/.vite/deps/react.js?v=1" }));
    }`);
  await importPackage();
  await next("velkrin-studio-document-loaded");
  await next("velkrin-studio-component-selector-initialized");
  await importPackage();
  const message = "The app's server has lost a package. Restart the app.";
  expect((await next("build-error-report")).payload).toMatchObject({ message });
});

test("tells that Vite updates the page, loads one anew that can't go on, and never after an error", async () => {
  const viteSays = (...lines: string[]) =>
    page.evaluate(`${JSON.stringify(lines)}.forEach((line) => console.debug("[vite]", line))`);
  await viteSays("connected.");
  await next("morvint-page-takes-updates");
  await next("velkrin-studio-document-loaded");
  await viteSays("Failed to reload /a.ts.", "hot updated: /a.ts");
  await next("morvint-page-takes-updates");
  await next("velkrin-studio-document-loaded");
  await next("velkrin-studio-component-selector-initialized");

  await page.evaluate(`void setTimeout(failInline)`);
  await next("morvint-page-needs-reload");
  await viteSays("hot updated: /a.ts");
  await next("velkrin-studio-document-loaded");
  expect(await panel.evaluate("JSON.stringify(received)")).not.toContain("takes-updates");
});

test("names the scripts of other sites, one of which has failed", async () => {
  await page.addScriptTag({ url: `${panelUrl}/vendor.js` });
  await page.addScriptTag({ content: "setTimeout(failInVendor)" });
  expect((await next("window-error")).payload.stack).toContain(` ${panelUrl}/vendor.js>`);
});

test("reports thrown values that are no errors, and requests that fail", async () => {
  // The browser's notice of a box that changes its size while it is measured is no error of the app.
  await page.evaluate(`new Promise((resolve) => {
    addEventListener("error", () => resolve(), { once: true });
    const box = document.body.appendChild(document.createElement("div"));
    new ResizeObserver(() => (box.style.height = box.offsetHeight + 1 + "px")).observe(box);
    setTimeout(() => box.remove(), 1000);
  })`);
  const script = `Promise.reject(); throw "Plain text";`;
  await page.addScriptTag({ content: script });
  expect((await next("window-error")).payload.message).toBe("Plain text");
  expect((await next("unhandled-rejection")).payload.message).toBe("undefined");
  await page.addScriptTag({ content: `Promise.reject({ code: 42, hint: "Sign in" });` });
  const { message } = (await next("unhandled-rejection")).payload;
  expect(message).toBe('{ "code": 42, "hint": "Sign in" }');
  // The window could not keep up with one that fails in a loop.
  await page.addScriptTag({ content: `for (let i = 0; i < 500; i++) Promise.reject("Loop");` });
  await next("unhandled-rejection");
  await page.evaluate("new Promise((resolve) => setTimeout(resolve, 1000))");
  expect(
    String(await panel.evaluate("JSON.stringify(received)")).split("Loop").length,
  ).toBeLessThan(20);

  await page.waitForFunction("navigator.serviceWorker.controller");
  const request = `fetch("/@vite/x.js").then(() => fetch("http://localhost:1/")).catch(String)`;
  expect(await page.evaluate(request)).toBe("TypeError: Failed to fetch");
  expect(await next("network-error")).toMatchObject({ url: "http://localhost:1/", status: 0 });
  await page.evaluate("void setTimeout(failInVendor)");
  await next("iframe-sourcemapped-error");
  await page.evaluate(`document.images[0].src = "/photo.svg?2"; document.images[0].decode()`);
  // For each picture of the page, its files are needed once more, which is not the app's doing.
  for (const requestId of ["one", "two"]) {
    await post({ type: "velkrin-studio-take-screenshot", requestId });
    await next("velkrin-studio-screenshot-response");
  }
  // Also those of a worker, which has no console of its own to report to.
  await page.evaluate(
    `new Worker(URL.createObjectURL(new Blob(['fetch("http://localhost:1/last")'])))`,
  );
  const requests = `received.filter(({ type }) => type === "network-request").map(({ url }) => url)`;
  await expect.poll(() => panel.evaluate(requests)).toContain("http://localhost:1/last");
  const reported = String(await panel.evaluate(requests));
  expect(reported).not.toMatch(/@vite|vendor/);
  expect(reported.match(/photo.svg.2/g)).toHaveLength(1);
});

test("an upload tells the app how far it is, and the panel how it has ended", async () => {
  await page.waitForFunction("navigator.serviceWorker.controller");
  const upload = (url: string) =>
    page.evaluate(`new Promise((resolve) => {
      const request = new XMLHttpRequest();
      let steps = 0;
      request.upload.onprogress = () => steps++;
      request.onloadend = () => resolve(steps);
      request.open("POST", ${JSON.stringify(url)});
      request.send(new Blob(["0".repeat(1e6)], { type: "image/png" }));
    })`);
  const ends = `received.flatMap(({ type, method, status }) => method === "POST" && status !== undefined ? [type, status] : [])`;
  expect(await upload("/failing-data")).toBeGreaterThan(0);
  await expect.poll(() => panel.evaluate(ends)).toEqual(["network-response", 500]);
  await upload("http://localhost:1/photo");
  await expect.poll(() => panel.evaluate(ends)).toContain("network-error");
});

test("a request ends with its page, or the next one would wait for the answer", async () => {
  await page.waitForFunction("navigator.serviceWorker.controller");
  await page.evaluate(`void fetch("/slow-data")`);
  await expect.poll(() => slowRequests.length).toBe(1);
  await page.evaluate("void setTimeout(() => location.reload())");
  await expect.poll(() => slowRequests[0]?.destroyed).toBe(true);
});

test("an app that works offline keeps its own service worker, comes to rest, and shows each edit", async () => {
  await page.waitForFunction("navigator.serviceWorker.controller");
  const rest = panel.waitForEvent("console", (line) =>
    /already active: .*offline\.js/.test(line.text()),
  );
  await post({ type: "navigate", payload: { url: "/offline" } });
  await rest;
  const read = (url: string) => page.evaluate(`fetch("${url}").then((answer) => answer.text())`);
  expect(await read("/prices")).toBe("Kept");
  expect(await read("/menu.js")).not.toBe("Kept");
  await page.evaluate("navigator.serviceWorker.ready.then((worker) => worker.unregister())");
});

test("tells that a box of the browser stops the page, while it is open", async () => {
  // As in the application, the page is of another site, and has a process of its own.
  await panel.goto(panelUrl.replace("localhost", "127.0.0.1"));
  await next("velkrin-studio-component-selector-initialized");
  await panel.evaluate(
    `received.find(({ type }) => type === "morvint-page-connects").port.onmessage = ({ data }) =>
      received.push({ type: data })`,
  );
  panel.once("dialog", async (box) => {
    await panel.waitForFunction(`received.some(({ type }) => type === "asks")`);
    await box.accept();
  });
  await panel.frame("app")?.evaluate("alert('Saved')");
  await next("morvint-page-responds");
});

const people = '[{"name":"Anna"},{"name":"Ben"}]';
const readOrders = () => page.evaluate("localStorage.orders");

/** What the page does there meanwhile would never end. */
const forgetEntries = () =>
  page.evaluate(`sessionStorage.clear(), navigator.locks.request("morvint-kept", () =>
    navigator.storageBuckets.delete("morvint-kept"))`);

const whenKept = () => page.evaluate(`navigator.locks.request("morvint-kept", () => {})`);

/** Enters a list as a user does, and runs code that has come since. */
async function enterAndChange(script: string, isNewCode = true): Promise<void> {
  await forgetEntries();
  await page.click("text=First");
  await page.evaluate(`localStorage.setItem("orders", '${people}')`);
  if (isNewCode) await page.addScriptTag({ url: `/menu.js?t=${Date.now() + 1}` });
  else await page.goto(page.url());
  // The click must come after the script: a browser may take it first.
  await page.evaluate(`new Promise((hasRun) => {
    const read = () => JSON.parse(localStorage.getItem("orders"));
    const save = (value) => localStorage.setItem("orders", JSON.stringify(value));
    const commitDoubleInvokeEffectsInDEV = () => save(read());
    setTimeout(() => {
      setTimeout(hasRun);
      ${script}
    });
  })`);
  await page.click("text=First");
}

const changeCode = (at = Date.now() + 1) => page.addScriptTag({ url: `/menu.js?t=${at}` });
const isErrorTold = `received.some(({ type }) => type === "iframe-sourcemapped-error")`;
/** Of the entries that the user misses, one must have this text. */
const waitForLoss = (text = "") =>
  panel.waitForFunction(
    `received.some(({ examples = [] }) => examples.some((one) => one.includes("${text}")))`,
  );
const waitForNoLoss = () =>
  panel.waitForFunction("received.some(({ examples }) => examples?.length === 0)");

async function listCopies() {
  await post({ type: "morvint-list-copies" });
  return (await next("morvint-page-has-copies")).copies;
}

/** As the user finds them under "Earlier Entries". */
async function bringBack(text: string): Promise<void> {
  const { copy } = (await listCopies()).find(({ example }) => example.includes(text))!;
  await panel.evaluate("received.splice(0)");
  await post({ type: "morvint-bring-copy-back", copy });
}

test("the user may have his entries back after a recording has cleared them", async () => {
  await forgetEntries();
  await page.evaluate(`localStorage.setItem("orders", '${people}')`);
  await post({ type: "morvint-keep-entries" });
  await whenKept();
  const browserOfPage = await panel.context().newCDPSession(panel);
  const data = { origin: new URL(page.url()).origin, storageTypes: "local_storage" };
  await browserOfPage.send("Storage.clearDataForOrigin", data);
  await page.goto(page.url());
  expect(await readOrders()).toBeUndefined();
  const reloaded = page.waitForNavigation();
  await bringBack("Ben");
  await reloaded;
  expect(await readOrders()).toBe(people);
});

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
    const change = (db) => db.transaction("photos", "readwrite").objectStore("photos");
    const read = async () => {
      const reading = change(await open()).get(1);
      await new Promise((resolve) => (reading.onsuccess = resolve));
      return reading.result?.[0]?.photo.text();
    };
    let photos;
    ${code};
  })()`);

test("photos are copied before a recording clears them", async () => {
  await forgetEntries();
  await inGallery(`change(await open(1)).add([{ title: "Beach" }], 1)`);
  await post({ type: "morvint-keep-entries" });
  const changeAndList = async () => {
    await inGallery("change(await open()).add({}, Date.now())");
    return listCopies();
  };
  await expect.poll(changeAndList).toMatchObject([{ example: "Beach" }]);
});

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
    "change(await open(1)).openCursor().onsuccess = ({ target }) => target.result.update([])",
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
  await forgetEntries();
  await inGallery(`change(await open(1)).put([{ title: "Beach", photo: new Blob(["sand"]) }], 1)`);
  await page.goto(page.url());
  await inGallery(script);
  expect(await inGallery("return read()")).toBeUndefined();
  await expect.poll(async () => (await listCopies()).length).toBe(1);
  const reloaded = page.waitForNavigation();
  await bringBack("Beach");
  await reloaded;
  expect(await inGallery("return read()")).toBe("sand");
});

test("photos are copied before code hears that their database is deleted, and loads the page anew", async () => {
  await forgetEntries();
  await inGallery(`
    photos = change(await open(1));
    photos.put(["Beach", "data:" + "x".repeat(2e7)], 1);
    await new Promise((resolve) => (photos.transaction.oncomplete = resolve))`);
  await page.goto(page.url());
  await inGallery(`
    await new Promise((resolve) => (indexedDB.deleteDatabase(name).onsuccess = resolve));
    await open(1)`);
  await page.goto(page.url());
  expect(await listCopies()).toMatchObject([{ example: "Beach" }]);
});

test("code that deletes a database hears that a worker has it open", async () => {
  await inGallery(`const script = "indexedDB.open('" + name + "').onsuccess = " +
      "({ target }) => { self.database = target.result; postMessage(0); }";
    const worker = new Worker(URL.createObjectURL(new Blob([script])));
    await new Promise((resolve) => (worker.onmessage = resolve));
    await new Promise((resolve) => (indexedDB.deleteDatabase(name).onblocked = resolve));
    worker.terminate()`);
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
    "Emil",
  ],
])(
  "the user may have his entries back from code that %s",
  async (_, script, saved, added?: string) => {
    await enterAndChange(script);
    expect(await readOrders()).toBe(saved);
    await waitForLoss("Anna");
    await page.evaluate("localStorage.setItem('notes', 'Call Ida')");
    // Another file of the same change, such as its styles.
    const code = Date.now() + 1;
    await changeCode(code);
    const reloaded = page.waitForNavigation();
    await bringBack("Ben");
    await reloaded;
    expect(await readOrders()).toBe(people);
    // What he has entered beside that since then stays.
    expect(await page.evaluate("localStorage.notes")).toBe("Call Ida");
    expect(await panel.evaluate(isErrorTold)).toBe(false);
    await panel.evaluate("received.splice(0)");
    const { examples } = await next("morvint-page-lacks-entries");
    expect(examples).toEqual(added ? [added] : []);
    await changeCode(code);
    await page.evaluate(`localStorage.setItem("orders", "[]")`);
    await panel.waitForFunction(isErrorTold);
    await waitForLoss("Anna");
  },
);

test.each([
  ["new code saves them a moment after it has begun", "const all = read(); save([]); save(all)"],
  ["new code deletes them", "localStorage.removeItem('orders'); save(['Emil'])", '["Emil"]'],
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
  [
    "he deletes all that he sees in a page that has kept its state",
    "document.body.append('Anna'); onclick = function commitHookEffectListMount() { save([]); }",
    "[]",
  ],
  [
    "he begins a new list in a page that has saved the former one",
    "save(read()); onclick = () => save([{ name: 'Emil' }])",
    '[{"name":"Emil"}]',
  ],
])("the user is told of no loss when %s", async (_, script, saved = people) => {
  await enterAndChange(script);
  expect(await readOrders()).toBe(saved);
  // The page judges its code only after a moment.
  await page.evaluate("new Promise((isOver) => setTimeout(isOver, 3000))");
  await listCopies();
  expect(await panel.evaluate("received.find(({ examples }) => examples?.[0])")).toBeUndefined();
  // The next tests have the same storage.
  await page.evaluate("delete localStorage.others");
});

test("the user is not told of what he has deleted himself, nor twice of the same list", async () => {
  await enterAndChange("const all = read(); save([]); save(all)");
  await waitForNoLoss();
  await page.click("text=First");
  await page.evaluate(`localStorage.setItem("orders", '[{"name":"Ben"}]')`);
  // The page judges the code before the user changes something, and may not leave before that.
  await whenKept();
  const begin = async (entries: string, isLacking: boolean) => {
    await panel.evaluate("received.splice(0)");
    await page.goto(page.url());
    await changeCode(code);
    await page.evaluate(`localStorage.setItem("orders", '${entries}')`);
    await (isLacking ? waitForLoss() : waitForNoLoss());
  };
  const code = Date.now() + 1;
  await begin('[{"name":"Ben"}]', false);
  await begin('["Storm"]', true);
  await panel.evaluate("received.splice(0)");
  await post({ type: "morvint-user-knows-losses" });
  await waitForNoLoss();
  // Such as the news of each day.
  await begin('["Harvest"]', false);
  // A plan begins anew each day.
  await page.click("text=First");
  await page.evaluate(`localStorage.setItem("orders", '["Call Anna"]')`);
  await begin("[]", false);
});

test("the user may have each earlier copy back, also of what is no list, and then the present one", async () => {
  await page.evaluate("localStorage.visits = 41");
  await enterAndChange("localStorage.setItem('visits', '0'); save(['Example'])");
  for (const [example, visits] of [
    ["41", "41"],
    ["Example", "0"],
  ] as const) {
    await panel.evaluate("received.splice(0)");
    const reloaded = page.waitForNavigation();
    await bringBack(example);
    await reloaded;
    expect(await page.evaluate("localStorage.visits")).toBe(visits);
  }
});

test("after the user has tried other copies, the latest one comes back whole", async () => {
  await forgetEntries();
  const states = [
    { orders: people, photos: '["Sea"]' },
    { orders: people, photos: '["Sea","Hill"]' },
    { orders: '[{"name":"Anna"},{"name":"Ben"},{"name":"Emil"}]', photos: '["Sea","Hill"]' },
  ];
  for (const state of states) {
    await page.click("text=First");
    await page.evaluate((entries) => {
      for (const [key, value] of Object.entries(entries)) localStorage.setItem(key, value);
    }, state);
    await whenKept();
    await page.goto(page.url());
  }
  for (const [example, state] of [
    ["Ben", states[1]],
    ["Sea", states[0]],
    ["Emil", states[2]],
  ] as const) {
    const reloaded = page.waitForNavigation();
    await bringBack(example);
    await reloaded;
    expect(await page.evaluate("({ ...localStorage })")).toMatchObject(state!);
    await panel.evaluate("received.splice(0)");
  }
  await page.evaluate("delete localStorage.photos");
});

test("entries come back under the name where new code looks for them, and where an undo has it look", async () => {
  await enterAndChange("read()", false);
  const begin = async (name: string) => {
    await panel.evaluate("received.splice(0)");
    await page.goto(page.url());
    await changeCode();
    await page.evaluate(`localStorage.setItem("${name}", localStorage.getItem("${name}") ?? "[]")`);
  };
  // The page judges its code before the user changes something.
  const enter = async (name: string, entries: string) => {
    await page.click("text=First");
    await page.evaluate(`localStorage.setItem("${name}", '${entries}')`);
    await whenKept();
  };
  const bringBackAndReload = async (example: string) => {
    const reloaded = page.waitForNavigation();
    await bringBack(example);
    await reloaded;
  };
  await enter("visits", "1");
  await begin("bookings");
  await waitForLoss("Anna");
  await bringBackAndReload("Anna");
  await expect.poll(() => page.evaluate("localStorage.bookings")).toBe(people);
  await page.evaluate("localStorage.getItem('bookings')");
  const withEmil = '[{"name":"Anna"},{"name":"Emil"}]';
  await enter("bookings", withEmil);
  await begin("orders");
  await waitForLoss("Emil");
  await bringBackAndReload("Emil");
  await expect.poll(readOrders).toBe(withEmil);
  // What he deletes now still stands under the other name.
  await page.evaluate("localStorage.getItem('bookings'), localStorage.getItem('orders')");
  await enter("orders", '[{"name":"Anna"}]');
  await begin("orders");
  await waitForNoLoss();
  await page.evaluate("delete localStorage.bookings");
});

test.each([
  ["another page of the app still has them", 'getItem("orders")', "bookings", "[]", false],
  ["the code composes their name", '"ord." + id', "bookings", "[]", false, "ord.1"],
  ["the only new name is that of a setting", "", "theme", "light", false],
  ["a copy is left under a third name", "", "bookings", "[]", true],
])(
  "entries that a page does not read are missed only if no code looks for them: %s",
  async (_, code, name, value, isMissed, former = "orders") => {
    await forgetEntries();
    for (const key of isMissed ? [former, "copy"] : [former])
      await page.evaluate(`localStorage.setItem("${key}", '${people}')`);
    await page.goto(page.url());
    await page.evaluate(`localStorage.getItem("${former}")`);
    await page.click("text=First");
    await page.evaluate("localStorage.setItem('visits', '1')");
    await whenKept();
    await panel.evaluate("received.splice(0)");
    // Code that fails as it begins has read nothing.
    await page.goto(page.url());
    await changeCode();
    await waitForNoLoss();
    await panel.evaluate("received.splice(0)");
    await page.goto(page.url());
    await page.addScriptTag({ content: `() => ${code || 0}` });
    await changeCode();
    await page.evaluate(
      `localStorage.setItem("${name}", localStorage.getItem("${name}") ?? "${value}")`,
    );
    await (isMissed ? waitForLoss("Anna") : waitForNoLoss());
    await page.evaluate("for (const one of Object.keys(localStorage)) delete localStorage[one]");
  },
);

test("a page that shows other entries goes on with what the user has typed", async () => {
  await enterAndChange("save(['Emil'])");
  await page.evaluate("document.body.append(document.createElement('input'))");
  await page.fill("input", "Eva");
  await panel.evaluate(
    `received.find(({ type }) => type === "morvint-page-keeps-fields").port.onmessage = ({ data }) =>
      received.push({ ...data, type: "fields" })`,
  );
  await bringBack("Anna");
  await panel.waitForFunction("received.some(({ type, goesOn }) => type === 'fields' && goesOn)");
});

test("lost photos are named by their list", async () => {
  await forgetEntries();
  await page.evaluate(
    `localStorage.photos = '[{"photo":"data:image/png;base64,${"iVBO".repeat(20)}"}]'`,
  );
  await page.goto(page.url());
  await changeCode();
  await page.evaluate("localStorage.setItem('photos', '[]')");
  await waitForLoss("photos");
  expect((await listCopies())[0]?.example).toBe("photos");
});

test("a full disk is no error of the app", async () => {
  const session = await panel.context().newCDPSession(panel);
  const limit = (quotaSize?: number) =>
    session.send("Storage.overrideQuotaForOrigin", { origin: proxyUrl, quotaSize });
  await limit(1000);
  onTestFinished(() => void limit());
  await enterAndChange("save(['Emil'])");
  await whenKept();
  expect(await panel.evaluate(isErrorTold)).toBe(false);
});

test("the oldest copies make room for new ones", async () => {
  await forgetEntries();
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
  await begin(4);
  expect((await listCopies()).map(({ example }) => example)).toEqual(["visits: 3"]);
});

test("what React's second run of the effects reads is what the page began with", async () => {
  await enterAndChange("read(); save([]); commitDoubleInvokeEffectsInDEV()", false);
  expect(await readOrders()).toBe(people);
});

test.each([
  ["brought into another form", "save(read().map(({ name }) => ({ person: name })))"],
  ["deleted", "localStorage.removeItem('orders'); save([])"],
  ["lost where the user has gone within the app", "onclick = () => (read(), save([]))"],
  [
    "changed as a page began to which the user has gone within the app",
    `onclick = function commitHookEffectListMount() {
      save(read());
      save(read().map(({ name }) => ({ name: name + "!" })));
      if (!localStorage.getItem("stock")) localStorage.setItem("stock", '["Chairs","Tents"]');
    }`,
  ],
])("an undo brings back what the code has %s, also in a later session", async (_, script) => {
  const since = Date.now();
  await enterAndChange(`localStorage.setItem("hasDoneIt", "true"); ${script}`);
  await changeCode();
  await whenKept();
  await page.evaluate("sessionStorage.clear()");
  await page.goto(page.url());
  const ofLaterAnswer = { since: Date.now(), isRedo: false, at: Date.now() };
  await post({ type: "morvint-code-went-back", ...ofLaterAnswer });
  await new Promise((resolve) => setTimeout(resolve, 500));
  expect(await readOrders()).not.toBe(people);
  await expect
    .poll(async () => {
      await post({ type: "morvint-code-went-back", since, isRedo: false, at: Date.now() });
      return readOrders();
    })
    .toBe(people);
  // Or the next answer would not do it again, or do it twice.
  const isLeft = "(localStorage.getItem('hasDoneIt') ?? localStorage.getItem('stock')) !== null";
  await expect.poll(() => page.evaluate(isLeft)).toBe(false);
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
  await post({ type: "morvint-code-went-back", since, isRedo: false, at: at + 1000 });
  await expect.poll(readOrders).toBe(people);
});

test("an undo names what was entered in a form that its code may not know, and a redo returns it", async () => {
  const enter = async (entries: unknown) => {
    await page.click("text=First");
    await page.evaluate(`localStorage.setItem("clients", '${JSON.stringify(entries)}')`);
  };
  const readClients = () => page.evaluate("JSON.parse(localStorage.clients)");
  await forgetEntries();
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
  // A page that is just being loaded hears nothing.
  const expectAfter = async (step: number, isRedo: boolean, entries: unknown) => {
    await panel.evaluate("received.splice(0)");
    await expect
      .poll(async () => {
        await post({ type: "morvint-code-went-back", since, isRedo, at: at + step });
        return readClients();
      })
      .toEqual(entries);
  };
  await expectAfter(0, false, former);
  await waitForLoss("Eva");
  for (const [text, entries] of [
    ["Eva", later],
    ["Anna", former],
  ] as const) {
    await bringBack(text);
    await expect.poll(readClients).toEqual(entries);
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

test("an undo returns what code has just replaced, also where the session's storage has no room for it", async () => {
  const since = Date.now();
  await enterAndChange("read()");
  await changeCode();
  await page.evaluate(`new Promise((isHeld) => {
    sessionStorage.photos = "x".repeat(5 * 2 ** 20 - 100);
    navigator.locks.request("morvint-kept", () => new Promise((end) => isHeld(release = end)));
  })`);
  await post({ type: "morvint-code-went-back", since, isRedo: false, at: Date.now() + 1000 });
  await handled();
  await page.evaluate(`localStorage.setItem("orders", "[]"), release()`);
  await expect.poll(readOrders).toBe(people);
});

test("what the user has added to the examples of another list stays there after an undo", async () => {
  const since = Date.now();
  await enterAndChange("");
  const save = (ideas: string) => page.evaluate(`localStorage.setItem("ideas", '${ideas}')`);
  const ideas = '["Paint","Sing"]';
  await page.goto(page.url());
  await changeCode();
  await save('["Paint"]');
  await page.click("text=First");
  await save(ideas);
  await panel.evaluate("received.splice(0)");
  await post({ type: "morvint-code-went-back", since, isRedo: false, at: Date.now() });
  await waitForNoLoss();
  expect(await page.evaluate("localStorage.ideas")).toBe(ideas);
});

test.each([
  ["moved", "[ben]", false],
  ["ticked and moved", "[{ ...ben, isPaid: true }]", true],
])(
  "an undo brings back what the user has %s into a list that its code does not know",
  async (_, paid, isTold) => {
    const since = Date.now();
    await enterAndChange("");
    await page.evaluate(`(([anna, ben]) => {
    localStorage.setItem("orders", JSON.stringify([anna]));
    localStorage.setItem("paid", JSON.stringify(${paid}));
  })(${people})`);
    await panel.evaluate("received.splice(0)");
    await post({ type: "morvint-code-went-back", since, isRedo: false, at: Date.now() });
    await expect.poll(readOrders).toBe(people);
    // The page may only now be loaded anew.
    await expect.poll(() => page.evaluate("localStorage.getItem('paid')")).toBeNull();
    await (isTold ? waitForLoss("Ben") : waitForNoLoss());
  },
);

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
    await post({ type: "morvint-code-went-back", since, isRedo: false, at: Date.now() + 1000 });
    await new Promise((resolve) => setTimeout(resolve, 500));
    expect(await readOrders()).toBe(added);
  },
);

test("an undo takes no time from a clock that runs on in the changed code, but returns what that has lost", async () => {
  await forgetEntries();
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
  await post({ type: "morvint-code-went-back", since, isRedo: false, at: Date.now() + 1000 });
  await new Promise((resolve) => setTimeout(resolve, 500));
  expect(await page.evaluate("Number(localStorage.seconds)")).toBeGreaterThan(30);
  expect(await page.evaluate("localStorage.notes")).toBe("Call Anna");
});

test("what new code does as its update takes a field away is not what the user has entered", async () => {
  await forgetEntries();
  const since = Date.now();
  await page.evaluate("document.body.append(document.createElement('textarea'))");
  await page.locator("textarea").pressSequentially("Call Anna");
  await page.evaluate("localStorage.setItem('notes', 'Call Anna')");
  await changeCode();
  await page.evaluate(
    "document.querySelector('textarea').remove(), localStorage.setItem('notes', '')",
  );
  await post({ type: "morvint-code-went-back", since, isRedo: false, at: Date.now() + 1000 });
  await expect.poll(() => page.evaluate("localStorage.notes")).toBe("Call Anna");
});

test("each restore returns the entries as its code has left them, also those that the former code was not to have", async () => {
  const since = Date.now();
  await enterAndChange("save(read().map(({ name }) => ({ person: name })))");
  const later = await readOrders();
  const restore = (
    codeReturn: { at: number; leaves: string; brings: string; since?: number },
    entries: unknown,
  ) =>
    expect
      .poll(async () => {
        await post({ type: "morvint-code-went-back", since, isRedo: false, ...codeReturn });
        return readOrders();
      })
      .toBe(entries);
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
  const goBack = async (from: number, at: number, entries: string) => {
    await expect
      .poll(async () => {
        await post({ type: "morvint-code-went-back", since: from, isRedo: false, at });
        return readOrders();
      })
      .toBe(entries);
    await whenKept();
  };
  await goBack(since, Date.now(), people);
  const withEmil = '[{"name":"Anna"},{"name":"Emil"}]';
  await page.click("text=First");
  await page.evaluate(`localStorage.setItem("orders", '${withEmil}')`);
  await whenKept();
  const at = Date.now() + 1000;
  await post({ type: "morvint-code-went-back", since: start, isRedo: false, at });
  await new Promise((resolve) => setTimeout(resolve, 500));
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
    await expect
      .poll(async () => {
        await post({ type: "morvint-code-went-back", since, isRedo, at: at + Number(isRedo) });
        return readOrders();
      })
      .toBe(isRedo ? later : people);
    await (isRedo ? waitForNoLoss() : waitForLoss("Emil"));
    if (isRedo || !isWanted) continue;
    await bringBack("Emil");
    await expect.poll(readOrders).toBe(later);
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
    await expect
      .poll(async () => {
        const isRedo = step === 1;
        await post({ type: "morvint-code-went-back", since, isRedo, at: at + step });
        return readOrders();
      })
      .toBe(entries);
    if (step === 1) await waitForLoss("Emil");
    if (step > 0) continue;
    await page.click("text=First");
    await page.evaluate(`localStorage.setItem("orders", '${withEmil}')`);
    await whenKept();
  }
  await waitForNoLoss();
});

test("a version at which the user only looks gets the entries in its own form, and leaves his as they are", async () => {
  const since = Date.now();
  await enterAndChange("save(read().map(({ name }) => ({ person: name })))");
  const present = await readOrders();
  const tell = (codeReturn: { since: number; isLook: boolean; at: number }) =>
    post({ type: "morvint-code-went-back", isRedo: false, ...codeReturn });
  const at = Date.now();
  await tell({ since, isLook: true, at });
  await expect.poll(readOrders).toBe(people);
  await page.evaluate("localStorage.setItem('orders', '[]')");
  const end = { since: at, isLook: false, at };
  await expect.poll(() => tell(end).then(readOrders)).toBe(present);
  expect(await page.evaluate("sessionStorage.orders")).toBeUndefined();
});

test("a restore names what was entered before it, and during a look at that version", async () => {
  const since = Date.now();
  const save = (entries: unknown) =>
    page.evaluate(`localStorage.setItem("orders", '${JSON.stringify(entries)}')`);
  // Named is what he has entered, and not what the code has made of the others.
  await enterAndChange("save(read().map(({ name }) => ({ person: `Dr. ${name}` })))");
  await save([{ person: "Dr. Anna" }, { person: "Dr. Ben" }, { person: "Emil" }]);
  const at = Date.now();
  await changeCode();
  const withoutNames = [{ name: "" }, { name: "" }, { name: "" }];
  await save(withoutNames);
  await page.click("text=First");
  await save([...withoutNames, { name: "Ida" }]);
  await post({ type: "morvint-code-went-back", since, isRedo: false, at });
  await expect.poll(readOrders).toBe(people);
  await expect
    .poll(() => panel.evaluate("received.findLast(({ examples }) => examples)?.examples"))
    .toEqual(["Emil", "Ida"]);
});

test("a page of Next loads its entries anew with changed code, once the user has no draft there", async () => {
  await page.evaluate(
    `$RefreshHelpers$ = { scheduleUpdate() {} }; dispatchEvent(new Event("load"))`,
  );
  await page.click("text=First");
  await page.evaluate(`localStorage.setItem("orders", '["Anna","Ben"]'); isFormer = true;
    document.body.append(document.createElement("textarea"))`);
  await page.locator("textarea").fill("A draft");
  await page.evaluate("$RefreshHelpers$.scheduleUpdate()");
  await new Promise((resolve) => setTimeout(resolve, 500));
  expect(await page.evaluate("isFormer")).toBe(true);
  await page.locator("textarea").fill("");
  await page.click("text=First");
  await page.waitForFunction("!window.isFormer");
  await page.evaluate(`localStorage.setItem("orders", "[]")`);
  await waitForLoss();
});

test("an update of a window saves nothing over what the user has entered in another one", async () => {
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
  await other.evaluate(save(["Anna"]));
  await other.waitForFunction("!window.isFormer");
  expect(await readOrders()).toBe('["Anna","Emil"]');
  // What the user does there counts, as in the published app.
  await other.click("text=First");
  await other.evaluate(save(["Dora"]));
  await expect.poll(readOrders).toBe('["Dora"]');
});

test("code that an undo brings back opens the database of the newer one, and the next adds its own", async () => {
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
  expect(await open(1, "photos")).toBe("notes,photos");
  const reloaded = page.waitForNavigation();
  expect(await open(2, "tags")).toBe("notes,photos");
  await reloaded;
  expect(await open(2, "tags")).toBe("notes,photos,tags");
});

test("a page that ends tells what stands in its fields, and the next one goes on with that", async () => {
  const addForm = () =>
    page.evaluate(`document.body.insertAdjacentHTML("afterbegin", '<form style="margin-top:40px">' +
      '<input name=name><input name=sent><input type=password name=secret>' +
      '<input type=checkbox name=a><input type=radio name=b value=1><input type=radio name=b value=2>' +
      '<label>Address 1<input></label><label>Address 2<input></label>' +
      '<select name=emptied><option value="">Choose<option>1</select>' +
      '<select name=c><option>1<option>2</select></form>')`);
  await addForm();
  await panel.evaluate(
    `received.find(({ type }) => type === "morvint-page-keeps-fields").port.onmessage = ({ data }) =>
      received.push({ type: "fields", fields: data.fields })`,
  );
  for (const name of ["sent", "secret", "name"]) await page.fill(`[name=${name}]`, "Anna");
  await page.fill("label:nth-of-type(2) input", "Anna");
  await page.check("[name=a]");
  await page.check("[value='2']");
  // What picks a component chooses nothing in the app.
  await post({ type: "activate-velkrin-studio-component-selector" });
  await handled();
  await page.click("a");
  for (const name of ["emptied", "c"]) {
    await page.focus(`[name=${name}]`);
    await panel.keyboard.press("ArrowDown");
  }
  // As an app does once it has sent a text.
  await page.evaluate(
    "for (const name of ['sent', 'emptied']) document.querySelector(`[name=${name}]`).value = ''",
  );
  await panel.evaluate("document.querySelector('iframe').src += '?again'");
  const told = await panel.waitForFunction(`received.find(({ type }) => type === "fields")`);
  const { fields } = (await told.jsonValue()) as MessageOfType<PanelMessage, "morvint-fill-fields">;
  expect(fields.filter(({ value }) => value === "")).toHaveLength(2);

  await panel.waitForFunction(
    `received.filter(({ type }) => type === "velkrin-studio-document-loaded").length === 2`,
  );
  await page.waitForLoadState();
  await addForm();
  await page.evaluate("changes = []; onchange = ({ target }) => changes.push(target.name)");
  await post(
    { type: "activate-velkrin-studio-component-selector" },
    { type: "morvint-fill-fields", fields, scrollY: 0 },
  );
  await handled();
  const read = `[...document.querySelectorAll("input, select")].map((field) =>
    /checkbox|radio/.test(field.type) ? field.checked : field.value)`;
  expect(await page.evaluate(read)).toEqual([
    "Anna",
    "",
    "",
    true,
    false,
    true,
    "",
    "Anna",
    "",
    "2",
  ]);
  expect(await page.evaluate("changes")).toEqual(["name", "", "a", "b", "c"]);
  expect(await page.evaluate("document.activeElement.name")).toBe("c");
});

test.each([
  ["the same class", "Class 5", "Bring a pen"],
  ["another class", "Class 6", ""],
  [
    "the same class, once an error has emptied the page",
    "Class 5",
    "Bring a pen",
    "console.debug('[vite] hot updated: /menu.js'), document.body.replaceChildren()",
  ],
])("what was typed after a click goes on with %s", async (_, title, expected, update = "") => {
  const show = (name: string) =>
    page.evaluate(
      `document.body.innerHTML = "<h1>${name}</h1><button>Here</button><form><input name=matches><input name=news></form>"`,
    );
  await show("Class 5");
  await panel.evaluate(
    `received.find(({ type }) => type === "morvint-page-keeps-fields").port.onmessage = ({ data }) =>
      received.push({ ...data, type: "fields" })`,
  );
  await page.click("button");
  await page.fill("[name=news]", "Bring a pen");
  await page.evaluate(update);
  await panel.evaluate("document.querySelector('iframe').src += '?again'");
  const told = await panel.waitForFunction(`received.find(({ type }) => type === "fields")`);
  const former = (await told.jsonValue()) as MessageOfType<PanelMessage, "morvint-fill-fields">;
  await panel.waitForFunction(
    `received.filter(({ type }) => type === "velkrin-studio-document-loaded").length === 2`,
  );
  await page.waitForLoadState();
  await show(title);
  await post({ ...former, type: "morvint-fill-fields" });
  await handled();
  expect(await page.locator("[name=news]").inputValue()).toBe(expected);
});

test("what the app saves by itself is no draft", async () => {
  await page.waitForFunction("navigator.serviceWorker.controller");
  await page.evaluate(`new Promise((resolve) => {
    const opening = indexedDB.open("shop");
    opening.onupgradeneeded = () => opening.result.createObjectStore("prices");
    opening.onsuccess = () => resolve(void (database = opening.result));
    document.body.innerHTML = \`<input name=size>
      <input name=rate oninput="localStorage.setItem('rate', value)">
      <input name=price oninput="database.transaction('prices', 'readwrite')">
      <input name=stock oninput="fetch('/stock', { method: 'PUT', body: value })">
      <input name=draft oninput="localStorage.setItem('seen', Date.now())">\`;
  })`);
  await panel.evaluate(
    `received.find(({ type }) => type === "morvint-page-keeps-fields").port.onmessage = ({ data }) =>
      received.push({ type: "fields", fields: data.fields })`,
  );
  for (const name of ["size", "rate", "price", "stock"]) await page.fill(`[name=${name}]`, name);
  await panel.waitForFunction(`received.some(({ method }) => method === "PUT")`);
  await page.fill("[name=draft]", "draft");
  await panel.evaluate("document.querySelector('iframe').src += '?again'");
  const told = await panel.waitForFunction(`received.find(({ type }) => type === "fields")`);
  expect(await told.jsonValue()).toMatchObject({ fields: [{ value: "draft" }] });
});

test("a page that grows goes to where the former one was, and then stays where the user is", async () => {
  const setHeight = (height: string) => page.evaluate(`document.body.style.height = "${height}"`);
  const readPlace = () => page.evaluate("scrollY");
  await post({ type: "morvint-fill-fields", fields: [], scrollY: 900 });
  await handled();
  await setHeight("3000px");
  await expect.poll(readPlace).toBe(900);
  await page.evaluate("scrollTo(0, 100)");
  await setHeight("4000px");
  await panel.waitForTimeout(200);
  expect(await readPlace()).toBe(100);
  // The field in which he typed before may be out of sight.
  await page.evaluate(
    `document.body.insertAdjacentHTML("afterbegin", "<input name=sum style=position:absolute;top:0>")`,
  );
  const name = JSON.stringify(["text", null, "sum", null, null, false]);
  const fields = [{ name, value: "500", hasFocus: true }];
  await post({ type: "morvint-fill-fields", fields, scrollY: 100 });
  await expect.poll(() => page.evaluate("document.activeElement.value")).toBe("500");
  expect(await readPlace()).toBe(100);
});

test("fills the fields of a page that has taken long to load", async () => {
  await page.evaluate("performance.now = () => Date.now() - performance.timeOrigin + 60_000");
  const name = JSON.stringify(["text", null, "sum", null, null, false]);
  const fields = [{ name, value: "500", hasFocus: false }];
  await post({ type: "morvint-fill-fields", fields, scrollY: 0 });
  await handled();
  await page.evaluate("document.body.innerHTML = '<input name=sum>'");
  await expect.poll(() => page.locator("[name=sum]").inputValue()).toBe("500");
});

test.each([
  ["a customer is missing among the options", "<input name=sum><select name=to></select>"],
  ["the rows may have moved", "<input name=sum><input name=row1><input name=row2>"],
])("fills no field of a new page where %s", async (_, html) => {
  await page.evaluate(`document.body.innerHTML = ${JSON.stringify(html)}`);
  // The names are as the former page told them.
  const name = (type: string, text: string) =>
    JSON.stringify([type, null, text, null, null, false]);
  const fields = [
    { name: name("text", "sum"), value: "500", hasFocus: false },
    html.includes("row")
      ? { name: name("text", "row#"), value: "3", hasFocus: false }
      : { name: name("select-one", "to"), value: "Anna", hasFocus: false },
  ];
  await post({ type: "morvint-fill-fields", fields, scrollY: 0 });
  await handled();
  expect(await page.locator("[name=sum]").inputValue()).toBe("");
  fields[1] = { name: name("text", "emptied before it went"), value: "", hasFocus: false };
  await post({ type: "morvint-fill-fields", fields, scrollY: 0 });
  await expect.poll(() => page.locator("[name=sum]").inputValue()).toBe("500");
});

test("copies what the app logs, and none of our own lines", async () => {
  await page.evaluate(`console.log("[VelkrinStudio] Registered"); console.log("Sowed", 3)`);
  expect(await next("console-log")).toMatchObject({ level: "log", args: ["Sowed", "3"] });
  await page.evaluate(`history.pushState(() => {}, "", "/function")`);
  const { level, args } = await next("console-log");
  expect([level, String(args)]).toEqual(["error", expect.stringContaining("DataCloneError")]);
});

test("copies only the newest lines of an app that logs without end", async () => {
  await page.evaluate(`
    for (let line = 1; line <= 5000; line++) console.log(line);
    for (let timer = setTimeout(() => {}); timer > 0; timer--) clearTimeout(timer);
  `);
  const sent = () =>
    panel.evaluate<number[]>(
      `received.filter(({ type }) => type === "console-log").map(({ args }) => Number(args[0]))`,
    );
  await expect.poll(async () => (await sent()).at(-1)).toBe(5000);
  const lines = await sent();
  expect(lines.slice(-1000)).toEqual(Array.from({ length: 1000 }, (_, index) => 4001 + index));
  expect(lines.length).toBeLessThanOrEqual(3000);
});

test.each([
  ["Vite", "<p class=message>No</p><p class=file>src/App.tsx</p><p class=frame>1 | (</p>"],
  [
    "Astro",
    `<p id=message-content>No</p><div id=code><h2 title="src/App.tsx">App</h2></div>
      <p id=code-content></p><p id=stack-content>1 | (</p>`,
  ],
])("reports a build error in place of the display of %s", async (_tool, html) => {
  await page.evaluate(`{
    const overlay = document.createElement("vite-error-overlay");
    overlay.attachShadow({ mode: "open" }).innerHTML = ${JSON.stringify(html)};
    document.body.append(overlay);
  }`);
  const payload = { message: "No", file: "src/App.tsx", frame: "1 | (" };
  expect((await next("build-error-report")).payload).toEqual(payload);
  expect(await page.locator("vite-error-overlay").isVisible()).toBe(false);
});

test.each([
  ["failInline", "localhost"],
  ["failInVendor", "vendor.js:1"],
  ["failInClick", "button.tsx:2"],
  ["failInMenu", "thực-đơn.ts:1"],
])("reports %s by its own name and place, with or without a source map", async (name, place) => {
  await page.evaluate(`void setTimeout(${name})`);
  const { message, stack } = (await next("iframe-sourcemapped-error")).payload;
  expect(message).toBe("Failed");
  expect(stack?.split("\n")[0]).toMatch(new RegExp(`^${name} .*${place}`));
});

test("reports a full storage by the app's own place", async () => {
  await page.evaluate(`void setTimeout(function save() {
    localStorage.setItem("photos", "a".repeat(6_000_000));
  })`);
  expect((await next("iframe-sourcemapped-error")).payload.stack).toMatch(/^save /);
});

test("logs an error whose places in the source are long in coming", async () => {
  await page.evaluate("fetch = () => new Promise(() => {}); void setTimeout(failInVendor)");
  expect(await next("console-log")).toMatchObject({
    level: "error",
    args: ["Uncaught Error: Failed"],
  });
});

test("picks the card below a layer, and deselects all instances of a component at once", async () => {
  await post({ type: "activate-velkrin-studio-component-selector" });
  await handled();
  await page.click("a");
  expect(await next("velkrin-studio-component-selected")).toMatchObject({
    component: { id: "src/App.tsx:1:0", name: "line1" },
    coordinates: { top: 40, height: 80 },
  });
  await page.click("text=First");
  await page.click("text=Second");
  await next("velkrin-studio-component-selected");
  expect((await next("velkrin-studio-component-selected")).component).toMatchObject({
    text: "Second",
    number: 2,
    count: 2,
  });
  expect(await overlays()).toBe(3);
  await page.click("text=Second");
  expect((await next("velkrin-studio-component-deselected")).componentId).toBe("src/App.tsx:3:0");

  const componentIds = ["src/App.tsx:3:0", "src/App.tsx:4:0", 'gone"]'];
  await post(
    { type: "deactivate-velkrin-studio-component-selector" },
    { type: "restore-velkrin-studio-component-overlays", componentIds },
  );
  await handled();
  expect(await overlays()).toBe(2);
  await page.press("body", "ControlOrMeta+Shift+C");
  await next("velkrin-studio-select-component-shortcut");
  await page.evaluate("window.isOld = true");
  await page.press("body", "ControlOrMeta+R");
  await expect.poll(() => page.evaluate("window.isOld")).toBeUndefined();
  await page.click("a");
  await page.waitForURL("**/next");
});

test("tells when a picked element has left the page", async () => {
  await post({ type: "activate-velkrin-studio-component-selector" });
  await handled();
  await page.click("text=Second");
  await next("velkrin-studio-component-selected");
  await page.evaluate(`document.body.replaceChildren("Another page")`);
  await expect
    .poll(async () => (await next("velkrin-studio-component-coordinates-updated")).coordinates)
    .toBeNull();
});

test("the box of a picked image follows the size of another file", async () => {
  await post({ type: "activate-velkrin-studio-component-selector" });
  await handled();
  await page.click("img");
  await next("velkrin-studio-component-selected");
  await page.evaluate(`{
    const [image] = document.images;
    for (const side of ["width", "height"]) image.removeAttribute(side);
    image.src = "/photo.svg?large";
  }`);
  const box = page.locator(".__velkrin_studio_overlay__").first();
  await expect.poll(() => box.evaluate(({ style }) => style.width)).toBe("7px");
});

test("the box of a picked element lies on it, wherever the page counts its places from", async () => {
  await page.addStyleTag({ content: "body { position: relative; margin: 30px 0 0 15px }" });
  await post({ type: "activate-velkrin-studio-component-selector" });
  await handled();
  await page.click("text=Second");
  await next("velkrin-studio-component-selected");
  const box = await page.locator(".__velkrin_studio_overlay__").first().boundingBox();
  expect(box).toEqual(await page.locator("text=Second").first().boundingBox());
});

test("tells the colours that a picked element has without the mouse", async () => {
  const rules = "p { color: rgb(1, 1, 1); transition: color 0.1s } p:hover { color: rgb(2, 2, 2) }";
  await page.addStyleTag({ content: rules });
  await post({ type: "activate-velkrin-studio-component-selector" });
  await handled();
  await page.click("text=Second");
  const { id, runtimeId } = (await next("velkrin-studio-component-selected")).component;
  const data = { elementId: id, runtimeId };
  await post({ type: "get-velkrin-studio-component-styles", data });
  await next("velkrin-studio-component-styles");
  await page.hover("img");
  const styles = await next("velkrin-studio-component-styles");
  expect(styles.data.text?.color).toBe("rgb(1, 1, 1)");
});

test("tells the height of lines that larger letters would outgrow", async () => {
  await post({ type: "activate-velkrin-studio-component-selector" });
  await handled();
  await page.click("text=Second");
  const { id, runtimeId } = (await next("velkrin-studio-component-selected")).component;
  const told: (string | undefined)[] = [];
  for (const height of ["40px", "1.5", "normal", "80px"]) {
    await page.addStyleTag({ content: `p { font: 36px/${height} serif }` });
    await post({
      type: "get-velkrin-studio-component-styles",
      data: { elementId: id, runtimeId },
    });
    told.push((await next("velkrin-studio-component-styles")).data.text?.lineHeight);
  }
  expect(told).toEqual(["1.11", undefined, undefined, undefined]);
});

test("picks a button and edits its text without using it", async () => {
  await page.evaluate(`{
    const button = document.querySelector("p").appendChild(document.createElement("button"));
    button.dataset.velkrinStudioId = "src/App.tsx:9:0";
    button.textContent = "Menu";
    window.used = [];
    for (const type of ["pointerdown", "mousedown", "pointerup", "mouseup", "click", "keydown"])
      document.body.addEventListener(type, () => used.push(type));
  }`);
  await post({ type: "activate-velkrin-studio-component-selector" });
  await handled();
  await page.click("button");
  const { id, runtimeId } = (await next("velkrin-studio-component-selected")).component;
  const data = { componentId: id, runtimeId };
  await post({ type: "enable-velkrin-studio-text-editing", data });
  await handled();
  await panel.keyboard.type("Our new menu");
  // While an input method composes a word, the key is its own.
  await page.evaluate(`document.querySelector("button").dispatchEvent(
    new KeyboardEvent("keydown", { key: " ", isComposing: true, bubbles: true }),
  )`);
  await post({ type: "cleanup-all-text-editing" });
  expect((await next("velkrin-studio-text-finalized")).text).toBe("Our new menu");
  expect(await page.evaluate("used")).toEqual([]);
});

test("picks what gets no click of the mouse: a disabled button, a frame and a player", async () => {
  await page.evaluate(`document.body.insertAdjacentHTML("afterbegin", '<div style="margin-top:40px">' +
    '<button disabled style="pointer-events: none" data-velkrin-studio-id="src/App.tsx:9:0"><b>Send</b></button>' +
    '<iframe srcdoc="A map" data-velkrin-studio-id="src/App.tsx:10:0"></iframe>' +
    '<video controls data-velkrin-studio-id="src/App.tsx:11:0"></video></div>')`);
  await post({ type: "activate-velkrin-studio-component-selector" });
  await handled();
  for (const [name, id] of [
    ["button", "src/App.tsx:9:0"],
    ["iframe", "src/App.tsx:10:0"],
    ["video", "src/App.tsx:11:0"],
  ] as const) {
    await page.click(name, { force: true });
    expect((await next("velkrin-studio-component-selected")).component.id).toBe(id);
  }
});

test("shows a style and a text on all uses of a component, and reports what was typed", async () => {
  await post({ type: "activate-velkrin-studio-component-selector" });
  await handled();
  await page.click("text=Second");
  const { id, runtimeId } = (await next("velkrin-studio-component-selected")).component;
  const styles = { border: { width: "2px" } };
  await post(
    { type: "modify-velkrin-studio-component-styles", data: { elementId: id, runtimeId, styles } },
    { type: "enable-velkrin-studio-text-editing", data: { componentId: id, runtimeId } },
  );
  await handled();
  await page.evaluate(`document.querySelector("p").prepend(document.createElement("hr"), " ")`);
  await panel.keyboard.type("Two");
  expect(await page.evaluate(`document.querySelector("p").innerHTML`)).toBe("<hr> Two");
  await panel.keyboard.type("\nlines");
  await post({ type: "cleanup-all-text-editing" });
  expect((await next("velkrin-studio-text-finalized")).text).toBe("Two\nlines");
  const shown = `[...document.querySelectorAll("p")].map((p) => p.innerText)`;
  expect(await page.evaluate(shown)).toEqual(["TWO\nLINES", "TWO\nLINES"]);
  // An edit from before the page was loaded anew.
  const earlier = { componentId: id, runtimeId, text: "Earlier\nedit" };
  await post({ type: "enable-velkrin-studio-text-editing", data: earlier });
  await post({ type: "cleanup-all-text-editing" });
  expect((await next("velkrin-studio-text-finalized")).text).toBe("Earlier\nedit");
  expect(await page.evaluate(() => document.querySelector("p")?.innerText)).toBe("EARLIER\nEDIT");
  const borders = `[...document.querySelectorAll("p")].map((p) => getComputedStyle(p).borderTopWidth)`;
  expect(await page.evaluate(borders)).toEqual(["2px", "2px"]);

  const swap = (src: string): PanelMessage => ({
    type: "modify-velkrin-studio-image-src",
    data: { elementId: "src/App.tsx:4:0", src },
  });
  await post(swap("/first.png"), swap("/second.png"));
  expect((await next("velkrin-studio-image-load-error")).src).toBe("/second.png");
  // What the saved source shows.
  await page.evaluate(`document.images[0].src = "/new.svg"`);
  await expect.poll(() => page.evaluate("document.images[0].naturalWidth")).toBe(7);
});

async function readPicture({ dataUrl }: { dataUrl?: string }) {
  const png = Buffer.from(dataUrl?.split(",")[1] ?? "", "base64");
  const { data, info } = await sharp(png).raw().toBuffer({ resolveWithObject: true });
  const pixel = (x: number, y: number) => {
    const start = 4 * (y * info.width + x);
    return data.subarray(start, start + 3).join();
  };
  return { info, pixel };
}

test("a picture has the page's colour, and shows lists and fields as the user has left them", async () => {
  await page.evaluate(`
    document.documentElement.style.background = "blue";
    document.body.innerHTML = \`
      <div style="width:100px;height:50px;overflow:auto;scrollbar-width:none;scroll-behavior:smooth">
        <b style="display:block;height:300px"></b>
        <b style="display:block;height:50px;background:lime"></b>
        <b style="display:block;height:300px"></b>
      </div>
      <input type="checkbox" style="position:absolute;left:0;top:50px;margin:0;width:40px;height:40px;accent-color:lime">
      <canvas width="40" height="40" style="position:absolute;left:0;top:100px"></canvas>\`;
    const scene = document.querySelector("canvas").getContext("webgl");
    scene.clearColor(0, 1, 0, 1);
    (function draw() {
      scene.clear(scene.COLOR_BUFFER_BIT);
      requestAnimationFrame(draw);
    })();
    document.querySelector("div").scrollTo({ top: 300, behavior: "instant" });
    document.querySelector("input").checked = true;`);
  await post({ type: "velkrin-studio-take-screenshot", requestId: "one" });
  const { pixel } = await readPicture(await next("velkrin-studio-screenshot-response"));
  expect({
    page: pixel(300, 200),
    list: pixel(50, 25),
    field: pixel(20, 55),
    scene: pixel(20, 120),
  }).toEqual({
    page: "0,0,255",
    list: "0,255,0",
    field: "0,255,0",
    scene: "0,255,0",
  });
});

test("a picture has the fonts of another site and the chosen images, and leaves the page as it is", async () => {
  const width = await page.evaluate(`(async () => {
    const { cloneNode } = Node.prototype;
    window.copies = [];
    Node.prototype.cloneNode = function (deep) {
      copies.push(cloneNode.call(this, deep));
      return copies.at(-1);
    };
    document.head.innerHTML = \`
      <link rel="stylesheet" href="${panelUrl}/theme.css">
      <style>b { background: lime; font: 40px Wide, serif }</style>\`;
    document.documentElement.style.background = "url(/photo.svg?blue)";
    document.body.innerHTML = \`
      <audio src="/music" autoplay></audio>
      <iframe src="${panelUrl}/theme.css" style="display:block;width:9px;height:200px;border:0"></iframe>
      <b>iiiiiiiiii</b>
      <picture style="position:absolute;left:0;top:100px">
        <source srcset="/photo.svg?blue"><img src="/broken.png" width="20" height="20">
      </picture>\`;
    await new Promise((resolve) => (document.querySelector("link").onload = resolve));
    await document.fonts.load("40px Wide");
    return document.querySelector("b").getBoundingClientRect().width;
  })()`);
  await post({ type: "velkrin-studio-take-screenshot", requestId: "one" });
  const { pixel } = await readPicture(await next("velkrin-studio-screenshot-response"));
  expect(pixel(Math.floor(Number(width)) - 4, 203)).toBe("0,255,0");
  expect([pixel(10, 110), pixel(500, 350)]).toEqual(["0,0,255", "0,0,255"]);
  expect(await page.evaluate(`getComputedStyle(document.querySelector("b")).backgroundColor`)).toBe(
    "rgb(0, 255, 0)",
  );
  expect(await page.evaluate("copies.filter(({ autoplay }) => autoplay).length")).toBe(0);
});

test("of a large page the picture copies what it shows, and leaves room for the rest", async () => {
  await page.evaluate(`
    document.body.innerHTML = '<main style="height:60px;overflow:auto;display:flex;flex-direction:column"></main>';
    const list = document.querySelector("main");
    list.innerHTML = '<p style="margin:0;line-height:20px"><i>Row</i></p>'.repeat(2000);
    list.children[1500].style.background = "lime";
    list.scrollTop = 1500 * 20;
    const { cloneNode } = Node.prototype;
    window.copiedRows = 0;
    Node.prototype.cloneNode = function (deep) {
      if (this.localName === "i") copiedRows++;
      return cloneNode.call(this, deep);
    };`);
  await post({ type: "velkrin-studio-take-screenshot", requestId: "one" });
  const { pixel } = await readPicture(await next("velkrin-studio-screenshot-response"));
  expect([pixel(300, 10), pixel(300, 25)]).toEqual(["0,255,0", "255,255,255"]);
  expect(await page.evaluate("copiedRows")).toBeLessThan(10);
});

test("a large page keeps its gaps, and the header of a table that the user has scrolled", async () => {
  await page.evaluate(`
    const row = '<tr><td style="padding:0;line-height:20px"><i>Row</i>';
    document.body.innerHTML = \`
      <main>\${"<section><h1 style='margin:10.4px 0;height:9px'></h1></section>".repeat(1000)}</main>
      <div style="height:60px;overflow:auto"><table style="border-spacing:0">
        <thead><tr><th style="position:sticky;top:0;padding:0;height:20px;width:50px;background:red">
        <tbody>\${row.repeat(900)}\`;
    const list = document.querySelector("div");
    document.querySelectorAll("tr")[500].style.background = "lime";
    list.scrollTop = 499 * 20;
    list.scrollIntoView();`);
  const top = Number(
    await page.evaluate(`document.querySelector("div").getBoundingClientRect().top`),
  );
  await post({ type: "velkrin-studio-take-screenshot", requestId: "one" });
  const { pixel } = await readPicture(await next("velkrin-studio-screenshot-response"));
  expect([top + 2, top + 18, top + 22, top + 38].map((y) => pixel(45, Math.round(y)))).toEqual([
    "255,0,0",
    "255,0,0",
    "0,255,0",
    "0,255,0",
  ]);
});

test("a picture keeps margins, full lines and what a component shows by itself", async () => {
  await page.evaluate(`
    document.body.style = "margin:10px 100px";
    document.body.innerHTML = \`
      <div style="display:flex;flex-wrap:wrap;width:100.65625px">
        <b style="width:50.1875px"></b>
        <b style="width:50.46875px;height:20px;background:blue"></b>
      </div><p></p>\`;
    document.querySelector("p").attachShadow({ mode: "open" }).innerHTML =
      '<slot><b style="display:block;height:20px;background:lime"></b></slot>';`);
  await post({ type: "velkrin-studio-take-screenshot", requestId: "one" });
  const { pixel } = await readPicture(await next("velkrin-studio-screenshot-response"));
  expect([pixel(50, 20), pixel(190, 20), pixel(190, 60)]).toEqual([
    "255,255,255",
    "0,0,255",
    "0,255,0",
  ]);
});

test("what cannot be read neither fails the picture nor fills the app's log", async () => {
  await page.evaluate(`(async () => {
    const image = new Image();
    image.src = "${panelUrl}/photo.svg";
    await image.decode();
    const canvas = document.createElement("canvas");
    canvas.getContext("2d").drawImage(image, 0, 0);
    // As the class of a library may have no name.
    customElements.define("own-element", class extends HTMLElement {});
    const others = ["video", "own-element"].map((name) => document.createElement(name));
    const texts = document.createElement("p");
    texts.innerHTML = "<i @click='open' x-on:click='open'></i>";
    texts.append("Cut \\ud83d and \\u0001");
    document.body.append(image, canvas, texts, ...others);
  })()`);
  await post({ type: "velkrin-studio-take-screenshot", requestId: "one" });
  expect(await next("velkrin-studio-screenshot-response")).toMatchObject({ success: true });
  await page.evaluate(`console.log("Of the app")`);
  expect(await next("console-log")).toMatchObject({ args: ["Of the app"] });
});

test.each([
  ["the whole of a page that fits", 3000, { height: 3000, markedAt: 1000, viewTop: 900 }],
  [
    "the view of a longer page, with its fixed header in place",
    9000,
    { height: 400, markedAt: 100, viewTop: 0 },
  ],
])("captures %s, once for all requests, despite a broken image", async (_, length, expected) => {
  const mark = `<b style="position:absolute;left:0;top:1000px;width:9px;height:9px;background:blue"></b>`;
  await page.evaluate(`
    document.body.style.height = "${length}px";
    document.body.insertAdjacentHTML("beforeend", '${mark}');
    scrollTo(0, 900)`);
  const type = "velkrin-studio-take-screenshot";
  // A later picture takes its images from the files of the first one.
  await post({ type, requestId: "earlier" });
  await next("velkrin-studio-screenshot-response");
  await post({ type, requestId: "one" }, { type, requestId: "two" });
  const first = await next("velkrin-studio-screenshot-response");
  const { viewTop } = expected;
  expect(first).toMatchObject({ requestId: "one", success: true, viewTop });
  expect(await next("velkrin-studio-screenshot-response")).toEqual({ ...first, requestId: "two" });
  const { info, pixel } = await readPicture(first);
  expect(info).toMatchObject({ width: 600, height: expected.height });
  expect(pixel(4, expected.markedAt + 4)).toBe("0,0,255");
  // Two icons, a drawing and two photos lie on the header.
  expect([5, 40, 70, 93, 100, 113].map((x) => pixel(x, 0))).toEqual([
    "0,255,0",
    "0,0,255",
    "0,255,0",
    "0,255,0",
    "255,0,0",
    "0,0,255",
  ]);
});
