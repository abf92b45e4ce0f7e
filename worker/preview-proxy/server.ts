import { isUtf8 } from "node:buffer";
import type {
  ClientRequest,
  IncomingMessage,
  RequestListener,
  Server,
  ServerResponse,
} from "node:http";
import type { Duplex } from "node:stream";
import { buffer } from "node:stream/consumers";
import {
  createBrotliDecompress,
  createGunzip,
  createInflate,
  createZstdDecompress,
} from "node:zlib";
import { errorMessage } from "#bridge/shared/errors.ts";
import { ownRequest } from "#bridge/shared/preview-page/own-request.ts";
import { maxHeaderSize } from "#bridge/shared/preview-proxy.ts";
import { createUserServer, isLoopbackHost } from "#host/base/user-server.ts";
import { headersForFrame, ownProcess } from "./frame-headers.ts";
import type { Injector } from "./inject.ts";
import { type Attempt, connect, isWaiting, mayRepeat, patienceMs, sendInLine } from "./restarts.ts";
import type { Upstream } from "./upstream.ts";

export interface ProxyOptions {
  upstream: Upstream;
  serviceWorker: string | undefined;
  injector: Injector;
  /** Of the page that shows the app in a frame. */
  panelOrigin: string;
}

const serviceWorkerPath = "/velkrinStudio-sw.js";

/** Until the app has answered for a page. This process has no other app. */
let isAppStarting = true;

/** Its server notes each request that it can't pass on. */
const backendPauseMs = 250;

/** A page has waited for the API in vain. It may be off on purpose, and the page may ask again and again. */
let isBackendOff = false;

/**
 * Only a page gets the page scripts. What an app fetches stays as it is: the scripts would fill it
 * with text, and they hold tokens that are kept from the app.
 */
const isPageLoad = ({ headers }: IncomingMessage) =>
  /^(?:document|iframe|frame)$/.test(String(headers["sec-fetch-dest"]));

/**
 * An app that works offline answers from what its service worker keeps, and the preview would show no edit any more,
 * not even the undo of that worker. So whatever a page loads by itself comes from the app's server, as do our own
 * requests and the files that its scripts fetch. All else stays with the worker, which may stand in for an API.
 */
const codeFromServer = [
  'addEventListener("fetch", (event) => {',
  "const { method, destination, referrer, url } = event.request;",
  `const isOurs = URL.parse(referrer)?.pathname === "${ownRequest.referrer}";`,
  "const { origin, pathname } = new URL(url);",
  String.raw`const isFile = origin === location.origin && /\.\w+$/.test(pathname);`,
  'if (isOurs || (method === "GET" && (destination || isFile))) event.stopImmediatePropagation();',
  "});",
].join(" ");

/** The browser tells so only of the worker's own script. */
const isServiceWorker = ({ headers }: IncomingMessage) => headers["service-worker"] === "script";

export function createProxyServer(options: ProxyOptions): Server {
  const answer: RequestListener = (request, response) => {
    try {
      if (request.url === serviceWorkerPath) sendServiceWorker(response, options);
      else forwardRequest(request, response, options);
    } catch (error) {
      refuse(response, error);
    }
  };
  const server = createUserServer(answer, { maxHeaderSize });
  server.on("upgrade", (request, socket, head) => {
    socket.on("error", () => socket.destroy());
    try {
      if (isLoopbackHost(request)) forwardUpgrade(request, socket, head, options.upstream);
      else socket.destroy();
    } catch (error) {
      socket.end(`HTTP/1.1 400 Bad Request\r\n\r\n${errorMessage(error)}`);
    }
  });
  return server;
}

function sendServiceWorker(response: ServerResponse, { serviceWorker }: ProxyOptions): void {
  if (!serviceWorker) {
    sendText(response, 404, "Service Worker file not found");
    return;
  }
  response.writeHead(200, {
    "content-type": "application/javascript",
    "service-worker-allowed": "/",
    "cache-control": "no-cache",
  });
  response.end(serviceWorker);
}

function forwardRequest(
  request: IncomingMessage,
  response: ServerResponse,
  { upstream, ...options }: ProxyOptions,
): void {
  const target = upstream.buildTargetURL(request.url ?? "/");
  const isPage = isPageLoad(request);
  const headers = upstream.requestHeaders(request.headers);
  const referer = URL.parse(headers.referer ?? "");
  if (referer) headers.referer = upstream.origin + referer.pathname + referer.search;
  else delete headers.referer;
  const isWorker = isServiceWorker(request);
  if (isPage || isWorker) {
    delete headers["accept-encoding"];
    delete headers["if-none-match"];
  }

  if (isPage) isBackendOff = false;
  const patientUntil = performance.now() + patienceMs;
  let outgoing: ClientRequest | undefined;
  response.on("close", () => {
    if (!response.writableFinished) outgoing?.destroy();
  });
  /** Answers the page, unless the request is to be sent again. */
  const giveUp = (error: NodeJS.ErrnoException): boolean => {
    if (response.destroyed) return true;
    const isOpen = !response.headersSent && mayRepeat(error, request);
    if (isOpen && performance.now() < patientUntil) return false;
    // A server with a preview URL may not listen yet, and nothing else loads the page again. After a form,
    // that would show it empty, as if it had been saved.
    if (isOpen && request.method === "GET") response.setHeader("refresh", "1");
    sendText(response, 502, `Upstream error: ${error.message || error.code}`);
    return true;
  };
  const attempt: Attempt = async () => {
    if (response.destroyed) return true;
    outgoing = upstream.request(target, request.method, headers);
    outgoing.on("response", (incoming) => {
      incoming.on("error", () => response.destroy());
      const { location } = incoming.headers;
      if (location)
        incoming.headers.location = upstream.redirectTarget(location, request.headers.host ?? "");
      const pass = () => passOn(incoming, response, { isPage, isWorker, ...options });
      if (request.method !== "GET" || isBackendOff || !mayLackBackend(incoming)) pass();
      else
        incoming.once("readable", () => {
          const start = incoming.read() as Buffer | null;
          if (start) incoming.unshift(start);
          else isBackendOff ||= performance.now() > patientUntil;
          if (start || isBackendOff) pass();
          else setTimeout(() => void send(), backendPauseMs);
        });
    });
    const failure = await connect(outgoing);
    if (failure) return giveUp(failure);
    outgoing.on("error", (error) => {
      if (!giveUp(error)) void sendInLine(safeAttempt);
    });
    // A body that is sent before would be lost to the next attempt.
    request.pipe(outgoing);
    return true;
  };
  const safeAttempt = () =>
    attempt().catch((error: unknown) => {
      refuse(response, error);
      return true;
    });
  const send = async () => {
    if (isWaiting() || !(await safeAttempt())) void sendInLine(safeAttempt);
  };
  void send();
}

/**
 * Vite's server answers so, with no text, for an API to which it should pass a request, but which does
 * not listen. Older versions take 500. Mostly the API starts again after an edit, and a page that has just
 * been loaded would stay empty.
 */
const mayLackBackend = ({ statusCode, headers }: IncomingMessage) =>
  (statusCode === 502 || statusCode === 500) && headers["content-type"] === "text/plain";

/** For these the browser asks for a password, in a dialog that covers the whole window. */
const askingSchemes = /\b(basic|digest|ntlm|negotiate)\b/i;

function passOn(
  incoming: IncomingMessage,
  response: ServerResponse,
  {
    isPage,
    isWorker,
    injector,
    panelOrigin,
  }: Omit<ProxyOptions, "upstream"> & { isPage: boolean; isWorker: boolean },
): void {
  // Some servers listen, and then answer with an error until their parts have started.
  if (isPage && isAppStarting && incoming.statusCode === 503) response.setHeader("refresh", "1");
  else if (isPage) isAppStarting = false;
  // A document that the user saves, such as an invoice, stays as the app has made it.
  const isSaved = /^attachment/i.test(incoming.headers["content-disposition"] ?? "");
  const type = incoming.headers["content-type"] ?? "";
  const inject =
    (isPage && !isSaved && /text\/html/i.test(type) && injector.injectHTML) ||
    (isWorker && /javascript/i.test(type) && ((code: string) => codeFromServer + code));
  if (inject) {
    const options = { inject, nonce: injector.nonce, panelOrigin };
    sendInjected(incoming, response, options).catch((error: unknown) =>
      sendText(response, 500, `Injection failed: ${errorMessage(error)}`),
    );
    return;
  }
  // An app that asks its API again and again would lock the user out. After the page it needs no dialog.
  if (!isPage && askingSchemes.test(incoming.headers["www-authenticate"] ?? ""))
    delete incoming.headers["www-authenticate"];
  response.writeHead(incoming.statusCode ?? 502, headersForFrame(incoming.headers, panelOrigin));
  // An event stream may stay silent for long, and the page waits for its head.
  if (incoming.headers["content-length"] === undefined) response.flushHeaders();
  incoming.pipe(response);
}

/** Some servers compress a page although nobody has asked for it. */
const decoders = new Map<string | undefined, () => Duplex>([
  ["gzip", createGunzip],
  ["deflate", createInflate],
  ["br", createBrotliDecompress],
  ["zstd", createZstdDecompress],
]);

async function sendInjected(
  incoming: IncomingMessage,
  response: ServerResponse,
  {
    inject,
    nonce,
    panelOrigin,
  }: { inject: (text: string) => string; nonce: string; panelOrigin: string },
): Promise<void> {
  // A character for each byte, since a page may have another encoding than UTF-8.
  const decode = decoders.get(incoming.headers["content-encoding"]);
  const bytes = await buffer(decode ? incoming.pipe(decode()) : incoming);
  const page = bytes.toString("latin1");
  const body = Buffer.from(inject(page), "latin1");
  const headers = headersForFrame(incoming.headers, panelOrigin, nonce);
  // A browser takes UTF-8 for something else if nothing names it. Most hosts do, a development server doesn't.
  const type = String(headers["content-type"]);
  if (!/charset=/i.test(type) && !/<meta\s[^>]*charset/i.test(page) && isUtf8(bytes))
    headers["content-type"] = `${type}; charset=utf-8`;
  // The document holds this proxy's token: a copy from the cache would hold that of an earlier one.
  for (const name of ["etag", "last-modified", "expires", "content-encoding", "transfer-encoding"])
    delete headers[name];
  response.writeHead(incoming.statusCode ?? 502, {
    ...headers,
    "content-length": body.length,
    "cache-control": "no-store, must-revalidate",
  });
  response.end(body);
}

function forwardUpgrade(
  request: IncomingMessage,
  client: Duplex,
  clientHead: Buffer,
  upstream: Upstream,
): void {
  const target = upstream.buildTargetURL(request.url ?? "/");
  const outgoing = upstream.request(target, "GET", upstream.requestHeaders(request.headers));
  outgoing.on("error", () => client.destroy());
  outgoing.on("response", () => client.destroy());
  client.on("close", () => outgoing.destroy());
  outgoing.on("upgrade", ({ headers }, server, serverHead) => {
    const lines = Object.entries(headers).map(([name, value]) => `${name}: ${String(value)}`);
    client.write(["HTTP/1.1 101 Switching Protocols", ...lines, "", ""].join("\r\n"));
    client.write(serverHead);
    server.write(clientHead);
    server.on("error", () => client.destroy());
    client.on("close", () => server.destroy());
    server.pipe(client).pipe(server);
  });
  outgoing.end();
}

const refuse = (response: ServerResponse, error: unknown) =>
  sendText(response, 400, `Bad request: ${errorMessage(error)}`);

function sendText(response: ServerResponse, status: number, text: string): void {
  // Half a response must not pass for a whole one.
  if (response.headersSent) response.destroy();
  else response.writeHead(status, { "content-type": "text/plain", ...ownProcess }).end(text);
}
