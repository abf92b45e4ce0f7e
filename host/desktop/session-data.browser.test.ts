import { mkdtempSync, rmSync } from "node:fs";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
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

const store = `localStorage.kept = "yes"; document.cookie = "login=1; SameSite=None; Secure";
  document.cookie = "split=1; SameSite=None; Secure; Partitioned";`;

beforeAll(async () => {
  const app = `<script>if (location.hash) { ${store} }
    parent.postMessage({ kept: localStorage.kept, cookie: document.cookie }, "*");</script>`;
  apps = [`http://localhost:${await serve(app)}`, `http://localhost:${await serve(app)}`];
  browser = await startBrowser({
    program: findBrowser()!.path,
    profile: join(folder, "profile"),
    crashDumps: join(folder, "crashes"),
    hostRules: hostRules(await serve("<!doctype html><p>Product</p>")),
    headless: true,
    openToTests: false,
  });
  const { targetId } = await browser.client.send("Target.createTarget", { url: pageOrigin });
  const attached = await browser.client.send("Target.attachToTarget", { targetId, flatten: true });
  page = browser.client.session(attached.sessionId);
  await vi.waitFor(async () => expect(await run("document.body?.innerText")).toBe("Product"));
});

afterAll(async () => {
  await browser.stop();
  for (const server of servers) server.close();
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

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
  return run(`new Promise((resolve) => {
    document.body.innerHTML = "<iframe src=${url}></iframe>";
    addEventListener("message", ({ data }) => resolve(data), { once: true });
  })`);
}

const stored = { kept: "yes", cookie: "login=1; split=1" };
const empty = { cookie: "" };

beforeEach(async () => {
  await run(`localStorage.tabs = "chat"; document.cookie = "token=1"`);
  for (const app of apps) expect(await preview(`${app}/#store`)).toEqual(stored);
});

const openSessionData = () =>
  new SessionData({
    browser: browser.client,
    page: () => page,
    file: join(folder, "origins.json"),
  });

test("clears all apps, also those of earlier runs, and keeps what the product page stores", async () => {
  // The last app is still shown; the first one is known only from the run before.
  openSessionData().remember(`${apps[0]}/some/page`);
  await openSessionData().clear();
  for (const app of apps) expect(await preview(app)).toEqual(empty);
  expect(await run(`[localStorage.tabs, document.cookie]`)).toEqual(["chat", "token=1"]);
});

test("clears a single app", async () => {
  await openSessionData().clearOrigin(apps[0]!);
  expect(await preview(apps[0]!)).toEqual(empty);
  expect(await preview(apps[1]!)).toMatchObject({ kept: "yes" });
});
