/*
 * Subscribes to the test events and turns them into atom updates. Output chunks are buffered per
 * app and written in batches, whoever started the run. Run state is begun and finished here only
 * for agent runs, whose start event is remembered until the matching end arrives.
 */
import { type QueryClient, useQueryClient } from "@tanstack/react-query";
import { useStore } from "jotai";
import { useEffect } from "react";
import type { TestOutputEvent, TestRunStateEvent } from "#bridge/contracts/tests.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { appendTestOutputAtom, clearTestOutputAtom, updateTestRunStateAtom } from "./atoms.ts";
import { beginTestRun, finishTestRun, type TestRun } from "./run-state.ts";
import { knownSpecs, testSpecsQuery } from "./specs-query.ts";

const outputIntervalMs = 100;

/** Collects the output of every test run, and the results of those that the agent starts. */
export function useTestRunOutput(): void {
  const store = useStore();
  const queryClient = useQueryClient();
  useEffect(() => followTestRuns(store, queryClient), [store, queryClient]);
}

function followTestRuns(store: ReturnType<typeof useStore>, queryClient: QueryClient) {
  const buffered = new Map<number, string>();
  const agentRuns = new Map<number, TestRun>();
  let timer: ReturnType<typeof setTimeout> | undefined;

  // Also called directly at teardown, so it cancels a waiting timer itself.
  function flush(): void {
    clearTimeout(timer);
    timer = undefined;
    for (const [appId, text] of buffered) store.set(appendTestOutputAtom, appId, text);
    buffered.clear();
  }

  function onOutput({ appId, chunk, phase }: TestOutputEvent): void {
    buffered.set(appId, (buffered.get(appId) ?? "") + chunk);
    // One timer serves all apps. Later chunks do not postpone it, so steady output still appears
    // about every 100 ms.
    timer ??= setTimeout(flush, outputIntervalMs);
    // The phase is not buffered: the first chunk marked "running" ends the set-up at once.
    store.set(updateTestRunStateAtom, appId, (state) =>
      state.phase === "setup" && phase === "running" ? { ...state, phase } : state,
    );
  }

  function onStarted(event: TestRunStateEvent): void {
    const { appId } = event;
    // Text of the previous run that still waits in the buffer would otherwise be written after the
    // output is cleared.
    buffered.delete(appId);
    store.set(clearTestOutputAtom, appId);
    // A panel begins and finishes its own run.
    if (event.source !== "agent") return;
    // The event object itself identifies the run. The end arrives as a different object, so
    // `finishTestRun` has to be given this one.
    agentRuns.set(appId, event);
    const specs = knownSpecs(queryClient, appId);
    store.set(updateTestRunStateAtom, appId, (state) => beginTestRun(state, specs, event));
  }

  function onFinished(event: TestRunStateEvent): void {
    const { appId } = event;
    const run = agentRuns.get(appId);
    if (!run || event.source !== "agent") return;
    agentRuns.delete(appId);
    const finish = () =>
      store.set(updateTestRunStateAtom, appId, (state) =>
        finishTestRun(state, knownSpecs(queryClient, appId), run, event),
      );
    // Shows the results without waiting for the query. The finished state keeps `run`, so the
    // second call is accepted too, unless another run has begun meanwhile.
    finish();
    // Once more with the specs that the agent has just written.
    void queryClient.prefetchQuery(testSpecsQuery(appId)).then(finish);
  }

  const subscriptions = [
    ipcClient.events.tests.onOutput(onOutput),
    ipcClient.events.tests.onRunState((event) =>
      event.state === "started" ? onStarted(event) : onFinished(event),
    ),
  ];
  // Unsubscribing comes first, so no new chunk can start a timer after the last flush.
  return () => {
    for (const unsubscribe of subscriptions) unsubscribe();
    flush();
  };
}
