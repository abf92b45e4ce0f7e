import type { WebSocket } from "ws";
import { parseJson } from "#bridge/shared/json.ts";
import { createLogger } from "#host/base/logging.ts";
import {
  notConnected,
  type OutboundFrame,
  socketFrameSchema,
  type Transport,
  type TransportListeners,
} from "./frames.ts";

const log = createLogger("morvint-relay-client");

const readyTimeoutMs = 5_000;
const ackTimeoutMs = 15_000;
const pingIntervalMs = 30_000;

export class SocketTransport implements Transport {
  readonly kind = "websocket";
  readonly #url: string;
  readonly #listeners: TransportListeners;
  readonly #ready = Promise.withResolvers<void>();
  /** By packet id. */
  readonly #pendingAcks = new Map<string, PromiseWithResolvers<void>>();
  #socket: WebSocket | undefined;
  #pingTimer: NodeJS.Timeout | undefined;
  #state: "connecting" | "ready" | "closed" = "connecting";
  /** The newest ping has come back. */
  #isAnswered = true;

  constructor(url: string, listeners: TransportListeners) {
    this.#url = url;
    this.#listeners = listeners;
  }

  async open(): Promise<void> {
    const timeout = new Error("Timeout connecting to Morvint relay WebSocket");
    const timer = setTimeout(this.#ready.reject, readyTimeoutMs, timeout);
    this.#connect().catch(this.#ready.reject);
    try {
      await this.#ready.promise;
    } catch (error) {
      this.close("Connection attempt failed");
      throw error;
    } finally {
      clearTimeout(timer);
    }
  }

  async send(frame: OutboundFrame): Promise<void> {
    if (this.#state !== "ready") throw notConnected();
    const { packetId } = frame;
    const ack = Promise.withResolvers<void>();
    const timer = setTimeout(
      () => ack.reject(new Error(`Timed out waiting for relay ack on packet ${packetId}`)),
      ackTimeoutMs,
    );
    this.#pendingAcks.set(packetId, ack);
    try {
      this.#write(frame);
      await ack.promise;
    } finally {
      clearTimeout(timer);
      this.#pendingAcks.delete(packetId);
    }
  }

  close(reason: string): void {
    this.#state = "closed";
    clearInterval(this.#pingTimer);
    this.#ready.reject(new Error(reason));
    for (const { reject } of this.#pendingAcks.values())
      reject(new Error(`Relay disconnected before ack: ${reason}`));
    this.#socket?.close(1000, reason);
    this.#socket = undefined;
  }

  async #connect(): Promise<void> {
    const { WebSocket } = await import("ws");
    if (this.#state === "closed") return;
    const { protocol, host } = new URL(this.#url);
    const socket = new WebSocket(this.#url, "morvint.relay.v1", {
      origin: `${protocol === "wss:" ? "https" : "http"}://${host}`,
      headers: { "User-Agent": "VelkrinStudio-DesktopHost/1.0" },
    });
    this.#socket = socket;
    socket.on("open", () => {
      this.#pingTimer = setInterval(() => this.#ping(socket), pingIntervalMs);
    });
    // Every WebSocket server sends it by itself.
    socket.on("pong", () => (this.#isAnswered = true));
    socket.on("message", (data: Buffer) => this.#receive(data.toString()));
    socket.on("error", (error) => {
      if (this.#state === "ready") this.#listeners.onError(error);
      this.#ready.reject(error);
    });
    socket.on("close", (code, reason) => {
      const wasReady = this.#state === "ready";
      this.#ready.reject(new Error(`WebSocket closed before ready frame (${code})`));
      this.close("The socket closed");
      if (wasReady) this.#listeners.onDisconnected(`${code} ${reason.toString()}`.trim());
    });
  }

  /** After a change of the network, the system takes a quarter of an hour to give a connection up. */
  #ping(socket: WebSocket): void {
    if (!this.#isAnswered) {
      socket.terminate();
      return;
    }
    this.#isAnswered = false;
    socket.ping();
    this.#write({ type: "ping" });
  }

  #receive(text: string): void {
    if (this.#state === "closed") return;
    const value = parseJson(text);
    if (value === undefined) log.warn("Malformed relay frame received");
    const frame = socketFrameSchema.safeParse(value).data;
    if (frame?.type === "data") this.#listeners.onData(frame);
    else if (frame?.type === "ack") this.#pendingAcks.get(frame.packetId)?.resolve();
    else if (frame?.type === "ping") this.#write({ type: "pong" });
    else if (frame?.type === "ready") {
      this.#state = "ready";
      this.#ready.resolve();
    }
  }

  #write(frame: object): void {
    this.#socket?.send(JSON.stringify(frame));
  }
}
