import type {
  AppRunIntent,
  AppRunOperationOutcome,
  AppRunSnapshot,
} from "#bridge/shared/machines/app-run.ts";
import type {
  FailureClass,
  PreparedRequest,
  RequestSettlement,
} from "#ui/machines/prepared-request/prepared-request.ts";
import { RemoteMachineTransportError } from "#ui/machines/transport-error.ts";

export interface RestartOptions {
  removeNodeModules: boolean;
  recreateSandbox: boolean;
}

/** What a view asks for; the intent also holds what the window knew at that moment. */
export type AppRunOperation = { startedAt: number } & (
  | { type: "START" | "REBUILD" | "STOP" }
  | { type: "RESTART"; options: RestartOptions }
);

export type AppRunRequest = PreparedRequest<unknown, string, AppRunOperationOutcome>;
export type AppRunSettlement = RequestSettlement<string, AppRunOperationOutcome>;

/** Returns null for a stop when nothing runs. */
export function buildIntent(
  operation: AppRunOperation,
  operationId: string,
  { invocationRef }: AppRunSnapshot,
  expectedRevision: number,
): AppRunIntent | null {
  const begun = { operationId, startedAt: operation.startedAt };
  if (operation.type === "STOP")
    return (
      invocationRef && { type: "STOP_REQUESTED", ...begun, activeInvocationRef: invocationRef }
    );
  const fields = { ...begun, expectedRevision };
  if (operation.type === "RESTART")
    return { type: "RESTART", operation: "restart", options: operation.options, ...fields };
  return operation.type === "START"
    ? { type: "START", ...fields }
    : { type: "RESTART", operation: "rebuild", ...fields };
}

/** The outcome that a snapshot shows for one of the ids. */
export function settledOutcome(
  { lastSettlement }: AppRunSnapshot,
  ids: readonly string[],
): AppRunOperationOutcome | undefined {
  if (!lastSettlement || !ids.includes(lastSettlement.operationId)) return undefined;
  const { kind: operation, outcome, error } = lastSettlement;
  return outcome === "succeeded"
    ? { kind: "succeeded", operation }
    : { kind: "failed", operation, error: error ?? { message: "App runtime operation failed" } };
}

/** After a lost connection the host may still carry the operation out. */
export function classifyFailure(error: unknown): FailureClass {
  const isDisconnect =
    error instanceof RemoteMachineTransportError &&
    (error.code === "disconnected" || error.code === "renderer-destroyed");
  return isDisconnect
    ? { kind: "disconnect", retryable: false, admission: "unknown" }
    : { kind: "unexpected" };
}

export function classifyAppRunOutcome(outcome: AppRunOperationOutcome) {
  if (outcome.kind !== "cancelled") return outcome;
  return { kind: outcome.reason === "superseded" ? "superseded" : "cancelled" } as const;
}
