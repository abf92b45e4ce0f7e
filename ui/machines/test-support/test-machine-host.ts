/*
 * Simulates a host and one window's connection for any machine whose state is an object, and adds
 * a counting variant. Actors come into being when an address is first used, and both window
 * intents and direct test calls read or change that one store. `answer` decides the result of an
 * intent, while `travel` and `deliver` control when answers and pushed snapshots arrive. A
 * subscription is required both for an intent to reach `answer` and for changes to be pushed.
 */
import {
  type CounterSnapshot,
  counterWindowMachine,
} from "#bridge/shared/test-support/counter-machine.ts";
import {
  type RemoteDispatchEnvelope,
  type RemoteDispatchReceipt,
  type RemoteDisposedEnvelope,
  type RemoteMachineAddress,
  type RemoteOperationOutcomeEnvelope,
  remoteProtocolVersion,
  type RemoteRejectionReason,
  type RemoteSnapshotEnvelope,
} from "#bridge/shared/remote-protocol/records.ts";
import type { ConnectionStatus, RemoteMachineConnection } from "../connection.ts";

class Channel<Payload> {
  readonly #listeners = new Set<(payload: Payload) => void>();

  /**
   * Bound to the instance because the host passes it on as a plain function. The returned function
   * removes the listener again, and calling it twice does no harm.
   */
  readonly on = (listener: (payload: Payload) => void) => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };

  send(payload: Payload): void {
    // Iterates over the live set, so a listener that is removed by an earlier one during the same
    // send is skipped.
    for (const listener of this.#listeners) listener(payload);
  }
}

interface TestActor<State> {
  actorInstanceId: string;
  revision: number;
  state: State;
}

/**
 * The part of a receipt that a test chooses; `dispatch` adds the message id and, unless it is
 * rejected, the actor's position.
 */
type Answer =
  | { kind: "applied" }
  | { kind: "ignored"; reason: string }
  | { kind: "rejected"; reason: RemoteRejectionReason };

/** A host in memory, and the connection of one window to it. */
export class TestMachineHost<State extends object> implements RemoteMachineConnection {
  /**
   * Called when an address is first used and again when it is used after a disposal.
   */
  readonly #initialState: (key: unknown, machineId: string) => State;
  readonly #actors = new Map<string, TestActor<State>>();
  readonly #subscribed = new Set<string>();
  #status: ConnectionStatus = "connected";
  /**
   * Never reset, so an actor made again after disposal gets a new instance id.
   */
  #lastActor = 0;
  readonly #statuses = new Channel<ConnectionStatus>();
  readonly #snapshots = new Channel<RemoteSnapshotEnvelope>();
  readonly #disposals = new Channel<RemoteDisposedEnvelope>();
  readonly #outcomes = new Channel<RemoteOperationOutcomeEnvelope>();
  /** Each request with the key of its actor. */
  readonly requests: string[] = [];
  readonly dispatched: RemoteDispatchEnvelope[] = [];
  /** What becomes of an intent of the window. */
  answer: (envelope: RemoteDispatchEnvelope) => Answer = () => ({ kind: "applied" });
  /** How long the window waits for an answer that the host has given. */
  travel: () => Promise<void> = async () => {};
  /** What becomes of a message that the host sends by itself. */
  deliver: (message: () => void) => void = (message) => message();

  readonly onStatusChange = this.#statuses.on;
  readonly onSnapshot = this.#snapshots.on;
  readonly onDisposed = this.#disposals.on;
  readonly onOperationOutcome = this.#outcomes.on;

  constructor(initialState: (key: unknown, machineId: string) => State) {
    this.#initialState = initialState;
  }

  getStatus(): ConnectionStatus {
    return this.#status;
  }

  async subscribe(address: RemoteMachineAddress): Promise<RemoteSnapshotEnvelope> {
    this.requests.push(`subscribe ${keyOf(address)}`);
    this.#subscribed.add(nameOf(address));
    // Fixes the answer before the wait; changes made meanwhile reach the window as pushed
    // snapshots, possibly ahead of this answer.
    const snapshot = this.#snapshotOf(address);
    await this.travel();
    return snapshot;
  }

  async unsubscribe(address: RemoteMachineAddress): Promise<void> {
    this.requests.push(`unsubscribe ${keyOf(address)}`);
    this.#subscribed.delete(nameOf(address));
    await this.travel();
  }

  async dispatch(envelope: RemoteDispatchEnvelope): Promise<RemoteDispatchReceipt> {
    this.dispatched.push(envelope);
    const { messageId } = envelope;
    // Decided before `answer` runs, so an intent for an unsubscribed address cannot change state
    // through it.
    const isWatched = this.#subscribed.has(nameOf(envelope));
    const answer = isWatched
      ? this.answer(envelope)
      : ({ kind: "rejected", reason: "stale-actor" } as const);
    // Must come after `answer`, which may change the actor: the receipt then names the revision
    // that the intent led to. Reading it before the wait keeps later changes out.
    const { actorInstanceId, revision } = this.actorOf(envelope);
    await this.travel();
    if (answer.kind === "rejected") return { ...answer, messageId };
    return { ...answer, messageId, actorInstanceId, revision, transactionSequence: revision };
  }

  /** Brings an actor to its next state, whoever wants it. */
  change(address: RemoteMachineAddress, change: (state: State) => Partial<State>): void {
    const actor = this.actorOf(address);
    // The change is merged shallowly: fields that it leaves out keep their values, while a nested
    // object is replaced whole.
    actor.state = { ...actor.state, ...change(actor.state) };
    // Goes up even if the change returns an empty object, so each call counts as a new state.
    actor.revision += 1;
    if (!this.#subscribed.has(nameOf(address))) return;
    // Captured before `deliver`, which may hold the message until the actor has moved on.
    const snapshot = this.#snapshotOf(address);
    this.deliver(() => this.#snapshots.send(snapshot));
  }

  disposeActor(address: RemoteMachineAddress): void {
    // An address that was never used gets an actor here first, so the disposal still has an
    // instance id and a final revision of 0.
    const { actorInstanceId, revision } = this.actorOf(address);
    this.#actors.delete(nameOf(address));
    // Disposal also ends the subscription, so the window must subscribe again to receive snapshots
    // from a successor.
    if (this.#subscribed.delete(nameOf(address)))
      this.#disposals.send({ ...address, actorInstanceId, finalRevision: revision });
  }

  endOperation(envelope: RemoteOperationOutcomeEnvelope): void {
    this.#outcomes.send(envelope);
  }

  setStatus(status: ConnectionStatus): void {
    this.#status = status;
    this.#statuses.send(status);
  }

  countSubscriptions(): number {
    return this.#subscribed.size;
  }

  /**
   * Returns the live record, not a copy; `change` relies on this to update the stored actor.
   */
  actorOf(address: RemoteMachineAddress): TestActor<State> {
    const known = this.#actors.get(nameOf(address));
    if (known) return known;
    const actorInstanceId = `actor ${++this.#lastActor}`;
    const actor = {
      actorInstanceId,
      revision: 0,
      state: this.#initialState(address.encodedKey, address.machineId),
    };
    this.#actors.set(nameOf(address), actor);
    return actor;
  }

  #snapshotOf(address: RemoteMachineAddress): RemoteSnapshotEnvelope {
    const { actorInstanceId, revision, state } = this.actorOf(address);
    const { protocolVersion, machineId, encodedKey } = address;
    // `revision` comes last, so it wins over a field of that name in the state.
    const encodedState = { ...state, revision };
    return { protocolVersion, machineId, encodedKey, actorInstanceId, revision, encodedState };
  }
}

/** A host whose machines count. */
export class CounterHost extends TestMachineHost<Omit<CounterSnapshot, "revision">> {
  constructor() {
    super(() => ({ count: 0, working: 0 }));
    // Replaces the default set by the base class. Counting happens before the receipt is made:
    // `by` 3 on a new actor gives count 3, pushes that snapshot and then reports revision 1.
    this.answer = (envelope) => {
      this.add(envelope, (envelope.encodedEvent as { by?: number }).by);
      return { kind: "applied" };
    };
  }

  /**
   * The default also covers an event without `by`, which arrives here as undefined and counts 1.
   */
  add(address: RemoteMachineAddress, by = 1): void {
    this.change(address, ({ count }) => ({ count: count + by }));
  }

  countOf(address: RemoteMachineAddress): number {
    return this.actorOf(address).state.count;
  }
}

export const counterAddress = (id: number, machineId = counterWindowMachine.id) => ({
  protocolVersion: remoteProtocolVersion,
  machineId,
  encodedKey: { id },
});

/** The one value of the key. */
const keyOf = ({ encodedKey }: RemoteMachineAddress) => Object.values(encodedKey as object).join();
/**
 * A key `{ id: 1 }` contributes "1"; several values would be joined with commas in property order.
 */
const nameOf = (address: RemoteMachineAddress) => `${address.machineId} ${keyOf(address)}`;
