/*
 * Ties a request to an operation in the registry, from its admission to its outcome. Admission
 * looks for an operation already known, admits a new one otherwise and hands its event to the
 * machine in the same turn. The publisher covers the other end and settles operations with what
 * the machine's transitions report. Request id and invocation reference identify the operation on
 * both sides, so they have to match.
 */
import type { InvocationRef } from "#bridge/shared/invocation-ref.ts";
import { isThenable, type OutcomePublisher } from "#bridge/shared/state/dispatcher.ts";
import type {
  OperationAdmission,
  OperationReceipt,
  OperationRequest,
  OperationTicket,
} from "./operation-records.ts";
import type { OperationRegistry } from "./operation-registry.ts";

export interface TrackedOperationRequest<Outcome, Result> {
  registry: OperationRegistry<Outcome>;
  identity: OperationRequest;
  createInvocationRef(): InvocationRef;
  /** Throws when the operation may no longer begin. */
  assertFinalAdmission?(): void;
  /** Hands the event to the machine, at once. */
  enqueue(): Result;
  /**
   * Called only when enqueueing fails, for the settlement of the admitted operation.
   */
  receiptOnEnqueueFailure(): OperationReceipt;
}

export type TrackedAdmission<Outcome, Result> =
  | { kind: "enqueued"; operation: OperationTicket<Outcome>; enqueueResult: Result }
  | { kind: "coalesced" | "replayed"; operation: OperationTicket<Outcome> };

/** Admits an operation and enqueues its event in one step; a repeated request enqueues nothing. */
export function admitTrackedOperation<Outcome, Result>(
  request: TrackedOperationRequest<Outcome, Result>,
): TrackedAdmission<Outcome, Result> {
  const { registry, identity } = request;
  // Comes first, so that a repeated request joins its operation even when a new one would no
  // longer be admitted.
  const known = registry.reattach(identity);
  if (known) return joined(known);

  const invocationRef = request.createInvocationRef();
  // Has to precede `admit`: when it throws, this call has put nothing in the registry.
  request.assertFinalAdmission?.();
  const admission = registry.admit({ ...identity, invocationRef });
  if (admission.kind !== "fresh") return joined(admission);
  const { operation } = admission;
  try {
    return { kind: "enqueued", operation, enqueueResult: enqueueNow(request) };
  } catch (error) {
    // The operation is admitted, but its event was not accepted, so no transition can be relied on
    // to end it. Settling it here answers those who joined it; the caller gets the error itself.
    registry.settle(
      identity.requestId,
      invocationRef,
      registry.enqueueFailureOutcome(error),
      request.receiptOnEnqueueFailure(),
    );
    throw error;
  }
}

function joined<Outcome>({ kind, operation }: OperationAdmission<Outcome>) {
  return { kind: kind === "replayed" ? "replayed" : "coalesced", operation } as const;
}

function enqueueNow<Outcome, Result>({
  registry,
  enqueue,
}: TrackedOperationRequest<Outcome, Result>): Result {
  const result = enqueue();
  if (!isThenable(result)) return result;
  // A promise breaks the rule that the event is handed over at once. Its later rejection goes to
  // the registry instead of staying unhandled, and the throw makes the caller settle the operation
  // as failed.
  result.then(undefined, (error: unknown) => registry.reportFailure(error));
  throw new Error("Authoritative operation enqueue must be synchronous and non-thenable");
}

/** What a transition publishes for an operation that it has brought to its end. */
export interface OperationOutcome<Outcome> {
  requestId: string;
  invocationRef: InvocationRef;
  outcome: Outcome;
}

/** Settles in the registry what the machine's transitions publish. */
export function createOperationOutcomePublisher<Outcome>(
  registry: OperationRegistry<Outcome>,
  createReceipt: (outcome: OperationOutcome<Outcome>) => OperationReceipt,
): OutcomePublisher<OperationOutcome<Outcome>> {
  // One failed receipt does not hold up the rest: of three outcomes whose second fails, that one
  // is rejected, the first and third are settled, and then the error is thrown.
  const publishBatch = (outcomes: readonly OperationOutcome<Outcome>[]): void => {
    const failures: unknown[] = [];
    const settlements = outcomes.flatMap((outcome) => {
      try {
        return [{ ...outcome, receipt: createReceipt(outcome) }];
      } catch (error) {
        registry.reject(outcome.requestId, outcome.invocationRef, error);
        failures.push(error);
        return [];
      }
    });
    registry.settleBatch(settlements);
    // Thrown only after the batch is settled. Further failures are not thrown, but each has
    // reached the registry through `reject`.
    if (failures.length > 0) throw failures[0];
  };
  return Object.assign((outcome: OperationOutcome<Outcome>) => publishBatch([outcome]), {
    publishBatch,
  });
}
