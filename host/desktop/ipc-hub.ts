/*
 * Decodes packets that pages send and passes their arguments to the code registered for the
 * channel. A "send" goes to all listeners and gets no answer; any other kind is a request for the
 * channel's one handler, whose result or error goes back through `reply` under the same id.
 */
import { toIpcErrorRecord } from "#bridge/shared/envelope.ts";
import { decodeValue, encodeValue } from "#bridge/shared/transport/codec.ts";
import { readPacket, writePacket } from "#bridge/shared/transport/packet.ts";
import type { Ipc, IpcRequestEvent } from "./types.ts";

type Handler = Parameters<Ipc["handle"]>[1];
type Listener = Parameters<Ipc["on"]>[1];

/** Leads the messages of all pages to the handlers of their channels. */
export class IpcHub implements Ipc {
  readonly #handlers = new Map<string, Handler>();
  readonly #listeners = new Map<string, Listener[]>();

  handle(channel: string, handler: Handler): void {
    // A request has exactly one answer, so a second handler is refused instead of silently
    // replacing the first.
    if (this.#handlers.has(channel)) throw new Error(`"${channel}" has a handler already`);
    this.#handlers.set(channel, handler);
  }

  on(channel: string, listener: Listener): void {
    // Builds a new array, so a listener added while a message is being delivered first hears the
    // next one.
    this.#listeners.set(channel, [...(this.#listeners.get(channel) ?? []), listener]);
  }

  /** Takes one packet of a page; `reply` gets the packet that answers it, if any does. */
  async receive(
    packet: Uint8Array,
    event: IpcRequestEvent,
    reply: (packet: Uint8Array) => void,
  ): Promise<void> {
    // This stands outside the `try`: without a readable id no failure could be addressed, so a
    // malformed packet rejects the call.
    const { kind, id, channel, body } = readPacket(packet);
    if (kind === "send") {
      const args = decodeValue(body) as unknown[];
      for (const listener of this.#listeners.get(channel) ?? []) listener(event, ...args);
      return;
    }
    // A missing handler, arguments that can't be decoded, a handler that throws and an answer that
    // can't be encoded all end as a "failure" packet, so the page's request doesn't stay open.
    try {
      const handler = this.#handlers.get(channel);
      if (!handler) throw new Error(`No handler registered for "${channel}"`);
      const answer = await handler(event, ...(decodeValue(body) as unknown[]));
      reply(writePacket({ kind: "reply", id, channel: "" }, encodeValue(answer)));
    } catch (error) {
      const record = encodeValue(toIpcErrorRecord(error));
      reply(writePacket({ kind: "failure", id, channel: "" }, record));
    }
  }
}
