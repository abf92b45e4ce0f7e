/*
 * Turns the state of a run into the flat snapshot that windows get. Fields that the current phase
 * does not have become null, so that a window need not know the shape of each phase.
 */
import type { AppRunSnapshot } from "#bridge/shared/machines/app-run.ts";
import type { AppRunProcessState, AppRunState } from "./state.ts";

/** What windows see of a run. */
export function projectAppRunSnapshot(
  appId: number,
  revision: number,
  state: AppRunState,
): AppRunSnapshot {
  const { runState: run, previewReloadEpoch, hotUpdates, fileChanges } = state;
  // An exit noted in the state itself goes before the one that the run holds.
  return {
    appId,
    revision,
    previewReloadEpoch,
    hotUpdates,
    fileChanges,
    phase: run.type,
    operation: operationOf(run),
    startedAt: "startedAt" in run ? run.startedAt : null,
    url: "url" in run ? run.url : null,
    operationError: run.type === "errored" ? run.error : null,
    exit: state.observedExit ?? exitOf(run),
    capabilities: capabilitiesOf(run),
    invocationRef: run.type === "idle" ? null : run.invocationRef,
    lastSettlement: state.lastSettlement,
  };
}

function operationOf(run: AppRunProcessState): AppRunSnapshot["operation"] {
  if (run.type === "starting") return run.operation;
  if (run.type === "reloading") return "reload";
  return run.type === "stopping" ? "stop" : null;
}

/** None after a stop that somebody has asked for. */
function exitOf(run: AppRunProcessState): AppRunSnapshot["exit"] {
  // The timestamp decides, since a process may also end without an exit code.
  if (run.type !== "stopped" || run.timestamp === null) return null;
  return { exitCode: run.exitCode, timestamp: run.timestamp };
}

/**
 * After an error both a start and a stop are possible, because the failed run may have left a
 * process behind.
 */
function capabilitiesOf({ type }: AppRunProcessState): AppRunSnapshot["capabilities"] {
  const isOver = type === "idle" || type === "stopped";
  const mayHaveProcess = !isOver && type !== "stopping";
  return {
    canStart: isOver || type === "errored",
    canRestart: mayHaveProcess,
    canRebuild: mayHaveProcess,
    canStop: mayHaveProcess,
    canReload: type === "ready",
  };
}
