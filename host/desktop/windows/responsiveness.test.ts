/*
 * Steers the watcher with fake timers and a session whose answers the test releases by hand.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ProtocolSession } from "../browser/protocol-client.ts";
import { watchResponsiveness } from "./responsiveness.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("a page that answers late is reported twice, and one that answers in time never", async () => {
  const answers: (() => void)[] = [];
  const session = {
    send: () => new Promise<void>((resolve) => answers.push(resolve)),
  } as unknown as ProtocolSession;
  const changes: boolean[] = [];
  const stop = watchResponsiveness(session, (isResponsive) => changes.push(isResponsive));

  answers.shift()?.();
  // The second check starts at 5 s and has waited 1 s by now, within the 5 s of patience.
  await vi.advanceTimersByTimeAsync(6_000);
  expect(changes).toEqual([]);

  await vi.advanceTimersByTimeAsync(60_000);
  expect(changes).toEqual([false]);
  answers.shift()?.();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(changes).toEqual([false, true]);

  await vi.advanceTimersByTimeAsync(5_000);
  stop();
  // A third check was waiting when stop cleared its timer, so no further report comes.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(changes).toEqual([false, true]);
});
