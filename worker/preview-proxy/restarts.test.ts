/*
 * Checks the order and the pauses of sendInLine with attempts that fail twice.
 */
import { expect, test } from "vitest";
import { isWaiting, sendInLine } from "./restarts.ts";

test("what a server refuses keeps its order, and is sent again after a pause", async () => {
  const tried: string[] = [];
  const refusedTwice = (name: string) => () => {
    tried.push(name);
    return Promise.resolve(tried.filter((one) => one === name).length > 2);
  };
  const start = performance.now();
  const sent = sendInLine(refusedTwice("a"));
  void sendInLine(refusedTwice("b"));
  // The first call drains the whole line, b included.
  await sent;
  expect(tried.join("")).toBe("aaabbb");
  // One pause at the start and two per name: 5 × 50 = 250 ms.
  expect(performance.now() - start).toBeGreaterThan(200);
  expect(isWaiting()).toBe(false);
});
