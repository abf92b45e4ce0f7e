/*
 * Runs the built page scripts in a real browser: a small app is served through the preview proxy
 * and opened in a frame of a panel page. `startTestPage` registers the hooks that start the
 * servers and browser once, and load a fresh panel before each test. The panel collects the
 * frame's messages in `received`; `post` sends to the frame, and `next` takes answers out of that
 * list. Tests share `page`, `panel` and the two URLs as live bindings, which have no value until
 * the hooks have run.
 */
import { once } from "node:events";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { createServer, type Server, type ServerResponse } from "node:http";
import { createRequire } from "node:module";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Browser, chromium, type Frame, type Page } from "@playwright/test";
import { afterAll, beforeAll, beforeEach, expect } from "vitest";
import type {
  MessageOfType,
  PageMessage,
  PanelMessage,
} from "#bridge/shared/preview-page/messages.ts";
import { headlessBrowser } from "#testing/browser-flags.ts";
import { buildPageScripts } from "../../../scripts/page-scripts.ts";
import { createInjector } from "../../preview-proxy/inject.ts";
import { readResources } from "../../preview-proxy/resources.ts";
import { createProxyServer } from "../../preview-proxy/server.ts";
import { Upstream } from "../../preview-proxy/upstream.ts";

/**
 * The id depends on the line alone, so the two paragraphs made with `tag(3)` are two instances of
 * one component.
 */
const tag = (line: number) =>
  `data-velkrin-studio-id="src/App.tsx:${line}:0" data-velkrin-studio-name="line${line}"`;

/**
 * The link is covered by its absolutely placed child, the fixed header lies over the top 20
 * pixels, and "/broken.png" gets a 404 from the server below.
 */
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

/**
 * Only the middle is painted over: from left to right the image is red up to 500, lime up to 1000,
 * blue up to 1500 and red again up to 2000.
 */
const stripes = `<svg xmlns="http://www.w3.org/2000/svg" width="2000" height="1000">
  <path fill="red" d="M0 0h2000v1000H0z"/>
  <path fill="lime" d="M500 0h500v1000h-500z"/>
  <path fill="blue" d="M1000 0h500v1000h-500z"/>
</svg>`;

const newImage = `<svg xmlns="http://www.w3.org/2000/svg" width="7" height="7">
  <path fill="lime" d="M0 0h7v7H0z"/>
</svg>`;

/**
 * No route has this map, so a request for it gets the app's HTML where JSON would be expected.
 */
const vendorScript = `function failInVendor() { throw new Error("Failed"); }
//# sourceMappingURL=vendor.js.map`;

/**
 * The error is thrown on the second line of both the built script and the embedded source.
 */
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

/**
 * The source name is not ASCII and there is no `sourcesContent`, so a reader must decode the
 * inline map as UTF-8 and do without the source text.
 */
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

/**
 * Skipping the wait and claiming open pages is what fires `controllerchange`, on which
 * `offlineApp` reloads. As written, the worker then answers each fetch with "Kept".
 */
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

/**
 * Made when the module is loaded and removed in `afterAll`; the built page scripts go here.
 */
const folder = mkdtempSync(join(tmpdir(), "page-scripts-"));
/**
 * `listen` adds each server it starts, so that `afterAll` can close them all.
 */
const servers: Server[] = [];
let browser: Browser;
export let proxyUrl: string;
export let panelUrl: string;
export let panel: Page;
export let page: Frame;

async function listen(server: Server): Promise<string> {
  servers.push(server);
  // Port 0 lets the system pick a free one. The event is emitted asynchronously, so waiting for it
  // after the call to `listen` does not miss it.
  await once(server.listen(0, "127.0.0.1"), "listening");
  // The name is used rather than the number because `renewStorage` replaces "localhost" in these
  // URLs.
  return `http://localhost:${(server.address() as AddressInfo).port}`;
}

/**
 * Counts requests for "/new.svg": the first two fall through to the 404, and the third and later
 * ones get the image. It is not reset between tests.
 */
let newImageRequests = 0;
/** These wait for an answer. */
export const slowRequests: ServerResponse[] = [];

/**
 * The HTML is made anew for each request, so the panel's frame follows `proxyUrl` after
 * `renewStorage` has changed it.
 */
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
    else if (url === "/stripes.svg")
      response.setHeader("content-type", "image/svg+xml").end(stripes);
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

/**
 * A page gives new code three seconds before it judges what that has lost. Here it waits until the test has done
 * all, however slow the computer is, and calls `judgeNow`. Among the page's waits of that length, it is the one whose
 * function clears its own timer.
 */
const judgeOnDemand = `{
  const { setTimeout, clearTimeout } = window;
  const waiting = new Map();
  window.setTimeout = (run, ms, ...more) => {
    const isJudge = ms === 3000 && String(run).includes("clearTimeout");
    const timer = setTimeout(run, isJudge ? 1e9 : ms, ...more);
    if (isJudge) waiting.set(timer, run);
    return timer;
  };
  window.clearTimeout = (timer) => {
    waiting.delete(timer);
    clearTimeout(timer);
  };
  window.judgeNow = () => waiting.forEach((judge) => judge());
}`;

let storages = 0;

/** From the next page on, all has another address, under which the browser has stored nothing yet. */
export function renewStorage(): void {
  // The first call turns "localhost" into "app1.localhost", the next turns that into
  // "app2.localhost". The port stays, so the same servers answer, but the browser sees a new
  // origin. Both URLs must be set before this runs.
  const host = `app${++storages}.localhost`;
  [proxyUrl, panelUrl] = [proxyUrl, panelUrl].map((url) =>
    url.replace(/(?:app\d+\.)?localhost/, host),
  ) as [string, string];
}

/** Each test begins with the app in a frame of the panel, as the preview has it. */
export function startTestPage(): void {
  beforeAll(async () => {
    // The scripts must be in the folder before `readResources` reads it.
    await buildPageScripts(folder);
    const resources = readResources(folder, () => {});
    proxyUrl = await listen(
      createProxyServer({
        upstream: new Upstream({
          targetOrigin: await listen(serveHtml(() => app)),
          fixedHeaders: {},
        }),
        panelOrigin: "http://localhost:* http://*.localhost:* http://127.0.0.1:*",
        serviceWorker: resources.get("velkrin-studio-sw.js"),
        injector: createInjector(resources, "", () => {}),
      }),
    );
    panelUrl = await listen(
      serveHtml(
        // The page of the former test may still send something.
        () => `<script>
          received = [];
          onmessage = ({ source, data }) => source === frames[0] && received.push(data);
        </script>
        <iframe name="app" src="${proxyUrl}" width="600" height="400"></iframe>`,
      ),
    );
    browser = await chromium.launch({ executablePath: headlessBrowser });
    panel = await browser.newPage();
    // Zero lifts Playwright's own limit, so a wait such as the one in `next` ends only with its
    // condition or with the test.
    panel.setDefaultTimeout(0);
    // An init script runs in each new document, frames included, before the document's own
    // scripts, so the page's timers already go through the replacement.
    await panel.addInitScript(judgeOnDemand);
  });

  beforeEach(async () => {
    // Loading the panel again empties `received` and gives the app a new document.
    await panel.goto(panelUrl);
    // Taking this message also removes it, so a test does not find it among its own.
    await next("velkrin-studio-component-selector-initialized");
    // Navigation makes a new frame, so the reference is fetched anew for each test.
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
    // `close` alone waits for open connections, such as those in `slowRequests` that may never get
    // an answer.
    for (const server of servers) server.close().closeAllConnections();
    rmSync(folder, { recursive: true });
  });
}

export async function post(...messages: PanelMessage[]): Promise<void> {
  // Playwright runs this function inside the panel, where it can use nothing from this module; the
  // messages therefore go in as an argument. One call posts them all, in order.
  const postAll = (all: unknown[]) => all.forEach((one) => frames[0]?.postMessage(one, "*"));
  await panel.evaluate(postAll, messages);
}

/** Waits for the oldest message of a type that was not taken yet. */
export async function next<Type extends PageMessage["type"]>(type: Type) {
  // The block's last value is the result: false while no such message is there, which keeps the
  // wait going, then the message itself. Finding and removing it in one step means that it is not
  // handed out twice.
  const taken = await panel.waitForFunction(`{
    const index = received.findIndex(({ type }) => type === "${type}");
    index >= 0 && received.splice(index, 1)[0];
  }`);
  return (await taken.jsonValue()) as MessageOfType<PageMessage, Type>;
}

/** Resolves when the page has handled all that was posted before. */
export async function handled(): Promise<void> {
  // No element has the id "none", so the answer has a null text. Messages arrive in the order they
  // were posted, so this answer follows the handling of earlier ones, though not of asynchronous
  // work they began. A test must first take its own text responses, since `next` would pick up an
  // older one here.
  await post({ type: "get-velkrin-studio-text-content", data: { componentId: "none" } });
  expect(await next("velkrin-studio-text-content-response")).toMatchObject({ text: null });
}
