import { type ChatResponseChunk, chatStreamContract } from "#bridge/contracts/chat-stream.ts";
import { type AppOutputEvent, miscEvents } from "#bridge/contracts/misc.ts";
import type { InterestKind } from "#bridge/shared/window-sessions.ts";
import { createLogger } from "#host/base/logging.ts";
import { type WindowRegistry, windowRegistry } from "./window-registry.ts";

const log = createLogger("payload_fanout");

export interface FanoutOptions {
  channel: string;
  flushDelayMs?: number;
  /** One message with the list of payloads, or one message for each. */
  delivery?: "batch" | "individual";
}

/** Why a window receives the payloads of one app or chat. */
interface Subscription<Payload> {
  /** The window asked for them. */
  explicit: boolean;
  /** The host attached them, since the window started the operation. */
  live: boolean;
  /** While a backlog loads, what arrives waits here, to follow it. */
  heldBack: Payload[] | null;
}

interface Destination<Payload> {
  subscriptions: Map<string, Subscription<Payload>>;
  pending: { key: string; payload: Payload }[];
}

/** Carries payloads of high volume to exactly the windows that want them, in order. */
export class WindowPayloadFanout<Payload> {
  readonly #registry: WindowRegistry;
  readonly #options: Required<FanoutOptions>;
  /** By endpoint id. */
  readonly #destinations = new Map<number, Destination<Payload>>();
  #flushTimer: NodeJS.Timeout | undefined;

  constructor(registry: WindowRegistry, options: FanoutOptions) {
    this.#registry = registry;
    this.#options = { flushDelayMs: 100, delivery: "batch", ...options };
    registry.onUnregister((endpointId) => this.#destinations.delete(endpointId));
    registry.onDocumentEnded((endpointId) => {
      for (const key of this.#destinations.get(endpointId)?.subscriptions.keys() ?? [])
        this.#release(endpointId, key, "explicit");
    });
  }

  /**
   * The window's own subscription. With a backlog, the window first receives that, then what
   * arrived while it was loading; without one, what is already queued for the window stays queued.
   */
  async attach(
    endpointId: number,
    interest: InterestKind,
    loadBacklog?: () => Promise<Payload[]> | Payload[],
  ): Promise<void> {
    const key = interestKey(interest);
    const subscription = this.#subscribe(endpointId, key);
    subscription.explicit = true;
    if (!loadBacklog) return;

    const destination = this.#destinations.get(endpointId);
    if (destination) destination.pending = destination.pending.filter((item) => item.key !== key);
    const heldBack: Payload[] = [];
    subscription.heldBack = heldBack;
    // A later attach loads a backlog of its own, and an ended subscription wants none.
    const isCurrent = () =>
      subscription.heldBack === heldBack && this.#find(endpointId, key) === subscription;
    let backlog: Payload[] = [];
    try {
      backlog = await loadBacklog();
    } catch (error) {
      if (isCurrent()) this.#release(endpointId, key, "explicit");
      throw error;
    } finally {
      if (isCurrent()) {
        subscription.heldBack = null;
        this.#deliver(endpointId, [...backlog, ...heldBack]);
      }
    }
  }

  /** The host's subscription for a window that started the operation. */
  attachLive(endpointId: number, interest: InterestKind): void {
    this.#subscribe(endpointId, interestKey(interest)).live = true;
  }

  /** Ends the window's own subscription, after sending what is queued for the window. */
  detach(endpointId: number, interest: InterestKind): void {
    this.#flush(endpointId);
    this.#release(endpointId, interestKey(interest), "explicit");
  }

  /** Ends the host's subscription for the window. */
  releaseLive(endpointId: number, interest: InterestKind): void {
    this.#release(endpointId, interestKey(interest), "live");
  }

  /** Queues the payload for the next flush. */
  enqueue(interest: InterestKind, payload: Payload): void {
    const key = interestKey(interest);
    for (const { heldBack, destination } of this.#subscribersOf(key)) {
      if (heldBack) {
        heldBack.push(payload);
        continue;
      }
      destination.pending.push({ key, payload });
      this.#flushTimer ??= setTimeout(() => this.flushAll(), this.#options.flushDelayMs);
    }
  }

  /** Sends the payload at once, ahead of what is queued; on the fan-out's channel by default. */
  sendImmediate(
    interest: InterestKind,
    payload: Payload,
    channel: string = this.#options.channel,
  ): void {
    for (const { endpointId, heldBack } of this.#subscribersOf(interestKey(interest)))
      if (heldBack) heldBack.push(payload);
      else this.#send(endpointId, channel, payload);
  }

  /** Sends what is queued for the windows with this interest now, after a last payload if given. */
  terminalFlush(interest: InterestKind, payload?: Payload): void {
    if (payload !== undefined) this.enqueue(interest, payload);
    for (const { endpointId } of this.#subscribersOf(interestKey(interest)))
      this.#flush(endpointId);
  }

  flushAll(): void {
    clearTimeout(this.#flushTimer);
    this.#flushTimer = undefined;
    for (const endpointId of this.#destinations.keys()) this.#flush(endpointId);
  }

  #find(endpointId: number, key: string): Subscription<Payload> | undefined {
    return this.#destinations.get(endpointId)?.subscriptions.get(key);
  }

  #subscribe(endpointId: number, key: string): Subscription<Payload> {
    const existing = this.#find(endpointId, key);
    if (existing) return existing;
    const subscription: Subscription<Payload> = { explicit: false, live: false, heldBack: null };
    const destination: Destination<Payload> = this.#destinations.get(endpointId) ?? {
      subscriptions: new Map(),
      pending: [],
    };
    destination.subscriptions.set(key, subscription);
    this.#destinations.set(endpointId, destination);
    return subscription;
  }

  /** The subscription stays while the other reason for it holds. */
  #release(endpointId: number, key: string, reason: "explicit" | "live"): void {
    const destination = this.#destinations.get(endpointId);
    const subscription = destination?.subscriptions.get(key);
    if (!destination || !subscription) return;
    subscription[reason] = false;
    if (subscription.explicit || subscription.live) return;
    destination.subscriptions.delete(key);
    if (destination.subscriptions.size === 0 && destination.pending.length === 0)
      this.#destinations.delete(endpointId);
  }

  *#subscribersOf(key: string) {
    for (const [endpointId, destination] of this.#destinations) {
      const subscription = destination.subscriptions.get(key);
      if (subscription) yield { endpointId, destination, heldBack: subscription.heldBack };
    }
  }

  #flush(endpointId: number): void {
    const destination = this.#destinations.get(endpointId);
    if (!destination) return;
    const payloads = destination.pending.map(({ payload }) => payload);
    destination.pending = [];
    this.#deliver(endpointId, payloads);
  }

  #deliver(endpointId: number, payloads: Payload[]): void {
    const { channel, delivery } = this.#options;
    if (payloads.length === 0) return;
    if (delivery === "batch") this.#send(endpointId, channel, payloads);
    else for (const payload of payloads) this.#send(endpointId, channel, payload);
  }

  #send(endpointId: number, channel: string, payload: unknown): void {
    const endpoint = this.#registry.liveEndpoints().find(({ id }) => id === endpointId);
    try {
      endpoint?.send(channel, payload);
    } catch (error) {
      const webContentsId = endpointId;
      log.error("Failed to deliver high-volume window payload", { webContentsId, channel, error });
    }
  }
}

function interestKey(interest: InterestKind): string {
  return interest.kind === "app-output"
    ? `app-output:${interest.appId}`
    : `chat-chunk:${interest.chatId}`;
}

export const appOutputFanout = new WindowPayloadFanout<AppOutputEvent>(windowRegistry, {
  channel: miscEvents.appOutputBatch.channel,
});

export const chatChunkFanout = new WindowPayloadFanout<ChatResponseChunk>(windowRegistry, {
  channel: chatStreamContract.events.chunk.channel,
  flushDelayMs: 0,
  delivery: "individual",
});
