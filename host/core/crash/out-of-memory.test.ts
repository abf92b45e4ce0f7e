/*
 * Runs classifyOutOfMemory over a table of facts, expected verdicts and expected signals. A row
 * names just the facts that matter to it, and the rest come from fixed defaults.
 */
import { expect, test } from "vitest";
import { classifyOutOfMemory } from "./out-of-memory.ts";

type Facts = Parameters<typeof classifyOutOfMemory>[0];

const snapshot = { timestamp: 1, memoryUsageMB: 1 };
/**
 * With a limit of 1000, 950 is exactly the share of 0.95 that counts as near.
 */
const heapAt = (heapUsedMB: number) => ({ ...snapshot, heapUsedMB, heapLimitMB: 1000 });
const systemAt = { ...snapshot, systemMemoryUsageMB: 96, systemMemoryTotalMB: 100 };
/**
 * Code 5 is not the one for lack of memory, so a native signal in these rows comes from an
 * annotation.
 */
const crash = (annotations = {}) => ({ exceptionCode: 5, annotations });

test.each<[Partial<Facts>, string, string[]]>([
  [{}, "none", []],
  [{ performance: heapAt(950) }, "suspected_oom", ["heap_near_limit"]],
  [{ performance: heapAt(949) }, "none", []],
  [{ performance: systemAt, platform: "linux" }, "none", []],
  [{ performance: systemAt, platform: "win32" }, "suspected_oom", ["system_memory_near_limit"]],
  // A dump that says nothing of memory outweighs the measurements.
  [{ nativeCrash: crash(), performance: heapAt(960) }, "none", ["heap_near_limit"]],
  [
    {
      nativeCrash: { exceptionCode: 0xe0000008, oomAllocationSizeBytes: 0 },
      performance: heapAt(960),
    },
    "native_oom",
    ["oom_exception_code", "oom_allocation_size", "heap_near_limit"],
  ],
  [{ nativeCrash: crash({ "oom-size": "4096" }) }, "native_oom", ["oom_size_annotation"]],
  [{ nativeCrash: crash({ "v8-oom.is_heap_oom": "1" }) }, "native_oom", ["v8_heap_oom_annotation"]],
  [{ nativeCrash: crash({ "v8-oom-location": "GC" }) }, "native_oom", ["v8_oom_annotation"]],
])("%j is judged as %s", (facts, verdict, signals) => {
  // The row is spread last to override the defaults, and the fixed platform keeps the host's own
  // out.
  const judged = classifyOutOfMemory({
    nativeCrash: null,
    performance: null,
    platform: "linux",
    ...facts,
  });
  // The order counts too: native signals come before measured ones.
  expect(judged).toEqual({ verdict, signals });
});
