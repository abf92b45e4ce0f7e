/*
 * Links windows to the actors they watch and sends them snapshots and disposal notices. A
 * subscription waits as pending while it is authorized, is checked again, and is then linked from
 * both sides: the window holds the actor, and the actor's entry lists the window. All windows on
 * one actor share a single entry and a single actor subscription, which ends with the last of
 * them. Both links must change together, so linking goes through `#watch` and unlinking through
 * `#release`.
 */
import { safeSend } from "#bridge/host/broadcast.ts";
import { distributedMachineEvents } from "#bridge/contracts/distributed-machine.ts";
import { preconditionError } from "#bridge/shared/errors.ts";
import { fitsStructuredByteBudget } from "#bridge/shared/remote-protocol/byte-budget.ts";
import type {
  RemoteDisposedEnvelope,
  RemoteSnapshotEnvelope,
} from "#bridge/shared/remote-protocol/records.ts";
import type { WindowEndpoint } from "#host/desktop/types.ts";
import { ActorAdmissionError } from "../actor-admission.ts";
import type { ActorDisposalNotice, AdmissionGeneration } from "../actor-host.ts";
import type { MachineDefinition } from "../definition.ts";
import type { LocalActor } from "../local-actor.ts";
import { actorAddress, isCurrentSender, rateLimited, type RemoteContext } from "./context.ts";

/** An actor that windows watch. */
export interface WatchedActor {
  readonly definition: MachineDefinition;
  readonly key: unknown;
  readonly actor: LocalActor;
  readonly watchers: Set<Watcher>;
  /**
   * Ends the one subscription to the actor that all its watchers share.
   */
  unsubscribe(): void;
}

/** A window that watches actors; it holds each actor once, however often it subscribes. */
export interface Watcher {
  readonly endpoint: WindowEndpoint;
  readonly windowSessionId: string;
  /** By the address of the actor. */
  readonly held: Map<string, WatchedActor>;
  /**
   * By the address of the actor. An address can be in `held` too, while a window subscribes again
   * to an actor that it already watches.
   */
  readonly pending: Map<string, PendingSubscription>;
  stopListening(): void;
}

/** A subscription whose window is still being authorized. */
interface PendingSubscription {
  readonly definition: MachineDefinition;
  readonly key: unknown;
  readonly address: string;
  /**
   * Captured when the request arrives, so that a lifecycle change during authorization shows up
   * afterwards.
   */
  readonly generation: AdmissionGeneration;
  /**
   * An authorization under way is not interrupted; this flag makes the subscription fail once it
   * returns.
   */
  cancelled: boolean;
  /**
   * Null only until `subscribe` stores the promise, before it returns.
   */
  answer: Promise<RemoteSnapshotEnvelope> | null;
}

/** Sends the snapshots of actors to the windows that watch them. */
export class Subscriptions {
  readonly #context: RemoteContext;
  /** By the id of the window's endpoint. */
  readonly #watchers = new Map<number, Watcher>();
  /**
   * By the address of the actor, with one entry however many windows watch it.
   */
  readonly #watched = new Map<string, WatchedActor>();

  constructor(context: RemoteContext) {
    this.#context = context;
  }

  /** Concurrent subscriptions of one window to one actor share one authorization and one answer. */
  subscribe(
    endpoint: WindowEndpoint,
    definition: MachineDefinition,
    key: unknown,
  ): Promise<RemoteSnapshotEnvelope> {
    const { host, limits } = this.#context;
    const watcher = this.#watcherOf(endpoint);
    const { held, pending } = watcher;
    const address = actorAddress(definition, key);
    // Only a subscription in progress is shared. Once it has settled, subscribing again authorizes
    // anew and answers with the snapshot of that moment.
    const running = pending.get(address)?.answer;
    if (running) return running;

    // The set counts an address once even if it is both held and pending. With a limit of 2, one
    // actor held and another pending, a third address is refused, while subscribing again to the
    // held one passes.
    const watched = new Set([...held.keys(), ...pending.keys()]);
    if (!held.has(address) && watched.size >= limits.subscriptionsPerWindow)
      throw rateLimited("Remote machine subscription limit exceeded");
    const subscription: PendingSubscription = {
      definition,
      key,
      address,
      generation: host.captureAdmissionGeneration(definition.id, key),
      cancelled: false,
      answer: null,
    };
    // Entered before the work starts, because `#complete` calls `authorizeSubscribe` at once and a
    // cancellation from in there must find the entry.
    pending.set(address, subscription);
    subscription.answer = this.#complete(watcher, subscription).finally(() => {
      // After a cancellation the address may already belong to a newer subscription. Comparing the
      // objects keeps the older one from removing it when it ends.
      if (pending.get(address) === subscription) pending.delete(address);
    });
    return subscription.answer;
  }

  unsubscribe(endpoint: WindowEndpoint, definition: MachineDefinition, key: unknown): void {
    const watcher = this.#watchers.get(endpoint.id);
    if (!watcher) return;
    const address = actorAddress(definition, key);
    // The window may hold the actor, be waiting for it, or both, so both are ended. A caller still
    // waiting for authorization gets an error instead of a snapshot.
    cancel(watcher, address);
    this.#release(watcher, address);
  }

  /** The actor that the window watches under the address. */
  find(endpoint: WindowEndpoint, address: string): WatchedActor | undefined {
    return this.#watchers.get(endpoint.id)?.held.get(address);
  }

  /** Tells the windows that the actor is gone. */
  forgetActor({ machineId, key, metadata }: ActorDisposalNotice): void {
    const definition = this.#context.manifest.get(machineId);
    if (!definition) return;
    const address = actorAddress(definition, key);
    // Comes before the lookup below, since windows can be waiting for an actor that no window
    // watches yet.
    for (const watcher of this.#watchers.values()) cancel(watcher, address);
    const watched = this.#watched.get(address);
    if (!watched) return;
    const envelope: RemoteDisposedEnvelope = {
      ...envelopeAddress(watched),
      actorInstanceId: metadata.actorInstanceId,
      finalRevision: metadata.snapshotRevision,
    };
    // Releasing removes the watcher from the set being walked, which a Set allows without skipping
    // the others. Each window is released before it is told, so no snapshot from this entry
    // follows its disposal notice.
    for (const watcher of watched.watchers) {
      this.#release(watcher, address);
      safeSend(watcher.endpoint, distributedMachineEvents.disposed.channel, envelope);
    }
  }

  /** The session of the window if it ever watched anything. */
  forgetWindow(endpointId: number): string | undefined {
    const watcher = this.#watchers.get(endpointId);
    if (!watcher) return undefined;
    // Once the entry is gone, a later subscription from the same endpoint builds a new watcher
    // with its own listener.
    this.#watchers.delete(endpointId);
    watcher.stopListening();
    this.#releaseAll(watcher);
    return watcher.windowSessionId;
  }

  dispose(): void {
    for (const endpointId of this.#watchers.keys()) this.forgetWindow(endpointId);
  }

  inspect(): { machineId: string; key: unknown; windows: number[] }[] {
    return [...this.#watched.values()].map(({ definition, key, watchers }) => ({
      machineId: definition.id,
      key,
      windows: [...watchers].map(({ endpoint }) => endpoint.id),
    }));
  }

  inspectPending(): { address: string; webContentsId: number }[] {
    return [...this.#watchers.values()].flatMap(({ endpoint, pending }) =>
      [...pending.keys()].map((address) => ({ address, webContentsId: endpoint.id })),
    );
  }

  #watcherOf(endpoint: WindowEndpoint): Watcher {
    const windowSessionId = this.#context.windows.ensureRegistered(endpoint);
    const known = this.#watchers.get(endpoint.id);
    if (known) return known;
    // When the document ends, its subscriptions are dropped but the watcher stays in the map, so
    // the next document in that window starts with the same watcher and empty maps.
    const watcher: Watcher = {
      endpoint,
      windowSessionId,
      held: new Map(),
      pending: new Map(),
      stopListening: endpoint.on("document-ended", () => this.#releaseAll(watcher)),
    };
    this.#watchers.set(endpoint.id, watcher);
    return watcher;
  }

  async #complete(
    watcher: Watcher,
    subscription: PendingSubscription,
  ): Promise<RemoteSnapshotEnvelope> {
    const { endpoint, windowSessionId, held } = watcher;
    const { definition, key, address } = subscription;
    const sender = { webContentsId: endpoint.id, windowSessionId };
    // The only wait in this method. If it rejects, nothing has been linked yet and there is
    // nothing to undo.
    await definition.remote.authorizeSubscribe({ sender, key });
    // From here to the return everything runs in one turn. What these checks establish therefore
    // still holds while the actor is linked, and no change can slip in between linking and reading
    // the first snapshot.
    this.#assertCurrent(watcher, subscription);
    // Decides what a failed snapshot undoes: a link made just now is released, but a window that
    // held the actor before keeps watching it.
    const isNew = !held.has(address);
    const watched = held.get(address) ?? this.#watch(watcher, subscription);
    try {
      return this.#snapshotOf(watched);
    } catch (error) {
      if (isNew) this.#release(watcher, address);
      throw error;
    }
  }

  /** Much may have ended while the window was being authorized. */
  #assertCurrent(watcher: Watcher, subscription: PendingSubscription): void {
    const { host } = this.#context;
    const { definition, key, address, generation } = subscription;
    if (subscription.cancelled)
      throw preconditionError("Remote machine subscription was cancelled");
    if (!isCurrentSender(this.#context, watcher.endpoint, watcher.windowSessionId))
      throw preconditionError("Remote machine sender was destroyed during authorization");
    // `#admit` hands the same generation to the host again when it asks for the actor.
    if (!host.isAdmissionGenerationCurrent(definition.id, key, generation))
      throw preconditionError("Remote machine lifecycle changed during subscription authorization");
    const watched = this.#watched.get(address);
    // Another window may have created the entry earlier. Its actor must still be the one the host
    // has under this key, or this window would join the broadcasts of an actor that has been
    // replaced.
    if (watched && host.peek(definition.id, key) !== watched.actor)
      throw preconditionError("Remote machine actor changed during subscription authorization");
  }

  #watch(watcher: Watcher, subscription: PendingSubscription): WatchedActor {
    const { address } = subscription;
    // The host is asked even if an entry exists, so every new watcher passes admission. An
    // existing entry keeps its own actor, which `#assertCurrent` has just compared with the
    // host's.
    const actor = this.#admit(subscription);
    const watched = this.#watched.get(address) ?? this.#createWatched(subscription, actor);
    watched.watchers.add(watcher);
    watcher.held.set(address, watched);
    return watched;
  }

  #admit({ definition, key, generation }: PendingSubscription): LocalActor {
    try {
      return this.#context.host.localRef(definition, key, generation);
    } catch (error) {
      // Only a refused admission becomes a precondition error, with the original passed along;
      // anything else goes on unchanged.
      if (!(error instanceof ActorAdmissionError)) throw error;
      throw preconditionError(`Remote machine subscription was refused: ${error.message}`, error);
    }
  }

  #createWatched(
    { definition, key, address }: PendingSubscription,
    actor: LocalActor,
  ): WatchedActor {
    // The callback refers to the object that is still being built, so it relies on the actor not
    // calling back during `subscribe` itself.
    const watched: WatchedActor = {
      definition,
      key,
      actor,
      watchers: new Set(),
      unsubscribe: actor.subscribe(() => this.#broadcast(watched)),
    };
    this.#watched.set(address, watched);
    return watched;
  }

  #releaseAll(watcher: Watcher): void {
    // Both loops delete the entry they are at, which a Map allows while its keys are being walked.
    for (const address of watcher.pending.keys()) cancel(watcher, address);
    for (const address of watcher.held.keys()) this.#release(watcher, address);
  }

  #release(watcher: Watcher, address: string): void {
    const watched = watcher.held.get(address);
    if (!watched) return;
    watcher.held.delete(address);
    watched.watchers.delete(watcher);
    // With two windows on one actor, the first release only shrinks the set from 2 to 1. The
    // second empties it, which removes the entry and ends the actor subscription.
    if (watched.watchers.size > 0) return;
    this.#watched.delete(address);
    watched.unsubscribe();
  }

  #broadcast(watched: WatchedActor): void {
    let envelope: RemoteSnapshotEnvelope;
    try {
      // Built once for each change and sent to every watcher. If that fails, the error is reported
      // and this update is left out, but the windows stay linked and the next change tries again.
      envelope = this.#snapshotOf(watched);
    } catch (error) {
      this.#context.reportError(error);
      return;
    }
    for (const { endpoint } of watched.watchers)
      safeSend(endpoint, distributedMachineEvents.snapshot.channel, envelope);
  }

  #snapshotOf(watched: WatchedActor): RemoteSnapshotEnvelope {
    const { definition, key, actor } = watched;
    const { id, remote } = definition;
    // Metadata and state are read in the same turn, so the revision in the envelope belongs to the
    // state beside it.
    const metadata = actor.getMetadata();
    // The projection chooses what windows may see, and the codec checks it. The codec's output is
    // what gets sent.
    const snapshot = remote.snapshotCodec.safeParse(
      remote.projectSnapshot(actor.getSnapshot(), key, metadata),
    );
    if (!snapshot.success)
      throw new Error(`Remote snapshot projection failed for ${id}: ${snapshot.error.message}`);
    const envelope = {
      ...envelopeAddress(watched),
      actorInstanceId: metadata.actorInstanceId,
      revision: metadata.snapshotRevision,
      encodedState: snapshot.data,
    };
    // A machine's own limit replaces the general one, whether larger or smaller. It covers the
    // whole envelope, address and revision included.
    const limit = remote.maxSnapshotEnvelopeBytes ?? this.#context.limits.snapshotBytes;
    if (!fitsStructuredByteBudget(envelope, limit))
      throw rateLimited(`Remote snapshot exceeds the transport limit for ${id}`);
    return envelope;
  }
}

function cancel({ pending }: Watcher, address: string): void {
  const subscription = pending.get(address);
  if (!subscription) return;
  subscription.cancelled = true;
  // Removed at once, so that a new subscription to the address starts its own authorization
  // instead of joining the cancelled one.
  pending.delete(address);
}

function envelopeAddress({ definition, key }: WatchedActor) {
  const { id, remote } = definition;
  return { protocolVersion: remote.protocolVersion, machineId: id, encodedKey: key };
}
