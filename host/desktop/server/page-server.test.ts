/*
 * Runs a PageServer in front of a small development server, both on free local ports, and checks
 * which requests get through and what they receive. The development server answers with the path
 * it was asked for, so a test can see what was forwarded. The tests share both servers and the
 * list of requests, and send the host, origin and cookie from headers() unless one of these is
 * what they test.
 */
import { once } from "node:events";
import { createServer, get, type IncomingMessage } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { WebSocket, WebSocketServer } from "ws";
import { pageOrigin } from "./access.ts";
import { PageServer } from "./page-server.ts";

// Stands for the server that builds the page anew while it is being developed.
const requests: IncomingMessage[] = [];
const development = createServer((request, response) => {
  requests.push(request);
  response.end(`page for ${request.url}`);
});
// The greeting repeats the subprotocol and the path, which shows that both survived the relay.
new WebSocketServer({ server: development }).on("connection", (socket, request) => {
  socket.send(`${socket.protocol} ${request.url}`);
});
let server: PageServer;
let port: number;

beforeAll(async () => {
  development.listen(0, "127.0.0.1");
  await once(development, "listening");
  const { port: developmentPort } = development.address() as AddressInfo;
  server = new PageServer({
    pageDir: "unused",
    entry: "unused",
    pageServer: new URL(`http://127.0.0.1:${developmentPort}`),
  });
  port = await server.listen();
});

afterAll(() => {
  server.close();
  development.close();
  // Ends the connections that are still open, as close() alone lets active ones finish.
  development.closeAllConnections();
});

/**
 * A function, because the server and its cookie exist only once beforeAll has run.
 */
const headers = () => ({
  host: new URL(pageOrigin).host,
  origin: pageOrigin,
  cookie: `${server.access.cookie.name}=${server.access.cookie.value}`,
});

test("in development the page and its reloads come from the development server", async () => {
  const socket = new WebSocket(`ws://127.0.0.1:${port}/?token=1`, "hot-reload", {
    headers: headers(),
  });
  const [message] = (await once(socket, "message")) as [Buffer];
  expect(message.toString()).toBe("hot-reload /?token=1");
  socket.close();

  const request = get({ host: "127.0.0.1", port, path: "/chat?id=1", headers: headers() });
  const [response] = (await once(request, "response")) as [IncomingMessage];
  expect(String(await response.toArray())).toBe("page for /chat?id=1");
  // The first entry is the page's request: an upgrade raises no "request" event, so the WebSocket
  // above is not in the list.
  expect(requests[0]?.headers.cookie).toBeUndefined();
});

test("no page draws an app's SVG itself, which may have no end", async () => {
  const closeFile = vi.fn();
  server.serveScheme("files", async () => {
    // With a high water mark of 0, pull waits for a reader. By default it would run at once and
    // close the stream, and cancelling a closed stream does not call closeFile.
    const file = new ReadableStream(
      { pull: (stream) => stream.close(), cancel: closeFile },
      { highWaterMark: 0 },
    );
    return new Response(file, { headers: { "Content-Type": "image/svg+xml" } });
  });
  const load = async (destination: string) => {
    const options = { host: "127.0.0.1", port, path: "/files/a.svg" };
    const extra = { "sec-fetch-dest": destination };
    const request = get({ ...options, headers: { ...headers(), ...extra } });
    const [response] = (await once(request, "response")) as [IncomingMessage];
    response.resume();
    return response.statusCode;
  };
  // "empty" is what a fetch by script sends. Its answer is read to the end, so nothing is
  // cancelled.
  expect(await load("empty")).toBe(200);
  expect(closeFile).not.toHaveBeenCalled();
  expect(await load("image")).toBe(403);
  // The server awaits the cancelling before it sends the 403, so no waiting is needed here.
  expect(closeFile).toHaveBeenCalled();
});

test("another site cannot open the page's sockets", async () => {
  // The cookie and host are right, so the refusal is due to the origin.
  const socket = new WebSocket(`ws://127.0.0.1:${port}/`, {
    headers: { ...headers(), origin: "http://localhost:3000" },
  });
  const [error] = (await once(socket, "error")) as [Error];
  expect(error.message).toContain("403");
});

test("a window that asks before it has the cookie is sent to ask again, once", async () => {
  const url = `${pageOrigin}/?window=1`;
  const ask = async () => {
    // Far beyond Node's usual limit of 16 KiB for headers, but within the 1 MiB that the page
    // server accepts.
    const stale = { ...headers(), cookie: `planted=${"x".repeat(100_000)}` };
    const request = get({ host: "127.0.0.1", port, path: "/?window=1", headers: stale });
    const [response] = (await once(request, "response")) as [IncomingMessage];
    return [response.statusCode, response.headers.location];
  };
  // The hold is released at once, but its entry stays until the first request for this address
  // uses it up. That request is redirected, and the second is refused like any other.
  server.hold(url)();
  expect(await ask()).toEqual([307, url]);
  expect(await ask()).toEqual([403, undefined]);
});
