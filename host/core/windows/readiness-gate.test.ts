/*
 * Drives a gate together with its queue and reads from `delivered` which links got through, and
 * when. Plain objects serve as windows, since the gate tells them apart by identity alone.
 */
import { expect, test } from "vitest";
import { createReadinessQueue, WindowReadinessGate } from "./readiness-gate.ts";

const [a, b] = [{ name: "a" }, { name: "b" }];

function setUp() {
  const delivered: string[] = [];
  const queue = createReadinessQueue((item: string) => void delivered.push(item));
  return { delivered, queue, gate: new WindowReadinessGate(queue) };
}

test("links wait, in order, until the main window's page has loaded", () => {
  const { delivered, queue, gate } = setUp();
  queue.handle("1");
  queue.handle("2");
  gate.setTarget(a);
  // Not the target, so its page delivers nothing.
  gate.markReady(b);
  expect(delivered).toEqual([]);
  gate.markReady(a);
  // A repeated report changes nothing, and no link is delivered twice.
  gate.markReady(a);
  queue.handle("3");
  expect(delivered).toEqual(["1", "2", "3"]);
});

test("links wait while the main window reloads, but not for other windows", () => {
  const { delivered, queue, gate } = setUp();
  // Reported before `a` is the target; the gate remembers it, and `setTarget` opens the queue at
  // once.
  gate.markReady(a);
  gate.setTarget(a);
  gate.markNotReady(b);
  queue.handle("1");
  gate.markNotReady(a);
  queue.handle("2");
  expect(delivered).toEqual(["1"]);
  gate.markReady(a);
  expect(delivered).toEqual(["1", "2"]);
});

test("the focus decides which page has to be ready", () => {
  const { delivered, queue, gate } = setUp();
  gate.setTarget(a);
  gate.markReady(a);
  gate.setTarget(b);
  queue.handle("1");
  expect(delivered).toEqual([]);
  // `a` has stayed ready meanwhile, so no new load is needed.
  gate.setTarget(a);
  expect(delivered).toEqual(["1"]);
  // Without a target the queue closes, and `b` has not loaded yet, so "2" waits for
  // `markReady(b)`.
  gate.setTarget(null);
  queue.handle("2");
  gate.setTarget(b);
  expect(delivered).toEqual(["1"]);
  gate.markReady(b);
  expect(delivered).toEqual(["1", "2"]);
  expect(gate.getTarget()).toBe(b);
});
