/*
 * Checks that recordings and the work that forbids them shut each other out, and that stopping
 * reports whether the app's settings came back. The tests work on state kept in the module itself,
 * so whatever one leaves behind for app 1 would block the next.
 */
import { afterEach, expect, test } from "vitest";
import {
  activeRecordingSessions,
  beginRecordingAdmission,
  holdRecordingStart,
  isRecordingActive,
  recordingHoldReason,
  stopRecordingSessionForApp,
} from "./recording-holds.ts";

// This clears sessions only; holds and admissions are not exported, so each test has to release
// its own.
afterEach(() => activeRecordingSessions.clear());

test("whoever comes first, a recording or the work that forbids it, keeps the other away", () => {
  const releaseRestore = holdRecordingStart(1, "restore a version");
  const releaseMove = holdRecordingStart(1, "move this app");
  expect(beginRecordingAdmission(1)).toBeNull();
  expect(isRecordingActive(1)).toBe(false);
  releaseRestore?.();
  // A second call of the same release must not count: the holds go from two to one, not to zero,
  // and the move still keeps recordings away.
  releaseRestore?.();
  expect(recordingHoldReason(1)).toBe("restore a version");
  releaseMove?.();
  expect(recordingHoldReason(1)).toBeNull();

  const admission = beginRecordingAdmission(1);
  expect(isRecordingActive(1)).toBe(true);
  expect(beginRecordingAdmission(1)).toBeNull();
  expect(holdRecordingStart(1, "restore a version")).toBeNull();
  admission?.release();
  const next = beginRecordingAdmission(1);
  // The first admission is already over, so releasing it again must leave `next` in place.
  admission?.release();
  expect(isRecordingActive(1)).toBe(true);
  next?.release();
  expect(isRecordingActive(1)).toBe(false);
});

test("stopping ends a recording, and cancels one that is still being set up", async () => {
  const stop = () => stopRecordingSessionForApp(1, "app-stopped", { skipRestart: true });
  const admission = beginRecordingAdmission(1);
  expect(await stop()).toEqual({ envRestored: true });
  expect(admission?.cancelled).toBe(true);
  admission?.release();

  const calls: unknown[][] = [];
  const end = Promise.withResolvers<{ envRestored: boolean }>();
  activeRecordingSessions.set(1, {
    appId: 1,
    stop: (...args) => void calls.push(args),
    done: end.promise,
  });
  const stopped = stop();
  // `stop()` has run up to its wait for `done` by now, so the rejection is caught there and
  // becomes `envRestored: false`.
  end.reject(new Error("No way back"));
  expect(await stopped).toEqual({ envRestored: false });
  expect(calls).toEqual([["app-stopped", { skipRestart: true }]]);
});
