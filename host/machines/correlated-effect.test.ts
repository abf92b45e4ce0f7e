/*
 * Runs one command to each of three endings and compares the whole list of sent events, so a
 * missing or repeated event fails too.
 */
import { expect, test } from "vitest";
import { runCorrelatedEffect } from "./correlated-effect.ts";

test.each<[string, (abort: () => void) => unknown]>([
  ["succeeded: 1", () => 1],
  ["cancelled", (abort) => abort()],
  ["failed: broken", () => Promise.reject("broken")],
])("sends exactly one event, also when the report throws: %s", async (event, work) => {
  const controller = new AbortController();
  const sent: string[] = [];
  await runCorrelatedEffect({
    command: { type: "work" },
    handlers: {
      work: {
        // The abort comes while the work is running, so its result is dropped in favour of the
        // cancelled event.
        run: async () => work(() => controller.abort()),
        succeeded: (_, result) => `succeeded: ${String(result)}`,
        failed: (_, failure) => `failed: ${String(failure)}`,
        cancelled: () => "cancelled",
        classifyFailure: (failure) => ({ kind: "unexpected", failure }),
      },
    },
    sink: { send: (one: string) => sent.push(one) },
    signal: controller.signal,
    // Only the rejecting row gets here; its failed event must be sent despite this throw.
    reportUnexpected() {
      throw new Error("The report failed");
    },
  });
  expect(sent).toEqual([event]);
});
