/*
 * Drives the tracker with a fake window and a mocked clean-up, and counts how often that runs.
 * Cancelling, completing and committing come in different orders, since a creation may be
 * cancelled before or after its result exists.
 */
import { expect, test, vi } from "vitest";
import { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import { FirstPromptOperationTracker } from "./first-prompt-creations.ts";

const start = () => {
  const tracker = new FirstPromptOperationTracker();
  const window = new TestWindow();
  const undo = vi.fn(async () => {});
  tracker.track("a", window);
  return { tracker, window, undo };
};

test("a creation is undone however the cancellation meets it", async () => {
  const early = start();
  // Nothing can be undone yet, so the cancellation is only noted and `complete` runs the clean-up.
  await early.tracker.cancel("a");
  await early.tracker.complete("a", early.undo);
  expect(early.undo).toHaveBeenCalledOnce();

  const late = start();
  await late.tracker.complete("a", late.undo);
  expect(late.undo).not.toHaveBeenCalled();
  await late.tracker.cancel("a");
  // The first call has decided the creation, so this one finds nothing to undo.
  await late.tracker.cancel("a");
  expect(late.undo).toHaveBeenCalledOnce();
});

test.each(["destroy", "crash"] as const)("a window's %s undoes what it left open", async (end) => {
  const { tracker, window, undo } = start();
  const keptUndo = vi.fn(async () => {});
  tracker.track("kept", window);
  await tracker.complete("kept", keptUndo);
  await tracker.complete("a", undo);
  tracker.commit("kept");
  window[end]();
  // The window's event starts the clean-up without waiting for it.
  await vi.waitFor(() => expect(undo).toHaveBeenCalledOnce());
  expect(keptUndo).not.toHaveBeenCalled();
});

test("a failed clean-up is tried again by the next cancellation", async () => {
  const { tracker, undo } = start();
  // `cancel` commits only after the clean-up succeeds, so a rejected one stays available.
  undo.mockRejectedValueOnce(new Error("disk"));
  await tracker.complete("a", undo);
  await expect(tracker.cancel("a")).rejects.toThrow("disk");
  await tracker.cancel("a");
  expect(undo).toHaveBeenCalledTimes(2);
});

test("a decided creation ignores what comes later, until a thousand others are decided", async () => {
  const { tracker, undo } = start();
  tracker.commit("a");
  await tracker.complete("a", undo);
  await tracker.cancel("a");
  expect(undo).not.toHaveBeenCalled();
  // With "a" these make 1,001 decisions, one more than are remembered, so "a" is forgotten and
  // counts as new.
  for (let other = 0; other < 1_000; other++) tracker.commit(`other ${other}`);
  await tracker.complete("a", undo);
  await tracker.cancel("a");
  expect(undo).toHaveBeenCalledOnce();
});
