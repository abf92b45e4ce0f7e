/*
 * Runs the connection flows end to end through the real controller, with a test window that sends
 * requests and collects broadcasts. Controller, window and starters are shared by the tests, so
 * each test has to leave its provider in a state from which the next one can start.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  connectionFlowContracts,
  connectionFlowEvents,
} from "#bridge/contracts/connection-flow.ts";
import { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import { windowRegistry } from "#bridge/host/window-registry.ts";
import {
  connectionFlowController as controller,
  finishConnectionFlowReturn,
  isReturnExpected,
  registerConnectionFlowStarter,
  startConnectionFlow,
} from "./flows.ts";
import { registerConnectionFlowHandlers } from "./requests.ts";

registerConnectionFlowHandlers();
const window = new TestWindow();
windowRegistry.ensureRegistered(window);
const { start, acknowledge } = connectionFlowContracts;

// Installed before a flow starts, so that the controller's timeout is created on the fake clock
// and moves only with `advanceTimersByTime`.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("a sign-in is joined by a second window, completed by its link, and acknowledged", async () => {
  const provider = "supabase";
  const first = await window.request(start, { provider, expectedRevision: 0 });
  // No starter is registered for this provider, so the first request already went through
  // "starting" to "awaiting-return". The revision is now 2, and a request based on 0 is outdated.
  await expect(window.request(start, { provider, expectedRevision: 0 })).rejects.toMatchObject({
    kind: "conflict",
  });
  const { invocationRef } = first;
  const second = await window.request(start, { provider, expectedRevision: 2 });
  expect(second).toMatchObject({ started: false, invocationRef });

  expect(await finishConnectionFlowReturn(provider, () => {})).toEqual({ ok: true, claimed: true });
  // Claiming the return made revision 3 and completing it 4.
  await window.request(acknowledge, { provider, invocationRef, expectedRevision: 4 });
  const statuses = ["starting", "awaiting-return", "exchanging-token", "connected", "disconnected"];
  // Arrays must match in length too, so a missing or additional state change fails here.
  expect(window.received(connectionFlowEvents.stateChanged.channel)).toMatchObject(
    statuses.map((status, index) => ({ provider, state: { status, revision: index + 1 } })),
  );
});

test("a link counts by itself only while a sign-in waits for it, and with its state", () => {
  expect(isReturnExpected("neon", null)).toBe(false);
  const { invocationRef } = startConnectionFlow("neon", null);
  // A link without a state is accepted, as is one with the flow's own operation id; a different
  // state is not.
  const states = [null, invocationRef.operationId, "forged"];
  expect(states.map((state) => isReturnExpected("neon", state))).toEqual([true, true, false]);
  controller.cancel("neon", invocationRef);
  expect(isReturnExpected("neon", null)).toBe(false);
});

test("tokens that arrive after the five minutes are still saved, and announced", async () => {
  startConnectionFlow("neon", null);
  vi.advanceTimersByTime(299_999);
  expect(controller.getState("neon").status).toBe("awaiting-return");
  // This last millisecond completes the 300,000 of the timeout.
  vi.advanceTimersByTime(1);
  const save = vi.fn<() => void>();
  // The flow has failed by now, so nothing claims the return, yet `save` runs. The state keeps its
  // timeout failure.
  expect(await finishConnectionFlowReturn("neon", save)).toEqual({ ok: true, claimed: false });
  expect(save).toHaveBeenCalledOnce();
  expect(controller.getState("neon")).toMatchObject({ status: "failed", reason: "timeout" });
  expect(window.received(connectionFlowEvents.unsolicitedReturn.channel)).toEqual([
    { provider: "neon" },
  ]);
});

test("a cancelled attempt is aborted, and its late failure leaves the next one alone", async () => {
  const signals: AbortSignal[] = [];
  // This starter only records its signal and never prepares the flow, which therefore stays in
  // "starting".
  registerConnectionFlowStarter("github", ({ signal }) => void signals.push(signal));
  const cancelled = startConnectionFlow("github", null).invocationRef;
  controller.cancel("github", cancelled);
  const { invocationRef } = startConnectionFlow("github", null);
  expect(controller.fail("github", cancelled, "network", "Aborted")).toBe(false);
  // Each start gets an `AbortController` of its own, so cancelling the first attempt leaves the
  // second signal untouched.
  expect(signals.map(({ aborted }) => aborted)).toEqual([true, false]);

  // Needed because only an "awaiting-return" flow can claim a return; otherwise the failed save
  // would not reach its state.
  controller.markPrepared("github", invocationRef);
  await finishConnectionFlowReturn("github", () => Promise.reject(new Error("Disk full")));
  expect(controller.getState("github")).toMatchObject({ status: "failed", message: "Disk full" });
});
