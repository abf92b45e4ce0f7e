/*
 * Runs two HTTP servers on the loopback address and joins them through one `ExtensionLink`. An MCP
 * request goes from the first server to the endpoint, whose tools call the link, and the link
 * passes each call over the WebSocket that was opened at the second server. Starting opens the MCP
 * port and then the extension port; stopping closes both and ends what still runs over them.
 * Changes of the running state, the connection or the last error are announced, so that readers
 * know to fetch `status()` again.
 */
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import type { TessorinBridgeStatus } from "#bridge/contracts/settings.ts";
import { publishInvalidations } from "#bridge/host/invalidation-bus.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { createUserServer } from "#host/base/user-server.ts";
import { ExtensionLink } from "./extension-link.ts";
import { McpEndpoint, mcpPath } from "./mcp-endpoint.ts";

const logger = createLogger("tessorin");

const loopback = "127.0.0.1";
const defaultPorts = { mcp: 32_527, extension: 31_527 };

const announceStatus = () => publishInvalidations([{ family: "tessorin-bridge" }]);

/** Two listeners on this machine: MCP clients call tools at one, the extension runs them at the other. */
export class TessorinBridge {
  readonly extension = new ExtensionLink({
    onConnectionChange: (isConnected) => {
      if (isConnected) this.#lastError = null;
      announceStatus();
    },
  });
  /** For clients: whoever else uses this machine must not drive the user's browser. */
  readonly mcpHeaders = { authorization: `Bearer ${randomBytes(32).toString("base64url")}` };
  /**
   * Field initialisers run from top to bottom, so this must stay below the link and the headers it
   * reads.
   */
  readonly #endpoint = new McpEndpoint(this.extension, this.mcpHeaders.authorization);
  readonly #mcpServer = createServer(
    (request, response) => void this.#endpoint.handle(request, response),
  );
  /**
   * Plain HTTP requests get 426, Upgrade Required. WebSocket handshakes don't come this way: they
   * raise the `upgrade` event handled in the constructor.
   */
  readonly #extensionServer = createUserServer((_request, response) => {
    response.writeHead(426).end();
  });
  #isRunning = false;
  #lastError: string | null = null;

  constructor() {
    this.#extensionServer.on("upgrade", (request, socket, head) => {
      this.extension.accept(request, socket, head);
    });
    this.#mcpServer.on("error", (error) => this.#fail("Tessorin HTTP server error", error));
    this.#extensionServer.on("error", (error) =>
      this.#fail("Tessorin WebSocket server error", error),
    );
  }

  /** Only while it runs. */
  get mcpUrl(): string {
    return `http://${loopback}:${portOf(this.#mcpServer)}${mcpPath}`;
  }

  status(): TessorinBridgeStatus {
    return {
      running: this.#isRunning,
      extensionConnected: this.extension.isConnected,
      lastError: this.#lastError,
    };
  }

  async start(): Promise<void> {
    if (this.#isRunning) return;
    const { MORVINT_TESSORIN_MCP_PORT, MORVINT_TESSORIN_EXTENSION_PORT } = process.env;
    try {
      // The ports open one after the other, and `#isRunning` turns true only when both are open.
      // If the second fails, `stop()` in the catch also closes the first, and the caller still
      // gets the error.
      await listen(this.#mcpServer, MORVINT_TESSORIN_MCP_PORT || defaultPorts.mcp);
      await listen(
        this.#extensionServer,
        MORVINT_TESSORIN_EXTENSION_PORT || defaultPorts.extension,
      );
    } catch (error) {
      this.#fail("Failed to start Tessorin bridge", error);
      await this.stop();
      throw error;
    }
    this.#isRunning = true;
    this.#lastError = null;
    announceStatus();
    const socketUrl = `ws://${loopback}:${portOf(this.#extensionServer)}`;
    logger.info(`Tessorin bridge listening: ${this.mcpUrl} and ${socketUrl}`);
  }

  async stop(): Promise<void> {
    const servers = [this.#extensionServer, this.#mcpServer];
    // Closing frees a port at once. Its callback would wait for every client to leave.
    for (const server of servers) server.close();
    // Rejects the calls that still wait for the extension, so that none of them has to sit out its
    // timeout.
    this.extension.stop();
    await this.#endpoint.closeSessions();
    // Cuts the connections that are left, such as a client's idle or streaming one, which
    // `close()` alone would not end.
    for (const server of servers) server.closeAllConnections();
    this.#isRunning = false;
    announceStatus();
  }

  #fail(what: string, error: unknown): void {
    logger.error(what, error);
    this.#lastError = errorMessage(error);
    announceStatus();
  }
}

/**
 * `once` rejects if the server emits `error` before `listening`, which is how a port already in
 * use reaches the catch in `start()`. Ports from the environment are strings, hence `Number`.
 */
const listen = (server: Server, port: string | number) =>
  once(server.listen(Number(port), loopback), "listening");

/**
 * `address()` is null unless the server listens, so call this only then. It gives the port really
 * bound: with "0" in the variable, the system picks one and this returns it.
 */
const portOf = (server: Server) => (server.address() as AddressInfo).port;
