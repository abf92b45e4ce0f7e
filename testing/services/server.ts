import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { buffer } from "node:stream/consumers";
import { pipeline } from "node:stream/promises";

/** An outside service, played on this machine below one path of the server. */
export interface LocalService {
  /** Such as "/github". */
  readonly path: string;
  /** `path` is what follows the service's own, without the query. */
  respond(request: Request, path: string): Promise<Response> | Response;
  /** The variables that point the host at the service; `url` ends with its path. */
  env(url: string): Record<string, string>;
  start?(url: string): Promise<unknown>;
  stop?(): Promise<unknown>;
}

export interface RecordedRequest {
  method: string;
  /** With the service's path and the query. */
  path: string;
  headers: IncomingMessage["headers"];
  /** Exactly as it was sent. */
  body: string;
}

type Responder = (request: Request) => Promise<Response> | Response;

/** One server on a free port for the services that a test needs. */
export class ServiceServer {
  /** Oldest first. */
  readonly requests: RecordedRequest[] = [];
  readonly #services: readonly LocalService[];
  readonly #scripts: { pattern: RegExp; respond: Responder; times: number }[] = [];
  readonly #server = createServer((incoming, outgoing) => {
    this.#serve(incoming, outgoing).catch(() => outgoing.destroy());
  });

  constructor(...services: LocalService[]) {
    this.#services = services;
    // A busy process would send a request on a connection that has just been closed as unused.
    this.#server.keepAliveTimeout = 0;
  }

  get port(): number {
    return (this.#server.address() as AddressInfo).port;
  }

  get url(): string {
    return `http://127.0.0.1:${this.port}`;
  }

  /** For the host's environment. */
  get env(): Record<string, string> {
    const variables = this.#services.flatMap((service) =>
      Object.entries(service.env(this.url + service.path)),
    );
    return { FAKE_LLM_PORT: String(this.port), ...Object.fromEntries(variables) };
  }

  async start(): Promise<this> {
    await once(this.#server.listen(0, "127.0.0.1"), "listening");
    await Promise.all(
      this.#services.map(async (service) => service.start?.(this.url + service.path)),
    );
    return this;
  }

  async stop(): Promise<void> {
    this.#server.close().closeAllConnections();
    for (const service of this.#services) await service.stop?.();
  }

  /** Responds in place of the service to the next requests whose "METHOD /path" matches. */
  script(pattern: RegExp, respond: Responder, { times = 1 } = {}): void {
    this.#scripts.push({ pattern, respond, times });
  }

  /** Forgets the recorded requests and the scripts that are left. */
  reset(): void {
    this.requests.length = 0;
    this.#scripts.length = 0;
  }

  async #serve(incoming: IncomingMessage, outgoing: ServerResponse): Promise<void> {
    const { method = "GET", url: path = "/", headers } = incoming;
    const body = await buffer(incoming);
    this.requests.push({ method, path, headers, body: body.toString() });
    const closed = new AbortController();
    outgoing.on("close", () => closed.abort());
    const request = new Request(this.url + path, {
      method,
      headers: headers as Record<string, string>,
      body: body.length > 0 ? body : null,
      signal: closed.signal,
    });
    const response = await this.#respond(request).catch(
      (error: unknown) => new Response(String(error), { status: 500 }),
    );
    outgoing.writeHead(response.status, [...response.headers].flat()).flushHeaders();
    if (response.body) await pipeline(response.body, outgoing);
    else outgoing.end();
  }

  async #respond(request: Request): Promise<Response> {
    const { pathname } = new URL(request.url);
    const script = this.#scripts.find(
      ({ pattern, times }) => times > 0 && pattern.test(`${request.method} ${pathname}`),
    );
    if (script) {
      script.times--;
      return script.respond(request);
    }
    const service = this.#services.find(({ path }) => `${pathname}/`.startsWith(`${path}/`));
    if (!service) return new Response("No such service", { status: 404 });
    return service.respond(request, pathname.slice(service.path.length));
  }
}

/** A response for `script` that never comes. */
export const hang: Responder = () => new Promise(() => {});

/** Passes a request on to a server that others wrote; a stream that it cuts arrives cut. */
export async function forward(request: Request, url: string): Promise<Response> {
  const headers = new Headers(request.headers);
  headers.set("accept-encoding", "identity");
  for (const name of ["connection", "transfer-encoding", "expect"]) headers.delete(name);
  return fetch(url + new URL(request.url).search, {
    method: request.method,
    headers,
    body: request.body && (await request.arrayBuffer()),
    signal: request.signal,
    redirect: "manual",
  });
}
