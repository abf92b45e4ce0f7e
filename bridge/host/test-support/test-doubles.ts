import type { ContractInput, ContractOutput, IpcContract } from "#bridge/shared/contract.ts";
import { isIpcEnvelope, unwrapIpcEnvelope } from "#bridge/shared/envelope.ts";
import type { Ipc, WindowEndpoint, WindowEndpointEvent } from "#host/desktop/types.ts";
import { connectHandlers } from "../handlers.ts";

type Handler = Parameters<Ipc["handle"]>[1];

const handlers = new Map<string, Handler>();
const listeners = new Map<string, Handler>();

// Tests of one file share the process-wide handlers; each file has a process of its own.
connectHandlers({
  handle: (channel, handler) => void handlers.set(channel, handler),
  on: (channel, listener) => void listeners.set(channel, listener),
});

/** A window without a browser: it calls the registered handlers and keeps what the host sends. */
export class TestWindow implements WindowEndpoint {
  static #lastId = 0;
  readonly id = ++TestWindow.#lastId;
  crashed = false;
  readonly #listeners = {
    destroyed: new Set<() => void>(),
    "process-gone": new Set<() => void>(),
    "document-ended": new Set<() => void>(),
  };
  readonly #sent: { channel: string; payload: unknown }[] = [];
  readonly #onSent = new Map<(payload: unknown) => void, string>();
  #destroyed = false;

  /** Calls the handler of a contract as the page would; throws what the page would see. */
  async request<C extends IpcContract>(
    contract: C,
    input: ContractInput<C>,
  ): Promise<ContractOutput<C>> {
    const reply = await this.invoke(contract.channel, input);
    if (!isIpcEnvelope(reply)) throw new Error(`"${contract.channel}" answered no envelope`);
    return unwrapIpcEnvelope(reply) as ContractOutput<C>;
  }

  /** The plain reply on a channel. */
  async invoke(channel: string, ...args: unknown[]): Promise<unknown> {
    const handler = handlers.get(channel);
    if (!handler) throw new Error(`No handler for "${channel}"`);
    return structuredClone(await handler({ sender: this }, ...structuredClone(args)));
  }

  /** A one-way message of the page. */
  post(channel: string, ...args: unknown[]): void {
    listeners.get(channel)?.({ sender: this }, ...args);
  }

  /** Receives what the host sends on a channel. */
  listen(channel: string, listener: (payload: unknown) => void): () => void {
    this.#onSent.set(listener, channel);
    return () => void this.#onSent.delete(listener);
  }

  /** What the host has sent on a channel, in order. */
  received(channel: string): unknown[] {
    return this.#sent
      .filter((message) => message.channel === channel)
      .map(({ payload }) => payload);
  }

  send(channel: string, payload?: unknown): void {
    if (this.#destroyed) throw new Error("Object has been destroyed");
    const copy = structuredClone(payload);
    this.#sent.push({ channel, payload: copy });
    for (const [listener, wanted] of this.#onSent) if (wanted === channel) listener(copy);
  }

  isDestroyed(): boolean {
    return this.#destroyed;
  }

  isCrashed(): boolean {
    return this.crashed;
  }

  on(event: WindowEndpointEvent, listener: () => void): () => void {
    this.#listeners[event].add(listener);
    return () => void this.#listeners[event].delete(listener);
  }

  reload(): void {
    this.#emit("document-ended");
  }

  crash(): void {
    this.crashed = true;
    this.#emit("document-ended", "process-gone");
  }

  /** With `silently`, the notice is still on its way. */
  destroy({ silently = false } = {}): void {
    this.#destroyed = true;
    if (!silently) this.#emit("document-ended", "destroyed");
  }

  #emit(...events: WindowEndpointEvent[]): void {
    for (const event of events) for (const listener of this.#listeners[event]) listener();
  }
}
