/*
 * Turns an intent of the window into the envelope that is dispatched to a remote actor, or throws
 * when the intent can't be sent. The intent goes through the actor's event codec first, and the
 * parsed result is what is judged and sent. Then the intent's policy picks the revision that the
 * envelope expects. A definition without `remoteIntent` has no policies, so its envelope carries
 * the last observed revision as it is.
 */
import type { IdSource } from "#bridge/shared/invocation-ref.ts";
import {
  intentPolicy,
  type RequestIdentity,
  type WindowMachineTypes,
} from "#bridge/shared/machines/window-machine.ts";
import type { RemoteDispatchEnvelope } from "#bridge/shared/remote-protocol/records.ts";
import type { ObservedActorRevision, RemoteActorStore } from "./remote-actor-store.ts";
import { RemoteMachineTransportError } from "./transport-error.ts";

/** What the window had seen when it decided on the intent. */
export type ObservedRevision =
  | ObservedActorRevision
  | { readonly kind: "domain"; readonly name: string; readonly revision: number };

export interface DispatchOptions {
  expected?: ObservedRevision;
  /** Identifies a request that may be sent again. */
  requestIdentity?: Omit<RequestIdentity, "windowSessionId">;
  messageId?: string;
  correlationId?: string;
  causationId?: string;
}

/** Checks the intent and names what it relies on. */
export function createDispatchEnvelope<T extends WindowMachineTypes>(
  store: RemoteActorStore<T>,
  intent: T["intent"],
  options: DispatchOptions,
  ids: IdSource,
): RemoteDispatchEnvelope {
  const { id, remote, remoteIntent } = store.definition;
  const observed = store.getObservedRevision();
  // Only definitions with `remoteIntent` have to wait for the bootstrap. For the others a missing
  // revision just leaves both expectation fields undefined.
  if (remoteIntent && !observed)
    throw new RemoteMachineTransportError(
      "invalid-payload",
      "Remote dispatch requires a completed subscription bootstrap",
    );
  const checked = remote.eventCodec.safeParse(intent);
  if (!checked.success)
    throw new RemoteMachineTransportError("invalid-payload", `Invalid event for ${id}`);

  const { requestIdentity } = options;
  const expected = remoteIntent ? expectationOf(store, checked.data, options.expected) : observed;
  // The fields of a request identity win over the loose options, so a request that is sent again
  // keeps its ids. A new message id is drawn only when neither gives one.
  return {
    ...store.address,
    messageId: requestIdentity?.messageId ?? options.messageId ?? ids.next(`${id}:message`),
    correlationId: requestIdentity?.requestId ?? options.correlationId,
    causationId: requestIdentity?.idempotencyKey ?? options.causationId,
    expectedActorInstanceId:
      expected?.kind === "actor" ? expected.actorInstanceId : observed?.actorInstanceId,
    expectedRevision: expected?.revision,
    encodedEvent: checked.data,
  };
}

/** By the policy of the intent; one that depends on nothing expects nothing. */
function expectationOf<T extends WindowMachineTypes>(
  store: RemoteActorStore<T>,
  intent: T["intent"],
  expected: ObservedRevision | undefined,
): ObservedRevision | undefined {
  const policy = intentPolicy(store.definition.remoteIntent, intent)?.observedRevision;
  // A revision of another domain proves nothing about this one, so it is dropped.
  if (policy?.kind === "domain")
    return expected?.kind === "domain" && expected.name === policy.name ? expected : undefined;
  if (policy?.kind !== "actor") return undefined;
  if (expected?.kind === "actor") return expected;
  const observed = store.getObservedRevision();
  const { expectedRevision } = intent as { expectedRevision?: unknown };
  // The intent may carry the revision it was decided on: with revision 7 observed and
  // `expectedRevision` 5, the envelope expects 5 of the observed actor instance.
  return observed && typeof expectedRevision === "number"
    ? { ...observed, revision: expectedRevision }
    : undefined;
}
