/*
 * Drives a running shell from inside its own browser, with one window and one "echo" handler that
 * the tests share. A second HTTP server plays a previewed app on another port and records what it
 * is asked for. Many tests run a script in the page and judge what it returns; others prove that
 * something was blocked by its absence from that record. As the window, the handlers and the
 * record outlive each test, the tests take away the frames they add and pick paths or channels
 * that don't collide.
 */
import { once } from "node:events";
import { readFileSync, writeFileSync } from "node:fs";
import { createServer, type IncomingMessage, request, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { serveFile } from "./server/serve-file.ts";
import { TestShell } from "./test-support/test-shell.ts";
import type { Shell, ShellWindow } from "./types.ts";

let studio: TestShell;
let shell: Shell;
let window: ShellWindow;
/** A previewed app, on a port of its own. */
let app: Server;
/**
 * Requests in order of arrival, kept across tests. One that judges by a path another test also
 * asks for has to empty the list first.
 */
const appRequests: IncomingMessage[] = [];

beforeAll(async () => {
  // Port 0 lets the system choose a free one; tests read it from `app.address()`.
  app = createServer((incoming, response) => {
    appRequests.push(incoming);
    response.setHeader("Content-Type", "text/html").end("<!doctype html><title>App</title>");
  }).listen(0);
  studio = await TestShell.start("<!doctype html><title>Page</title>");
  ({ shell } = studio);
  // Each byte is the digit of its own offset, so a range shows in the text which bytes were
  // served.
  writeFileSync(join(studio.options.pageDir, "video.bin"), "0123456789");
  // Lies beside the page's folder, one level up: close enough that a path with ".." would reach
  // it.
  writeFileSync(join(studio.options.pageDir, "..", "secret.txt"), "secret");
  shell.ipc.handle("echo", (_event, value) => value);
  window = await studio.openWindow();
});

// The browser goes first, so that it opens no new connections to the app. `close` alone would
// leave connections that are still busy open, so these are cut afterwards.
afterAll(async () => {
  await studio.stop();
  app.close();
  app.closeAllConnections();
});

test("values travel to the host and back as they are", async () => {
  // The types are checked inside the page, because the way from there to the test has a
  // serialization of its own. Each `&&` yields false when the type is lost, and else the plain
  // value: 5 for the date, [1, 2] for the bytes.
  const result = await studio.inPage(`
    const value = { date: new Date(5), bytes: new Uint8Array([1, 2]), absent: undefined, no: null };
    const back = await hostBridge.ipc.invoke("echo", value);
    return [
      back.date instanceof Date && back.date.getTime(),
      back.bytes instanceof Uint8Array && [...back.bytes],
      "absent" in back && back.absent === undefined,
      back.no,
    ]`);
  expect(result).toEqual([5, [1, 2], true, null]);
});

test("a failed request tells why", async () => {
  shell.ipc.handle("fail", () => {
    throw new VelkrinStudioError("No such app", ErrorKind.NotFound);
  });
  // "nobody" is among the channels let through but has no handler, so its failure comes from the
  // host. That error carries no kind, while the thrown one keeps both its message and its kind.
  const failures = await studio.inPage(`
    const failure = ({ message, kind }) => [message, kind];
    const { invoke } = hostBridge.ipc;
    return [await invoke("fail").catch(failure), await invoke("nobody").catch(failure)]`);
  expect(failures).toEqual([
    ["No such app", "not_found"],
    ['No handler registered for "nobody"', undefined],
  ]);
});

test("messages go one way in both directions", async () => {
  const note = new Promise((resolve) => {
    shell.ipc.on("note", ({ sender }, value) => resolve([sender.id, value]));
  });
  // Not awaited yet: the script returns only after the host has sent "event", which happens
  // further down. Waiting here would block forever.
  const heard = studio.inPage(`
    const heard = new Promise((resolve) =>
      hostBridge.ipc.on("event", (...args) => resolve(args)));
    hostBridge.ipc.send("note", "ready");
    return heard`);
  // The page listens for "event" before it sends "note". Once the note is here, the event can't
  // arrive too early and be lost.
  expect(await note).toEqual([window.page.id, "ready"]);
  window.page.send("event", { count: 1 }, 2);
  expect(await heard).toEqual([{ count: 1 }, 2]);
});

test("frames of the page get no bridge, and no connection of their own", async () => {
  // A frame without an address shares the page's origin, so the script can take the frame's own
  // `WebSocket` and try to connect with that.
  const result = await studio.inPage(`
    const frame = document.createElement("iframe");
    document.body.append(frame);
    const { WebSocket, hostBridge } = frame.contentWindow;
    const socket = new WebSocket("/.desktop/bridge?nonce=guess");
    const outcome = await new Promise((resolve) => {
      socket.onopen = () => resolve("open");
      socket.onerror = () => resolve("refused");
    });
    frame.remove();
    return [typeof hostBridge, outcome]`);
  expect(result).toEqual(["undefined", "refused"]);
});

test("a page that may not reach the web gets no connection for calls either", async () => {
  // `tell` reports the type to its parent, and `passOn` hands a report up one level. With two
  // nestings, the innermost answer thus passes two relays before `show` gets it. Each `nest`
  // escapes its content again, since it becomes an attribute within an attribute. The relay's
  // script stands before the frame, so it listens before the frame speaks.
  const result = await studio.inPage(`
    const tell = "<script>parent.postMessage(typeof RTCPeerConnection, '*')</script>";
    const quote = (text) => text.replaceAll("&", "&amp;").replaceAll('"', "&quot;");
    const nest = (text) => '<iframe sandbox="allow-scripts" srcdoc="' + quote(text) + '"></iframe>';
    const passOn = "<script>onmessage = ({ data }) => parent.postMessage(data, '*')</script>";
    const show = async (content) => {
      const frame = document.createElement("iframe");
      frame.sandbox = "allow-scripts";
      frame.src = URL.createObjectURL(new Blob([content], { type: "text/html" }));
      const answer = new Promise((resolve) =>
        addEventListener("message", ({ data }) => resolve(data), { once: true }));
      document.body.append(frame);
      await answer;
      frame.remove();
      return answer;
    };
    return [
      await show(tell),
      await show(passOn + nest(tell)),
      await show(passOn + nest(passOn + nest(tell))),
    ]`);
  // The frame that the page opens itself still has the constructor; frames nested one or two
  // levels inside it don't.
  expect(result).toEqual(["function", "undefined", "undefined"]);
});

test("a page that may not reach the web has no other page loaded beforehand", async () => {
  const { port } = app.address() as AddressInfo;
  // The default value of `loaded` is evaluated when `show` is called, so `onload` is set before
  // the frame is attached. The file's frame stays attached while the three others load one after
  // another, which gives the browser time to act on the link.
  await studio.inPage(`
    const rules = '<meta http-equiv="Content-Security-Policy" content="default-src data:">';
    const show = (frame, loaded = new Promise((resolve) => (frame.onload = resolve))) => {
      document.body.append(frame);
      return loaded;
    };
    const file = document.createElement("iframe");
    file.sandbox = "allow-scripts";
    const text = rules + '<link rel="prerender" href="http://localhost:${port}/beforehand">';
    file.src = URL.createObjectURL(new Blob([text], { type: "text/html" }));
    await show(file);
    // The browser would ask for that page before the last of these.
    for (let count = 0; count < 3; count++) {
      const frame = document.createElement("iframe");
      frame.src = "http://localhost:${port}/" + count;
      await show(frame);
      frame.remove();
    }
    file.remove();`);
  const paths = appRequests.map(({ url }) => url);
  // Shows that the app was reached up to the last frame. Without this, the missing path below
  // would prove nothing.
  expect(paths).toContain("/2");
  expect(paths).not.toContain("/beforehand");
});

test("the page may show notifications, and the apps in its frames may not", async () => {
  const { port } = app.address() as AddressInfo;
  await studio.inPage(`
    const frame = document.createElement("iframe");
    frame.src = "http://localhost:${port}/";
    document.body.append(frame);
    // Until then the frame shows an empty page, which is ours.
    await new Promise((resolve) => { frame.onload = resolve; })`);
  // The app's frame has another origin, so a script of the page couldn't read its permission.
  // Playwright evaluates in the frame itself.
  const permissions = await studio.withPage(async (page) => {
    const frame = page.frameLocator("iframe").locator("body");
    const ofPage = await page.evaluate("Notification.permission");
    return [ofPage, await frame.evaluate("Notification.permission")];
  });
  // Comes before the expectation, so that a failure leaves no frame behind for later tests.
  await studio.inPage(`document.querySelector("iframe").remove()`);
  expect(permissions).toEqual(["granted", "denied"]);
});

describe("the page server", () => {
  let port: number;
  let cookie: string;

  beforeAll(async () => {
    const browser = (await shell.processes()).find(({ type }) => type === "browser");
    const commandLine = readFileSync(`/proc/${browser?.pid}/cmdline`, "utf8");
    port = Number(/127\.0\.0\.1:(\d+)/.exec(commandLine)?.[1]);
    const [run] = await studio.withPage((page) => page.context().cookies());
    cookie = `${run?.name}=${run?.value}`;
  });

  // Sends the path as written and any host name, though it connects to 127.0.0.1. A URL parser
  // would fold "/../secret.txt" into "/secret.txt" before it was sent.
  const get = async (path: string, headers: Record<string, string>) => {
    const [response] = (await once(
      request({ host: "127.0.0.1", port, path, headers }).end(),
      "response",
    )) as [IncomingMessage];
    return [response.statusCode, await text(response)];
  };

  test("answers this run's browser only", async () => {
    const host = "morvint-studio.localhost";
    // The first request succeeds, and each of the others changes one thing: no cookie, a cookie
    // one character too long, another host name.
    expect(await get("/video.bin", { host, cookie })).toEqual([200, "0123456789"]);
    expect(await get("/video.bin", { host })).toEqual([403, "Forbidden"]);
    expect(await get("/video.bin", { host, cookie: `${cookie}0` })).toEqual([403, "Forbidden"]);
    expect(await get("/video.bin", { host: `localhost:${port}`, cookie })).toEqual([
      403,
      "Forbidden",
    ]);
  });

  test.each(["/../secret.txt", "/%2e%2e/secret.txt", "/..%2fsecret.txt", "/%2e%2e%2fsecret.txt"])(
    "gives nothing outside the page's folder: %s",
    async (path) => {
      // Host and cookie are right, so the path decides the answer. Either refusal will do, as long
      // as the file's text stays out of the body.
      const [status, body] = await get(path, { host: "morvint-studio.localhost", cookie });
      expect([403, 404]).toContain(status);
      expect(body).not.toContain("secret");
    },
  );

  test("keeps the run's cookie from previewed apps", async () => {
    const { port: appPort } = app.address() as AddressInfo;
    // Earlier tests asked for "/" too, and would satisfy the first expectation below.
    appRequests.length = 0;
    await studio.inPage(`
      const frame = document.createElement("iframe");
      frame.src = "http://localhost:${appPort}/";
      document.body.append(frame);
      await new Promise((resolve) => { frame.onload = resolve; });
      // The app sends its frame to our name, on its own port.
      frame.src = "http://morvint-studio.localhost:${appPort}/steal";
      await new Promise((resolve) => { frame.onload = resolve; });
      // Below our name it could set cookies for us.
      frame.src = "http://x.morvint-studio.localhost:${appPort}/steal";
      await new Promise((resolve) => { frame.onload = resolve; });
      frame.remove()`);
    // Proves that the frame did reach the app, so the missing "/steal" means that both later
    // addresses were stopped.
    expect(appRequests.map(({ url }) => url)).toContain("/");
    expect(appRequests.map(({ url }) => url)).not.toContain("/steal");
    expect(appRequests.filter(({ headers }) => headers.cookie)).toEqual([]);
  });
});

test("the host's own schemes are paths of the page, with byte ranges", async () => {
  // The path's first segment becomes the scheme and the second the host, while "%20" and the query
  // stay as they are. The handler serves the ten digits whatever the name. Both ends of a range
  // count, so 2-4 gives three bytes, "234".
  shell.protocol("velkrin-studio-file", async ({ url, headers }) => {
    expect(url).toBe("velkrin-studio-file://file/3/a%20b.bin?v=1");
    const file = join(studio.options.pageDir, "video.bin");
    const type = { "Content-Type": "video/webm" };
    return (
      (await serveFile(file, { range: headers.get("range"), headers: type })) ?? new Response()
    );
  });
  const result = await studio.inPage(`
    const response = await fetch("/velkrin-studio-file/file/3/a%20b.bin?v=1", {
      headers: { Range: "bytes=2-4" },
    });
    const { status, headers } = response;
    return [status, headers.get("content-range"), headers.get("content-type"), await response.text()]`);
  expect(result).toEqual([206, "bytes 2-4/10", "video/webm", "234"]);
});

test("a page among the user's files loads nothing from the web", async () => {
  const { port } = app.address() as AddressInfo;
  const picture = `<img src="http://localhost:${port}/picture">`;
  shell.protocol("velkrin-studio-media", async () => {
    return new Response(picture, { headers: { "Content-Type": "text/html" } });
  });
  // A frame's load event waits for its pictures, so by then the request has been made or refused.
  await studio.inPage(`
    const frame = document.createElement("iframe");
    frame.src = "/velkrin-studio-media/media/invitation.html";
    const loaded = new Promise((resolve) => { frame.onload = resolve; });
    document.body.append(frame);
    await loaded;
    frame.remove();`);
  expect(appRequests.map(({ url }) => url)).not.toContain("/picture");
});

test("the window stays on the product page, whatever route it shows", async () => {
  await studio.withPage(async (page) => {
    // Call this before the step that loads the page, or the event may pass unheard.
    const loaded = () => new Promise<void>((resolve) => void window.page.on("loaded", resolve));
    // Else the reload below may take this navigation's failure for its own.
    const refused = page.waitForEvent("requestfailed", (failed) => failed.isNavigationRequest());
    await page.evaluate(
      `location.href = "http://localhost:${(app.address() as AddressInfo).port}"`,
    );
    await refused;
    // Changes the address without loading anything. The reload then asks the server for a route
    // that is no file, and has to get the entry page with a working bridge.
    await page.evaluate(`history.pushState({}, "", "/any/new/route?id=5")`);

    const reloaded = loaded();
    await page.reload();
    await reloaded;
    await expect.poll(() => page.title()).toBe("Page");
    expect(await page.evaluate(`hostBridge.ipc.invoke("echo", 5)`)).toBe(5);

    const returned = loaded();
    // `void` keeps the assigned address from being the script's result. The window leaves for an
    // empty page here, and the next "loaded" means that it has come back.
    await page.evaluate(`void (location.href = "about:blank")`);
    await returned;
    // The browser names the address for a moment before it has read the page's own title.
    await expect.poll(() => page.title()).toBe("Page");
  });
});
