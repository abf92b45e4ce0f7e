import { ErrorKind, errorMessage } from "#bridge/shared/errors.ts";
import {
  type AppRunOperationOutcome,
  appRunWindowMachine,
} from "#bridge/shared/machines/app-run.ts";
import type { ActorMetadata } from "#host/machines/definition.ts";
import type { DisposalScope, OperationOwner } from "#host/machines/operation-records.ts";
import { OperationRegistry } from "#host/machines/operation-registry.ts";

type CancelReason = Extract<AppRunOperationOutcome, { kind: "cancelled" }>["reason"];

const disposalReasons: Record<DisposalScope, CancelReason> = {
  actor: "actor-disposed",
  key: "app-disposed",
  machine: "machine-disposed",
  host: "host-disposed",
  "window-session": "window-disposed",
};

const cancelled = (reason: CancelReason): AppRunOperationOutcome => ({ kind: "cancelled", reason });

/** The starts, restarts and stops whose end somebody waits for. */
export const appRunOperationRegistry = new OperationRegistry<AppRunOperationOutcome>({
  maxUnresolved: 256,
  maxSettledReplay: 0,
  now: Date.now,
  disposalOutcome: (scope) => cancelled(disposalReasons[scope]),
  supersededOutcome: () => cancelled("superseded"),
  enqueueFailureOutcome: (error) => ({
    kind: "failed",
    operation: "run",
    error: { message: errorMessage(error) },
  }),
});

/** The owner of the operations that a window, or host code, asks of an app's actor. */
export function appRunOperationOwner(
  appId: number,
  actor: ActorMetadata,
  windowSessionId: string,
): OperationOwner {
  return {
    hostId: "main-remote-machine-host",
    machineId: appRunWindowMachine.id,
    keyId: String(appId),
    actorInstanceId: actor.actorInstanceId,
    actorRevision: actor.snapshotRevision,
    windowSessionId,
  };
}

/** The outcome of a request that the machine has ignored. Only a stop can come too late. */
export const ignoredOutcome = (reason: string): AppRunOperationOutcome => ({
  kind: "failed",
  operation: "stop",
  error: { message: `App run request was ignored: ${reason}`, kind: ErrorKind.Conflict },
});
