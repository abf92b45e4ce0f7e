import { setTimeout } from "node:timers/promises";
import { z } from "zod";
import { errorMessage } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { type ControlPlaneRequest, fetchControlPlane } from "./control-plane.ts";
import {
  inboundFrameSchema,
  type OutboundFrame,
  type Transport,
  type TransportListeners,
} from "./frames.ts";

const log = createLogger("morvint-relay-client");

const pollPauseMs = 1_000;

const pollAnswerSchema = z.object({ frames: z.array(z.unknown()).nullish() });

/** For networks that let no WebSocket through: posts frames, and polls for those that wait. */
export class HttpTransport implements Transport {
  readonly kind = "http";
  readonly #baseUrl: string;
  readonly #token: string;
  readonly #listeners: TransportListeners;
  readonly #closed = new AbortController();
  #lastSend: Promise<unknown> = Promise.resolve();
  /** From a failure until the next poll that succeeds. */
  #isLost = false;

  constructor(baseUrl: string, accessToken: string, listeners: TransportListeners) {
    this.#baseUrl = baseUrl;
    this.#token = accessToken;
    this.#listeners = listeners;
  }

  async open(): Promise<void> {
    const { ok, status } = await this.#fetch({ method: "POST", path: "relay/heartbeat/" });
    if (!ok) throw new Error(`HTTP relay heartbeat failed (${status})`);
    void this.#pollUntilClosed();
  }

  /** One after the other: requests overtake each other, which would shuffle a terminal's output. */
  send(frame: OutboundFrame): Promise<void> {
    const sent = this.#lastSend.then(() => this.#post(frame));
    this.#lastSend = sent.catch((error: unknown) => this.#lose(error));
    return sent;
  }

  close(reason: string): void {
    this.#closed.abort(new Error(`Relay disconnected before ack: ${reason}`));
  }

  async #post(body: OutboundFrame): Promise<void> {
    const { ok, status, text } = await this.#fetch({
      method: "POST",
      path: "relay/messages/",
      body,
    });
    if (!ok) throw new Error(`HTTP relay rejected packet (${status}): ${text}`);
  }

  async #pollUntilClosed(): Promise<void> {
    const { signal } = this.#closed;
    while (!signal.aborted) {
      try {
        await this.#poll();
        if (this.#isLost) this.#listeners.onRecovered();
        this.#isLost = false;
      } catch (error) {
        if (!signal.aborted) log.warn("HTTP relay poll failed; retrying", errorMessage(error));
        this.#lose(error);
      }
      await setTimeout(pollPauseMs, undefined, { signal }).catch(() => {});
    }
  }

  #lose(error: unknown): void {
    if (this.#closed.signal.aborted) return;
    this.#isLost = true;
    this.#listeners.onError(new Error(errorMessage(error)));
  }

  async #poll(): Promise<void> {
    const { ok, status, text } = await this.#fetch({ path: "relay/messages/?limit=50" });
    if (!ok) throw new Error(`HTTP relay poll failed (${status})`);
    for (const value of pollAnswerSchema.parse(JSON.parse(text)).frames ?? []) {
      const frame = inboundFrameSchema.safeParse(value).data;
      if (frame) this.#listeners.onData(frame);
      else log.warn("Malformed relay frame received");
    }
  }

  #fetch(request: ControlPlaneRequest) {
    const { signal } = this.#closed;
    return fetchControlPlane(this.#baseUrl, { ...request, token: this.#token, signal });
  }
}
