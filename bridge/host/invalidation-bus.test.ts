/*
 * Checks that the bus bundles the announcements of one turn and that a window can catch up from
 * the journal. Fake timers hold back the flush until a test runs them.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { QueryInvalidationBus } from "./invalidation-bus.ts";
import { TestWindow } from "./test-support/test-doubles.ts";
import { WindowRegistry } from "./window-registry.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const setUp = () => {
  const registry = new WindowRegistry({ development: false });
  const window = new TestWindow();
  // Registered before anything is published, so the window is live when the flush comes.
  registry.register(window, "a");
  return { bus: new QueryInvalidationBus(registry), window };
};

test("announcements of one turn travel together, with everything to recover", () => {
  const { bus, window } = setUp();
  // An empty list uses no epoch, so the first real batch below gets 1.
  expect(bus.publish([])).toBe(0);
  // The two missions scopes count as one: the later, with project 2, takes the place of the
  // earlier at the front of the list.
  bus.publish([
    { family: "missions", projectId: 1 },
    { family: "app", appId: 3 },
    { family: "missions", projectId: 2 },
  ]);
  // Without an origin window the handled scopes are left out of the batch, as the expected epoch 2
  // shows.
  bus.publish([{ family: "planner", appId: 3 }], { originHandledScopes: [{ family: "apps" }] });
  expect(bus.publish([{ family: "planner" }])).toBe(3);
  // For recovery the app scope is widened to "apps", while both planner scopes stay, since their
  // keys differ.
  vi.runAllTimers();
  expect(window.received("window:query-invalidations")).toEqual([
    {
      invalidations: [
        {
          epoch: 1,
          scopes: [
            { family: "missions", projectId: 2 },
            { family: "app", appId: 3 },
          ],
        },
        { epoch: 2, scopes: [{ family: "planner", appId: 3 }] },
        { epoch: 3, scopes: [{ family: "planner" }] },
      ],
      recoveryScopes: [
        { family: "missions", projectId: 2 },
        { family: "apps" },
        { family: "planner", appId: 3 },
        { family: "planner" },
      ],
    },
  ]);
});

test("a late window receives what it missed, or recovers where the journal ends", () => {
  const { bus } = setUp();
  expect(bus.synchronize(0)).toEqual({ currentEpoch: 0, invalidations: [], recoveryScopes: [] });
  // With the default limit of 256, the journal ends up holding epochs 45 to 300. The 300 scopes
  // shrink to one for recovery.
  for (let appId = 1; appId <= 300; appId++) bus.publish([{ family: "versions", appId }]);

  const recovery = {
    currentEpoch: 300,
    invalidations: [],
    recoveryScopes: [{ family: "versions" }],
  };
  // Epoch 44 is the next one this window needs, and it is gone, so a partial answer would hide a
  // gap.
  expect(bus.synchronize(43)).toEqual(recovery);
  // An epoch ahead of the bus cannot come from its current count, so the window has to recover as
  // well.
  expect(bus.synchronize(301)).toEqual(recovery);
  expect(bus.synchronize(300)).toEqual({ ...recovery, recoveryScopes: [] });
  expect(bus.synchronize()).toEqual({ ...recovery, recoveryScopes: [] });
  // The last epoch that the journal can still serve: 44 is one less than the oldest batch, 45, so
  // nothing is missing.
  const missed = bus.synchronize(44);
  expect(missed.invalidations.map(({ epoch }) => epoch)).toEqual(
    Array.from({ length: 256 }, (_, index) => 45 + index),
  );
  expect(missed.recoveryScopes).toEqual([]);
});
