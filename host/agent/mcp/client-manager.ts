import type { Client } from "@modelcontextprotocol/client";
import type { JSONSchema7 } from "ai";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { withTimeLimit } from "#host/base/time-limit.ts";
import type { McpClients, McpTool } from "../services.ts";
import { requireMcpServer } from "./server-rows.ts";

const disposalWaitMs = 1500;
/** As a command's. Few tools report progress, and a timeout ends the server in the midst of its work. */
const callTimeoutMs = 30 * 60_000;

interface Connection {
  client: Promise<Client>;
  cancellation: AbortController;
  isReady: boolean;
  /** The plugin pages also list the tools of a disabled server, which must not go on running. */
  isEnabled: boolean;
  openRequests: number;
}

/** Holds at most one client for each server, and forgets one as soon as it is broken. */
class McpClientManager implements McpClients {
  readonly #connections = new Map<number, Connection>();
  readonly #disposals = new Map<number, Promise<void>>();

  listTools(serverId: number): Promise<Record<string, McpTool>> {
    return this.#use(serverId, async (client) => {
      const { tools } = await client.listTools();
      return Object.fromEntries(
        tools.map(({ name, description, inputSchema }): [string, McpTool] => [
          name,
          {
            description,
            inputSchema: inputSchema as JSONSchema7,
            execute: (input, { abortSignal }) => this.#callTool(serverId, name, input, abortSignal),
          },
        ]),
      );
    });
  }

  isConnectingEnabledServer(serverId: number): boolean {
    const connection = this.#connections.get(serverId);
    return connection?.isEnabled === true && !connection.isReady;
  }

  /** Closes the client, or ends its start. Never rejects, and does not wait long. */
  dispose(serverId: number): Promise<void> {
    const connection = this.#connections.get(serverId);
    if (connection) {
      this.#connections.delete(serverId);
      const message = `MCP client initialization cancelled for server ${serverId}`;
      connection.cancellation.abort(new VelkrinStudioError(message, ErrorKind.Precondition));
      const closed = connection.client.then((client) => client.close());
      const disposal = withTimeLimit(closed, disposalWaitMs)
        .catch(() => {})
        .finally(() => this.#disposals.delete(serverId));
      this.#disposals.set(serverId, disposal);
    }
    return this.#disposals.get(serverId) ?? Promise.resolve();
  }

  async disposeAll(): Promise<void> {
    const serverIds = [...this.#connections.keys(), ...this.#disposals.keys()];
    await Promise.all(serverIds.map((serverId) => this.dispose(serverId)));
  }

  #callTool(serverId: number, name: string, input: unknown, signal?: AbortSignal) {
    const call = { name, arguments: input as Record<string, unknown> };
    const timeout = callTimeoutMs;
    const options = { signal, timeout, resetTimeoutOnProgress: true, onprogress() {} };
    return this.#use(serverId, (client) => client.callTool(call, options), signal);
  }

  async #use<T>(
    serverId: number,
    work: (client: Client) => Promise<T>,
    signal?: AbortSignal,
  ): Promise<T> {
    // The old process may still hold files or ports that the new one needs.
    while (this.#disposals.has(serverId)) await this.#disposals.get(serverId);
    const connection = this.#connections.get(serverId) ?? this.#connect(serverId);
    connection.openRequests++;
    try {
      return await work(await connection.client);
    } catch (error) {
      const { ProtocolError, SdkError, SdkErrorCode } =
        await import("@modelcontextprotocol/client");
      const hasAnswered =
        error instanceof ProtocolError ||
        (error instanceof SdkError && error.code === SdkErrorCode.InvalidResult);
      // A server that refuses one request, or answers it wrongly, still works, and may be serving others.
      const isHealthy = connection.isReady && (signal?.aborted || hasAnswered);
      if (!isHealthy) this.#disposeIfCurrent(serverId, connection);
      throw error;
    } finally {
      connection.openRequests--;
      if (!connection.isEnabled && connection.openRequests === 0)
        this.#disposeIfCurrent(serverId, connection);
    }
  }

  #connect(serverId: number): Connection {
    const row = requireMcpServer(serverId);
    const cancellation = new AbortController();
    const client = import("./connect.ts").then(async ({ connectToServer }) => {
      const connected = await connectToServer(row, cancellation.signal);
      // oxlint-disable-next-line unicorn/prefer-add-event-listener -- the client has no such method
      connected.onclose = () => this.#disposeIfCurrent(serverId, connection);
      connection.isReady = true;
      return connected;
    });
    const connection: Connection = {
      client,
      cancellation,
      isReady: false,
      isEnabled: row.enabled,
      openRequests: 0,
    };
    this.#connections.set(serverId, connection);
    return connection;
  }

  #disposeIfCurrent(serverId: number, connection: Connection): void {
    if (this.#connections.get(serverId) === connection) void this.dispose(serverId);
  }
}

export const mcpClientManager = new McpClientManager();
