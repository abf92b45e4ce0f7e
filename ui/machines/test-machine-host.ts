/*
 * Plays the host and one window's connection to it in memory, with a counter for each address.
 * Requests and direct calls to `add` work on the same counters, and a change is pushed as a
 * snapshot only while its address is subscribed. `travel` holds back answers and `deliver` holds
 * back pushed snapshots, so a test can choose the order in which the window sees them.
 */
import { counterWindowMachine } from "#bridge/shared/machines/counter.ts";
import type {
  RemoteDispatchEnvelope,
  RemoteDispatchReceipt,
  RemoteDisposedEnvelope,
  RemoteMachineAddress,
  RemoteOperationOutcomeEnvelope,
  RemoteSnapshotEnvelope,
} from "#bridge/shared/remote-protocol/records.ts";
import type { ConnectionStatus, RemoteMachineConnection } from "./connection.ts";

class Channel<Payload> {
  readonly #listeners = new Set<(payload: Payload) => void>();

  /**
   * An arrow function keeps `this` when the host hands `on` out as its own property. The set holds
   * a function once, so adding it twice still takes one removal.
   */
  readonly on = (listener: (payload: Payload) => void) => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };

  send(payload: Payload): void {
    // Listeners run synchronously; one that throws keeps the later ones from being called.
    for (const listener of this.#listeners) listener(payload);
  }
}

/**
 * `revision` goes up by one with each `add`. It can be compared only within one `actorInstanceId`,
 * because a counter made again after disposal starts at 0.
 */
interface Counter {
  actorInstanceId: string;
  revision: number;
  count: number;
}

/** A host in memory whose machines count, and the connection of one window to it. */
export class TestMachineHost implements RemoteMachineConnection {
  readonly #counters = new Map<string, Counter>();
  /**
   * Holds names, not a tally of subscribers: two subscriptions to an address are ended by one
   * `unsubscribe`.
   */
  readonly #subscribed = new Set<string>();
  #status: ConnectionStatus = "connected";
  #actors = 0;
  readonly #statuses = new Channel<ConnectionStatus>();
  readonly #snapshots = new Channel<RemoteSnapshotEnvelope>();
  readonly #disposals = new Channel<RemoteDisposedEnvelope>();
  readonly #outcomes = new Channel<RemoteOperationOutcomeEnvelope>();
  /** Each request with the id of its counter. */
  readonly requests: string[] = [];
  readonly dispatched: RemoteDispatchEnvelope[] = [];
  /** How long the window waits for an answer that the host has given. */
  travel: () => Promise<void> = async () => {};
  /** What becomes of a message that the host sends by itself. */
  deliver: (message: () => void) => void = (message) => message();

  /**
   * These fields must stay below the channels, since field initializers run from top to bottom.
   */
  readonly onStatusChange = this.#statuses.on;
  readonly onSnapshot = this.#snapshots.on;
  readonly onDisposed = this.#disposals.on;
  readonly onOperationOutcome = this.#outcomes.on;

  getStatus(): ConnectionStatus {
    return this.#status;
  }

  async subscribe(address: RemoteMachineAddress): Promise<RemoteSnapshotEnvelope> {
    this.requests.push(`subscribe ${idOf(address)}`);
    this.#subscribed.add(nameOf(address));
    // Taken before the wait, so a slow answer carries the state at the time of the request and a
    // newer pushed snapshot can overtake it.
    const snapshot = this.#snapshotOf(address);
    await this.travel();
    return snapshot;
  }

  async unsubscribe(address: RemoteMachineAddress): Promise<void> {
    this.requests.push(`unsubscribe ${idOf(address)}`);
    // Pushes stop at once, even while the answer is still travelling.
    this.#subscribed.delete(nameOf(address));
    await this.travel();
  }

  async dispatch(envelope: RemoteDispatchEnvelope): Promise<RemoteDispatchReceipt> {
    this.dispatched.push(envelope);
    const { messageId } = envelope;
    // An address without a subscription is turned away before its counter is touched or created.
    if (!this.#subscribed.has(nameOf(envelope))) {
      await this.travel();
      return { kind: "rejected", messageId, reason: "stale-actor" };
    }
    const { by } = envelope.encodedEvent as { by?: number };
    // The snapshot is pushed before the receipt returns. The values are read out before the wait,
    // so later changes don't alter the receipt: a first dispatch with `by` 5 gives count 5 and
    // reports revision 1.
    const { actorInstanceId, revision } = this.add(envelope, by);
    await this.travel();
    return { kind: "applied", messageId, actorInstanceId, revision, transactionSequence: revision };
  }

  /** Counts on, whoever wants it. */
  add(address: RemoteMachineAddress, by = 1): Counter {
    const counter = this.counterOf(address);
    counter.count += by;
    counter.revision += 1;
    if (this.#subscribed.has(nameOf(address))) {
      // Built now rather than inside the callback, so a delayed message keeps the state it was
      // sent for.
      const snapshot = this.#snapshotOf(address);
      this.deliver(() => this.#snapshots.send(snapshot));
    }
    return counter;
  }

  disposeActor(address: RemoteMachineAddress): void {
    const { actorInstanceId, revision } = this.counterOf(address);
    this.#counters.delete(nameOf(address));
    // `delete` tells whether the address was subscribed, so the disposal is announced at most once
    // per subscription. It goes out directly, without passing `deliver`.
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

  counterOf(address: RemoteMachineAddress): Counter {
    const known = this.#counters.get(nameOf(address));
    if (known) return known;
    // An unknown address gets a counter on first use, with an instance id that has not been given
    // out before.
    const counter = { actorInstanceId: `actor ${++this.#actors}`, revision: 0, count: 0 };
    this.#counters.set(nameOf(address), counter);
    return counter;
  }

  #snapshotOf(address: RemoteMachineAddress): RemoteSnapshotEnvelope {
    const { actorInstanceId, revision, count } = this.counterOf(address);
    const { protocolVersion, machineId, encodedKey } = address;
    const encodedState = { count, working: 0, revision };
    return { protocolVersion, machineId, encodedKey, actorInstanceId, revision, encodedState };
  }
}

export const counterAddress = (id: number, machineId = counterWindowMachine.id) => ({
  protocolVersion: 1,
  machineId,
  encodedKey: { id },
});

const idOf = ({ encodedKey }: RemoteMachineAddress) => (encodedKey as { id: number }).id;
/**
 * Joins machine and id, so equal ids of different machines stay apart.
 */
const nameOf = (address: RemoteMachineAddress) => `${address.machineId} ${idOf(address)}`;
