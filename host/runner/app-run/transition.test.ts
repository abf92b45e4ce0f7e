/*
 * Replays short event lists through the run's transition and checks the snapshot a window would
 * get. Each list is folded from the initial state, with every step put through
 * validateTransitionResult; the final state is then projected, parsed with the snapshot schema and
 * matched. Reducer, transition and projection are thus tested as one chain, without a process or a
 * clock.
 */
import { expect, test } from "vitest";
import { appRunSnapshotSchema, appRunWindowMachine } from "#bridge/shared/machines/app-run.ts";
import { validateTransitionResult } from "#bridge/shared/state/transition.ts";
import { projectAppRunSnapshot } from "./projection.ts";
import { type AppRunEvent, initialAppRunState } from "./state.ts";
import { appRunTransition } from "./transition.ts";

const key = { appId: 1 };
const ref = (operationId: string) => ({ kind: "app-run" as const, entityKey: 1, operationId });
const of = (operationId: string) => ({ invocationRef: ref(operationId) });
const begun = (operationId: string) => ({ operationId, startedAt: 1, expectedRevision: 0 });
const url = { appUrl: "proxy", originalUrl: "server", mode: "host" } as const;
const error = { message: "Timed out" };

const start = (id: string): AppRunEvent => ({ type: "START", ...begun(id) });
const rebuild = (id: string): AppRunEvent => ({
  type: "RESTART",
  operation: "rebuild",
  ...begun(id),
});
/**
 * The first id names the stop request itself, the second the run it is aimed at. They differ so
 * that a row can aim at a run that has since been replaced.
 */
const stop = (id: string, run: string): AppRunEvent => ({
  type: "STOP_REQUESTED",
  ...begun(id),
  activeInvocationRef: ref(run),
});
const proxy = (id: string): AppRunEvent => ({ type: "PROXY_READY", ...of(id), url });
const spawned = (id: string): AppRunEvent => ({ type: "PROCESS_SPAWNED", ...of(id) });
const exited = (id: string): AppRunEvent => ({
  type: "PROCESS_EXITED",
  ...of(id),
  exitCode: 1,
  timestamp: 5,
});
/**
 * With runtimeMayBeLive set, the failed start is remembered, and the next START keeps its ref
 * instead of taking its own.
 */
const failed = (id: string, runtimeMayBeLive = false): AppRunEvent => ({
  type: "PROCESS_FAILED",
  ...of(id),
  error,
  runtimeMayBeLive,
});
/**
 * The proxy reports before the spawn does, so the address has to wait: it stays null in the
 * snapshot until PROCESS_SPAWNED makes the run ready.
 */
const ready = [start("a"), proxy("a"), spawned("a")];

function snapshotAfter(events: AppRunEvent[]) {
  const state = events.reduce((previous, event) => {
    const result = appRunTransition(previous, event, key);
    validateTransitionResult(previous, event, result);
    return result.state;
  }, initialAppRunState);
  return appRunSnapshotSchema.parse(projectAppRunSnapshot(key.appId, 0, state));
}

// A row names only the fields it is about. In the row where the exit comes during the start, the
// exit stops run "a", yet the later failure of "a" must still settle the request, without turning
// the phase into errored.
test.each<[string, AppRunEvent[], object]>([
  ["nothing has happened", [], appRunWindowMachine.remote.unavailableSnapshot(key)],
  ["the address is hidden while the app starts", [start("a"), proxy("a")], { url: null }],
  ["a start ends", ready, { phase: "ready", url, previewReloadEpoch: 1 }],
  ["a start stays with a ready run", [...ready, start("b")], { phase: "starting", ...of("a") }],
  ["a start takes over one that timed out", [start("a"), failed("a", true), start("b")], of("a")],
  ["but not one that has died", [start("a"), failed("a", true), exited("a"), start("b")], of("b")],
  [
    "the old process exits during a rebuild",
    [...ready, rebuild("b"), exited("a"), { type: "HMR_DETECTED", ...of("a") }],
    { phase: "starting", operation: "rebuild", exit: null, hotUpdates: 0 },
  ],
  [
    "an exit during the start still ends its request",
    [start("a"), exited("a"), failed("a")],
    { phase: "stopped", exit: { exitCode: 1 }, lastSettlement: { outcome: "failed", error } },
  ],
  [
    "an exit after a failure is shown with it",
    [start("a"), failed("a", true), exited("a"), exited("a")],
    { phase: "errored", operationError: error, exit: { exitCode: 1, timestamp: 5 } },
  ],
  [
    "a requested stop is no crash",
    [...ready, stop("b", "a"), exited("a"), proxy("a"), { type: "PROCESS_STOPPED", ...of("b") }],
    { phase: "stopped", exit: null },
  ],
  ["a stop of an overtaken run", [...ready, rebuild("b"), stop("c", "a")], { phase: "starting" }],
  ["the proxy is announced again", [...ready, proxy("a")], { url, previewReloadEpoch: 2 }],
  [
    "a reload of an idle app",
    [{ type: "MANUAL_RELOAD", ...begun("a") }],
    { phase: "idle", previewReloadEpoch: 1 },
  ],
])("%s", (_what, events, snapshot) => {
  // toMatchObject ignores fields that a row leaves out, so a change in those goes unnoticed here.
  expect(snapshotAfter(events)).toMatchObject(snapshot);
});
