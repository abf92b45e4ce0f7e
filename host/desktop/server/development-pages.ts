/*
 * Relays a page's HTTP requests and WebSocket upgrades to the development server. Both exported
 * functions let target build the outgoing request, then pipe the bytes through unread. If the
 * development server fails, an HTTP request gets a 502 where that is still possible, and an
 * upgrade just loses its socket.
 */
import type { IncomingMessage, ServerResponse } from "node:http";
import type { Duplex } from "node:stream";
import { http } from "./node-http.ts";

/** Passes a page's request on to the development server. */
export function forwardRequest(
  pageServer: URL,
  request: IncomingMessage,
  response: ServerResponse,
): void {
  const forwarded = http.request(target(pageServer, request), (answer) => {
    response.writeHead(answer.statusCode ?? 502, answer.headers);
    answer.pipe(response);
  });
  forwarded.on("error", (error) => {
    // After the answer has begun its status is fixed, and a second writeHead would throw.
    if (!response.headersSent) response.writeHead(502, { "Content-Type": "text/plain" });
    response.end(`The development server does not answer: ${error.message}`);
  });
  request.pipe(forwarded);
}

/** Passes the WebSocket on by which the development server reloads the page. */
export function forwardUpgrade(
  pageServer: URL,
  request: IncomingMessage,
  socket: Duplex,
  head: Buffer,
): void {
  const forwarded = http.request(target(pageServer, request));
  forwarded.on("upgrade", ({ headers }, upstream, firstBytes) => {
    // Node's client has already consumed the handshake answer, so it is written out again by hand.
    // Its accept key fits because the page's own key was passed on.
    const lines = Object.entries(headers).map(([name, value]) => `${name}: ${String(value)}\r\n`);
    socket.write(`HTTP/1.1 101 Switching Protocols\r\n${lines.join("")}\r\n`);
    socket.write(firstBytes);
    // These bytes came right behind the page's request, so they must go ahead of what is piped.
    upstream.write(head);
    upstream.on("error", () => socket.destroy()).on("close", () => socket.destroy());
    socket.on("close", () => upstream.destroy());
    upstream.pipe(socket).pipe(upstream);
  });
  // An ordinary response means that the upgrade was refused.
  forwarded.on("response", () => socket.destroy()).on("error", () => socket.destroy());
  forwarded.end();
}

function target(pageServer: URL, { method, url, headers }: IncomingMessage) {
  // The run's cookie is for us alone.
  const { cookie: _, ...rest } = headers;
  // Host and origin become the development server's own, so that it sees a request from its own
  // page.
  return {
    hostname: pageServer.hostname,
    port: pageServer.port,
    path: url,
    method,
    headers: {
      ...rest,
      host: pageServer.host,
      ...(headers.origin && { origin: pageServer.origin }),
    },
  };
}
