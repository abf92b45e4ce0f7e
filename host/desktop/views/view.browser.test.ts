/*
 * Drives one real browser page through a `View`, with a local server for its content and an event
 * emitter in place of the surface's socket. `tell` plays the surface's messages into the view, and
 * the pictures that come back are counted. The view, the server's list of requests and the profile
 * are shared, so each test loads a page first and counts requests by path, method or starting
 * length. A rule given to `judgeForms` outlives its test, until another replaces it or a press
 * clears it.
 */
import { EventEmitter } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { WebSocket } from "ws";
import { buildBridgeScripts } from "#bridge/bridge-script/build.ts";
import type { SurfaceMessage } from "#bridge/shared/embedded-view.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { findBrowser } from "../browser-path.ts";
import { createDialogs } from "../dialogs.ts";
import { Partition } from "./partition.ts";
import { View } from "./view.ts";

// The title counts the clicks, and each changes the colour.
const html = `<!doctype html><title>0</title><script>
  onclick = () => (document.documentElement.style.background = "hsl(" + ++document.title * 47 + " 90% 50%)");
</script>`;
/**
 * From `/page/shop/`, the frame's `../` is the plain page. The form names the frame as its target,
 * so the answer appears there and the outer page stays.
 */
const shop = `<iframe name="till" src="../"></iframe><form method="post" action="paid" target="till"></form>`;
const server = serveForTests({
  path: "/page",
  env: () => ({}),
  respond: (_request, path) =>
    new Response(path === "/shop/" ? shop : html, {
      headers: { "Content-Type": "text/html", "Cache-Control": "max-age=60" },
    }),
});

const profile = mkdtempSync(join(tmpdir(), "morvint-view-"));
const partition = new Partition({ program: findBrowser()!.path, profile, isKept: true });
let view: View;
let pictures = 0;
/** The signals that close the boxes, which the user never answers. */
const boxes: (AbortSignal | undefined)[] = [];

/**
 * Strings are notices, such as the title, and do not count. The link sends no further picture
 * until it hears `frame-shown`. A reply from within `send` would find the same picture still
 * waiting and send it again without end, hence `setImmediate`.
 */
const surface = Object.assign(new EventEmitter(), {
  close() {},
  send(data: unknown) {
    if (typeof data === "string") return;
    pictures++;
    setImmediate(() => tell({ type: "frame-shown" }));
  },
});
const tell = (message: SurfaceMessage) =>
  surface.emit("message", Buffer.from(JSON.stringify(message)));

/**
 * A `mousePressed` counts as the user's own press and clears the rule for forms, so no test may
 * click between `judgeForms` and the form it submits.
 */
function click(): void {
  const input = { x: 9, y: 9, button: "left", clickCount: 1, modifiers: 0 } as const;
  for (const type of ["mousePressed", "mouseReleased"] as const)
    tell({ type: "mouse", input: { type, ...input } });
}

// `openWindow` never settles, so a box stays open until its signal aborts. The `display` message
// has to come after `connect`, which resets the window to invisible: without it nobody watches and
// no picture is sent.
beforeAll(async () => {
  const dialogs = createDialogs({
    openWindow: ({ signal }) => new Promise(() => boxes.push(signal)),
  });
  const scripts = await buildBridgeScripts();
  view = new View(await partition.openPage(), { scripts, dialogs, window: null });
  await view.start();
  view.connect(surface as unknown as WebSocket);
  tell({ type: "display", isVisible: true, pixelRatio: 1 });
});
// The browser uses the profile until it has stopped, so the directory goes last.
afterAll(async () => {
  await partition.stop();
  rmSync(profile, { recursive: true, force: true, maxRetries: 10 });
});

/**
 * Both names reach the same server, but to the browser they are different sites.
 */
const load = (host = "127.0.0.1") => view.load(`${server.url.replace("127.0.0.1", host)}/page/`);

/** Clicks until several clicks have arrived and shown: a dialog takes a moment to open. */
async function expectToBeUsable(): Promise<void> {
  const before = pictures;
  const progress = () => {
    click();
    // The lower count decides: 12 clicks with 5 new pictures give 5, so input and pictures must
    // both get past 8. The title starts again at 0 with each document, while `pictures` runs on
    // through all tests, hence `before`.
    return Math.min(Number(view.title()), pictures - before);
  };
  await expect.poll(progress).toBeGreaterThan(8);
}

test("pictures go on after every change of site", async () => {
  for (const host of ["localhost", "127.0.0.1", "localhost", "127.0.0.1"]) {
    await load(host);
    await expectToBeUsable();
  }
});

test.each([
  "location = 'meeting://join'",
  "document.body.append(Object.assign(document.createElement('iframe'), { src: 'meeting://join' }))",
  "navigator.credentials.get({ publicKey: { challenge: new Uint8Array(16) } })",
  "navigator.mediaDevices.getDisplayMedia()",
])("no unseen dialog takes the input after %s", async (code) => {
  await load("localhost");
  // Only the first click runs the code. The later ones show whether input still arrives.
  await view.evaluate(`addEventListener("click", () => { ${code}; }, { once: true })`);
  await expectToBeUsable();
});

test.each(["for (;;);", "for (;;) alert()"])("a page that runs %s can be left", async (code) => {
  await load();
  // The timer lets `evaluate` return before the loop starts. The request for `stuck` tells that
  // the script is running, so the next load really leaves a busy page.
  await view.evaluate(`setTimeout(() => { fetch("stuck"); ${code} })`);
  await expect.poll(() => server.requests.at(-1)?.path).toBe("/page/stuck");
  await load();
  await expectToBeUsable();
  // A box without a signal would count as open, too.
  expect(boxes.filter((closed) => !closed?.aborted)).toEqual([]);
});

test("a site gets none of its cookies in a frame of another", async () => {
  const last = () =>
    server.requests.findLast(({ path }) => path.includes("framed"))?.headers.cookie;
  const addFrame = (name: string) => {
    const source = `${server.url.replace("127.0.0.1", "localhost")}/page/framed-${name}`;
    const add = `Object.assign(document.createElement("iframe"), { src: "${source}" })`;
    return view.evaluate(`document.documentElement.append(${add})`);
  };
  await load("localhost");
  await view.evaluate(`void (document.cookie = "user=ada; SameSite=None; Secure")`);
  await addFrame("own");
  await expect.poll(last).toBe("user=ada");
  await load();
  await addFrame("other");
  // Until this request is there, `last` would still find the frame named `own`, with its cookie.
  await expect.poll(() => server.requests.at(-1)?.path).toContain("other");
  expect(last()).toBeUndefined();
});

test("a page of one's own machine is shown as it is now", async () => {
  const asked = () => server.requests.filter(({ path }) => path === "/page/style.css").length;
  const addStyle = `document.head.innerHTML += '<link rel="stylesheet" href="style.css">'`;
  // The server allows a minute of caching, so the second round asks again only because the view
  // turns the cache off for a local address.
  for (const times of [1, 2]) {
    await load();
    await view.evaluate(addStyle);
    await expect.poll(asked).toBe(times);
  }
});

test("neither the way back nor a reload sends a form again", async () => {
  const sent = () => server.requests.filter(({ method }) => method === "POST").length;
  await load();
  const form = `<form method="post" action="order"></form>`;
  await view.evaluate(`document.body.innerHTML = '${form}'; document.forms[0].submit()`);
  await expect.poll(sent).toBe(1);
  // The answer has to be in the history before the next load, or there would be no entry to go
  // back to.
  await view.settle();
  await load();
  await view.back();
  await expect.poll(view.url).toContain("order");
  await view.settle();
  // The second time, it is no longer the page that the form has opened.
  for (const _ of [1, 2]) {
    await view.reload();
    await view.settle();
  }
  expect(server.requests.at(-1)).toMatchObject({ method: "GET", path: "/page/order" });
  expect(sent()).toBe(1);
});

test.each(["order", "order#thanks"])(
  "nor does a reload after a place in the answer of %s was shown",
  async (action) => {
    await load();
    // Earlier tests have posted to the same path, so only requests from here on count.
    const before = server.requests.length;
    const sent = () =>
      server.requests.slice(before).filter(({ method }) => method === "POST").length;
    const form = `<form method="post" action="${action}"></form>`;
    await view.evaluate(`document.body.innerHTML = '${form}'; document.forms[0].submit()`);
    await expect.poll(sent).toBe(1);
    await view.settle();
    // The address now has a `#`, which makes `reload` try `forgetForm` first.
    await view.evaluate("location.hash = '#details'");
    for (const _ of [1, 2]) {
      const count = server.requests.length;
      await view.reload();
      // Without a new request, the count of forms below would prove nothing: the reload might not
      // have happened.
      await expect.poll(() => server.requests.length).toBeGreaterThan(count);
      await view.settle();
    }
    expect(sent()).toBe(1);
  },
);

test("nor does the way back to a page with a frame that shows the answer to one", async () => {
  // Counts by path alone, so even a GET for the answer would show: the frame has to get it from
  // the cache.
  const sent = () => server.requests.filter(({ path }) => path === "/page/shop/paid").length;
  await view.load(`${server.url}/page/shop/`);
  await view.evaluate("document.forms[0].submit()");
  await expect.poll(sent).toBe(1);
  await view.settle();
  await load();
  await view.back();
  await expect.poll(view.url).toContain("shop");
  await view.settle();
  expect(await view.evaluate("frames[0].location.pathname")).toBe("/page/shop/paid");
  expect(sent()).toBe(1);
});

test("whoever opens another page lets it send its form, as a sign-in does", async () => {
  const sent = () => server.requests.filter(({ path }) => path === "/page/signed-in").length;
  const submit = `document.body.innerHTML = '<form method="post" action="signed-in"></form>'; document.forms[0].submit()`;
  await load();
  // Refuses whatever it is asked. The first form is asked about and stopped. The page that `load`
  // then brings is new, so its form passes without a question, though the rule still stands.
  const mayPost = vi.fn(async () => false);
  await view.judgeForms(mayPost);
  await view.evaluate(submit);
  await expect.poll(() => mayPost.mock.calls.length).toBe(1);
  expect(sent()).toBe(0);
  await load();
  await view.evaluate(submit);
  await expect.poll(sent).toBe(1);
});

test("what a page sends as it is left ends with it, and a link into the same page leaves none", async () => {
  const sent = () => server.requests.filter(({ path }) => path === "/page/draft").length;
  const form = `document.body.innerHTML = '<iframe name="hidden"></iframe><form method="post" action="draft" target="hidden"></form>'`;
  const mayPost = vi.fn(async () => false);
  await load();
  await view.judgeForms(mayPost);
  // This form waits to learn whether its page goes. The page does go, and the request ends with
  // it: neither asked about nor sent.
  await view.evaluate(`${form}; onbeforeunload = () => document.forms[0].submit()`);
  await load();
  expect([mayPost.mock.calls.length, sent()]).toEqual([0, 0]);

  await view.judgeForms(mayPost);
  await view.evaluate(`${form}; onhashchange = () => document.forms[0].submit()`);
  // Only the place in the page changes, so the page has not gone and its form is judged after all.
  await view.load(`${view.url()}#order`);
  // The sum reaches 1 whether the form is asked about or sent, and the next line tells which.
  await expect.poll(() => mayPost.mock.calls.length + sent()).toBe(1);
  expect(sent()).toBe(0);
});

test("a site's service worker sends no form that is judged", async () => {
  const sent = () => server.requests.filter(({ path }) => path === "/page/vote").length;
  const worker = `onfetch = (event) => event.respondWith(fetch(event.request)); oninstall = () => skipWaiting();
    onactivate = (event) => event.waitUntil(clients.claim())`;
  server.script(
    /GET .*worker/,
    () => new Response(worker, { headers: { "Content-Type": "text/javascript" } }),
  );
  await load();
  // The comma makes the promise the value, and `evaluate` waits for it. The worker claims the open
  // page, so `oncontrollerchange` fires without a reload.
  const controlled = `navigator.serviceWorker.register("worker"), new Promise((resolve) => (navigator.serviceWorker.oncontrollerchange = () => resolve(true)))`;
  expect(await view.evaluate(controlled)).toBe(true);
  const mayPost = vi.fn(async () => false);
  await view.judgeForms(mayPost);
  await view.evaluate(
    `document.body.innerHTML = '<form method="post" action="vote"></form>'; document.forms[0].submit()`,
  );
  await expect.poll(() => mayPost.mock.calls.length + sent()).toBe(1);
  expect(sent()).toBe(0);
  // The worker would otherwise go on answering for the pages of later tests.
  await view.judgeForms(null);
  await view.evaluate("navigator.serviceWorker.ready.then((worker) => worker.unregister())");
});

test("what a page throws does not hold the host up", async () => {
  await load();
  // A million line breaks would take a pattern that looks through them from each one far too long.
  const fail = view.evaluate("throw 'Closed' + '\\n'.repeat(1e6) + '!'");
  await expect(fail).rejects.toThrow(/^Closed\n+!$/);
});

test("a page is refused the screen", async () => {
  await load();
  // The clicks also count as the user's gesture, without which `getDisplayMedia` fails with
  // another error.
  await expectToBeUsable();
  await expect(view.evaluate("navigator.mediaDevices.getDisplayMedia()")).rejects.toThrow(
    "NotAllowedError",
  );
});
