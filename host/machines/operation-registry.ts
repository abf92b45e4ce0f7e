/*
 * Tracks requests whose outcome is awaited, so that a repeated delivery joins or replays the first
 * operation. A request enters through `admit`, which stores an entry under its request id and
 * hands out a ticket with a promise and a subscription. Outcomes, including those made up for
 * disposed or superseded work, pass through `settleBatch`, which records them, notifies the
 * waiters and then trims. Ended entries stay in the same map as running ones until they are
 * trimmed or released. Settling and rejecting both look for an unresolved entry first, so a second
 * attempt to end an operation changes nothing.
 */
import { type InvocationRef, isSameInvocationRef } from "#bridge/shared/invocation-ref.ts";
import {
  type DisposalScope,
  type OperationAdmission,
  OperationCapacityError,
  type OperationIdentity,
  OperationIdentityConflictError,
  type OperationOwner,
  type OperationReceipt,
  type OperationRequest,
  type OperationSettlement,
  type OperationTicket,
} from "./operation-records.ts";

/**
 * The outcome functions run when an operation has to end and no machine supplied its outcome. If
 * `disposalOutcome` or `supersededOutcome` throws, that operation is rejected with the error.
 */
export interface OperationRegistryOptions<Outcome> {
  maxUnresolved: number;
  /** How many operations are kept after their end, so that late repetitions find them. */
  maxSettledReplay: number;
  now(): number;
  disposalOutcome(scope: DisposalScope): Outcome;
  supersededOutcome(): Outcome;
  enqueueFailureOutcome(error: unknown): Outcome;
  reportError?(error: unknown): void;
}

/**
 * At most one of `settlement` and `rejected` is set, because `#unresolved` admits neither a
 * settled nor a rejected entry to another ending.
 */
interface Entry<Outcome> {
  readonly identity: Readonly<OperationIdentity>;
  readonly ticket: OperationTicket<Outcome>;
  /** Set when the operation has an outcome. */
  settlement: OperationSettlement<Outcome> | null;
  /** Set when it ended without one. */
  rejected: boolean;
  /** Tells everybody who waits. */
  publish(settlement: OperationSettlement<Outcome>): void;
  reject(error: unknown): void;
}

type OwnerFilter = (owner: OperationOwner) => boolean;

/**
 * The operations of one machine whose end somebody waits for. A repeated request finds the
 * operation that the first one started, and every operation ends exactly once.
 */
export class OperationRegistry<Outcome = unknown> {
  /** By request id, in the order of admission. */
  readonly #entries = new Map<string, Entry<Outcome>>();
  readonly #options: OperationRegistryOptions<Outcome>;
  #disposed = false;

  constructor(options: OperationRegistryOptions<Outcome>) {
    const { maxUnresolved, maxSettledReplay } = options;
    // NaN, infinite and fractional capacities fail here too. Zero is allowed for the replay, which
    // then forgets an operation as soon as it has ended, but not for running work, where it would
    // refuse all requests.
    const inRange = (capacity: number, least: number) =>
      Number.isInteger(capacity) && capacity >= least;
    if (!inRange(maxUnresolved, 1) || !inRange(maxSettledReplay, 0))
      throw new Error("Operation registry capacities must be bounded integers");
    this.#options = options;
  }

  admit(identity: OperationIdentity): OperationAdmission<Outcome> {
    if (this.#disposed) throw new Error("OperationRegistry is disposed");
    // Looked up before the capacity check, so a repeated request still gets its ticket when the
    // registry is full.
    const known = this.#find(identity);
    if (known) {
      // `#find` has compared fingerprint and scope. A new admission must also agree on invocation
      // and actor revision, which `reattach` does not ask for.
      const isSame =
        isSameInvocationRef(known.identity.invocationRef, identity.invocationRef) &&
        isSameActor(known.identity.owner, identity.owner);
      if (!isSame) throw new OperationIdentityConflictError(identity.requestId);
      return admissionTo(known);
    }
    // Ended operations don't count. With `maxUnresolved` at 2 and two running, a third new request
    // is refused until one of them ends, however many are kept for replay.
    if (this.inspect().unresolved >= this.#options.maxUnresolved)
      throw new OperationCapacityError();
    const entry = createEntry<Outcome>(identity, this.#guard);
    this.#entries.set(identity.requestId, entry);
    return { kind: "fresh", operation: entry.ticket };
  }

  /** The operation that an earlier delivery of the request started. */
  reattach(request: OperationRequest): OperationAdmission<Outcome> | undefined {
    // Unlike `admit` this neither creates an entry nor throws after disposal: the map is empty
    // then, so the answer is undefined. A request id that is known with another fingerprint or
    // scope still throws.
    const known = this.#find(request);
    return known && admissionTo(known);
  }

  settle(
    requestId: string,
    invocationRef: InvocationRef,
    outcome: Outcome,
    receipt: OperationReceipt,
  ): boolean {
    // False means that the operation is unknown, has already ended or belongs to another
    // invocation.
    return this.settleBatch([{ requestId, invocationRef, outcome, receipt }]) === 1;
  }

  /** All are settled before anybody is notified of the first. */
  settleBatch(settlements: readonly OperationSettlement<Outcome>[]): number {
    const settled = settlements.flatMap((settlement) => {
      // The settlement is stored inside this loop, so a second one for the same request in the
      // batch finds the entry ended and is skipped: two for "a" and one for "b" give 2.
      const entry = this.#unresolved(settlement.requestId, settlement.invocationRef);
      if (!entry) return [];
      // A frozen copy, since the same object goes to all waiters and to later replays. The freeze
      // is shallow and leaves the outcome's own members as they are.
      entry.settlement = Object.freeze({ ...settlement });
      return [{ entry, settlement: entry.settlement }];
    });
    for (const { entry, settlement } of settled) entry.publish(settlement);
    // Trimming waits until the listeners have run, so they can still find the operation in the
    // registry.
    this.#trim();
    return settled.length;
  }

  /** Ends what runs for somebody or something that is gone. */
  settleDisposed(scope: DisposalScope, owns: OwnerFilter = () => true): number {
    // Copied into an array first, because ending an entry may trim the map and run listeners that
    // change it.
    const entries = [...this.#entries.values()].filter(
      (entry) => isUnresolved(entry) && owns(entry.identity.owner),
    );
    // Each ending is guarded by itself: an outcome function that throws for one operation is
    // reported, and the rest still end. The returned count includes such rejected ones.
    for (const entry of entries)
      this.#guard(() => this.#endWithout(entry, () => this.#options.disposalOutcome(scope)));
    return entries.length;
  }

  settleActor(actorInstanceId: string): number {
    return this.settleDisposed("actor", (owner) => owner.actorInstanceId === actorInstanceId);
  }

  settleWindowSession(windowSessionId: string): number {
    return this.settleDisposed(
      "window-session",
      (owner) => owner.windowSessionId === windowSessionId,
    );
  }

  /** Ends the operations that a newer one has replaced. */
  settleSuperseded(isReplaced: (identity: OperationIdentity) => boolean): number {
    const entries = [...this.#entries.values()].filter(
      (entry) => isUnresolved(entry) && isReplaced(entry.identity),
    );
    for (const entry of entries) this.#endWithout(entry, this.#options.supersededOutcome);
    return entries.length;
  }

  /**
   * An operation of another owner gives the same undefined as an unknown one, so the caller can't
   * tell them apart.
   */
  ticketFor(requestId: string, owns: OwnerFilter): OperationTicket<Outcome> | undefined {
    const entry = this.#entries.get(requestId);
    return entry && owns(entry.identity.owner) ? entry.ticket : undefined;
  }

  /** Ends the owner's operations and forgets all that it had. */
  releaseOwned(scope: DisposalScope, owns: OwnerFilter): number {
    // Must come before the deletion: `#unresolved` no longer finds a deleted entry, and those who
    // wait on it would never hear of an end.
    this.settleDisposed(scope, owns);
    // Read again after settling, so the count covers earlier ended operations but not those that
    // the trimming has just dropped.
    const entries = [...this.#entries.values()].filter(({ identity }) => owns(identity.owner));
    for (const { identity } of entries) this.#entries.delete(identity.requestId);
    return entries.length;
  }

  /** Takes an operation back as if it had never been admitted. */
  rollbackAdmission(requestId: string, invocationRef: InvocationRef, error: unknown): boolean {
    const entry = this.#unresolved(requestId, invocationRef);
    if (!entry) return false;
    // With the entry gone, the same request id is admitted as fresh again, whereas `reject` keeps
    // the entry and replays its error.
    this.#entries.delete(requestId);
    entry.reject(error);
    return true;
  }

  /** Ends an operation without an outcome; a repeated request meets the same error. */
  reject(requestId: string, invocationRef: InvocationRef, error: unknown): boolean {
    const entry = this.#unresolved(requestId, invocationRef);
    if (!entry) return false;
    entry.reject(error);
    this.#trim();
    return true;
  }

  /**
   * Builds the outcome and ends nothing; the caller has to settle the operation with it.
   */
  enqueueFailureOutcome(error: unknown): Outcome {
    return this.#options.enqueueFailureOutcome(error);
  }

  reportFailure(error: unknown): void {
    try {
      this.#options.reportError?.(error);
    } catch {
      // A failing report must not stop the operation that it reports on.
    }
  }

  has(requestId: string): boolean {
    return this.#entries.has(requestId);
  }

  /**
   * Rejected operations count as settled here, which is also how `#trim` counts them against the
   * replay limit.
   */
  inspect(): { unresolved: number; settled: number; total: number } {
    const total = this.#entries.size;
    const unresolved = [...this.#entries.values()].filter(isUnresolved).length;
    return { unresolved, settled: total - unresolved, total };
  }

  dispose(): void {
    if (this.#disposed) return;
    // Set before the operations end, so that a listener notified by the next step can't admit new
    // ones.
    this.#disposed = true;
    this.settleDisposed("host");
    this.#entries.clear();
  }

  #find(request: OperationRequest): Entry<Outcome> | undefined {
    const known = this.#entries.get(request.requestId);
    if (!known) return undefined;
    const { fingerprint, owner } = known.identity;
    // The same id with other content or from another window session is a different request.
    // Answering it with the stored ticket would hand over a foreign outcome.
    if (fingerprint !== request.fingerprint || !isSameScope(owner, request.owner))
      throw new OperationIdentityConflictError(request.requestId);
    return known;
  }

  #unresolved(requestId: string, invocationRef: InvocationRef): Entry<Outcome> | undefined {
    const entry = this.#entries.get(requestId);
    // All single endings and batches pass this test, which makes a late or repeated ending a
    // harmless no-op.
    if (!entry || !isUnresolved(entry)) return undefined;
    return isSameInvocationRef(entry.identity.invocationRef, invocationRef) ? entry : undefined;
  }

  /** Ends an operation with an outcome that no machine has published. */
  #endWithout({ identity }: Entry<Outcome>, outcome: () => Outcome): void {
    const { requestId, invocationRef, owner } = identity;
    // Taken from the owner recorded at admission, so the receipt names the actor revision that the
    // operation was admitted under, not the current one.
    const actor = {
      actorInstanceId: owner.actorInstanceId,
      snapshotRevision: owner.actorRevision,
      transactionSequence: 0,
    };
    try {
      const receipt = { actor, acknowledgedAt: this.#options.now() };
      this.settle(requestId, invocationRef, outcome(), receipt);
    } catch (error) {
      // If the clock or the outcome function throws, waiters are rejected instead of left hanging.
      // The error then goes on to the caller.
      this.reject(requestId, invocationRef, error);
      throw error;
    }
  }

  /** Forgets the oldest of too many ended operations. */
  #trim(): void {
    // With a limit of 2 and the entries a (running), b, c, d (ended), the surplus is 1: a is
    // skipped, b is deleted and the loop stops. Age means order of admission, not of ending.
    let surplus = this.inspect().settled - this.#options.maxSettledReplay;
    for (const [requestId, entry] of this.#entries) {
      if (surplus <= 0) return;
      if (isUnresolved(entry)) continue;
      this.#entries.delete(requestId);
      surplus -= 1;
    }
  }

  /**
   * An arrow function in a field, because `createEntry` receives it as a bare value and it must
   * keep its `this`.
   */
  readonly #guard = (work: () => void): void => {
    try {
      work();
    } catch (error) {
      this.reportFailure(error);
    }
  };
}

function createEntry<Outcome>(
  identity: OperationIdentity,
  guard: (work: () => void) => void,
): Entry<Outcome> {
  const { requestId, invocationRef, owner } = identity;
  const { promise, resolve, reject } = Promise.withResolvers<OperationSettlement<Outcome>>();
  // Nobody has to wait for an operation.
  promise.catch(() => {});
  const listeners = new Set<(settlement: OperationSettlement<Outcome>) => void>();
  const entry: Entry<Outcome> = {
    identity: Object.freeze({ ...identity, owner: Object.freeze({ ...owner }) }),
    settlement: null,
    rejected: false,
    // Listeners run synchronously here, before any code that awaits the promise continues. One
    // that throws is reported and doesn't keep the others from their turn.
    publish(settlement) {
      resolve(settlement);
      for (const listener of listeners) guard(() => listener(settlement));
      listeners.clear();
    },
    // Listeners are dropped without a call, as they take settlements only; a rejection is seen
    // through the `settled` promise.
    reject(error) {
      entry.rejected = true;
      listeners.clear();
      reject(error);
    },
    ticket: Object.freeze<OperationTicket<Outcome>>({
      requestId,
      invocationRef,
      settled: promise,
      // A listener that comes after the settlement is called at once, before `subscribe` returns,
      // and is not stored. After a rejection it is neither called nor stored.
      subscribe(listener) {
        const { settlement } = entry;
        if (settlement) guard(() => listener(settlement));
        else if (!entry.rejected) listeners.add(listener);
        return () => void listeners.delete(listener);
      },
    }),
  };
  return entry;
}

function isUnresolved({ rejected, settlement }: Entry<unknown>): boolean {
  return !rejected && !settlement;
}

function admissionTo<Outcome>(entry: Entry<Outcome>): OperationAdmission<Outcome> {
  return { kind: isUnresolved(entry) ? "coalesced" : "replayed", operation: entry.ticket };
}

/**
 * Leaves out the actor, so `reattach` still finds an operation after the actor has moved to
 * another revision.
 */
function isSameScope(a: OperationOwner, b: OperationOwner): boolean {
  return (
    a.hostId === b.hostId &&
    a.machineId === b.machineId &&
    a.keyId === b.keyId &&
    a.windowSessionId === b.windowSessionId
  );
}

function isSameActor(a: OperationOwner, b: OperationOwner): boolean {
  return a.actorInstanceId === b.actorInstanceId && a.actorRevision === b.actorRevision;
}
