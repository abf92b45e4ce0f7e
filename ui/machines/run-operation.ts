import { defaultIdSource } from "#bridge/shared/invocation-ref.ts";
import type { WindowMachineTypes } from "#bridge/shared/machines/window-machine.ts";
import type { RemoteActorPosition } from "#bridge/shared/remote-protocol/records.ts";
import type { ObservedRevision } from "./dispatch-envelope.ts";
import type { RemoteActorStore, RemoteActorView } from "./remote-actor-store.ts";

interface OperationOptions<T extends WindowMachineTypes, Outcome> {
  expected?: ObservedRevision;
  /** Finds the end of the operation in a state of the actor; nothing while it goes on. */
  outcomeIn(state: T["snapshot"], requestId: string): Outcome | undefined;
  /** What counts when the host has disposed of the actor. */
  outcomeWithoutActor: Outcome;
}

/**
 * Sends an intent that starts an operation, to an actor that is in view. Resolves when the operation
 * has ended and the window also shows the state that it has left, or when the host refuses it.
 */
export async function runOperation<T extends WindowMachineTypes, Outcome>(
  actor: RemoteActorStore<T>,
  intent: T["intent"],
  { expected, outcomeIn, outcomeWithoutActor }: OperationOptions<T, Outcome>,
): Promise<{ outcome: Outcome } | { refusal: string }> {
  const requestIdentity = {
    requestId: defaultIdSource.next("request"),
    messageId: defaultIdSource.next("request-message"),
    idempotencyKey: defaultIdSource.next("request-idempotency"),
  };
  const { requestId } = requestIdentity;
  const { promise: ended, resolve: end } = Promise.withResolvers<Outcome>();
  let told: { outcome: Outcome; position: RemoteActorPosition } | null = null;
  let isAccepted = false;

  const check = () => {
    const view = actor.getView();
    const isUnavailable = view.snapshot.kind === "unavailable";
    const shown = outcomeIn(view.state, requestId);
    if (shown !== undefined) end(shown);
    else if (told && (isUnavailable || hasReached(view, told.position))) end(told.outcome);
    else if (isAccepted && isUnavailable && view.connection === "ready") end(outcomeWithoutActor);
  };
  const unsubscribe = actor.subscribe(check);
  const stopListening = actor.subscribeOperationOutcome(requestId, (outcome, position) => {
    told = { outcome: outcome as Outcome, position };
    check();
  });
  try {
    const receipt = await actor.dispatch(intent, { expected, requestIdentity });
    if (receipt.kind !== "applied") return { refusal: String(receipt.reason) };
    isAccepted = true;
    check();
    return { outcome: await ended };
  } finally {
    unsubscribe();
    stopListening();
  }
}

function hasReached(
  { snapshot }: RemoteActorView,
  { actorInstanceId, snapshotRevision }: RemoteActorPosition,
): boolean {
  return (
    snapshot.kind === "available" &&
    snapshot.observedRevision.actorInstanceId === actorInstanceId &&
    snapshot.observedRevision.revision >= snapshotRevision
  );
}
