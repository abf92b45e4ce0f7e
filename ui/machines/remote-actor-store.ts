import { ErrorKind, isVelkrinStudioError } from "#bridge/shared/errors.ts";
import type {
  WindowMachineDefinition,
  WindowMachineTypes,
} from "#bridge/shared/machines/window-machine.ts";
import { fitsStructuredByteBudget } from "#bridge/shared/remote-protocol/byte-budget.ts";
import type {
  RemoteActorPosition,
  RemoteDispatchReceipt,
  RemoteDisposedEnvelope,
  RemoteMachineAddress,
  RemoteOperationOutcomeEnvelope,
  RemoteSnapshotEnvelope,
} from "#bridge/shared/remote-protocol/records.ts";
import { SnapshotStore } from "#bridge/shared/state/snapshot-store.ts";
import type { RemoteMachineConnection } from "./connection.ts";
import type { DispatchOptions } from "./dispatch-envelope.ts";
import {
  connectionLost,
  type LostStatus,
  RemoteMachineTransportError,
  rendererDestroyed,
} from "./transport-error.ts";

/** The revision of an actor that the window shows; a new object for each. */
export interface ObservedActorRevision {
  readonly kind: "actor";
  readonly actorInstanceId: string;
  readonly revision: number;
}

export interface RemoteActorView<Snapshot = unknown> {
  /** The host's latest snapshot; the machine's unavailable one while there is none. */
  readonly state: Snapshot;
  readonly connection: "connecting" | "ready" | LostStatus;
  readonly snapshot:
    | { readonly kind: "available"; readonly observedRevision: ObservedActorRevision }
    | { readonly kind: "unavailable" };
}

/** Keeps the actor in view until it is released. */
export interface RemoteActorLease {
  /** Ends when the window has the actor's snapshot. */
  readonly ready: Promise<void>;
  refresh(): Promise<void>;
  release(): void;
}

/** What a store needs of the client that it belongs to. */
export interface StoreOwner {
  dispatch<T extends WindowMachineTypes>(
    store: RemoteActorStore<T>,
    intent: T["intent"],
    options?: DispatchOptions,
  ): Promise<RemoteDispatchReceipt>;
  reportSubscriberError(error: unknown): void;
}

type OutcomeListener = (outcome: unknown, actor: RemoteActorPosition) => void;

const unavailable = { kind: "unavailable" } as const;
const maxEarlySnapshots = 16;
const retryDelayMs = 1000;

/** Mirrors one actor of the host, as long as somebody in this window needs it. */
export class RemoteActorStore<T extends WindowMachineTypes = WindowMachineTypes> {
  readonly definition: WindowMachineDefinition<T>;
  readonly address: RemoteMachineAddress;
  readonly #owner: StoreOwner;
  readonly #unavailableState: T["snapshot"];
  readonly #view: SnapshotStore<RemoteActorView<T["snapshot"]>>;
  readonly #outcomeListeners = new Map<string, Set<OutcomeListener>>();
  /** Actors of this key that are no more: an answer about them comes too late. */
  readonly #goneActors = new Set<string>();
  /** The views, leases and dispatches that need the actor. */
  #interest = 0;
  #observed: ObservedActorRevision | null = null;
  /** Snapshots that came before the answer they follow; null when they count at once. */
  #early: RemoteSnapshotEnvelope[] | null = [];
  /** The answer that somebody waits for. */
  #awaited: PromiseWithResolvers<void> | null = null;
  #connection: RemoteMachineConnection | null = null;
  #lost: LostStatus | null = null;
  /** Each connection has its own: what an earlier one still answers does not count. */
  #period = 0;
  #reconcilingPeriod: number | null = null;
  #subscribed = false;
  #retry: ReturnType<typeof setTimeout> | undefined;
  #disposed = false;

  constructor(
    owner: StoreOwner,
    definition: WindowMachineDefinition<T>,
    key: T["key"],
    address: RemoteMachineAddress,
  ) {
    this.#owner = owner;
    this.definition = definition;
    this.address = address;
    this.#unavailableState = definition.remote.unavailableSnapshot(key);
    this.#view = new SnapshotStore<RemoteActorView<T["snapshot"]>>({
      state: this.#unavailableState,
      connection: "connecting",
      snapshot: unavailable,
    });
  }

  getView(): RemoteActorView<T["snapshot"]> {
    return this.#view.getSnapshot();
  }

  getSnapshot(): T["snapshot"] {
    return this.getView().state;
  }

  getStatus(): RemoteActorView["connection"] {
    return this.getView().connection;
  }

  /** The revision that the window shows, if it has one. */
  getObservedRevision(): ObservedActorRevision | null {
    return this.#observed;
  }

  /** Whether the host may be sending snapshots. */
  isSubscribed(): boolean {
    return this.#subscribed;
  }

  /** Is notified of every new view, and keeps the actor in view meanwhile. */
  subscribe(listener: () => void): () => void {
    if (this.#disposed) return () => {};
    const unsubscribe = this.#view.subscribe(() => this.#guard(listener));
    const { release } = this.retain();
    return () => {
      unsubscribe();
      release();
    };
  }

  /** Is notified once how the operation of a request ended. */
  subscribeOperationOutcome(requestId: string, listener: OutcomeListener): () => void {
    if (this.#disposed) return () => {};
    const listeners = this.#outcomeListeners.get(requestId) ?? new Set();
    this.#outcomeListeners.set(requestId, listeners.add(listener));
    return () => {
      listeners.delete(listener);
      if (listeners.size === 0 && this.#outcomeListeners.get(requestId) === listeners)
        this.#outcomeListeners.delete(requestId);
    };
  }

  dispatch(intent: T["intent"], options?: DispatchOptions): Promise<RemoteDispatchReceipt> {
    return this.#owner.dispatch(this, intent, options);
  }

  retain(): RemoteActorLease {
    const release = this.hold();
    let held = true;
    return {
      ready: this.#observed ? Promise.resolve() : this.#requestSnapshot(),
      refresh: () => (held ? this.#requestSnapshot() : rejection(leaseIsStale())),
      release: () => {
        held = false;
        release();
      },
    };
  }

  /** Keeps what there is, without asking for more. */
  hold(): () => void {
    this.#interest += 1;
    let held = true;
    return () => {
      if (!held) return;
      held = false;
      // Somebody who needs the actor in the same turn takes over.
      queueMicrotask(() => {
        this.#interest -= 1;
        if (this.#interest === 0 && !this.#disposed) this.#leave();
      });
    };
  }

  /** Asks the host for the present snapshot, if anybody here needs it. */
  async resync(): Promise<void> {
    if (this.#interest > 0 && this.#connection) await this.#requestSnapshot();
  }

  /** For the client: everything begins anew over this connection. */
  connect(connection: RemoteMachineConnection): void {
    this.#period += 1;
    this.#connection = connection;
    this.#lost = null;
    this.#publish({ connection: "connecting" });
    if (this.#interest > 0) void this.#requestSnapshot();
    void this.#reconcile();
  }

  /** For the client: nothing comes and goes until the next `connect`. */
  pause(): void {
    this.#period += 1;
    this.#connection = null;
  }

  /** For the client. */
  disconnect(status: LostStatus): void {
    this.pause();
    this.#lost = status;
    this.#forget(status);
    this.#giveUp(connectionLost(status));
  }

  /** For the client. */
  receiveSnapshot(envelope: RemoteSnapshotEnvelope): void {
    if (this.#early) {
      this.#early.push(envelope);
      if (this.#early.length > maxEarlySnapshots) this.#early.shift();
      return;
    }
    const { actorInstanceId, revision } = envelope;
    const next = (this.#observed?.revision ?? Infinity) + 1;
    if (actorInstanceId !== this.#observed?.actorInstanceId || revision < next) return;
    const state = this.definition.remote.snapshotCodec.safeParse(envelope.encodedState);
    if (revision === next && state.success) this.#show(envelope, state.data);
    else void this.#requestSnapshot();
  }

  /** For the client. */
  receiveDisposed({ actorInstanceId }: RemoteDisposedEnvelope): void {
    this.#goneActors.add(actorInstanceId);
    if (this.#observed?.actorInstanceId === actorInstanceId) this.#forget("ready");
  }

  /** For the client. */
  receiveOperationOutcome(envelope: RemoteOperationOutcomeEnvelope): void {
    const contract = this.definition.remoteIntent?.operationOutcome;
    if (!contract || !fitsStructuredByteBudget(envelope, contract.maxEnvelopeBytes)) return;
    const outcome = contract.outcomeCodec.safeParse(envelope.outcome);
    const { requestId, invocationRef, actor } = envelope;
    if (!outcome.success || !contract.invocationRefCodec.safeParse(invocationRef).success) return;
    const listeners = this.#outcomeListeners.get(requestId) ?? [];
    this.#outcomeListeners.delete(requestId);
    for (const listener of listeners) this.#guard(() => listener(outcome.data, actor));
  }

  dispose(): void {
    if (this.#disposed) return;
    this.pause();
    this.#disposed = true;
    this.#forget("disconnected");
    this.#giveUp(rendererDestroyed());
    this.#view.dispose();
    this.#outcomeListeners.clear();
  }

  /** Callers that come while an answer is on its way share it. */
  #requestSnapshot(): Promise<void> {
    if (this.#disposed) return rejection(rendererDestroyed());
    if (this.#lost) return rejection(connectionLost(this.#lost));
    if (!this.#awaited) {
      this.#awaited = Promise.withResolvers();
      // The view tells those who don't wait.
      this.#awaited.promise.catch(() => {});
      this.#early ??= [];
      // Who has a snapshot goes on with it: a button that was off for a moment would swallow a click.
      if (!this.#observed) this.#publish({ connection: "connecting" });
      void this.#reconcile();
    }
    return this.#awaited.promise;
  }

  /** Brings the host's subscription in line with the need, one request after the other. */
  async #reconcile(): Promise<void> {
    const period = this.#period;
    if (this.#reconcilingPeriod === period) return;
    this.#reconcilingPeriod = period;
    while (this.#connection && this.#period === period) {
      if (this.#interest > 0 && this.#awaited) {
        await this.#subscribeOver(this.#connection, this.#awaited);
      } else if (this.#interest === 0 && this.#subscribed) {
        this.#subscribed = false;
        await this.#connection.unsubscribe(this.address).catch(() => {});
      } else break;
    }
    if (this.#reconcilingPeriod === period) this.#reconcilingPeriod = null;
  }

  async #subscribeOver(
    connection: RemoteMachineConnection,
    awaited: PromiseWithResolvers<void>,
  ): Promise<void> {
    const period = this.#period;
    const isCurrent = () => this.#period === period && this.#awaited === awaited;
    this.#subscribed = true;
    try {
      const envelope = await connection.subscribe(this.address);
      if (isCurrent()) this.#applyAnswer(envelope);
    } catch (error) {
      if (!isCurrent()) return;
      this.#forget("disconnected");
      this.#giveUp(error);
      if (isVelkrinStudioError(error) && error.kind === ErrorKind.Precondition) this.#retryLater();
    }
  }

  /** The host refuses only for now, as while it restores a version; views ask no second time. */
  #retryLater(): void {
    const period = this.#period;
    clearTimeout(this.#retry);
    this.#retry = setTimeout(() => {
      const isNeeded = this.#period === period && this.#interest > 0 && !this.#observed;
      if (isNeeded) void this.#requestSnapshot();
    }, retryDelayMs);
  }

  #applyAnswer(envelope: RemoteSnapshotEnvelope): void {
    const state = this.definition.remote.snapshotCodec.safeParse(envelope.encodedState);
    if (!state.success)
      throw new RemoteMachineTransportError("invalid-payload", "Invalid remote snapshot state");
    const early = this.#early ?? [];
    const awaited = this.#awaited;
    this.#early = null;
    this.#awaited = null;
    if (this.#goneActors.has(envelope.actorInstanceId)) this.#forget("ready");
    else this.#show(envelope, state.data);
    for (const snapshot of early) this.receiveSnapshot(snapshot);
    awaited?.resolve();
  }

  #leave(): void {
    this.#early = [];
    this.#forget(this.#lost ?? "connecting");
    this.#giveUp(leaseIsStale());
    void this.#reconcile();
  }

  #giveUp(error: unknown): void {
    const awaited = this.#awaited;
    this.#awaited = null;
    awaited?.reject(error);
  }

  #show({ actorInstanceId, revision }: RemoteSnapshotEnvelope, state: T["snapshot"]): void {
    const observedRevision = Object.freeze({ kind: "actor", actorInstanceId, revision } as const);
    this.#observed = observedRevision;
    this.#publish({
      state,
      connection: "ready",
      snapshot: { kind: "available", observedRevision },
    });
  }

  #forget(connection: RemoteActorView["connection"]): void {
    this.#observed = null;
    this.#publish({ state: this.#unavailableState, connection, snapshot: unavailable });
  }

  #publish(change: Partial<RemoteActorView<T["snapshot"]>>): void {
    const view = this.getView();
    const next = { ...view, ...change };
    const isSame =
      next.state === view.state &&
      next.connection === view.connection &&
      next.snapshot === view.snapshot;
    if (!isSame) this.#view.setState(next);
  }

  #guard(tell: () => void): void {
    try {
      tell();
    } catch (error) {
      this.#owner.reportSubscriberError(error);
    }
  }
}

// Not translated: an error between window and host.
const leaseIsStale = () => rendererDestroyed("Remote subscription lease is stale");

/** For callers who may ignore it. */
function rejection(error: unknown): Promise<never> {
  const promise = Promise.reject(error);
  promise.catch(() => {});
  return promise;
}
