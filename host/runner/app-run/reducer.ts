/*
 * Works out how an event moves an app's run, without carrying anything out: the result holds the
 * next run, perhaps a command, and flags for the preview, or the reason why the event is ignored.
 * Intents get their reference here and lead to `starting` or `stopping`. What the host then
 * reports takes the run further, provided that it carries the reference of the current run.
 */
import type { AppRunIntent } from "#bridge/shared/machines/app-run.ts";
import { deepEqual } from "#bridge/shared/state/transition.ts";
import {
  type AppRunCommand,
  type AppRunEvent,
  type AppRunHostEvent,
  appRunInvocationRefForIntent,
  type AppRunProcessState,
  type AppRunState,
  isRunOf,
  type RestartOptions,
} from "./state.ts";

/** How an event moves the run, or why it does not. */
export type RunStep =
  | {
      run: AppRunProcessState;
      /**
       * Left out where the host only reports what has already happened.
       */
      command?: AppRunCommand;
      reloadsPreview?: boolean;
      updatesPages?: boolean;
      changesFiles?: boolean;
    }
  | { ignored: "stale-operation" | "no-change" | "invalid-in-current-state" };

const stale: RunStep = { ignored: "stale-operation" };

export function appRunStateReducer(appId: number, state: AppRunState, event: AppRunEvent): RunStep {
  const run = state.runState;
  // Only reports of the host have this field. A stop names its target in `activeInvocationRef` and
  // is dealt with below.
  if ("invocationRef" in event)
    return event.invocationRef.entityKey === appId ? reduceHostEvent(run, event) : stale;
  if (event.type === "MANUAL_RELOAD") return reload(run);

  const invocationRef = appRunInvocationRefForIntent(appId, state, event);
  const { startedAt, requestId = event.operationId } = event;
  if (event.type === "STOP_REQUESTED") {
    // If a restart has replaced the run that the stop was meant for, the new run goes on.
    if (!isRunOf(run, event.activeInvocationRef)) return stale;
    return {
      run: { type: "stopping", invocationRef, startedAt },
      command: { type: "stop", invocationRef, requestId },
    };
  }
  const operation = event.type === "START" ? "run" : event.operation;
  const options = optionsOf(event);
  return {
    run: { type: "starting", invocationRef, operation, startedAt, pendingUrl: null },
    command: { type: "start", invocationRef, operation, startedAt, options, requestId },
  };
}

function optionsOf(intent: Extract<AppRunIntent, { type: "START" | "RESTART" }>): RestartOptions {
  // Without options of its own, a restart removes `node_modules` and a start keeps them.
  if ("options" in intent) return intent.options;
  return { removeNodeModules: intent.type === "RESTART", recreateSandbox: false };
}

function reduceHostEvent(run: AppRunProcessState, event: AppRunHostEvent): RunStep {
  const { invocationRef } = event;
  // Has to come before the comparison with the current run: this event brings the reference of a
  // new run and would be stale there.
  if (event.type === "EXTERNAL_RESTART_STARTED") {
    const { operation, startedAt } = event;
    return { run: { type: "starting", invocationRef, operation, startedAt, pendingUrl: null } };
  }
  if (run.type !== "idle" && !isRunOf(run, invocationRef)) return stale;

  switch (event.type) {
    case "PROCESS_SPAWNED":
      // If the address came first, it has waited in `pendingUrl` and the preview loads it now. A
      // first start without one reloads nothing until `PROXY_READY` comes.
      if (run.type !== "starting") return stale;
      return {
        run: { type: "ready", invocationRef, url: run.pendingUrl },
        reloadsPreview: run.pendingUrl !== null || run.operation !== "run",
      };
    case "PROCESS_FAILED":
      if (run.type !== "starting") return stale;
      return {
        run: { type: "errored", invocationRef, error: event.error },
        reloadsPreview: run.operation !== "run",
      };
    case "PROCESS_STOPPED":
      if (run.type !== "stopping") return stale;
      return { run: { type: "stopped", invocationRef, exitCode: null, timestamp: null } };
    case "PROCESS_STOP_FAILED":
      if (run.type !== "stopping") return stale;
      return { run: { type: "errored", invocationRef, error: event.error } };
    case "PROCESS_EXITED": {
      // A late exit must not overwrite the error or the end already recorded. During `stopping` it
      // does end the run, and a `PROCESS_STOPPED` after it is stale.
      if (run.type === "idle" || run.type === "stopped" || run.type === "errored")
        return { ignored: "invalid-in-current-state" };
      const { exitCode, timestamp } = event;
      return { run: { type: "stopped", invocationRef, exitCode, timestamp } };
    }
    case "PROXY_READY":
      return applyProxyUrl(run, event);
    case "HMR_DETECTED":
      return run.type === "idle" ? stale : { run, updatesPages: true };
    case "FILES_CHANGED":
      if (run.type === "idle") return stale;
      return event.reachPages ? { run, changesFiles: true } : { run, reloadsPreview: true };
    default:
      // Fails to compile if an event type is added without a case of its own.
      event.type satisfies "RELOAD_COMPLETED";
      if (run.type !== "reloading") return stale;
      return { run: { type: "ready", invocationRef, url: run.url } };
  }
}

function applyProxyUrl(
  run: AppRunProcessState,
  { invocationRef, url }: Extract<AppRunHostEvent, { type: "PROXY_READY" }>,
): RunStep {
  if (run.type === "stopping") return stale;
  // The address alone does not make the run ready; it is kept until the process is reported as
  // spawned.
  if (run.type === "starting")
    return deepEqual(run.pendingUrl, url)
      ? { ignored: "no-change" }
      : { run: { ...run, pendingUrl: url } };
  // Stays in `reloading`, so that `RELOAD_COMPLETED` still applies and takes over the new address.
  if (run.type === "reloading") return { run: { ...run, url }, reloadsPreview: true };
  // Also after a start that has timed out: its server has come up after all.
  return { run: { type: "ready", invocationRef, url }, reloadsPreview: true };
}

function reload(run: AppRunProcessState): RunStep {
  // Without a ready server there is nothing to command, but the preview is loaded again all the
  // same.
  if (run.type !== "ready") return { run, reloadsPreview: true };
  return {
    run: { ...run, type: "reloading" },
    command: { type: "reload", invocationRef: run.invocationRef },
    reloadsPreview: true,
  };
}
