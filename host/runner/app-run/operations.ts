import { errorMessage } from "#bridge/shared/errors.ts";
import type { AppRunOperationOutcome } from "#bridge/shared/machines/app-run.ts";
import type { DisposalScope } from "#host/machines/operation-records.ts";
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

/** Names the machine as the owner of its operations. */
export const appRunOperationHost = "main-remote-machine-host";
