/*
 * Keeps started deploys pending and rejects them round by round, which shows which ones the queue
 * lets run together and that a failed deploy frees its place.
 */
import { setImmediate as nextTurn } from "node:timers/promises";
import { expect, test } from "vitest";
import { SupabaseFunctionDeployQueue } from "./deploy-queue.ts";

test("four bundles run side by side, an activation alone, and nothing overtakes it", async () => {
  const queue = new SupabaseFunctionDeployQueue();
  const running = new Map<string, (error: Error) => void>();
  for (const name of ["a", "b", "c", "d", "e", "activation", "f"]) {
    // A name enters the map only once the queue starts its deploy, so the keys seen after a turn
    // are exactly the deploys now running.
    const deploy = () => new Promise((_, reject) => running.set(name, reject));
    queue.run(name === "activation" ? name : "bundle", deploy).catch(() => {});
  }
  const rounds: string[] = [];
  for (await nextTurn(); running.size > 0; await nextTurn()) {
    rounds.push([...running.keys()].join(" "));
    for (const fail of running.values()) fail(new Error("Refused"));
    running.clear();
  }
  expect(rounds).toEqual(["a b c d", "e", "activation", "f"]);
});
