/*
 * Checks the order in which the slot runs operations and stops the process that an earlier one has
 * left resident. Each test starts from a slot that already holds a code explorer, and `steps`
 * records stops and operations as they happen.
 */
import { setImmediate } from "node:timers/promises";
import { expect, test } from "vitest";
import { ExclusiveWorkerSlot } from "./exclusive-worker-slot.ts";

/** A slot with a code explorer in it, which exits at its `exitsAtStop`-th stop. */
function withExplorer(exitsAtStop: number) {
  const slot = new ExclusiveWorkerSlot();
  const steps: string[] = [];
  let stops = 0;
  void slot.runExclusive("code-explorer", async () => {
    const stop = async () => {
      // Yields a turn, so an operation that did not wait for the stop would get into `steps`
      // first.
      await setImmediate();
      steps.push("stop");
      // Until this stop, `stop` resolves with the process still registered, which the slot reports
      // as an error.
      if (++stops === exitsAtStop) handle.clear();
    };
    const handle = slot.registerResidentProcess({
      kind: "code-explorer",
      reusable: true,
      token: 1,
      stop,
    });
  });
  const run = (kind: "code-explorer" | "tsc") =>
    slot.runExclusive(kind, async () => void steps.push(kind));
  return { slot, steps, run };
}

test("a process is reused by its own kind, and has exited before another kind runs", async () => {
  const { steps, run } = withExplorer(1);
  await Promise.all([run("code-explorer"), run("tsc"), run("tsc")]);
  expect(steps).toEqual(["code-explorer", "stop", "tsc", "tsc"]);
});

test("a process that does not exit fails one operation, and the next one stops it again", async () => {
  const { steps, run } = withExplorer(2);
  await expect(run("tsc")).rejects.toThrow("reported that it stopped before emitting exit");
  // The failed stop has left the process not reusable, so even its own kind stops it first.
  await run("code-explorer");
  expect(steps).toEqual(["stop", "stop", "code-explorer"]);
});

test("only the running operation may register a process, and only one", async () => {
  const { slot } = withExplorer(1);
  const resident = {
    kind: "code-explorer",
    reusable: true,
    token: 2,
    stop: async () => {},
  } as const;
  const register = async () => slot.registerResidentProcess(resident);
  // Token 2 differs from the resident's token 1, so this is a second process.
  await expect(slot.runExclusive("code-explorer", register)).rejects.toThrow("is resident");
  await expect(register()).rejects.toThrow("outside its scheduled operation");
});
