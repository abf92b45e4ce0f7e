/*
 * Builds a small counter machine in two forms, plain and with tracked operations, for tests. An
 * addition changes the count directly; work is recorded in the state, run as a command, and
 * counted when the runner sends its completion back as an event. In the tracked form the request
 * id travels with the event into the state, and the completing transition publishes an outcome
 * under that id, which settles the operation in the registry.
 */
import type { InvocationRef } from "#bridge/shared/invocation-ref.ts";
import {
  counterIntentContract,
  type CounterIntent,
  type CounterWindowTypes,
  counterWindowMachine,
  trackedCounterWindowMachine,
} from "#bridge/shared/test-support/counter-machine.ts";
import {
  appliedTransition,
  ignoredTransition,
  type TransitionResult,
} from "#bridge/shared/state/transition.ts";
import {
  defineFrameworkCoveredMachine,
  hostHeldLifecycle,
  type MachineDefinition,
} from "../definition.ts";
import { OperationRegistry } from "../operation-registry.ts";
import { createOperationOutcomePublisher, type OperationOutcome } from "../tracked-operation.ts";

// A counter, for tests of everything around machines.

interface CounterState {
  count: number;
  /** Who waits for the work that has not ended, by operation. */
  working: Readonly<Record<string, string>>;
}

/**
 * WORK_DONE comes from the command runner, after the work has ended.
 */
type CounterEvent =
  | Extract<CounterIntent, { type: "ADD" }>
  | { type: "WORK"; operationId: string; requestId?: string }
  | { type: "WORK_DONE"; operationId: string };

export interface CounterTypes extends CounterWindowTypes {
  state: CounterState;
  event: CounterEvent;
  command: { operationId: string };
  outcome: OperationOutcome<CounterOutcome>;
}

type CounterOutcome = { ended: "done" | "cancelled" };

/**
 * Used both when an operation is admitted and when its outcome is published, so the two references
 * agree: work "a" on counter 1 has entityKey 1 and operationId "a" in both places.
 */
const workRef = (id: number, operationId: string): InvocationRef => ({
  kind: "counter-work",
  entityKey: id,
  operationId,
});

function counterTransition(
  state: CounterState,
  event: CounterEvent,
  { id }: CounterTypes["key"],
): TransitionResult<CounterState, CounterTypes["command"], CounterTypes["outcome"]> {
  if (event.type === "ADD") {
    if (event.by === 0) return ignoredTransition(state, "no-change");
    return appliedTransition({ ...state, count: state.count + event.by });
  }
  const { operationId } = event;
  if (event.type === "WORK") {
    // Looks for the key, not the value, since work that no request waits for is recorded as well.
    if (operationId in state.working) return ignoredTransition(state, "already-working");
    const working = { ...state.working, [operationId]: event.requestId ?? "" };
    return appliedTransition({ ...state, working }, [{ operationId }]);
  }
  // Splits the operation off into a copy and leaves the old state as it was. An id that is not
  // there gives undefined, so a second WORK_DONE for the same operation is ignored.
  const { [operationId]: requestId, ...working } = state.working;
  if (requestId === undefined) return ignoredTransition(state, "unknown-work");
  const outcome = {
    requestId,
    invocationRef: workRef(id, operationId),
    outcome: { ended: "done" as const },
  };
  // From count 2 with work "a" for request "r1", WORK_DONE leads to count 3, no work left and one
  // outcome for "r1". Without a waiting request the count still rises, but nothing is published.
  return appliedTransition({ count: state.count + 1, working }, [], requestId ? [outcome] : []);
}

/** `work` is what each "WORK" does; the default ends at once. */
export function createCounterMachine(
  work: (operationId: string) => Promise<void> = async () => {},
): MachineDefinition<CounterTypes> {
  return {
    id: counterWindowMachine.id,
    host: "main",
    initialState: () => ({ count: 0, working: {} }),
    transition: counterTransition,
    createCommandRunner:
      () =>
      async ({ operationId }, send) => {
        // If the work rejects, the next line is not reached and this runner sends no WORK_DONE.
        await work(operationId);
        send({ type: "WORK_DONE", operationId });
      },
    commandSinkRevisionPolicy: "allow-advance",
    lifecycle: hostHeldLifecycle,
    remote: {
      ...counterWindowMachine.remote,
      // Windows see how many operations are under way, not which: work "a" and "b" together
      // becomes 2.
      projectSnapshot: ({ count, working }, _key, { snapshotRevision }) => ({
        count,
        working: Object.keys(working).length,
        revision: snapshotRevision,
      }),
      // Neither check refuses anything, so every window may subscribe and dispatch.
      authorizeSubscribe: () => {},
      authorizeDispatch: () => {},
    },
  };
}

/** The counter with tracked work, and the registry that knows the work under way. */
export function createTrackedCounterMachine(work?: (operationId: string) => Promise<void>) {
  const operations = new OperationRegistry<CounterOutcome>({
    maxUnresolved: 256,
    maxSettledReplay: 0,
    now: Date.now,
    // All three early endings count as "cancelled"; "done" comes only from the transition.
    disposalOutcome: () => ({ ended: "cancelled" }),
    supersededOutcome: () => ({ ended: "cancelled" }),
    enqueueFailureOutcome: () => ({ ended: "cancelled" }),
  });
  const counter = createCounterMachine(work);
  const machine = defineFrameworkCoveredMachine<CounterTypes>({
    ...counter,
    id: trackedCounterWindowMachine.id,
    // The receipt is made when the outcome is published and carries the actor's metadata of that
    // moment.
    createOutcomePublisher: ({ getMetadata }) =>
      createOperationOutcomePublisher(operations, () => ({
        actor: getMetadata(),
        acknowledgedAt: Date.now(),
      })),
    lifecycle: {
      ...counter.lifecycle,
      // Ends what is unresolved for this actor instance, since no later transition of it could.
      settleWaiters: ({ metadata }) => void operations.settleActor(metadata.actorInstanceId),
    },
    remoteIntent: {
      ...counterIntentContract,
      // The transition has only the event to learn the request id from, and needs it to publish
      // the outcome later. An ADD gets the field too, but its branch does not read it.
      toInternalEvent: ({ intent, requestIdentity }) => ({
        ...intent,
        requestId: requestIdentity?.requestId,
      }),
    },
    remoteOperation: {
      prepare: ({ key, event, requestIdentity, sender, actor, fingerprint }) => {
        // Only work with a request identity is tracked. An ADD is finished within its own
        // transition and leaves nothing to wait for.
        if (event.type !== "WORK" || !requestIdentity) return undefined;
        return {
          registry: operations,
          identity: {
            requestId: requestIdentity.requestId,
            fingerprint,
            owner: {
              hostId: "main",
              machineId: trackedCounterWindowMachine.id,
              keyId: String(key.id),
              actorInstanceId: actor.actorInstanceId,
              actorRevision: actor.snapshotRevision,
              windowSessionId: sender.windowSessionId,
            },
          },
          createInvocationRef: () => workRef(key.id, event.operationId),
        };
      },
      disposeWindowSession: (id) => void operations.settleWindowSession(id),
    },
  });
  return { machine, operations };
}
