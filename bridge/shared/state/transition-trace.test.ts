/*
 * Feeds made-up steps to trace observers and reads them back through the module-wide trace. Both
 * tests share that trace, so the second relies on the first having run: "lamp" heads its index.
 */
import { expect, test } from "vitest";
import { createTransitionTraceObserver, transitionTrace } from "./transition-trace.ts";

const step = (event: unknown, state: unknown = { status: "on", secret: "x" }) => ({
  previous: { nothing: "to tell" },
  event,
  state,
  commands: ["go", { type: "stop", why: "x" }],
});

test("an entry holds tags only", () => {
  const observer = createTransitionTraceObserver("lamp", "1");
  observer.onTransitionApplied?.({
    ...step({ type: "PRESS", by: "x" }),
    dispatchContext: { messageId: "m" },
  });
  observer.onEventIgnored?.({ state: "off", event: 1, reason: "dark" });
  expect(transitionTrace.dump("lamp")).toMatchObject([
    {
      key: "1",
      from: "[redacted untagged object]",
      event: "PRESS",
      to: "on",
      commands: ["go", "stop"],
      messageId: "m",
    },
    { from: "off", event: 1, to: "off", commands: [], ignoredReason: "dark" },
  ]);
  // `toMatchObject` overlooks surplus fields, so the text of the whole trace is searched too.
  expect(JSON.stringify(transitionTrace.dump())).not.toContain("secret");
});

test("each key keeps its latest steps, and all together have a limit", () => {
  for (let key = 0; key <= 100; key += 1) {
    const observer = createTransitionTraceObserver("clock", String(key));
    for (let i = 0; i <= 100; i += 1) observer.onTransitionApplied?.(step(i));
  }
  const entries = transitionTrace.dump("clock");
  expect(entries).toHaveLength(10_000);
  // Each key drops event 0 as its 101st step arrives. The 100 steps of key 100 then push out all
  // of key 0, so key 1 comes first.
  expect(entries[0]).toMatchObject({ key: "1", event: 1 });
  const silent = createTransitionTraceObserver("silent", undefined, { maxEntries: 0 });
  silent.onTransitionApplied?.(step(1));
  expect(transitionTrace.dump("silent")).toEqual([]);
  // Creating an observer lists its machine, even if its entries are gone or were never stored.
  expect(transitionTrace.index()).toEqual(["lamp", "clock", "silent"]);
});
