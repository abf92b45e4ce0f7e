import type { IncomingMessage, ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { type Duplex, Readable } from "node:stream";
import { text } from "node:stream/consumers";
import { pipeline } from "node:stream/promises";
import { createLogger } from "#host/base/logging.ts";
import { PageAccess, pageOrigin } from "./access.ts";
import { forwardRequest, forwardUpgrade } from "./development-pages.ts";
import { http } from "./node-http.ts";
import { servePageFiles } from "./page-files.ts";

const logger = createLogger("page_server");

// The first request may be sent before planted cookies have expired. A browser keeps fewer.
const maxHeaderSize = 1024 * 1024;

export interface PageServerOptions {
  pageDir: string;
  entry: string;
  /** In development the page comes from here instead of the folder. */
  pageServer?: URL | undefined;
}

export type SocketHandler = (request: IncomingMessage, socket: Duplex, head: Buffer) => void;

type Handler = (request: Request) => Promise<Response>;

/** A page of the layer itself. */
export interface LayerPage {
  html: string;
  /** Takes what the page's script posts to its own address. */
  onPost?(text: string): void;
}

/** Gives the pages of this run's browser, and nobody else, what they load. */
export class PageServer {
  readonly access = new PageAccess();
  readonly #options: PageServerOptions;
  readonly #layerPages = new Map<string, LayerPage>();
  readonly #sockets = new Map<string, SocketHandler>();
  readonly #held = new Map<string, Promise<void>>();
  readonly #schemes = new Map<string, Handler>();
  readonly #files: ReturnType<typeof servePageFiles>;
  readonly #server = http.createServer({ maxHeaderSize }, (request, response) => {
    this.#answer(request, response).catch((error: unknown) => {
      // Pages end requests at will, above all those for media.
      logger.debug("Request failed:", request.url, error);
      response.destroy();
    });
  });

  constructor(options: PageServerOptions) {
    this.#options = options;
    this.#files = servePageFiles(options.pageDir, options.entry);
    this.#server.on("upgrade", (request, socket, head) => this.#upgrade(request, socket, head));
  }

  /** Returns the port it listens on. */
  async listen(): Promise<number> {
    await new Promise<void>((resolve, reject) => {
      this.#server.once("error", reject).listen(0, "127.0.0.1", resolve);
    });
    return (this.#server.address() as AddressInfo).port;
  }

  close(): void {
    this.#server.close();
    this.#server.closeAllConnections();
  }

  /** Keeps the one request for `url` waiting until the returned function is called. */
  hold(url: string): () => void {
    const { promise, resolve } = Promise.withResolvers<void>();
    this.#held.set(url, promise);
    return resolve;
  }

  /** The returned function takes the page away. */
  serveLayerPage(path: string, page: LayerPage): () => void {
    this.#layerPages.set(path, page);
    return () => void this.#layerPages.delete(path);
  }

  /** Takes the WebSocket requests for a path, until the returned function is called. */
  serveSocket(path: string, handler: SocketHandler): () => void {
    this.#sockets.set(path, handler);
    return () => void this.#sockets.delete(path);
  }

  serveScheme(scheme: string, handler: Handler): void {
    this.#schemes.set(scheme, handler);
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { pathname, href } = new URL(request.url ?? "/", pageOrigin);
    const held = this.#held.get(href);
    await held;
    this.#held.delete(href);
    if (!this.access.isAllowed(request)) {
      // The first window may ask before its browser has this run's cookie. By now it has.
      if (held) response.writeHead(307, { Location: href }).end();
      else response.writeHead(403).end("Forbidden");
      return;
    }
    // No other page may load these as its scripts or pictures.
    response.setHeader("Cross-Origin-Resource-Policy", "same-origin");
    // Else the browser asks for the address of every link in a text before anybody clicks on it.
    response.setHeader("X-DNS-Prefetch-Control", "off");
    const scheme = pathname.split("/", 2)[1] ?? "";
    const handler = this.#schemes.get(scheme);
    const layerPage = this.#layerPages.get(pathname);
    if (layerPage) {
      if (request.method === "POST") layerPage.onPost?.(await text(request));
      response.writeHead(200, { "Content-Type": "text/html; charset=utf-8" }).end(layerPage.html);
    } else if (handler) {
      const answer = await handler(schemeRequest(scheme, request));
      if (isDrawnByPage(request, answer)) {
        // Else the file would stay open.
        await answer.body?.cancel();
        response.writeHead(403).end("Forbidden");
      } else await write(answer, response, isolation);
    } else if (this.#options.pageServer) {
      forwardRequest(this.#options.pageServer, request, response);
    } else {
      await write(await this.#files(request, pathname), response);
    }
  }

  #upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    socket.on("error", () => socket.destroy());
    const handler = this.#sockets.get(URL.parse(request.url ?? "/", pageOrigin)?.pathname ?? "");
    if (!this.access.isAllowed(request) || request.headers.origin !== pageOrigin) {
      socket.end("HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n");
    } else if (handler) {
      handler(request, socket, head);
    } else if (this.#options.pageServer) {
      forwardUpgrade(this.#options.pageServer, request, socket, head);
    } else {
      socket.end("HTTP/1.1 404 Not Found\r\nConnection: close\r\n\r\n");
    }
  }
}

// What a scheme serves comes from the user's apps. As a document it must not share our origin, and
// with it the bridge, and loads nothing from the web: a picture's address could carry away what a model
// has written into it. The browser's PDF reader does not run in a sandbox and runs no such scripts.
const isolation = (contentType: string): Record<string, string> =>
  contentType.startsWith("application/pdf")
    ? {}
    : { "Content-Security-Policy": "sandbox; default-src 'unsafe-inline' data:" };

// A small SVG can draw without end, so our pages take its text and show it in a frame.
const isDrawnByPage = ({ headers }: IncomingMessage, answer: Response): boolean =>
  headers["sec-fetch-dest"] === "image" &&
  answer.headers.get("content-type")?.startsWith("image/svg") === true;

function schemeRequest(scheme: string, request: IncomingMessage): Request {
  const rest = (request.url ?? "").slice(scheme.length + 2);
  const { range } = request.headers;
  return new Request(`${scheme}://${rest}`, {
    method: request.method ?? "GET",
    headers: range === undefined ? {} : { range },
  });
}

async function write(
  { status, headers, body }: Response,
  response: ServerResponse,
  extraHeaders: (contentType: string) => Record<string, string> = () => ({}),
): Promise<void> {
  response.writeHead(status, {
    ...Object.fromEntries(headers),
    ...extraHeaders(headers.get("content-type") ?? ""),
    "X-Content-Type-Options": "nosniff",
  });
  if (body) await pipeline(Readable.fromWeb(body as never), response);
  else response.end();
}
