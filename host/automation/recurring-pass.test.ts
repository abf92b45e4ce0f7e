/*
 * Runs the timer code on fake timers, so that minutes and hours pass at once, and counts the calls
 * of the work.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { createLogger } from "#host/base/logging.ts";
import { beginWithNetwork, RecurringPass } from "./recurring-pass.ts";

test("after a sleep of the machine, the work waits until there is a network", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const pass = vi.fn(async () => {});
  const recurring = new RecurringPass(pass, createLogger("test"));
  recurring.start(60_000);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(pass).toHaveBeenCalledTimes(1);

  // The clock jumps without firing a timer, as in a sleep. The next tick finds eight hours gone,
  // where two minutes are the limit, and puts its pass off by a minute.
  vi.setSystemTime(Date.now() + 8 * 3_600_000);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(pass).toHaveBeenCalledTimes(1);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(pass.mock.calls.length).toBeGreaterThan(1);
  await recurring.stop();
});

test("on a machine that has just started, a mission waits until there is a network", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const work = vi.fn();
  // 20 seconds of uptime are under the limit of a minute; the hour below is over it.
  beginWithNetwork(work, 20_000);
  expect(work).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(work).toHaveBeenCalledOnce();
  beginWithNetwork(work, 3_600_000);
  expect(work).toHaveBeenCalledTimes(2);
});
