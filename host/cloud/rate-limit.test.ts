/*
 * Runs both retry helpers on an operation that always fails, and compares the seconds between its
 * attempts with a table. A fake clock lets the waits pass at once.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { NeonApiError } from "./neon/errors.ts";
import { retryOnLocked } from "./neon/retry.ts";
import { RateLimitError, retryWithRateLimit } from "./rate-limit.ts";

beforeEach(() => {
  vi.useFakeTimers({ now: 0 });
  // Without the random share, a wait is exactly the first one doubled, such as 2, 4, 8.
  vi.spyOn(Math, "random").mockReturnValue(0);
});
afterEach(() => void vi.useRealTimers());

const limited = (retryAfter = "") =>
  new RateLimitError(new Response(null, { status: 429, headers: { "Retry-After": retryAfter } }));
const times = (count: number, seconds: number) => Array.from({ length: count }, () => seconds);

// Eleven attempts have ten waits between them. Backoff stops at 30 seconds, but a `Retry-After` of
// 90 is kept in full. The date is long past when the rows are built, so its wait is 0.
test.each([
  ["a rate limit", retryWithRateLimit, limited(), [2, 4, 8, 16, ...times(6, 30)]],
  ["Retry-After in seconds", retryWithRateLimit, limited("90"), times(10, 90)],
  [
    "Retry-After as a date",
    retryWithRateLimit,
    limited("Thu, 01 Jan 1970 00:00:00 GMT"),
    times(10, 0),
  ],
  ["another failure", retryWithRateLimit, new NeonApiError(500), []],
  ["a locked Neon project", retryOnLocked, new NeonApiError(423), [1, 2, 4, 8, 16, 32]],
  ["a Neon branch with children", retryOnLocked, new NeonApiError(422), []],
])("%s is retried after its waits, and then passed on", async (_, retry, error, seconds) => {
  const attempts: number[] = [];
  // The failure is caught before the timers run, or it would count as an unhandled rejection.
  const outcome = retry(() => {
    attempts.push(Math.round(Date.now() / 1000));
    return Promise.reject(error);
  }, "Test").catch((thrown: unknown) => thrown);
  await vi.runAllTimersAsync();
  expect(await outcome).toBe(error);
  expect(attempts.slice(1).map((time, index) => time - (attempts[index] ?? 0))).toEqual(seconds);
});
