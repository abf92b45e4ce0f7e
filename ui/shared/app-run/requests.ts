import type {
  AppRunIntent,
  AppRunOperationOutcome,
  AppRunSnapshot,
} from "#bridge/shared/machines/app-run.ts";

export interface RestartOptions {
  removeNodeModules: boolean;
  recreateSandbox: boolean;
}

/** What a view asks for; the intent also holds what the window knew at that moment. */
export type AppRunOperation = { startedAt: number } & (
  | { type: "START" | "REBUILD" | "STOP" }
  | { type: "RESTART"; options: RestartOptions }
);

/**
 * Returns null when there is nothing to do: for a stop when nothing runs, and for a start when the app
 * has its page. A start would load that anew in every window, and end what the user does there.
 */
export function buildIntent(
  operation: AppRunOperation,
  operationId: string,
  { invocationRef, phase, url }: AppRunSnapshot,
  expectedRevision: number,
): AppRunIntent | null {
  const begun = { operationId, startedAt: operation.startedAt };
  if (operation.type === "STOP")
    return (
      invocationRef && { type: "STOP_REQUESTED", ...begun, activeInvocationRef: invocationRef }
    );
  if (operation.type === "START" && phase === "ready" && url) return null;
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
    : // Not translated: a fault of the program.
      { kind: "failed", operation, error: error ?? { message: "App runtime operation failed" } };
}
