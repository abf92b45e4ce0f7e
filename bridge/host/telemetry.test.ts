/*
 * Checks which failures count as expected, then that a report reaches one window and survives a
 * failing send.
 */
import { expect, test } from "vitest";
import { ErrorKind, externalError, VelkrinStudioError } from "#bridge/shared/errors.ts";
import type { PageEndpoint } from "#host/desktop/types.ts";
import { connectTelemetry, isExpectedError, reportExceptionTelemetry } from "./telemetry.ts";

const named = (name: string, message: string) => Object.assign(new Error(message), { name });

// Near misses show that matching is strict: a rate limit needs `(429)` in its message, and `fetch
// failed` must be the entire message.
test.each([
  [new VelkrinStudioError("", ErrorKind.UserCancelled), true],
  [new VelkrinStudioError("", ErrorKind.Internal), false],
  [externalError("Neon did not answer.", new TypeError("fetch failed")), true],
  [named("RateLimitError", "slow down (429)"), true],
  [named("RateLimitError", "slow down"), false],
  [new TypeError("fetch failed"), true],
  [new TypeError("fetch failed: x"), false],
  ["Supabase access token not found. Please authenticate first.", true],
  [undefined, false],
])("%o: expected is %s", (thrown, expected) => {
  expect(isExpectedError(thrown)).toBe(expected);
});

test("a report goes to the first window and never throws", () => {
  const sent: unknown[] = [];
  const window = (send: (...message: unknown[]) => void) => ({ page: { send } as PageEndpoint });
  // A send to the second window would add a 0 and break the expected list.
  connectTelemetry(() => [window((...message) => sent.push(message)), window(() => sent.push(0))]);
  // Null becomes an error reading "Unknown error"; the caller's properties are spread last, so
  // "Mine" replaces its name.
  reportExceptionTelemetry(null, { exception_name: "Mine" });
  expect(sent).toMatchObject([
    [
      "telemetry:event",
      {
        eventName: "$exception",
        properties: { exception_name: "Mine", exception_message: "Unknown error" },
      },
    ],
  ]);
  connectTelemetry(() => [
    window(() => {
      throw new Error("gone");
    }),
  ]);
  expect(() => reportExceptionTelemetry("x")).not.toThrow();
});
