import { ErrorKind, errorMessage, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { createInvocationRef, defaultIdSource } from "#bridge/shared/invocation-ref.ts";
import {
  appRunActorKey,
  type AppRunIntent,
  type AppRunInvocationRef,
  type AppRunOperationOutcome,
} from "#bridge/shared/machines/app-run.ts";
import { loadApp } from "#host/apps/app-records.ts";
import type { RunFence } from "#host/apps/services.ts";
import { mainActorHost } from "#host/machines/main-actor-host.ts";
import { admitTrackedOperation } from "#host/machines/tracked-operation.ts";
import { appRuntimeService, type ExternalLifecycleRequest } from "../servers/runtime-service.ts";
import { createAppRunMachine } from "./definition.ts";
import { appRunOperationOwner, appRunOperationRegistry, ignoredOutcome } from "./operations.ts";
import { AppRunOutputSink } from "./output-sink.ts";
import {
  type AppRunHostEvent,
  appRunInvocationRefForIntent,
  type AppRunProcessState,
  isAppRunProcessEvent,
  type RestartOptions,
} from "./state.ts";

export const appRunMachine = createAppRunMachine(appRuntimeService);

interface Begun {
  operationId: string;
  startedAt: number;
}

/** How host code reaches the runs of apps. Each operation resolves when it has ended. */
class AppRunController {
  getRunState(appId: number): AppRunProcessState {
    return actorOf(appId).getSnapshot().runState;
  }

  dispatchStart(appId: number, begun: Begun): Promise<void> {
    return dispatchAndWait(appId, { type: "START", ...begun, expectedRevision: 0 });
  }

  dispatchRestart(
    appId: number,
    { operationId, startedAt, ...options }: Begun & RestartOptions,
  ): Promise<void> {
    const begun = { operationId, startedAt, expectedRevision: 0 };
    return dispatchAndWait(appId, { type: "RESTART", operation: "restart", options, ...begun });
  }

  dispatchStop(
    appId: number,
    stop: Begun & { activeInvocationRef: AppRunInvocationRef },
  ): Promise<void> {
    return dispatchAndWait(appId, { type: "STOP_REQUESTED", ...stop });
  }

  /** Restarts or rebuilds an app for an agent's tool or after a change of version. */
  executeExternalLifecycle(request: Omit<ExternalLifecycleRequest, "output">): Promise<void> {
    return trackExternalWork(request.appId, (output) =>
      appRuntimeService.executeExternalLifecycle({ ...request, output }),
    );
  }

  /** For a caller that holds the app's runtime lock and stops and starts the server by itself. */
  executeAlreadyLockedExternalRestart<T>(
    appId: number,
    work: (output: AppRunOutputSink) => Promise<T>,
  ): Promise<T> {
    return trackExternalWork(appId, async (output, send) => {
      const { invocationRef } = output;
      const startedAt = Date.now();
      send({ type: "EXTERNAL_RESTART_STARTED", invocationRef, operation: "restart", startedAt });
      try {
        const result = await work(output);
        send({ type: "PROCESS_SPAWNED", invocationRef });
        return result;
      } catch (error) {
        send({ type: "PROCESS_FAILED", invocationRef, error: { message: errorMessage(error) } });
        throw error;
      }
    });
  }

  /** Closes the runs of an app before its deletion, or those of all apps before a reset. */
  beginFence(appId: number | "all"): RunFence {
    const policy = { allowDuringDrain: isAppRunProcessEvent };
    const fence =
      appId === "all"
        ? mainActorHost.beginMachineFence(appRunMachine, policy)
        : mainActorHost.beginFence(appRunMachine, { ...policy, key: appRunActorKey(appId) });
    // A deletion can still be refused, and the app's machine must then know that its restart ended.
    if (appId === "all") appRuntimeService.cleanup(appId);
    appRuntimeService.cancelStarts(appId);
    return fence;
  }

  /** Ends the actor of an app that is gone, or all actors; whoever waits for one is told. */
  dispose(appId: number | "all"): Promise<void> {
    return appId === "all"
      ? mainActorHost.disposeMachine(appRunMachine.id)
      : mainActorHost.entityDeleted(appRunMachine.id, appRunActorKey(appId));
  }
}

export const appRunController = new AppRunController();

function actorOf(appId: number) {
  loadApp(appId);
  return mainActorHost.ensure(appRunMachine, appRunActorKey(appId));
}

/** Runs work under a new invocation of the app's run; a fence waits for it. */
async function trackExternalWork<T>(
  appId: number,
  work: (output: AppRunOutputSink, send: (event: AppRunHostEvent) => void) => Promise<T>,
): Promise<T> {
  const actor = actorOf(appId);
  const sink = actor.captureSink({ revisionPolicy: "allow-advance" });
  const invocationRef = createInvocationRef("app-run", appId, defaultIdSource);
  const output = new AppRunOutputSink(invocationRef, sink.send);
  return actor.trackCaptured(sink, () => work(output, sink.send));
}

async function dispatchAndWait(appId: number, intent: AppRunIntent): Promise<void> {
  const actor = actorOf(appId);
  const registry = appRunOperationRegistry;
  const requestId = defaultIdSource.next("app-run-ipc-request");
  const owner = appRunOperationOwner(appId, actor.getMetadata(), "main-ipc");
  const receipt = () => ({ actor: actor.getMetadata(), acknowledgedAt: Date.now() });
  const admission = admitTrackedOperation({
    registry,
    identity: { requestId, fingerprint: JSON.stringify({ appId, intent }), owner },
    createInvocationRef: () => appRunInvocationRefForIntent(appId, actor.getSnapshot(), intent),
    enqueue: () => actor.enqueue({ ...intent, requestId }),
    receiptOnEnqueueFailure: receipt,
  });
  const { invocationRef, settled } = admission.operation;
  const verdict = admission.kind === "enqueued" ? await admission.enqueueResult.settled : null;
  if (verdict?.kind === "failed")
    registry.rollbackAdmission(requestId, invocationRef, verdict.error);
  if (verdict?.kind === "ignored")
    registry.settle(requestId, invocationRef, ignoredOutcome(verdict.reason), receipt());
  if (verdict?.kind === "disposed") registry.settleActor(owner.actorInstanceId);
  throwUnlessSucceeded((await settled).outcome);
}

function throwUnlessSucceeded(outcome: AppRunOperationOutcome): void {
  if (outcome.kind === "failed") {
    const { message, kind } = outcome.error;
    throw kind ? new VelkrinStudioError(message, kind) : new Error(message);
  }
  if (outcome.kind === "cancelled") {
    const message =
      outcome.reason === "superseded"
        ? "App run request was superseded"
        : "App run actor was disposed";
    throw new VelkrinStudioError(message, ErrorKind.Precondition);
  }
}
