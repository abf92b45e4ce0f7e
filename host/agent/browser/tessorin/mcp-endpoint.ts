/*
 * Answers MCP requests at one path and keeps a transport for each open session. A request must
 * pass the checks of path, web origin and authorization before its body is read. An initialize
 * request without a session id then opens a transport with its own tool server, and later requests
 * find that transport by the id they send. All sessions share the one extension given to the
 * constructor.
 */
import { randomUUID, timingSafeEqual } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { text } from "node:stream/consumers";
import { NodeStreamableHTTPServerTransport as Transport } from "@modelcontextprotocol/node";
import { isInitializeRequest } from "@modelcontextprotocol/server";
import { parseJson } from "#bridge/shared/json.ts";
import { createLogger } from "#host/base/logging.ts";
import type { Extension } from "./extension-link.ts";
import { createTessorinMcpServer } from "./tool-server.ts";

const logger = createLogger("tessorin");

export const mcpPath = "/mcp";

/** MCP over streamable HTTP, with a tool server for each session. */
export class McpEndpoint {
  readonly #extension: Extension;
  readonly #authorization: Buffer;
  readonly #sessions = new Map<string, Transport>();

  /** `authorization` is the header that every request must bring. */
  constructor(extension: Extension, authorization: string) {
    this.#extension = extension;
    this.#authorization = Buffer.from(authorization);
  }

  /** Never rejects. */
  async handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    try {
      if (request.url !== mcpPath) response.writeHead(404).end();
      else if (isFromWebPage(request)) refuse(response, 403, "Forbidden: not open to web pages");
      else if (!this.#isAuthorized(request)) refuse(response, 401, "Unauthorized");
      else await this.#serve(request, response);
    } catch (error) {
      logger.error("Failed to handle Tessorin MCP request", error);
      // The failure may come after a transport has begun its answer. Headers can't be sent twice,
      // so then the response is only ended.
      if (!response.headersSent) response.writeHead(500);
      response.end();
    }
  }

  async closeSessions(): Promise<void> {
    const transports = [...this.#sessions.values()];
    // Emptied before the closing is awaited, so a request that brings an old id meanwhile is
    // refused with 400. `allSettled` lets the other transports close even if one fails.
    this.#sessions.clear();
    await Promise.allSettled(transports.map((transport) => transport.close()));
  }

  #isAuthorized({ headers }: IncomingMessage): boolean {
    const sent = Buffer.from(headers.authorization ?? "");
    // `timingSafeEqual` throws on buffers of different length, so the lengths must be compared
    // first.
    return sent.length === this.#authorization.length && timingSafeEqual(sent, this.#authorization);
  }

  async #serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const sent = await text(request);
    const body = parseJson(sent);
    // An empty body is allowed, as GET and DELETE requests have none. Only text that doesn't parse
    // is refused.
    if (sent && body === undefined) return refuse(response, 400, "Parse error: invalid JSON body");

    const [sessionId] = request.headersDistinct["mcp-session-id"] ?? [];
    const isNew = !sessionId && request.method === "POST" && isInitializeRequest(body);
    const transport = isNew ? await this.#openSession() : this.#sessions.get(sessionId ?? "");
    if (!transport) return refuse(response, 400, "Bad Request: No valid session ID provided");
    // The body goes along already parsed because `text` has used up the request stream, which
    // can't be read again.
    return transport.handleRequest(request, response, body);
  }

  async #openSession(): Promise<Transport> {
    // The type is written out because the initialiser refers to `transport` itself, which
    // TypeScript can't infer.
    const transport: Transport = new Transport({
      sessionIdGenerator: randomUUID,
      // The id exists only once the transport has handled the initialize request, so the session
      // enters the map then and not when it is created.
      onsessioninitialized: (id) => void this.#sessions.set(id, transport),
      onsessionclosed: (id) => void this.#sessions.delete(id),
    });
    await createTessorinMcpServer(this.#extension).connect(transport);
    return transport;
  }
}

/** A browser names the page in `Origin`, and in `Host` a name that was made to lead here. */
function isFromWebPage({ headers, socket }: IncomingMessage): boolean {
  // The port is the one the request came in on, so a configured port works too. On port 32527,
  // `localhost:32527` passes, while another name with the same port does not.
  const ownHosts = ["127.0.0.1", "localhost"].map((host) => `${host}:${socket.localPort}`);
  return headers.origin !== undefined || !ownHosts.includes(headers.host ?? "");
}

/**
 * The body is a JSON-RPC error. Its id is null because the refusal isn't tied to a particular
 * call.
 */
function refuse(response: ServerResponse, status: number, message: string): void {
  response
    .writeHead(status, { "Content-Type": "application/json" })
    .end(JSON.stringify({ jsonrpc: "2.0", error: { code: -32_000, message }, id: null }));
}
