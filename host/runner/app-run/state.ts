import { isSameInvocationRef } from "#bridge/shared/invocation-ref.ts";
import type {
  AppRunIntent,
  AppRunInvocationRef,
  AppRunOperationOutcome,
  AppRunSnapshot,
  AppRunUrl,
  AppRunWindowTypes,
} from "#bridge/shared/machines/app-run.ts";
import type { WireError } from "#bridge/shared/machines/wire-error.ts";
import type { OperationOutcome } from "#host/machines/tracked-operation.ts";

type StartOperation = "run" | "restart" | "rebuild";

export interface RestartOptions {
  removeNodeModules: boolean;
  recreateSandbox: boolean;
}

/** The operation that a run belongs to. An event that names another one is stale. */
interface Invoked {
  invocationRef: AppRunInvocationRef;
}

export type AppRunProcessState =
  | { type: "idle" }
  | (Invoked &
      (
        | {
            type: "starting";
            operation: StartOperation;
            startedAt: number;
            pendingUrl: AppRunUrl | null;
          }
        | { type: "ready"; url: AppRunUrl | null }
        | { type: "reloading"; url: AppRunUrl | null }
        | { type: "stopping"; startedAt: number }
        | { type: "stopped"; exitCode: number | null; timestamp: number | null }
        | { type: "errored"; error: WireError }
      ));

export interface AppRunState {
  runState: AppRunProcessState;
  previewReloadEpoch: number;
  hotUpdates: number;
  fileChanges: number;
  /** An exit of the current process that came when the run had failed or stopped already. */
  observedExit: AppRunSnapshot["exit"];
  /** A start that has failed while its process may live on; the next START takes it over. */
  reusableStartInvocation: AppRunInvocationRef | null;
  lastSettlement: AppRunSnapshot["lastSettlement"];
}

export const initialAppRunState: AppRunState = {
  runState: { type: "idle" },
  previewReloadEpoch: 0,
  hotUpdates: 0,
  fileChanges: 0,
  observedExit: null,
  reusableStartInvocation: null,
  lastSettlement: null,
};

/** Who waits for the end; without it, nobody but the invocation itself. */
interface Requested {
  requestId?: string | undefined;
}

export type AppRunHostEvent = Invoked &
  (
    | { type: "EXTERNAL_RESTART_STARTED"; operation: "restart" | "rebuild"; startedAt: number }
    | ({ type: "PROCESS_SPAWNED" } & Requested)
    | ({ type: "PROCESS_FAILED"; error: WireError; runtimeMayBeLive?: boolean } & Requested)
    | ({ type: "PROCESS_STOPPED" } & Requested)
    | ({ type: "PROCESS_STOP_FAILED"; error: WireError } & Requested)
    | { type: "PROCESS_EXITED"; exitCode: number | null; timestamp: number }
    | { type: "PROXY_READY"; url: AppRunUrl }
    | { type: "HMR_DETECTED" }
    | { type: "FILES_CHANGED"; reachPages: boolean }
    | { type: "RELOAD_COMPLETED" }
  );

export type AppRunEvent = (AppRunIntent & Requested) | AppRunHostEvent;

export type AppRunCommand = Invoked &
  (
    | ({
        type: "start";
        operation: StartOperation;
        startedAt: number;
        options: RestartOptions;
      } & Requested)
    | ({ type: "stop" } & Requested)
    | { type: "reload" }
  );

export interface AppRunTypes extends AppRunWindowTypes {
  state: AppRunState;
  event: AppRunEvent;
  command: AppRunCommand;
  outcome: OperationOutcome<AppRunOperationOutcome>;
}

export function isRunOf(run: AppRunProcessState, invocationRef: AppRunInvocationRef): boolean {
  return run.type !== "idle" && isSameInvocationRef(run.invocationRef, invocationRef);
}

/** What still comes in while a deletion or a reset waits for the work under way. */
export function isAppRunProcessEvent({ type }: AppRunEvent): boolean {
  return type.startsWith("PROCESS_") || type === "PROXY_READY";
}

/** A START stays with the process that is there; every other request begins anew. */
export function appRunInvocationRefForIntent(
  appId: number,
  { runState: run, reusableStartInvocation }: AppRunState,
  { type, operationId }: AppRunIntent,
): AppRunInvocationRef {
  if (type === "START") {
    if (run.type === "ready" || run.type === "reloading") return run.invocationRef;
    if (run.type === "errored" && reusableStartInvocation && isRunOf(run, reusableStartInvocation))
      return run.invocationRef;
  }
  return { kind: "app-run", entityKey: appId, operationId };
}
