/*
 * Starts the preview proxy in worker threads before small local servers and checks what it changes
 * on the way in both directions. Most tests share one proxy in front of one app server, which
 * builds its response from the query of the request or else echoes the request as JSON; a test
 * thus states in its URL what the app answers. Tests that need a failing, restarting or encrypted
 * server start their own, with a proxy of its own before it. The shared app has to listen before
 * its proxy starts, because the proxy is given the app's port.
 */
import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import {
  Agent,
  createServer,
  get,
  type IncomingMessage,
  request as sendRequest,
  type RequestOptions,
  type ServerResponse,
} from "node:http";
import { createServer as createSecureServer } from "node:https";
import type { AddressInfo, Socket } from "node:net";
import { networkInterfaces, tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { setTimeout as wait } from "node:timers/promises";
import type { Worker } from "node:worker_threads";
import { gzipSync } from "node:zlib";
import { afterAll, beforeAll, expect, test } from "vitest";
import { WebSocket, WebSocketServer } from "ws";
import { noCodeLoads, type ProxyWorkerData } from "#bridge/shared/preview-proxy.ts";
import { startPreviewProxyWorker } from "./preview-proxy.ts";

/**
 * Holds just the two scripts written in beforeAll, so the proxy also meets scripts that it can't
 * find.
 */
const pageScriptsFolder = mkdtempSync(join(tmpdir(), "morvint-proxy-"));
const workers: Worker[] = [];

/** Responds with what the query names, else with the request that it has received. */
const app = createServer(({ url = "", headers }, response) => {
  // The url of a request is only a path, and URL needs a base to parse it. The host given here is
  // never contacted.
  const query = new URL(url, "http://app").searchParams;
  const body = query.get("body");
  const location = query.get("to");
  const cache = query.get("cache");
  // Without a body in the query the answer is the JSON echo; with one it is HTML. The etag, the
  // policy and the cookies go with each answer, so any test can look at what became of them.
  response.writeHead(Number(query.get("status") ?? 200), {
    "content-type": body === null ? "application/json" : "text/html",
    etag: "1",
    "content-security-policy": query.get("csp") ?? "img-src 'self'",
    "set-cookie": ["sid=1; Path=/; SameSite=Lax; Secure; HttpOnly", "a=1;;"],
    ...(location !== null && { location }),
    ...(cache !== null && { "cache-control": cache }),
    ...(query.has("gzip") && { "content-encoding": "gzip" }),
    ...(query.has("saved") && { "content-disposition": "attachment; filename=a.html" }),
    ...(query.has("asks") && { "www-authenticate": query.get("asks") ?? "" }),
  });
  // The connection is cut only after the first part has been written, so the failure comes in the
  // middle of a body and not before the headers.
  if (query.has("break")) response.write("half", () => response.destroy());
  else if (query.has("latin1")) response.end(body, "latin1");
  else if (query.has("gzip")) response.end(gzipSync(body ?? ""));
  else response.end(body ?? JSON.stringify({ url, ...headers }));
});
// Answers with the Authorization header of the upgrade request, which shows whether the proxy's
// fixed headers reach WebSockets too. An upgrade to any other path is refused by the library.
new WebSocketServer({ server: app, path: "/p/hmr" }).on("connection", (socket, { headers }) =>
  socket.on("message", (data: Buffer) =>
    socket.send(`${data.toString()} ${headers.authorization}`),
  ),
);
/**
 * A function, since the port is known only once beforeAll has let the server listen.
 */
const appPort = () => (app.address() as AddressInfo).port;
let proxy: URL;

/**
 * Starts one more worker and resolves with its address, or rejects with the error that it reports.
 * The given data replace the defaults, as they are spread last.
 */
function startProxy(data: Partial<ProxyWorkerData> = {}): Promise<URL> {
  // Port 0 lets the system choose. The target has a base path, so that tests see how paths are
  // mapped into it, and the token contains each character that HTML needs escaped.
  const workerData = {
    targetOrigin: `http://localhost:${appPort()}/p/`,
    port: 0,
    fallbackPortStart: 0,
    maxPortAttempts: 2,
    fixedHeaders: { Authorization: "Bearer ours" },
    authBootstrapToken: 'a"<b>&',
    pageScriptsFolder,
    codeLoads: noCodeLoads(),
    ...data,
  };
  return new Promise((resolve, onError) => {
    const onStarted = (url: string) => resolve(new URL(url));
    // Each worker is kept for afterAll, because it would otherwise run on after the tests.
    workers.push(startPreviewProxyWorker(workerData, { onStarted, onError }));
  });
}

/**
 * Options come last and can replace the host and port. A refused connection rejects in once, and a
 * body that breaks off rejects in text.
 */
async function request(path: string, options: RequestOptions = {}) {
  const sent = get({ host: "localhost", port: proxy.port, path, ...options });
  const [response] = (await once(sent, "response")) as [IncomingMessage];
  return { status: response.statusCode, headers: response.headers, body: await text(response) };
}

/**
 * Browsers send this header for a document in a frame. Node sends none, so a request without these
 * options counts as no page.
 */
const asPage = { headers: { "sec-fetch-dest": "iframe" } };
/**
 * The HTML is encoded so that its own & and # do not end the parameter. The default port is read
 * at each call, when the shared proxy has been started.
 */
const page = (html: string, more = "", port = proxy.port) =>
  request(`/?body=${encodeURIComponent(html)}${more}`, { ...asPage, port });

beforeAll(async () => {
  // In a replacement text, $& stands for the matched part. A script inserted by a plain string
  // replacement would come out changed.
  writeFileSync(join(pageScriptsFolder, "velkrin-studio-recorder-client.js"), "record('$&')");
  writeFileSync(join(pageScriptsFolder, "velkrin-studio-sw.js"), "serve()");
  await once(app.listen(0, "localhost"), "listening");
  proxy = await startProxy();
});
afterAll(async () => {
  // The workers end first, so that none is still using the app or the folder when these go.
  await Promise.all(workers.map((worker) => worker.terminate()));
  app.close();
  rmSync(pageScriptsFolder, { recursive: true });
});

test("a document gets the page scripts before its own, and is never cached", async () => {
  const { status, headers, body } = await page(
    "<HEAD lang=é><script>own()</script>",
    "&status=404",
  );
  // The uppercase tag with an attribute still has to be found as the head, and its é has to
  // survive.
  expect(body).toMatch(/^<HEAD lang=é><script nonce=".*<\/script><script>own\(\)<\/script>$/s);
  expect(body).toContain(
    ` data-velkrin-studio-recorder-token="a&quot;&lt;b&gt;&amp;">record('$&')</script>`,
  );
  // This script is missing from the folder; the page gets a warning in its place and still works.
  expect(body).toContain('console.warn("[proxy-worker] velkrin-studio shim was not injected.")');
  expect(status).toBe(404);
  // The app's etag describes the page without the inserted scripts.
  expect(headers.etag).toBeUndefined();
  // Counted in bytes, not characters: é takes two in UTF-8, and a length too small would cut the
  // page off.
  expect(headers).toMatchObject({
    "content-length": String(Buffer.byteLength(body)),
    "cache-control": "no-store, must-revalidate",
  });
});

test.each([
  ["without a head", "<p>Hi", 11],
  ["that brings its own error shim", "<head>window-error unhandled-rejection", 9],
])("a document %s", async (_what, html, count) => {
  // A page that contains both names of the error shim gets two scripts fewer than the usual 11.
  expect((await page(html)).body.match(/<script nonce/g)).toHaveLength(count);
});

test("a page keeps its own encoding", async () => {
  const path = `/?latin1&body=${encodeURIComponent("<head>café")}`;
  const sent = get({ host: "localhost", port: proxy.port, path, ...asPage });
  const [response] = (await once(sent, "response")) as [IncomingMessage];
  // In Latin-1, é is a single byte that is not valid UTF-8. Had the proxy decoded and written the
  // page as UTF-8, this byte would be lost.
  expect(await text(response.setEncoding("latin1"))).toMatch(/café$/);
  expect(response.headers["content-type"]).toBe("text/html");
});

test("a page that is compressed without being asked for gets the scripts, too", async () => {
  const { headers, body } = await page("<head><title>A", "&gzip");
  expect(body).toMatch(/^<head><script .*<\/script><title>A$/s);
  // The body is sent unpacked after the insertion, so a header that still said gzip would make the
  // browser fail to read it.
  expect(headers["content-encoding"]).toBeUndefined();
});

test("a page that names no encoding is shown as UTF-8 if it is", async () => {
  const typeOf = async (html: string) => (await page(html)).headers["content-type"];
  expect(await typeOf("<p>₦500")).toBe("text/html; charset=utf-8");
  // The meta element names big5, and a charset in the header would override it in the browser.
  expect(await typeOf('<meta http-equiv="x" content="a; charset=big5"><p>A')).toBe("text/html");
});

test("a page without a head keeps its doctype in front", async () => {
  const { body } = await page("<!doctype html><header>Hi");
  // Anything but the doctype in front would put browsers into quirks mode. The header element also
  // must not be mistaken for a head.
  expect(body).toMatch(/^<!doctype html><script .*<\/script><header>Hi$/s);
});

test.each(["<!-- For the <head> -->", '<script>write("<head>")</script>'])(
  "%s stays whole",
  async (start) => {
    const { body } = await page(`${start}<html><head><title>A`);
    // The first head in the text is inside a comment or a script. Inserting there would break it,
    // so the scripts have to go after the real one.
    expect(body.startsWith(`${start}<html><head><script nonce`)).toBe(true);
  },
);

test("a document that is saved stays as it is", async () => {
  expect((await page("<head><title>A", "&saved")).body).toBe("<head><title>A");
});

test("what an app fetches stays as it is", async () => {
  const headers = { "sec-fetch-dest": "empty" };
  expect((await request("/?body=<head>", { headers })).body).toBe("<head>");
});

// A nonce makes browsers ignore 'unsafe-inline', so a policy with that alone stays unchanged, or
// the page's own inline scripts would stop. Where a nonce is there already, adding ours takes
// nothing away. 'none' is dropped from the copied list, as it has no effect beside other sources.
test.each([
  ["default-src 'self'; frame-ancestors 'none'", "default-src 'self'; script-src-elem 'self' OURS"],
  ["script-src 'none'", "script-src 'none'; script-src-elem OURS"],
  ["script-src 'unsafe-inline'", "script-src 'unsafe-inline'"],
  [
    "script-src 'unsafe-inline' 'nonce-a'",
    "script-src 'unsafe-inline' 'nonce-a'; script-src-elem 'unsafe-inline' 'nonce-a' OURS",
  ],
])("a page with the policy %s shows in the frame, with our scripts", async (policy, changed) => {
  const { body, headers } = await page("<head>", `&csp=${encodeURIComponent(policy)}`);
  // The nonce can't be known beforehand and is read from the page, which also proves that the
  // header and the scripts carry the same one.
  const ours = `'nonce-${/nonce="([^"]+)"/.exec(body)?.[1]}'`;
  // Cuts off the policy that the proxy appends after a comma, which another test checks.
  expect(String(headers["content-security-policy"]).replace(/, frame-ancestors .*/, "")).toBe(
    changed.replace("OURS", ours),
  );
});

test("only a page may make the browser ask for a password", async () => {
  const schemeOf = async (path: string, options?: RequestOptions) =>
    (await request(path, options)).headers["www-authenticate"];
  // Basic makes a browser open its password dialog, which is kept for pages. Bearer opens none and
  // passes for other requests as well.
  expect(await schemeOf("/?status=401&asks=Basic", asPage)).toBe("Basic");
  expect(await schemeOf("/?status=401&asks=Basic")).toBeUndefined();
  expect(await schemeOf("/?status=401&asks=Bearer")).toBe("Bearer");
});

test("a development server may have signed its certificate itself", async () => {
  const file = (name: string) => join(pageScriptsFolder, name);
  const certificate =
    "req -x509 -nodes -newkey ec -pkeyopt ec_paramgen_curve:P-256 -subj /CN=localhost";
  const files = ["-keyout", file("key.pem"), "-out", file("certificate.pem")];
  // No authority stands behind this certificate, so a client with the default checks would refuse
  // the connection.
  execFileSync("openssl", [...certificate.split(" "), ...files], { stdio: "ignore" });
  const [key, cert] = [readFileSync(file("key.pem")), readFileSync(file("certificate.pem"))];
  const server = createSecureServer({ key, cert }, (_request, response) => response.end("Safe"));
  await once(server.listen(0, "localhost"), "listening");
  const { port } = server.address() as AddressInfo;
  const { port: proxyPort } = await startProxy({ targetOrigin: `https://localhost:${port}` });
  expect((await request("/", { port: proxyPort })).body).toBe("Safe");
  server.close();
});

test("every response is made to work in the window's frame", async () => {
  const { headers, body } = await request("/app.css?body=<head>");
  expect(body).toBe("<head>");
  // In a frame of another site browsers send cookies only with SameSite=None, and accept that only
  // with Secure. The old values are replaced, not doubled, and the empty attributes of the second
  // cookie disappear.
  expect(headers["set-cookie"]).toEqual([
    "sid=1; Path=/; HttpOnly; Secure; SameSite=None",
    "a=1; Secure; SameSite=None",
  ]);
  // Policies separated by a comma apply together, so the app's own one stays in force beside the
  // added one.
  expect(headers["content-security-policy"]).toMatch(
    /^img-src 'self', frame-ancestors 'self' http:\/\/morvint-studio.localhost$/,
  );
});

// With no-cache the browser may keep a copy but has to ask before it uses it. A response marked
// immutable keeps its header.
test.each([
  ["", "no-cache"],
  ["?cache=max-age=3600", "no-cache"],
  ["?cache=max-age=3600,immutable", "max-age=3600,immutable"],
])("the page shows what has been edited: /app.css%s is sent as %s", async (query, expected) => {
  const { headers } = await request(`/app.css${query}`);
  expect(headers["cache-control"]).toBe(expected);
});

test.each([
  ["APP/p/login?from=/a#b", "PROXY/p/login?from=/a#b"],
  ["/p/login", "/p/login"],
  ["https://elsewhere.test/APP", "https://elsewhere.test/APP"],
])("an app's redirect to %s leads to %s", async (to, expected) => {
  // Only the first APP is replaced, so the third address carries the app's origin within its path.
  // It still leads elsewhere and must not be rewritten, whereas a redirect to the app itself has
  // to stay on the proxy.
  const fill = (address: string) =>
    address.replace("APP", `http://localhost:${appPort()}`).replace("PROXY", proxy.origin);
  const { headers } = await request(`/?status=307&to=${encodeURIComponent(fill(to))}`);
  expect(headers.location).toBe(fill(expected));
});

// Paths outside the base path are put under it: /pa merely begins like /p and becomes /p/pa. The
// worker script's path reaches the app when it has a query; without one the proxy answers it
// itself.
test.each([
  ["/", "/p/"],
  ["/p", "/p/"],
  ["/p/about?a=%20b", "/p/about?a=%20b"],
  ["/pa", "/p/pa"],
  ["/velkrinStudio-sw.js?v=2", "/p/velkrinStudio-sw.js?v=2"],
  // No request can name another server, or leave the base path.
  ["//elsewhere.test/x", "/p/x"],
  ["http://elsewhere.test/x", "/p/x"],
  ["/../%2e%2e/x", "/p/x"],
])("a request for %s reaches the app as %s", async (path, url) => {
  expect(JSON.parse((await request(path)).body)).toMatchObject({ url });
});

test("the app sees requests of its page as its own, and those of other sites as foreign", async () => {
  const headers = {
    authorization: "Bearer theirs",
    origin: proxy.origin,
    referer: `${proxy.origin}/from?x`,
    "accept-encoding": "gzip",
  };
  const origin = `http://localhost:${appPort()}`;
  // Reads the headers object at each call, so the changes made to it further down count for the
  // later requests.
  const seen = async (path: string): Promise<unknown> =>
    JSON.parse((await request(path, { headers })).body);
  // The app gets its own address as host, origin and referer, and the fixed Authorization header
  // replaces the one sent.
  expect(await seen("/main.js")).toMatchObject({
    host: `localhost:${appPort()}`,
    authorization: "Bearer ours",
    origin,
    referer: `${origin}/from?x`,
    "accept-encoding": "gzip",
  });
  expect(await seen("/about")).toHaveProperty("accept-encoding");
  Object.assign(headers, asPage.headers);
  // For a page the proxy asks for no compression, as it has to insert scripts into the text.
  expect(await seen("/about")).not.toHaveProperty("accept-encoding");
  headers.origin = "http://localhost:1";
  // An origin other than the proxy's is passed on as null, so the app does not take the request
  // for one of its own page.
  expect(await seen("/about")).toMatchObject({ origin: "null" });
  expect((await request("/velkrinStudio-sw.js")).body).toBe("serve()");
});

test("a WebSocket passes, and one that the app refuses is closed", async () => {
  const socket = new WebSocket(`ws://${proxy.host}/hmr`);
  await once(socket, "open");
  socket.send("ping");
  // The path /hmr has been put under the base path too, or the server would have refused the
  // upgrade.
  expect(String(await once(socket, "message").then(([data]: Buffer[]) => data))).toBe(
    "ping Bearer ours",
  );
  socket.close();
  await expect(once(new WebSocket(`ws://${proxy.host}/other`), "open")).rejects.toThrow("hang up");
});

test("only this machine reaches the proxy, and only by a name of its own", async () => {
  // The connection comes from this machine, yet the name in the Host header is not one of the
  // proxy's.
  expect((await request("/", { headers: { host: "rebound.test" } })).status).toBe(403);
  const outward = Object.values(networkInterfaces()).flat();
  const host = outward.find((one) => one?.family === "IPv4" && !one.internal)?.address;
  // Without an outward IPv4 address there is nothing to connect to, and this half of the test is
  // left out.
  if (host) await expect(request("/", { host })).rejects.toMatchObject({ code: "ECONNREFUSED" });
});

test("no other program can hold one of the two addresses of the preview", async () => {
  for (const host of ["127.0.0.1", "::1"]) expect((await request("/", { host })).status).toBe(200);
  const stranger = createServer().listen(0, "::1");
  await once(stranger, "listening");
  const { port } = stranger.address() as AddressInfo;
  expect(Number((await startProxy({ port })).port)).not.toBe(port);
  stranger.close();
});

test.concurrent("an app whose API stays off is told so at once after it has waited once", async () => {
  const server = createServer((_request, response) =>
    response.writeHead(500, { "content-type": "text/plain" }).end(),
  );
  await once(server.listen(0, "localhost"), "listening");
  const { port } = server.address() as AddressInfo;
  const { port: proxyPort } = await startProxy({ targetOrigin: `http://localhost:${port}` });
  const times: number[] = [];
  for (const path of ["/books", "/books/1"]) {
    const start = performance.now();
    expect((await request(path, { port: proxyPort })).status).toBe(500);
    times.push(performance.now() - start);
  }
  // Compared with the first request and not with a fixed time, so that a slow machine does not
  // fail the test.
  expect(times[1]).toBeLessThan(times[0]! / 2);
  server.close();
});

test.concurrent("a response that breaks off arrives broken, and the page of an app that is down loads again", async () => {
  await expect(request("/main.js?break")).rejects.toThrow("aborted");
  // The shared proxy still answers after the broken response.
  expect((await request("/")).status).toBe(200);
  const restarting = createServer(({ socket }) => socket.destroy()).listen(0, "localhost");
  await once(restarting, "listening");
  // Two ways of being down: nothing is expected to listen on port 1, while the other server
  // accepts connections and drops them unanswered.
  const ports = [1, (restarting.address() as AddressInfo).port];
  const answers = ports.map(async (port) => {
    const orphan = await startProxy({ targetOrigin: `http://localhost:${port}` });
    return request("/", { port: orphan.port, ...asPage });
  });
  // The refresh header makes the browser load the page again after one second.
  for (const answer of await Promise.all(answers))
    expect(answer).toMatchObject({ status: 502, headers: { refresh: "1" } });
  restarting.close();
});

test("no request is lost to a connection that the server ends", async () => {
  const used = new WeakSet<Socket>();
  const server = createServer(({ socket }, response) => {
    // Plays a server that ends a kept connection just as it is used again. If /second comes over
    // the socket of /first it is cut off, and only a repeat over a new socket gets the answer.
    if (used.has(socket)) socket.destroy();
    else response.end("Answered");
    used.add(socket);
  });
  await once(server.listen(0, "localhost"), "listening");
  const { port } = server.address() as AddressInfo;
  const { port: proxyPort } = await startProxy({ targetOrigin: `http://localhost:${port}` });
  for (const path of ["/first", "/second"])
    expect(await request(path, { port: proxyPort })).toMatchObject({ body: "Answered" });
  server.close();
});

test("what is sent to a server that starts again arrives once, in its order, when it listens", async () => {
  const received: string[] = [];
  const answer = async (incoming: IncomingMessage, response: ServerResponse) => {
    // Noted before the answer, so a request that was received but never answered counts as well.
    received.push(await text(incoming));
    if (incoming.url === "/ends") response.destroy();
    else response.end();
  };
  const server = createServer((...call) => void answer(...call));
  await once(server.listen(0, "localhost"), "listening");
  const { port } = server.address() as AddressInfo;
  const { origin } = await startProxy({ targetOrigin: `http://localhost:${port}` });
  // It may have done what this asks for.
  expect((await fetch(`${origin}/ends`)).status).toBe(502);

  const agent = new Agent({ keepAlive: true });
  const save = async (body: string) => {
    const [response] = await once(
      sendRequest(origin, { method: "PUT", agent }).end(body),
      "response",
    );
    return text(response as IncomingMessage);
  };
  const lists = Array.from({ length: 6 }, (_, index) => `${index} products`);
  // The proxy looks at who connects, which takes a different time for each connection.
  await Promise.all(lists.map(() => save("")));
  // Closing lasts until the connections have ended; from then on nothing listens on the port.
  await new Promise((resolve) => server.close(resolve));
  // Keeps the empty body of /ends and drops the six of the warm-up, which is why the expected list
  // begins with one empty text.
  received.length = 1;
  const sent: Promise<string>[] = [];
  for (const body of lists) {
    sent.push(save(body));
    // Six requests, 70 ms apart, fix the order of sending and leave the server down for some 420
    // ms.
    await wait(70);
  }
  // It has to be the same port, as the proxy's target was fixed at its start.
  server.listen(port, "localhost");
  await Promise.all(sent);
  expect(received).toEqual(["", ...lists]);
  agent.destroy();
  server.close();
});

test("a page loads again while its server is unavailable after its start, and not later", async () => {
  // A proxy of its own, because the shared one has already passed on successful pages.
  const { port } = await startProxy();
  const refreshes: unknown[] = [];
  for (const status of [503, 200, 503]) {
    const { headers } = await page("<p>", `&status=${status}`, port);
    refreshes.push(headers.refresh);
  }
  // The first 503 comes before any success and is tried again. After the 200 the same status is
  // the app's own answer.
  expect(refreshes).toEqual(["1", undefined, undefined]);
});

test("a page waits for its API while that starts again, and is told of each other failure", async () => {
  const asked: string[] = [];
  const server = createServer(({ method, url }, response) => {
    asked.push(`${method} ${url}`);
    // The request is already counted here: numbers 1 to 3 meet an API that is down, and the fourth
    // is the first to get a real answer.
    const isUp = asked.length > 3;
    // As Vite's server does for an API that it does not reach.
    if (!isUp) response.writeHead(502, { "content-type": "text/plain" }).end();
    else response.writeHead(500, { "content-type": "text/plain" }).end("No such book");
  });
  await once(server.listen(0, "localhost"), "listening");
  const { port } = server.address() as AddressInfo;
  const { port: proxyPort } = await startProxy({ targetOrigin: `http://localhost:${port}` });
  expect(await request("/lend", { port: proxyPort, method: "POST" })).toMatchObject({ body: "" });
  const { status, body } = await request("/books", { port: proxyPort });
  expect([status, body]).toEqual([500, "No such book"]);
  // The POST was sent once and its failure passed on, since repeating it could do its work twice.
  // The GET was repeated until a response with a text came, although that was a 500.
  expect(asked).toEqual(["POST /lend", "GET /books", "GET /books", "GET /books"]);
  server.close();
});

test("without a free port the user is told which ones were tried", async () => {
  // The app holds the first port and the shared proxy the second. With two attempts allowed, these
  // are all that is tried.
  const [port, fallbackPortStart] = [appPort(), Number(proxy.port)];
  await expect(startProxy({ port, fallbackPortStart })).rejects.toThrow(
    `every port from ${port} to ${fallbackPortStart} is in use`,
  );
});
