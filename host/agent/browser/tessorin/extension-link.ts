/*
 * Carries tool calls to the browser extension over a WebSocket and matches each reply to its call
 * by a random id. A call waits briefly for a connection, puts a promise in the map of pending
 * calls, sends its message and waits until a reply, a disconnect, an abort or the time limit
 * settles it. A newly accepted socket replaces the current one, and the owner hears of each change
 * through a callback.
 */
import { randomUUID } from "node:crypto";
import type { IncomingMessage } from "node:http";
import type { Duplex } from "node:stream";
import { setTimeout as wait } from "node:timers/promises";
import { type WebSocket, WebSocketServer } from "ws";
import { browserEvents } from "#bridge/contracts/browser.ts";
import { broadcastToWindows } from "#bridge/host/broadcast.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { isRecord, parseJson } from "#bridge/shared/json.ts";
import { createLogger } from "#host/base/logging.ts";
import { untilAborted, withTimeLimit } from "#host/base/time-limit.ts";
import { withAutomationProgress } from "../progress.ts";
import { asText, type OperationArgs } from "../vocabulary.ts";

const logger = createLogger("tessorin");

/** The call may be a wait of half a minute; an MCP client gives up after a whole one. */
export const extensionTimes = { connectWaitMs: 5_000, pollMs: 100, callTimeoutMs: 50_000 };

interface CallOptions {
  /**
   * Aborting ends the wait for a connection or for the reply. No message about it goes to the
   * extension.
   */
  signal?: AbortSignal | undefined;
  /** The browser panel follows a call, and would leave the page on which the user may be typing. */
  isUnattended?: boolean;
}

/** The Tessorin extension in the user's own browser. */
export interface Extension {
  /** Returns the tool's result, and tells every window of its start and its end unless it is unattended. */
  callTessorinTool(tool: string, args: OperationArgs, options?: CallOptions): Promise<unknown>;
}

/**
 * A class of its own lets `describeFailure` recognise this case and give a shorter text than the
 * message, which is advice for whoever made the call.
 */
class NotConnectedError extends Error {
  override readonly message =
    "The Tessorin browser extension is not connected. Make sure Chrome is open with the Tessorin extension loaded and active, then try again — it reconnects automatically within a few seconds once available.";
}

const describeFailure = (error: unknown) =>
  error instanceof NotConnectedError
    ? "Tessorin browser extension is not connected."
    : errorMessage(error);

/** The one current socket of the extension, and the calls that wait for its replies. */
export class ExtensionLink implements Extension {
  readonly #server = new WebSocketServer({ noServer: true });
  /**
   * Keyed by call id. The key type is `unknown` because the id in a reply is unchecked input, and
   * one that matches nothing simply finds no entry.
   */
  readonly #pending = new Map<unknown, PromiseWithResolvers<unknown>>();
  readonly #onConnectionChange: (isConnected: boolean) => void;
  #socket: WebSocket | null = null;

  constructor(options: { onConnectionChange: (isConnected: boolean) => void }) {
    this.#onConnectionChange = options.onConnectionChange;
  }

  get isConnected(): boolean {
    return this.#socket !== null;
  }

  /** Any web page can open a socket to this machine, but none can choose its `Origin`. */
  accept(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    // A socket that emits `error` with no listener would throw and could end the process.
    socket.on("error", () => socket.destroy());
    // A request without an `Origin` takes the 403 branch too, since the optional call then yields
    // undefined.
    if (request.headers.origin?.startsWith("chrome-extension://"))
      this.#server.handleUpgrade(request, socket, head, (opened) => this.#connect(opened));
    else socket.end("HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n");
  }

  stop(): void {
    // `#disconnect` clears `#socket` at once, so when the close event of this socket arrives
    // later, its handler sees another value and does nothing more.
    this.#socket?.close(1000, "bridge stopped");
    this.#disconnect("Tessorin bridge stopped");
  }

  callTessorinTool(
    tool: string,
    args: OperationArgs,
    { signal, isUnattended = false }: CallOptions = {},
  ): Promise<unknown> {
    return withAutomationProgress(
      { tool, args },
      (event) => {
        if (!isUnattended) broadcastToWindows(browserEvents.automation.channel, event);
      },
      () => this.#call(tool, args, signal),
      describeFailure,
    );
  }

  async #call(tool: string, args: OperationArgs, signal?: AbortSignal): Promise<unknown> {
    const deadline = performance.now() + extensionTimes.connectWaitMs;
    // Bridges a short gap while the extension reconnects: it looks every 100 ms for up to 5
    // seconds. An abort makes `wait` reject and so ends the loop.
    while (!this.#socket && performance.now() < deadline)
      await wait(extensionTimes.pollMs, undefined, { signal });
    if (!this.#socket) throw new NotConnectedError();
    // With a socket already there the loop never runs, so a signal that was aborted earlier is
    // caught only here, before anything is sent.
    signal?.throwIfAborted();

    const id = randomUUID();
    const reply = Promise.withResolvers<unknown>();
    // Registered before sending, so that the reply finds its entry.
    this.#pending.set(id, reply);
    this.#socket.send(JSON.stringify({ type: "tool_call", id, tool, args }));
    try {
      return await withTimeLimit(
        signal ? untilAborted(reply.promise, signal) : reply.promise,
        extensionTimes.callTimeoutMs,
        "Tessorin tool call timed out waiting for the browser extension.",
      );
    } finally {
      // Runs on success, failure, timeout and abort alike. A reply that comes after this finds no
      // entry and is dropped.
      this.#pending.delete(id);
    }
  }

  #connect(socket: WebSocket): void {
    logger.info("Tessorin extension connected");
    this.#socket?.close(1000, "replaced by new connection");
    this.#socket = socket;
    this.#onConnectionChange(true);
    socket.on("message", (data: Buffer) => this.#receive(parseJson(data.toString())));
    socket.on("error", (error) => logger.error("Tessorin extension socket error", error));
    socket.on("close", () => {
      // The close event of a replaced socket may come after its successor is in place. Without
      // this test it would drop the new connection and reject the calls waiting on it.
      if (this.#socket !== socket) return;
      logger.info("Tessorin extension disconnected");
      this.#disconnect("Tessorin extension disconnected");
    });
  }

  #disconnect(reason: string): void {
    this.#socket = null;
    // The entries are not removed here: each rejected call deletes its own in its `finally`.
    for (const { reject } of this.#pending.values()) reject(new Error(reason));
    this.#onConnectionChange(false);
  }

  #receive(message: unknown): void {
    if (!isRecord(message)) {
      logger.warn("Received malformed message from Tessorin extension");
      return;
    }
    const reply = this.#pending.get(message.id);
    // Any type other than `tool_result` counts as a failure of the call with that id.
    if (message.type === "tool_result") reply?.resolve(message.result);
    else reply?.reject(new Error(asText(message.error) || "Unknown Tessorin tool error"));
  }
}
