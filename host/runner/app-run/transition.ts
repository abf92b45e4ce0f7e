/*
 * Turns one event into the next run state, at most one command and at most one ending. The reducer
 * decides how the process moves; around it, appRunTransition keeps the counters, the memory of
 * late exits and reusable starts, and the last settlement. An event that the reducer ignores is
 * still applied if it ends a request of the current run or reports that run's exit.
 */
import type { AppRunKey, AppRunOperationOutcome } from "#bridge/shared/machines/app-run.ts";
import {
  appliedTransition,
  deepEqual,
  ignoredTransition,
  type TransitionResult,
} from "#bridge/shared/state/transition.ts";
import { appRunStateReducer } from "./reducer.ts";
import {
  type AppRunCommand,
  type AppRunEvent,
  type AppRunState,
  type AppRunTypes,
  isRunOf,
} from "./state.ts";

type Ending = AppRunTypes["outcome"] & {
  outcome: Exclude<AppRunOperationOutcome, { kind: "cancelled" }>;
};

export function appRunTransition(
  state: AppRunState,
  event: AppRunEvent,
  { appId }: AppRunKey,
): TransitionResult<AppRunState, AppRunCommand, AppRunTypes["outcome"]> {
  const step = appRunStateReducer(appId, state, event);
  // Compared with the run as it was before this event. Events without an invocationRef never count
  // as current.
  const isCurrent = "invocationRef" in event && isRunOf(state.runState, event.invocationRef);
  // A request ends also when the run has moved on, as when its process exits during the start.
  const ending = isCurrent ? endingOf(event) : null;
  const isLateExit = "ignored" in step && isCurrent && event.type === "PROCESS_EXITED";
  if ("ignored" in step && !ending && !isLateExit) return ignoredTransition(state, step.ignored);

  // An ignored step keeps the run and leaves the other fields undefined, so no counter moves and
  // no command goes out.
  const { run, command, reloadsPreview, updatesPages, changesFiles } =
    "ignored" in step ? { run: state.runState } : step;
  const next: AppRunState = {
    ...state,
    ...processMemory(event, isLateExit),
    runState: run,
    previewReloadEpoch: state.previewReloadEpoch + (reloadsPreview ? 1 : 0),
    hotUpdates: state.hotUpdates + (updatesPages ? 1 : 0),
    fileChanges: state.fileChanges + (changesFiles ? 1 : 0),
    lastSettlement: ending ? settlementOf(ending) : state.lastSettlement,
  };
  // Returning the old object when nothing differs keeps its identity, as when the same late exit
  // is reported twice.
  return appliedTransition(
    deepEqual(next, state) ? state : next,
    command ? [command] : [],
    ending ? [ending] : [],
  );
}

/** What an event changes in our knowledge of a process that may outlive its start. */
function processMemory(event: AppRunEvent, isLateExit: boolean): Partial<AppRunState> {
  switch (event.type) {
    case "START":
    case "RESTART":
    case "EXTERNAL_RESTART_STARTED":
      return { observedExit: null, reusableStartInvocation: null };
    case "PROCESS_EXITED": {
      const exit = { exitCode: event.exitCode, timestamp: event.timestamp };
      // Late or not, an exit means the process is gone, so no later START may take it over.
      return { observedExit: isLateExit ? exit : null, reusableStartInvocation: null };
    }
    case "PROCESS_FAILED":
      return { reusableStartInvocation: event.runtimeMayBeLive ? event.invocationRef : null };
    default:
      return {};
  }
}

function endingOf(event: AppRunEvent): Ending | null {
  const isStart = event.type === "PROCESS_SPAWNED" || event.type === "PROCESS_FAILED";
  if (!isStart && event.type !== "PROCESS_STOPPED" && event.type !== "PROCESS_STOP_FAILED")
    return null;
  // Without a requestId, the operation that owns the run is the one that gets settled.
  const { invocationRef, requestId = invocationRef.operationId } = event;
  const operation = isStart ? "run" : "stop";
  return {
    requestId,
    invocationRef,
    outcome:
      "error" in event
        ? { kind: "failed", operation, error: event.error }
        : { kind: "succeeded", operation },
  };
}

function settlementOf({ requestId, outcome }: Ending): AppRunState["lastSettlement"] {
  // Spreading false adds nothing, so a success has no error key at all.
  return {
    operationId: requestId,
    kind: outcome.operation,
    outcome: outcome.kind,
    ...(outcome.kind === "failed" && { error: outcome.error }),
  };
}
