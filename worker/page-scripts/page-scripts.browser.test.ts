/*
 * Checks in a real browser what the page scripts tell the panel, the window that embeds the app's
 * page. A test acts in the page with `evaluate`, or sends it a command with `post`, and then
 * awaits messages by their type with `next`; where counts or absences matter, it reads the panel's
 * list `received` itself. The order of the `next` calls follows the order in which the page
 * reports, so moving one can break those after it. Tests about requests first wait until a service
 * worker controls the page, since nothing reports a request before that.
 */
import { expect, test } from "vitest";
import {
  handled,
  next,
  page,
  panel,
  panelUrl,
  post,
  proxyUrl,
  slowRequests,
  startTestPage,
} from "./test-support/test-page.ts";

startTestPage();

test("leaves a document as its server has made it, or React would not take it over", async () => {
  // The head is compared as a whole, so even a script element or a style left behind in it fails
  // the test.
  expect(await page.evaluate(() => document.head.innerHTML)).toBe("<title>Shop</title>");
});

test("reports loads and history calls, and follows only the panel, only to the web", async () => {
  await next("velkrin-studio-document-loaded");
  await page.evaluate(`history.pushState(null, "", "?tab=2")`);
  expect((await next("pushState")).payload).toEqual({
    oldUrl: `${proxyUrl}/`,
    newUrl: `${proxyUrl}/?tab=2`,
  });
  // A function can't be cloned into a history state, so the browser refuses this call. The
  // evaluation still has to succeed: the refusal reaches the panel as a message, and the address
  // stays as it was.
  await page.evaluate(`history.pushState(() => {}, "", "/function")`);
  expect((await next("navigation-error")).payload.urlAttempted).toBe("/function");
  // Of a loop the window hears the beginning, and where it ends.
  await page.evaluate(`for (let i = 50; i >= 0; i--) history.replaceState(null, "", "?tab=" + i)`);
  // The loop makes 51 calls, from 50 down to 0. The last address must arrive, even if those in
  // between are left out.
  await panel.waitForFunction(`received.at(-1)?.payload?.newUrl?.endsWith("?tab=0")`);
  expect(await panel.evaluate("received.length")).toBeLessThan(40);

  // The page sends this to itself, so its source is not the panel, and `onPanelMessages` ignores
  // it.
  await page.evaluate(`postMessage({ type: "navigate", payload: { url: "/forged" } }, "*")`);
  // This one does come from the panel, so only the check of the address can stop it. Had the
  // script run, `window.ran` would be true below.
  await post({ type: "navigate", payload: { url: "javascript:window.ran = true" } });
  await handled();
  expect(await page.evaluate("[location.search, window.ran]")).toEqual(["?tab=0", undefined]);

  await post({ type: "navigate", payload: { url: "/next" } });
  expect((await next("velkrin-studio-document-loaded")).payload).toEqual({
    newUrl: `${proxyUrl}/next`,
    historyEffect: "replace",
    status: 200,
  });
  // The keys are run as code in the page, and their order counts: going back needs the entry that
  // the first step has pushed.
  const effects = {
    'location.href = "/last"': "push",
    "history.back()": "traverse",
    "location.reload()": "replace",
  };
  for (const [step, historyEffect] of Object.entries(effects)) {
    // A page that sets its address before it has loaded replaces its history entry, and the first
    // step would not be a push.
    await page.waitForLoadState();
    // The timer lets the evaluation return before the navigation destroys the context it runs in.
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
  // An inline script imports the module here, so the element that fails has no `src`. The message
  // must name the path all the same.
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
  // The first failure leads to a new load, and not yet to an error.
  await next("velkrin-studio-document-loaded");
  await next("velkrin-studio-component-selector-initialized");
  // The same failure again, now after the new load. It has to end in a report, or the page would
  // load anew for ever.
  await importPackage();
  const message = "The app's server has lost a package. Restart the app.";
  expect((await next("build-error-report")).payload).toMatchObject({ message });
});

test("tells that Vite updates the page, loads one anew that can't go on, and never after an error", async () => {
  // The prefix and the text are two arguments here, unlike the single string of "[vite]
  // connecting..." above.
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
  // After an error, an update must lead to a new load without being announced as one that the page
  // takes.
  expect(await panel.evaluate("JSON.stringify(received)")).not.toContain("takes-updates");
});

test("names the scripts of other sites, one of which has failed", async () => {
  await page.addScriptTag({ url: `${panelUrl}/vendor.js` });
  await page.addScriptTag({ content: "setTimeout(failInVendor)" });
  // For a script of another origin the browser tells the page only "Script error.", without a
  // place. So the report lists such scripts by address instead.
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
  // The script throws before it ends, and the browser announces a rejection only afterwards. So
  // the error comes first, though its line has the rejection first.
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
  // Gives reports that are still on their way the time to arrive before they are counted.
  await page.evaluate("new Promise((resolve) => setTimeout(resolve, 1000))");
  // Splitting gives one piece more than there are matches: fewer than 20 pieces mean at most 18
  // mentions for 500 rejections.
  expect(
    String(await panel.evaluate("JSON.stringify(received)")).split("Loop").length,
  ).toBeLessThan(20);

  await page.waitForFunction("navigator.serviceWorker.controller");
  // The worker skips the first address because of `noisyPaths`. The second fails without any
  // server, as browsers refuse port 1.
  const request = `fetch("/@vite/x.js").then(() => fetch("http://localhost:1/")).catch(String)`;
  // The worker throws the error on after its report, so the app sees the same failure as without a
  // worker.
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
  // `findPages` gets no window for a request of a worker, and so tells every window.
  await expect.poll(() => panel.evaluate(requests)).toContain("http://localhost:1/last");
  const reported = String(await panel.evaluate(requests));
  expect(reported).not.toMatch(/@vite|vendor/);
  // The one request is that of the image itself. The two screenshots must add none.
  expect(reported.match(/photo.svg.2/g)).toHaveLength(1);
});

test("an upload tells the app how far it is, and the panel how it has ended", async () => {
  await page.waitForFunction("navigator.serviceWorker.controller");
  // The type `image/png` matches `fileTypes`, so the worker reports the start and leaves the
  // request to the browser. Only then does `onprogress` tell the app of its steps.
  const upload = (url: string) =>
    page.evaluate(`new Promise((resolve) => {
      const request = new XMLHttpRequest();
      let steps = 0;
      request.upload.onprogress = () => steps++;
      request.onloadend = () => resolve(steps);
      request.open("POST", ${JSON.stringify(url)});
      request.send(new Blob(["0".repeat(1e6)], { type: "image/png" }));
    })`);
  // The report of a start has no status, so only ends are listed, as type and status in turn.
  const ends = `received.flatMap(({ type, method, status }) => method === "POST" && status !== undefined ? [type, status] : [])`;
  expect(await upload("/failing-data")).toBeGreaterThan(0);
  // The end comes from the page's resource timing, which `register.ts` handles 500 ms late, so
  // this has to poll.
  await expect.poll(() => panel.evaluate(ends)).toEqual(["network-response", 500]);
  // Without an answer the timing has the status 0, which `reportUpload` turns into an error.
  await upload("http://localhost:1/photo");
  await expect.poll(() => panel.evaluate(ends)).toContain("network-error");
});

test("a request ends with its page, or the next one would wait for the answer", async () => {
  await page.waitForFunction("navigator.serviceWorker.controller");
  // With `void`, the evaluation doesn't wait for the slow answer.
  await page.evaluate(`void fetch("/slow-data")`);
  await expect.poll(() => slowRequests.length).toBe(1);
  await page.evaluate("void setTimeout(() => location.reload())");
  // The worker looks every 500 ms whether the page is still there. Once it is gone, it aborts the
  // fetch, which closes the connection to the server.
  await expect.poll(() => slowRequests[0]?.destroyed).toBe(true);
});

test("an app that works offline keeps its own service worker, comes to rest, and shows each edit", async () => {
  await page.waitForFunction("navigator.serviceWorker.controller");
  // The wait begins before the navigation, or the line could be logged before anyone listens.
  const rest = panel.waitForEvent("console", (line) =>
    /already active: .*offline\.js/.test(line.text()),
  );
  await post({ type: "navigate", payload: { url: "/offline" } });
  await rest;
  const read = (url: string) => page.evaluate(`fetch("${url}").then((answer) => answer.text())`);
  expect(await read("/prices")).toBe("Kept");
  // The app's worker would answer this from what it keeps too, and an edit of the script would
  // never show.
  expect(await read("/menu.js")).not.toBe("Kept");
  // A registration outlasts its page, and would meet any later test with the same browser storage.
  await page.evaluate("navigator.serviceWorker.ready.then((worker) => worker.unregister())");
});

test("tells that a box of the browser stops the page, while it is open", async () => {
  // As in the application, the page is of another site, and has a process of its own.
  await panel.goto(panelUrl.replace("localhost", "127.0.0.1"));
  await next("velkrin-studio-component-selector-initialized");
  // The port sends plain strings. Wrapped as messages with a type, they can be awaited like the
  // others. Setting `onmessage` also starts the port.
  await panel.evaluate(
    `received.find(({ type }) => type === "morvint-page-connects").port.onmessage = ({ data }) =>
      received.push({ type: data })`,
  );
  // The box stays open until the panel has heard of it. A report that came only after the box had
  // closed would leave this waiting.
  panel.once("dialog", async (box) => {
    await panel.waitForFunction(`received.some(({ type }) => type === "asks")`);
    await box.accept();
  });
  await panel.frame("app")?.evaluate("alert('Saved')");
  await next("morvint-page-responds");
});

test("copies what the app logs, and none of our own lines", async () => {
  // Our own line is logged first, so if it were copied, the next message would be that one.
  await page.evaluate(`console.log("[VelkrinStudio] Registered"); console.log("Sowed", 3)`);
  expect(await next("console-log")).toMatchObject({ level: "log", args: ["Sowed", "3"] });
  await page.evaluate(`history.pushState(() => {}, "", "/function")`);
  const { level, args } = await next("console-log");
  expect([level, String(args)]).toEqual(["error", expect.stringContaining("DataCloneError")]);
});

test("copies only the newest lines of an app that logs without end", async () => {
  // A new timer has the highest id so far, so counting down from it clears those set before,
  // including any that the copying might wait for. The lines must arrive even so.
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
  // The newest 1000, from 4001 to 5000, must be there without a gap. Of the 5000, at least 2000
  // must have been dropped.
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
  // Both displays give the same payload. Astro's file comes from the heading's `title`, not from
  // its text "App".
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
  // Only the first line of the stack counts: it must begin with the function's own name, and name
  // the place after it.
  expect(stack?.split("\n")[0]).toMatch(new RegExp(`^${name} .*${place}`));
});

test("reports a full storage by the app's own place", async () => {
  // Six million characters are more than browsers grant an origin here, so `setItem` throws. The
  // stack must begin with `save`, with no frame of ours before it.
  await page.evaluate(`void setTimeout(function save() {
    localStorage.setItem("photos", "a".repeat(6_000_000));
  })`);
  expect((await next("iframe-sourcemapped-error")).payload.stack).toMatch(/^save /);
});

test("logs an error whose places in the source are long in coming", async () => {
  // With a `fetch` that never settles, no source map can arrive. The error must be logged without
  // waiting for it.
  await page.evaluate("fetch = () => new Promise(() => {}); void setTimeout(failInVendor)");
  expect(await next("console-log")).toMatchObject({
    level: "error",
    args: ["Uncaught Error: Failed"],
  });
});
