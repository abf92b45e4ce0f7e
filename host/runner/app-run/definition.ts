/*
 * Puts together the machine that runs an app's development server: its state and transition, the
 * command runner that works on the runtime, the checks on what windows ask, and the registry of
 * those who wait for an outcome. A window's intent is compared with its key, turned into an
 * internal event that carries the request id and, unless it is a manual reload, prepared as a
 * tracked operation. Once a transition has been applied, the observer settles the waiters of a run
 * that another has replaced.
 */
import { authError, ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { isSameInvocationRef } from "#bridge/shared/invocation-ref.ts";
import { appRunIntentContract, appRunWindowMachine } from "#bridge/shared/machines/app-run.ts";
import { requireApp } from "#host/apps/app-records.ts";
import { defineFrameworkCoveredMachine, hostHeldLifecycle } from "#host/machines/definition.ts";
import { createOperationOutcomePublisher } from "#host/machines/tracked-operation.ts";
import { type AppRuntime, createAppRunCommandRunner } from "./command-runner.ts";
import { appRunOperationOwner, appRunOperationRegistry, ignoredOutcome } from "./operations.ts";
import { projectAppRunSnapshot } from "./projection.ts";
import {
  appRunInvocationRefForIntent,
  type AppRunState,
  type AppRunTypes,
  initialAppRunState,
  isRunOf,
} from "./state.ts";
import { appRunTransition } from "./transition.ts";

/** Decides, for each app, which start, restart or stop of its development server is current. */
export function createAppRunMachine(runtime: AppRuntime) {
  return defineFrameworkCoveredMachine<AppRunTypes>({
    id: appRunWindowMachine.id,
    host: "main",
    initialState: () => initialAppRunState,
    transition: appRunTransition,
    createCommandRunner: () => createAppRunCommandRunner(runtime),
    // A running command keeps reporting while other events change the state.
    commandSinkRevisionPolicy: "allow-advance",
    createObserver: () => ({
      onTransitionApplied: ({ previous, state }) => supersedeFormerRun(previous, state),
    }),
    createOutcomePublisher: ({ getMetadata }) =>
      createOperationOutcomePublisher(appRunOperationRegistry, () => ({
        actor: getMetadata(),
        acknowledgedAt: Date.now(),
      })),
    lifecycle: {
      ...hostHeldLifecycle,
      flushOnShutdown: true,
      // Goes by the actor instance and not by the app, so that waiters of another actor for the
      // same app are left alone.
      settleWaiters: ({ metadata }) =>
        void appRunOperationRegistry.settleActor(metadata.actorInstanceId),
      onDisposed: ({ key }) => runtime.cleanup(key.appId),
    },
    remote: {
      ...appRunWindowMachine.remote,
      projectSnapshot: (state, { appId }, { snapshotRevision }) =>
        projectAppRunSnapshot(appId, snapshotRevision, state),
      authorizeSubscribe: ({ key }) => requireApp(key.appId),
      // A window may still show a run that has been replaced. If it asks to stop run A while run B
      // is current, the request is refused and B goes on.
      authorizeDispatch: ({ key, event, currentState: { runState } }) => {
        requireApp(key.appId);
        if (event.type === "STOP_REQUESTED" && !isRunOf(runState, event.activeInvocationRef))
          throw authError("Cancellation does not target the active app run");
      },
    },
    remoteIntent: {
      ...appRunIntentContract,
      keyIntentRelationship: {
        kind: "validate",
        // With key 7, a stop whose reference has the `entityKey` 8 is refused as unauthorized.
        // Other intents pass here.
        validate: ({ appId }, intent) =>
          intent.type !== "STOP_REQUESTED" || intent.activeInvocationRef.entityKey === appId,
      },
      refusalMap: { keyIntentMismatch: "unauthorized" },
      toInternalEvent: ({ intent, requestIdentity }) => {
        // Starts, restarts and stops are tracked by their request id. A manual reload is not, and
        // may come without one.
        if (intent.type !== "MANUAL_RELOAD" && !requestIdentity)
          throw new VelkrinStudioError("App run request identity is missing", ErrorKind.Validation);
        return { ...intent, requestId: requestIdentity?.requestId };
      },
    },
    remoteOperation: {
      prepare: ({ key, intent, currentState, sender, actor, requestIdentity, fingerprint }) => {
        if (!requestIdentity || intent.type === "MANUAL_RELOAD") return undefined;
        const owner = appRunOperationOwner(key.appId, actor, sender.windowSessionId);
        return {
          registry: appRunOperationRegistry,
          identity: { requestId: requestIdentity.requestId, fingerprint, owner },
          // The reducer gets its reference from the same function, so that the run and its waiters
          // can be matched by it later.
          createInvocationRef: () => appRunInvocationRefForIntent(key.appId, currentState, intent),
        };
      },
      ignoredOutcome,
      disposeWindowSession: (windowSessionId) =>
        void appRunOperationRegistry.settleWindowSession(windowSessionId),
    },
  });
}

/** Nothing will report to those who wait for a run that another one has replaced. */
function supersedeFormerRun({ runState: former }: AppRunState, { runState }: AppRunState): void {
  // A run keeps its reference from one phase to the next, as from `starting` to `ready`, and its
  // waiters then stay.
  if (former.type === "idle" || isRunOf(runState, former.invocationRef)) return;
  appRunOperationRegistry.settleSuperseded(({ invocationRef }) =>
    isSameInvocationRef(invocationRef, former.invocationRef),
  );
}
