/*
 * Starts streams over the bridge and routes the host's chunk, end and error events to the
 * callbacks of the stream they belong to. `start` registers a claim for the stream's key and then
 * sends the request; each event is validated, matched to a claim and handed to that claim's
 * callbacks. The claim registry is the shared state: a newer start takes over the key, and events
 * of the replaced stream are dropped. A claim goes with its end or error event, a failed request,
 * `cancel` or `release`.
 */
import type { z } from "zod";
import type {
  ContractInput,
  IpcEventContract,
  IpcStreamContract,
} from "#bridge/shared/contract.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import {
  type InvocationRef,
  invocationRefKey,
  isInvocationRef,
} from "#bridge/shared/invocation-ref.ts";
import { type StreamClaim, StreamClaimRegistry } from "#bridge/shared/stream-claims.ts";
import type { HostBridgeIpc } from "./host-bridge.ts";

type StreamChunk<C extends IpcStreamContract> = z.output<C["events"]["chunk"]["payload"]>;

interface StreamCallbacks<C extends IpcStreamContract> {
  onChunk(chunk: StreamChunk<C>): void;
  onEnd(end: z.output<C["events"]["end"]["payload"]>): void;
  onError(error: z.output<C["events"]["error"]["payload"]>): void;
}

/** Under what a stream is held: the caller's reference, else a number. */
type StreamIdentity = InvocationRef | number;

/**
 * If both identities are given, `invocationRef` wins and `streamId` is ignored.
 */
interface StreamStartOptions {
  invocationRef?: InvocationRef;
  streamId?: number;
  /** False keeps the stream's claim after its end, until `release` or `cancel`. */
  autoRelease?: boolean;
}

/** Starts streams and hands each event to the stream that it belongs to; one stream a key. */
export interface StreamClient<C extends IpcStreamContract> {
  start(
    input: ContractInput<C>,
    callbacks: StreamCallbacks<C>,
    options?: StreamStartOptions,
  ): StreamIdentity;
  /** Forgets the key's stream in this window; the host's work goes on. */
  cancel(key: StreamKey): void;
  /** Forgets the key's stream if it is the given one. */
  release(key: StreamKey, identity?: number | { invocationRef: InvocationRef }): void;
  isActive(key: StreamKey): boolean;
  /** Receives the chunks of streams that this window did not start. */
  subscribeUnclaimedChunks(listener: (chunk: StreamChunk<C>) => void): () => void;
}

type StreamKey = string | number;

/** What every event of a stream may carry beside its own fields. */
type Payload = Readonly<Record<string, unknown>>;

/**
 * Compared by object identity in `request`, so each start needs an entry of its own.
 */
interface Entry {
  callbacks: StreamCallbacks<IpcStreamContract>;
  autoRelease: boolean;
}

export function createStreamClient<C extends IpcStreamContract>(contract: C): StreamClient<C> {
  const { channel, events, keyField } = contract;
  const kind = `ipc-stream:${channel}`;
  const claims = new StreamClaimRegistry<Entry>();
  const unclaimedListeners = new Set<(chunk: StreamChunk<C>) => void>();
  // The highest number used so far, whether given by a caller or counted here.
  let lastStreamId = 0;
  let listening = false;

  // The prefixes keep the two kinds of identity apart.
  const claimRef = (entityKey: StreamKey, identity: StreamIdentity): InvocationRef => ({
    kind,
    entityKey,
    operationId:
      typeof identity === "number"
        ? `legacy-number:${identity}`
        : `invocation:${invocationRefKey(identity)}`,
  });
  // Finds the claim by key alone, whatever its identity; the text states why that is acceptable at
  // the call.
  const holderOf = (key: StreamKey, structuralSafety: string) =>
    claims.claimStructurally(kind, key, { structuralSafety });

  // Looks for the most exact identity first: reference, then number, then the key alone. `{
  // bookId: 1, streamId: 10 }` matches only a claim with the operation `legacy-number:10`. A
  // malformed reference counts as unclaimed and does not fall back to the number or the key.
  function claimFor(payload: Payload): StreamClaim<Entry> {
    const key = payload[keyField] as StreamKey;
    const { invocationRef, streamId } = payload;
    if (invocationRef !== undefined)
      return isInvocationRef(invocationRef)
        ? claims.claim(claimRef(key, invocationRef))
        : { kind: "unsolicited" };
    if (typeof streamId === "number") return claims.claim(claimRef(key, streamId));
    return holderOf(key, "compatibility with producers that cannot echo a reference");
  }

  /** Subscribes once, for the life of the page. */
  function listen(): HostBridgeIpc | undefined {
    const ipc = globalThis.hostBridge?.ipc;
    // Without a bridge `listening` stays false, so a later call can still subscribe.
    if (!ipc || listening) return ipc;
    listening = true;
    const hear = (
      event: IpcEventContract,
      route: (payload: unknown, claim: StreamClaim<Entry>) => void,
    ) =>
      ipc.on(event.channel, (payload) => {
        const checked = event.payload.safeParse(payload);
        // The claim is looked up anew for each event, so a takeover counts from the next event on.
        // Payloads that fail the schema are dropped.
        if (checked.success) route(checked.data, claimFor(checked.data as Payload));
      });
    hear(events.chunk, (chunk, claim) => {
      if (claim.kind === "claimed") claim.value.callbacks.onChunk(chunk);
      else if (claim.kind === "unsolicited")
        for (const listener of unclaimedListeners) listener(chunk as StreamChunk<C>);
    });
    const settleWith =
      (callback: "onEnd" | "onError") => (payload: unknown, claim: StreamClaim<Entry>) => {
        if (claim.kind !== "claimed") return;
        claim.value.callbacks[callback](payload);
        // Released after the callback, so `isActive` is still true inside it.
        if (claim.value.autoRelease) claims.delete(claim.ref);
      };
    hear(events.end, settleWith("onEnd"));
    hear(events.error, settleWith("onError"));
    return ipc;
  }

  // Only a rejection matters here. A successful answer leaves the claim in place, because the end
  // event settles the stream.
  async function request(ipc: HostBridgeIpc, ref: InvocationRef, entry: Entry, input: unknown) {
    // A restart under the same reference registers another entry, so a matching claim alone does
    // not prove that this request still owns it.
    const isHolder = () => {
      const claim = claims.claim(ref);
      return claim.kind === "claimed" && claim.value === entry;
    };
    try {
      await ipc.invoke(channel, input);
    } catch (error) {
      if (isHolder())
        entry.callbacks.onError({ [keyField]: ref.entityKey, error: errorMessage(error) });
      // Asked again because the callback may have cancelled the stream or started its successor. A
      // failed request gives up its claim even when `autoRelease` is false.
      if (isHolder()) claims.delete(ref);
    }
  }

  return {
    start(input, callbacks, { invocationRef, streamId, autoRelease = true } = {}) {
      // Subscribes before the request goes out, so that no early event is missed.
      const ipc = listen();
      const key = (input as Payload)[keyField] as StreamKey;
      const entry: Entry = { callbacks, autoRelease };
      const identity = invocationRef ?? streamId ?? lastStreamId + 1;
      // The maximum keeps a low number from a caller from turning the count back: after 10, a
      // given 3 still makes the next one 11.
      if (typeof identity === "number") lastStreamId = Math.max(lastStreamId, identity);
      if (ipc) {
        const ref = claimRef(key, identity);
        // Has to come before the request, else a quick first chunk would find no owner.
        claims.register(ref, entry);
        void request(ipc, ref, entry, input);
      } else entry.callbacks.onError({ [keyField]: key, error: "IPC renderer not available" });
      return identity;
    },
    cancel(key) {
      const claim = holderOf(key, "cancelling targets whatever operation owns the key");
      if (claim.kind === "claimed") claims.delete(claim.ref);
    },
    release(key, identity) {
      // Without an identity the current owner goes, whichever it is; with one, a claim held under
      // another identity stays.
      if (identity === undefined) {
        const claim = holderOf(key, "release without correlation targets the key's owner");
        if (claim.kind === "claimed") claims.delete(claim.ref);
      } else
        claims.delete(
          claimRef(key, typeof identity === "number" ? identity : identity.invocationRef),
        );
    },
    isActive: (key) => holderOf(key, "a presence check consumes nothing").kind === "claimed",
    subscribeUnclaimedChunks(listener) {
      // A window that starts no stream still has to subscribe. Without a bridge the listener is
      // kept, and hears chunks once a later call has found one.
      listen();
      unclaimedListeners.add(listener);
      return () => void unclaimedListeners.delete(listener);
    },
  };
}
