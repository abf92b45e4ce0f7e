import { EventEmitter } from "node:events";
import { errorMessage } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import type { KeyStore } from "../identity/key-store.ts";
import { ControlPlaneClient } from "./control-plane.ts";
import {
  type InboundFrame,
  notConnected,
  type OutboundFrame,
  type Transport,
  type TransportListeners,
} from "./frames.ts";
import { HttpTransport } from "./http-transport.ts";
import { SocketTransport } from "./socket-transport.ts";

const log = createLogger("morvint-relay-client");

const reconnectDelayMs = 10_000;

/** The host's one connection to the relay. It comes back by itself unless the host closed it. */
export class RelayClient extends EventEmitter<{
  ready: [];
  disconnected: [];
  failure: [message: string];
  data: [InboundFrame];
}> {
  readonly #keyStore: Pick<KeyStore, "getEnrolment" | "getCloudUrl">;
  /** Also while it is being opened. */
  #transport: Transport | undefined;
  #isReady = false;
  /** Raised by every disconnect, which retires the attempts made before it. */
  #generation = 0;
  #reconnectTimer: NodeJS.Timeout | undefined;

  readonly #listeners: TransportListeners = {
    onData: (frame) => this.emit("data", frame),
    onError: (error) => {
      this.#isReady = false;
      this.emit("failure", error.message);
    },
    onRecovered: () => {
      this.#isReady = true;
      this.emit("ready");
    },
    onDisconnected: (reason) => {
      log.warn(`Morvint Relay disconnected: ${reason}`);
      this.#reconnectLater();
      this.emit("disconnected");
    },
  };

  constructor(keyStore: Pick<KeyStore, "getEnrolment" | "getCloudUrl">) {
    super();
    this.#keyStore = keyStore;
  }

  isConnected(): boolean {
    return this.#isReady;
  }

  /** Does nothing while the host is not enrolled. */
  async connect(): Promise<void> {
    const enrolment = this.#keyStore.getEnrolment();
    if (!enrolment) return;
    this.disconnect("Switching or reconnecting socket");
    const generation = this.#generation;
    const isRetired = () => generation !== this.#generation;
    const open = async (transport: Transport) => {
      if (isRetired()) return;
      this.#transport = transport;
      await transport.open();
    };

    try {
      const { deviceId, accessToken } = enrolment;
      const controlPlane = new ControlPlaneClient(this.#keyStore.getCloudUrl());
      const { webSocketUrl } = await controlPlane.acquireHostTicket(accessToken, deviceId);
      await open(new SocketTransport(webSocketUrl, this.#listeners)).catch((error: unknown) => {
        log.warn("WebSocket relay unavailable; activating HTTP fallback:", errorMessage(error));
        return open(new HttpTransport(controlPlane.baseUrl, accessToken, this.#listeners));
      });
    } catch (error) {
      if (isRetired()) return;
      log.error("Failed to connect to relay:", errorMessage(error));
      this.#reconnectLater();
      this.emit("failure", errorMessage(error));
      throw error;
    }
    if (isRetired()) return;
    log.info(`Morvint Relay connection established & ready (${this.#transport?.kind})`);
    this.#isReady = true;
    this.emit("ready");
  }

  /** A failure is reported as an event, and another attempt follows. */
  connectInBackground(): void {
    this.connect().catch(() => {});
  }

  disconnect(reason: string): void {
    this.#generation++;
    clearTimeout(this.#reconnectTimer);
    this.#transport?.close(reason);
    this.#transport = undefined;
    this.#isReady = false;
  }

  async sendDataFrame(frame: OutboundFrame): Promise<void> {
    // Not `#isReady`: frames that waited in the relay are answered before `connect` has returned.
    if (!this.#transport) throw notConnected();
    await this.#transport.send(frame);
  }

  #reconnectLater(): void {
    this.disconnect("Connection lost");
    this.#reconnectTimer = setTimeout(() => this.connectInBackground(), reconnectDelayMs);
  }
}
