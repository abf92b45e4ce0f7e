/*
 * Turns calls of the page into packets, and packets of the host into settled promises and calls of
 * listeners. A request leaves its two callbacks in `pending` under a fresh id, where the reply or
 * failure with that id finds them; events find their `listeners` by channel. `post` tells at once
 * whether a channel is allowed, so a refused call throws before it has registered anything.
 */
import type { HostBridge, HostBridgeListener } from "../window/host-bridge.ts";
import {
  type IpcErrorRecord,
  isIpcEnvelope,
  rebuildIpcError,
  unwrapIpcEnvelope,
} from "../shared/envelope.ts";
import { decodeValue, encodeValue } from "../shared/transport/codec.ts";
import { type PacketHead, readPacket, writePacket } from "../shared/transport/packet.ts";

interface PendingRequest {
  resolve(answer: unknown): void;
  reject(error: Error): void;
}

const nothing = new Uint8Array();

/**
 * The page's side of `hostBridge.ipc`. `post` returns whether the packet was let through;
 * `receive` takes every packet that the host sends to the page.
 */
export function createPageIpc(post: (packet: Uint8Array) => boolean): {
  ipc: Required<HostBridge["ipc"]>;
  receive(packet: Uint8Array): void;
} {
  const pending = new Map<number, PendingRequest>();
  // Each registration is an object of its own: one function may listen several times.
  const listeners = new Map<string, { listener: HostBridgeListener }[]>();
  // Raised before use, so requests start at 1; packets that expect no answer carry 0.
  let lastId = 0;

  const postOrThrow = (head: PacketHead, body: Uint8Array) => {
    if (!post(writePacket(head, body))) throw new Error(`Invalid channel: ${head.channel}`);
  };
  const isListenable = (channel: string) =>
    post(writePacket({ kind: "listen", id: 0, channel }, nothing));
  const remove = (channel: string, registration: { listener: HostBridgeListener } | undefined) => {
    // The list is replaced, not changed: an event under way still goes through the old one, so a
    // listener removed meanwhile hears it once more. An undefined registration removes nothing.
    const left = listeners.get(channel)?.filter((one) => one !== registration) ?? [];
    if (left.length > 0) listeners.set(channel, left);
    else listeners.delete(channel);
  };

  const invokeEnvelope = (channel: string, ...args: unknown[]): Promise<unknown> => {
    const id = ++lastId;
    postOrThrow({ kind: "request", id, channel }, encodeValue(args));
    // Registered only after posting: `post` must not hand the answer to `receive` before it
    // returns, or the answer would find no entry and the promise would stay open.
    return new Promise((resolve, reject) => pending.set(id, { resolve, reject }));
  };

  return {
    ipc: {
      invokeEnvelope,
      invoke: (channel, ...args) =>
        invokeEnvelope(channel, ...args).then((answer) =>
          isIpcEnvelope(answer) ? unwrapIpcEnvelope(answer) : answer,
        ),
      send: (channel, ...args) => postOrThrow({ kind: "send", id: 0, channel }, encodeValue(args)),
      on: (channel, listener) => {
        postOrThrow({ kind: "listen", id: 0, channel }, nothing);
        const registration = { listener };
        listeners.set(channel, [...(listeners.get(channel) ?? []), registration]);
        return () => remove(channel, registration);
      },
      removeListener: (channel, listener) => {
        // A refused channel is passed over in silence here, while `on` throws for it.
        if (!isListenable(channel)) return;
        remove(
          channel,
          listeners.get(channel)?.findLast((one) => one.listener === listener),
        );
      },
      removeAllListeners: (channel) => {
        if (isListenable(channel)) listeners.delete(channel);
      },
    },

    receive(packet) {
      const { kind, id, channel, body } = readPacket(packet);
      if (kind === "event") {
        const args = decodeValue(body) as unknown[];
        for (const { listener } of listeners.get(channel) ?? []) callAlone(listener, args);
        return;
      }
      const request = pending.get(id);
      // Removed before it is settled, so a second answer with this id, like one with an unknown
      // id, has no effect.
      pending.delete(id);
      if (kind === "reply") request?.resolve(decodeValue(body));
      else request?.reject(rebuildIpcError(decodeValue(body) as IpcErrorRecord));
    },
  };
}

// One failing listener keeps no other one from the message; its error shows up as the page's own.
function callAlone(listener: HostBridgeListener, args: unknown[]): void {
  try {
    listener(...args);
  } catch (error) {
    queueMicrotask(() => {
      throw error;
    });
  }
}
