/*
 * Watches counters held by a host from two browser pages, and checks that an intent counts once,
 * that both pages catch up, and that disposal leaves nothing behind. The pages are steered through
 * their global `counters`, while the host side is reached directly through `windows.actors` and
 * `windows.remote`. Work ends only when a test calls `finishWork`, so a test can hold it open
 * across a reload or a fence. The tests share one `windows`, which is why each hides its counters
 * at its end. The last one disposes of the actors altogether, so a test that needs counters
 * belongs before it.
 */
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import type { Page } from "@playwright/test";
import { afterAll, beforeAll, expect, test } from "vitest";
import { SeededRandom } from "#bridge/shared/test-support/seeded-random.ts";
import type { KeyFence } from "#host/machines/admission-gate.ts";
import {
  type CounterTypes,
  createCounterMachine,
  createTrackedCounterMachine,
} from "#host/machines/test-support/test-machine.ts";
import { CounterWindows } from "./counter-windows.ts";

/**
 * Both test titles that depend on chance carry the seed, so a failed run's choices can be drawn
 * again by setting RANDOM_SEED; the timing of messages may still differ.
 */
const seed = Number(process.env.RANDOM_SEED ?? Date.now() % 1_000_000);

const steps = 4000;
const names = ["counter 1", "counter 2", "tracked_counter 1", "tracked_counter 2"];

/**
 * Work in progress is a resolver parked here: `work` stays pending until `finishWork` calls it.
 */
const running: (() => void)[] = [];
const work = () => new Promise<void>((resolve) => running.push(resolve));
const finishWork = () => {
  // The splice empties the list before the first call, so work that starts meanwhile waits for the
  // next round.
  for (const finish of running.splice(0)) finish();
};
const plain = createCounterMachine(work);
const { machine: tracked, operations } = createTrackedCounterMachine(work);
const machines = [plain, tracked];
/**
 * A draining fence turns new intents away but must let in the end of work already begun, or the
 * count would lack it.
 */
const allowDuringDrain = ({ type }: CounterTypes["event"]) => type === "WORK_DONE";

let windows: CounterWindows;

beforeAll(async () => {
  windows = await CounterWindows.start(join(import.meta.dirname, "machines-page.ts"), machines);
  await windows.openWindows(2);
});

// `windows` is still unset when the start itself has failed.
afterAll(() => windows?.stop());

const withPages = (act: (first: Page, second: Page) => Promise<void>) =>
  windows.withPages(([first, second]) => act(first!, second!));
/**
 * The name travels as an argument because the function runs in the page, where variables of this
 * test don't exist.
 */
const showIn = (name: string, ...pages: Page[]) =>
  Promise.all(pages.map((page) => page.evaluate((counter) => counters.show(counter), name)));
const shownIn = (...pages: Page[]) =>
  Promise.all(pages.map((page) => page.evaluate(() => counters.shown())));
const hideAllIn = (...pages: Page[]) =>
  Promise.all(pages.map((page) => page.evaluate(() => counters.hideAll())));

/** What the host holds, if the counter has an actor. */
function countOf(name: string): number | undefined {
  // "tracked_counter 1" becomes the machine "tracked_counter" and the key { id: 1 }, the same
  // split as in the page.
  const [machineId = "", id] = name.split(" ");
  return windows.actors.peek<CounterTypes>(machineId, { id: Number(id) })?.getSnapshot().count;
}

test(`an intent counts once, whatever becomes of its messages (RANDOM_SEED=${seed})`, async () => {
  await withPages(async (...pages) => {
    await showIn("counter 1", ...pages);
    const applied = await Promise.all(
      pages.map((page, index) =>
        page.evaluate(async (trouble) => {
          // Under trouble one intent may reach the host three times: as a stray copy, as a send
          // whose answer is lost, and as the send that is answered. Each must still add 1 only.
          counters.setTrouble(trouble);
          let count = 0;
          for (let sent = 0; sent < 100; sent += 1) {
            const { kind } = await counters.add("counter 1");
            if (kind === "applied") count += 1;
          }
          counters.setTrouble(null);
          // The seeds differ by page, so the two windows don't suffer the same mishaps in step.
          return count;
        }, seed + index),
      ),
    );
    expect(applied).toEqual([100, 100]);
    expect(countOf("counter 1")).toBe(200);
    // A window that has missed the last change learns of it with the next.
    await pages[0].evaluate(() => counters.add("counter 1"));
    const shown = { "counter 1": 201 };
    await expect.poll(() => shownIn(...pages)).toEqual([shown, shown]);
    await hideAllIn(...pages);
  });
});

test("a window that loads anew finds all as it is, and nothing of its old page stays", async () => {
  await withPages(async (first, second) => {
    await showIn("tracked_counter 1", first, second);
    await showIn("tracked_counter 2", first);
    await first.evaluate(() => void counters.work("tracked_counter 1"));
    // A page that goes away may take along what it has just sent.
    await expect.poll(() => running.length).toBe(1);
    // Nothing awaits these 50 intents, so the reload may cut some off. How many arrive is open,
    // which is why the expected count is later taken from the host.
    await first.evaluate(() => {
      for (let sent = 0; sent < 50; sent += 1) void counters.add("tracked_counter 1");
    });
    await first.reload();
    // The first window held two subscriptions and the second one; only the second window's may
    // outlive the reload.
    await expect.poll(() => windows.remote.inspectSubscriptions()).toHaveLength(1);
    await showIn("tracked_counter 1", first);
    finishWork();
    await expect.poll(() => operations.inspect().total).toBe(0);
    const shown = { "tracked_counter 1": countOf("tracked_counter 1") };
    await expect.poll(() => shownIn(first, second)).toEqual([shown, shown]);
    await hideAllIn(first, second);
  });
});

test("a key waits for its work before it goes, and begins anew", async () => {
  const key = { id: 3 };
  await withPages(async (first, second) => {
    await showIn("tracked_counter 3", first, second);
    await first.evaluate(() => counters.work("tracked_counter 3"));
    const fence = windows.actors.beginFence(tracked, { key, allowDuringDrain });
    // Sealing waits for the running work, so its promise is awaited only after `finishWork`;
    // awaiting it here would block the test.
    const sealed = fence.seal();
    const late = await second.evaluate(() => counters.add("tracked_counter 3"));
    expect(late).toMatchObject({ kind: "rejected", reason: "host-disposing" });
    finishWork();
    await sealed;
    // The 1 comes from the finished work; the rejected intent has added nothing.
    const before = { "tracked_counter 3": 1 };
    await expect.poll(() => shownIn(first, second)).toEqual([before, before]);

    fence.commit();
    await windows.actors.disposeKey(tracked.id, key);
    const gone = { "tracked_counter 3": null };
    await expect.poll(() => shownIn(first, second)).toEqual([gone, gone]);
    // Until the release the key stays closed. The new actor then starts from 0, so adding 5 shows
    // 5 and not 6.
    fence.release();
    await showIn("tracked_counter 3", first, second);
    await second.evaluate(() => counters.add("tracked_counter 3", 5));
    const next = { "tracked_counter 3": 5 };
    await expect.poll(() => shownIn(first, second)).toEqual([next, next]);
    await hideAllIn(first, second);
  });
});

test(`${steps} random steps end well (RANDOM_SEED=${seed})`, async () => {
  const random = new SeededRandom(seed);
  /** An intent adds this much and finished work 1, so that the sum tells both. */
  const by = 1_000_000;
  let counted = 0;
  // Actors of earlier tests go before the listener is set, so that their counts stay out of the
  // sum.
  await Promise.all(machines.map(({ id }) => windows.actors.disposeMachine(id)));
  windows.actors.onActorDisposed(({ snapshot }) => {
    // Three intents and seven finished works give 3,000,007, which is floored to 3 intents.
    counted += Math.floor((snapshot as CounterTypes["state"]).count / by);
  });
  const pickKey = () => ({ id: 1 + random.below(2) });
  const fences = new Set<Promise<void>>();
  const endFence = async (fence: KeyFence) => {
    await fence.seal();
    // Half of the fences are given up; the others are released only if the commit succeeds.
    if (random.below(2) === 0) fence.abort();
    else if (fence.commit()) fence.release();
  };
  // Listed three times among six, `finishWork` is half of the picks, so work doesn't pile up
  // behind the fences.
  const disturbances = [
    finishWork,
    finishWork,
    finishWork,
    () => void windows.actors.disposeKey(random.pick(machines).id, pickKey()),
    () => void windows.actors.disposeMachine(random.pick(machines).id),
    () => {
      const machine = random.pick(machines);
      const key = pickKey();
      // Another fence or a disposal may hold the key already, so a new fence begins only where
      // admission is open.
      if (windows.actors.inspectAdmission(machine.id, key).phase !== "open") return;
      const ended = endFence(windows.actors.beginFence(machine, { key, allowDuringDrain }));
      fences.add(ended);
      void ended.then(() => fences.delete(ended));
    },
  ];

  await withPages(async (...pages) => {
    const end = new AbortController();
    const wandering = Promise.all(
      pages.map((page, index) =>
        page.evaluate((course) => counters.wander(course), {
          seed: seed + index,
          steps: steps / pages.length,
          names,
          by,
        }),
      ),
    ).finally(() => end.abort());
    // When the pages are done, only `finishWork` is still picked: fences may wait for work, and
    // new disturbances would keep the loop from ending.
    while (!end.signal.aborted || running.length > 0 || fences.size > 0) {
      random.pick(end.signal.aborted ? [finishWork] : disturbances)();
      await wait(random.below(20));
    }
    const tallies = await wandering;

    for (const name of names) {
      await showIn(name, ...pages);
      // One more change lets a page that missed the last snapshot catch up. It adds 1, not a
      // million, so the sum of intents stays as it was.
      await pages[0].evaluate((counter) => counters.add(counter), name);
    }
    const expected = Object.fromEntries(names.map((name) => [name, countOf(name)]));
    await expect.poll(() => shownIn(...pages)).toEqual([expected, expected]);
    await hideAllIn(...pages);
    await expect.poll(() => windows.remote.inspectSubscriptions()).toEqual([]);
    // Actors still alive report their counts to the listener now, so this has to come before the
    // sums are compared.
    await windows.actors.dispose();

    const sum = (kind: "applied" | "unknown") =>
      tallies.reduce((total, one) => total + one[kind], 0);
    // With hardly any intents applied, the two bounds below would prove little.
    expect(sum("applied")).toBeGreaterThan(100);
    expect(counted).toBeGreaterThanOrEqual(sum("applied"));
    // An intent whose answer never came may have counted or not: with 900 applied and 5 unknown,
    // anything from 900 to 905 is right.
    expect(counted).toBeLessThanOrEqual(sum("applied") + sum("unknown"));
  });
  expect(names.filter((name) => countOf(name) !== undefined)).toEqual([]);
  expect(windows.remote.inspectPendingSubscriptions()).toEqual([]);
  expect(operations.inspect().total).toBe(0);
  expect(windows.clock.timers.size).toBe(0);
  expect(windows.reports).toEqual([]);
});
