/*
 * Tests SessionData in a real headless browser, with a product page that shows two small apps in a
 * frame. Before each test both apps fill their storage; afterwards an app is loaded again and
 * posts what it still finds to the product page. The browser, the page and the servers are shared
 * by the tests, so beforeEach has to restore what a test has cleared.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { storagePartitioning } from "./app-data.ts";
import { findBrowser } from "./browser-path.ts";
import { type BrowserProcess, startBrowser } from "./browser/browser-process.ts";
import type { ProtocolSession } from "./browser/protocol-client.ts";
import { hostRules, pageOrigin } from "./server/access.ts";
import { SessionData } from "./session-data.ts";

const folder = mkdtempSync(join(tmpdir(), "session-data-"));
const servers: Server[] = [];
let browser: BrowserProcess;
let page: ProtocolSession;
let apps: string[];

async function serve(html: string): Promise<number> {
  const server = createServer((_request, response) => {
    response.setHeader("Content-Type", "text/html").end(html);
  });
  servers.push(server);
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  return (server.address() as AddressInfo).port;
}

/**
 * The cookie's name is the port followed by the length of the attribute, 0 or 13. An app on port
 * 5000 thus sets "50000" and "500013", which stay apart from the other app's although both share
 * the host's cookies.
 */
const store = `localStorage.kept = "yes";
  for (const kind of ["", "; Partitioned"])
    document.cookie = location.port + kind.length + "=1; SameSite=None; Secure" + kind;`;

beforeAll(async () => {
  // With a hash in its address the app stores first and then reports; without one it just reports.
  // Opening the bucket creates it if need be, so the test looks for databases inside it:
  // databases() lists them without creating one.
  const app = `<script>if (location.hash) { ${store} }
    (async () => {
      const copies = await navigator.storageBuckets.open("copies");
      const databases = [indexedDB, copies.indexedDB];
      if (location.hash)
        for (const one of databases)
          await new Promise((resolve) => (one.open("photos").onsuccess = resolve));
      const [photos, copied] = await Promise.all(databases.map((one) => one.databases()));
      const stored = { kept: localStorage.kept, hasCopies: copied.length > 0 };
      parent.postMessage({ ...stored, cookie: document.cookie, photos: photos.length }, "*");
    })();</script>`;
  // The same app twice: the two origins differ in nothing but the port.
  apps = [`http://localhost:${await serve(app)}`, `http://localhost:${await serve(app)}`];
  browser = await startBrowser({
    program: findBrowser()!.path,
    profile: join(folder, "profile"),
    crashDumps: join(folder, "crashes"),
    hostRules: hostRules(await serve("<!doctype html><p>Product</p>")),
    headless: true,
    openToTests: false,
    disabledFeatures: [storagePartitioning],
  });
  const { targetId } = await browser.client.send("Target.createTarget", { url: pageOrigin });
  const attached = await browser.client.send("Target.attachToTarget", { targetId, flatten: true });
  page = browser.client.session(attached.sessionId);
  // The target exists before its page has loaded, so the text is polled.
  await vi.waitFor(async () => expect(await run("document.body?.innerText")).toBe("Product"));
});

afterAll(async () => {
  // The browser goes first, as it still writes to its profile. The retries below cover files that
  // stay busy for a moment.
  await browser.stop();
  for (const server of servers) server.close();
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

/**
 * Waits for a promise that the expression returns, and brings objects back as plain values instead
 * of references.
 */
async function run(expression: string): Promise<unknown> {
  const { result } = await page.send("Runtime.evaluate", {
    expression,
    awaitPromise: true,
    returnByValue: true,
  });
  return result.value;
}

/** Shows an app in a frame of the product page, and answers what the app finds in its storage. */
function preview(url: string): Promise<unknown> {
  // The new frame replaces the previous one. The listener is added in the same turn, before the
  // app can post. The address stands in the attribute without quotes, so it must not contain a
  // space.
  return run(`new Promise((resolve) => {
    document.body.innerHTML = "<iframe src=${url}></iframe>";
    addEventListener("message", ({ data }) => resolve(data), { once: true });
  })`);
}

beforeEach(async () => {
  await run(`localStorage.tabs = "chat"; document.cookie = "token=1"`);
  // One after the other, because both apps use the same page body.
  for (const app of apps) await preview(`${app}/#store`);
});

test("clears what one app has stored, and nothing of another or of the product page", async () => {
  const session = new SessionData({ browser: browser.client, page: () => page });
  // The path is there to show that just the origin counts.
  await session.clearOrigin(`${apps[0]}/some/page`, { keepsCopies: true });
  const { port } = new URL(apps[1]!);
  // The first app still sees the cookies of the second, because cookies do not keep ports apart.
  // Its own two must be gone.
  const cookie = `${port}0=1; ${port}13=1`;
  // What the app kept in its default storage is gone, but the database in the "copies" bucket
  // remains. A cleared localStorage.kept is undefined, which toEqual treats as absent.
  expect(await preview(apps[0]!)).toEqual({ cookie, photos: 0, hasCopies: true });
  // Without keepsCopies the bucket's database goes too.
  await session.clearOrigin(apps[0]!);
  expect(await preview(apps[0]!)).toEqual({ cookie, photos: 0, hasCopies: false });
  expect(await preview(apps[1]!)).toEqual({ kept: "yes", cookie, photos: 1, hasCopies: true });
  // The product page's own storage and cookie must have outlived both clearings.
  expect(await run(`[localStorage.tabs, document.cookie]`)).toEqual(["chat", "token=1"]);
});

test("fetches by the browser's way into the network, and names what goes wrong there", async () => {
  const session = new SessionData({ browser: browser.client, page: () => page });
  const { signal } = new AbortController();
  // Only the browser knows where this name leads, as with a proxy.
  const response = await session.fetch(`${pageOrigin}/large`, { signal });
  expect(response.headers.get("content-type")).toBe("text/html");
  // The local server gives the same text for every path, so this shows that the request reached
  // it.
  expect(await response.text()).toBe("<!doctype html><p>Product</p>");
  // The browser refuses port 1 before it connects, and the name of its network error becomes the
  // message.
  await expect(session.fetch("http://127.0.0.1:1/", { signal })).rejects.toThrow("ERR_UNSAFE_PORT");
});
