import type { IdSource } from "#bridge/shared/invocation-ref.ts";
import type {
  RequestIdentity,
  WindowMachineTypes,
} from "#bridge/shared/machines/window-machine.ts";
import type {
  RemoteActorPosition,
  RemoteDispatchReceipt,
} from "#bridge/shared/remote-protocol/records.ts";
import type { ObservedRevision } from "../dispatch-envelope.ts";
import type { RemoteActorStore, RemoteActorView } from "../remote-actor-store.ts";
import {
  type Admitted,
  createPreparedRequestClient,
  type DispatchAnswer,
  type PreparedRequestClientOptions,
  type Refused,
  type RequestPolicy,
} from "./prepared-request.ts";
import { prepareRequestIdentity } from "./scope.ts";

interface PreparedIntent<Intent> {
  intent: Intent;
  expected?: ObservedRevision;
}

export interface CompletionAwareOptions<
  T extends WindowMachineTypes,
  Input,
  Admission,
  Refusal,
  Outcome,
>
  extends
    RequestPolicy,
    Pick<PreparedRequestClientOptions<Input, Admission, Refusal, Outcome>, "fingerprint"> {
  ids: IdSource;
  actor: RemoteActorStore<T>;
  /** Called once for each request, when the window knows the actor's state. */
  prepareIntent(
    input: Input,
    identity: RequestIdentity,
  ): PreparedIntent<T["intent"]> | Refused<Refusal>;
  admissionFromReceipt(
    receipt: RemoteDispatchReceipt,
  ): Pick<Admitted<Admission>, "kind" | "admission"> | Refused<Refusal>;
  /** Finds the end of the request in a state of the actor; nothing while it goes on. */
  selectOutcome(view: RemoteActorView<T["snapshot"]>, requestId: string): Outcome | undefined;
  /** Is notified of every new view while the request goes on. */
  observeView?(view: RemoteActorView<T["snapshot"]>): void;
  /** The outcome when the host has disposed of the actor. */
  outcomeOnUnavailable?(): Outcome;
}

/**
 * Makes requests that start an operation of an actor. Such a request ends with the operation, once
 * the window also shows the state that the operation has left.
 */
export function createCompletionAwareRequester<
  T extends WindowMachineTypes,
  Input,
  Admission,
  Refusal,
  Outcome,
>(options: CompletionAwareOptions<T, Input, Admission, Refusal, Outcome>) {
  const { actor, ids, prepareIntent, admissionFromReceipt, scope } = options;
  /** A request that is sent again is the same in every word. */
  const prepared = new WeakMap<RequestIdentity, ReturnType<typeof prepareIntent>>();

  const dispatchRequest = async (
    identity: RequestIdentity,
    input: Input,
    signal: AbortSignal,
  ): Promise<DispatchAnswer<Admission, Refusal, Outcome>> => {
    const lease = actor.retain();
    const operation = followOperation(options, identity.requestId);
    const stop = () => {
      operation.stop();
      lease.release();
    };
    signal.addEventListener("abort", stop);
    void operation.ended.then(stop);
    try {
      await lease.ready;
      signal.throwIfAborted();
      const request = prepared.get(identity) ?? prepareIntent(input, identity);
      prepared.set(identity, request);
      const answer = isRefused(request)
        ? request
        : admissionFromReceipt(
            await actor.dispatch(request.intent, {
              expected: request.expected,
              requestIdentity: identity,
            }),
          );
      if (isRefused(answer)) {
        stop();
        return answer;
      }
      operation.begin();
      return { ...answer, disposition: "fresh", settled: operation.ended };
    } catch (error) {
      stop();
      throw error;
    }
  };

  return createPreparedRequestClient({
    ...options,
    prepareIdentity: () => prepareRequestIdentity(ids, scope.windowSessionId),
    dispatchRequest,
  });
}

const isRefused = <Refusal>(answer: object): answer is Refused<Refusal> =>
  "kind" in answer && answer.kind === "refused";

type Completion<T extends WindowMachineTypes, Outcome> = Pick<
  CompletionAwareOptions<T, unknown, unknown, unknown, Outcome>,
  "actor" | "observeView" | "outcomeOnUnavailable" | "selectOutcome"
>;

/** The host tells the end of an operation by itself; the actor's state may tell it sooner. */
function followOperation<T extends WindowMachineTypes, Outcome>(
  { actor, observeView, outcomeOnUnavailable, selectOutcome }: Completion<T, Outcome>,
  requestId: string,
) {
  const { promise: ended, resolve: end } = Promise.withResolvers<Outcome>();
  let view = actor.getView();
  let told: { outcome: Outcome; position: RemoteActorPosition } | null = null;
  let hasBegun = false;

  const check = () => {
    const isNew = actor.getView() !== view;
    view = actor.getView();
    if (isNew) observeView?.(view);
    const isUnavailable = view.snapshot.kind === "unavailable";
    const shown = selectOutcome(view, requestId);
    if (shown !== undefined) end(shown);
    else if (told && (isUnavailable || hasReached(view, told.position))) end(told.outcome);
    else if (hasBegun && isUnavailable && view.connection === "ready" && outcomeOnUnavailable)
      end(outcomeOnUnavailable());
  };
  const unsubscribe = actor.subscribe(check);
  const stopListening = actor.subscribeOperationOutcome(requestId, (outcome, position) => {
    told = { outcome: outcome as Outcome, position };
    check();
  });
  check();

  return {
    ended,
    /** The host has taken the request. */
    begin() {
      hasBegun = true;
      check();
    },
    stop() {
      unsubscribe();
      stopListening();
    },
  };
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
